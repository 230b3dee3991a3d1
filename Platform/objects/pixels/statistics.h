#pragma once
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

// Range, mean and standard deviation of the values of one band.
struct IRasterStatistics : IUnknown {
    static constexpr GUID iid = "{7E7E6103-FA34-11D1-8D22-0000F8780535}"_guid;
    virtual HRESULT get_Minimum(double* minimum) = 0;
    virtual HRESULT put_Minimum(double minimum) = 0;
    virtual HRESULT get_Maximum(double* maximum) = 0;
    virtual HRESULT put_Maximum(double maximum) = 0;
    virtual HRESULT get_Mean(double* mean) = 0;
    virtual HRESULT put_Mean(double mean) = 0;
    virtual HRESULT get_StandardDeviation(double* deviation) = 0;              // below 0: unknown
    virtual HRESULT put_StandardDeviation(double deviation) = 0;
    virtual HRESULT get_IgnoredValues(VARIANT* values) = 0;                    // excluded values: a number or an array; VT_EMPTY: none
    virtual HRESULT put_IgnoredValues(VARIANT values) = 0;
    // Whether the statistics may be copied, merged and used as the range of a display. Unless set, this is true if the maximum is not
    // below the minimum.
    virtual HRESULT get_IsValid(VARIANT_BOOL* valid) = 0;
    // VARIANT_TRUE can be set even if only minimum and maximum are known
    virtual HRESULT put_IsValid(VARIANT_BOOL valid) = 0;
    virtual HRESULT get_SkipFactorX(int32_t* factor) = 0;                      // 1: every column was read, 2: every second one, and so on
    virtual HRESULT put_SkipFactorX(int32_t factor) = 0;                       // below 1: E_INVALIDARG
    virtual HRESULT get_SkipFactorY(int32_t* factor) = 0;
    virtual HRESULT put_SkipFactorY(int32_t factor) = 0;
};
// Initially minimum 0, maximum -1, mean 0, standard deviation -1, factors 1 and no ignored values: not valid. Implements IRasterStatistics,
// IClone, IPersistStream and IXMLSerialize.
inline constexpr GUID CLSID_RasterStatistics = "{8446EB83-3251-4F20-8B79-1D5421E39D4A}"_guid;

// The frequency of the values of one band: counts in bins of equal width.
struct IRasterHistogram : IUnknown {
    static constexpr GUID iid = "{2EA05319-6F1C-42DB-9F2F-9A0F877934F5}"_guid;
    virtual HRESULT get_Counts(VARIANT* counts) = 0;                           // VT_ARRAY | VT_R8, a copy; VT_EMPTY before there are bins
    virtual HRESULT GetBin(double value, int32_t* bin) = 0;                    // the bin that contains the value, or the nearest one
};
// Sets the bins, and finds the values at which to stretch a display.
struct IRasterHistogram2 : IUnknown {
    static constexpr GUID iid = "{4F2176E6-A2B9-4EC1-945F-8B7B0D0F35AF}"_guid;
    virtual HRESULT GetBins(int32_t* count, double* minimum, double* maximum) = 0;   // outer edges of the first and last bin
    // counts: VT_ARRAY | VT_R8, copied.
    virtual HRESULT SetBins(int32_t count, double minimum, double maximum, VARIANT counts) = 0;
    // Like SetBins, with `count` plain numbers; reserved is null.
    virtual HRESULT Define(int32_t count, double minimum, double maximum, IUnknown* reserved, const double* counts) = 0;
    // GetValuesAt uses only the bins from FirstBin to LastBin, both inclusive. SetBins and Define select all bins.
    virtual HRESULT put_FirstBin(int32_t bin) = 0;
    virtual HRESULT put_LastBin(int32_t bin) = 0;
    // Cuts off lowPercent of the total count at the low end and highPercent at the high end, and returns the centres of the first and last
    // bin that are not cut off completely. 0 gives the first and last bin with a count. S_FALSE if all counts are 0.
    virtual HRESULT GetValuesAt(double lowPercent, double highPercent, double* low, double* high) = 0;
};
// The bins one by one; those of third-party histograms may have unequal widths.
struct IHistogramBinRanges : IUnknown {
    static constexpr GUID iid = "{3B96E037-2F98-4B60-9731-A829E2A8A355}"_guid;
    virtual HRESULT get_Count(int32_t* bins) = 0;
    virtual HRESULT GetRange(int32_t bin, double* low, double* high) = 0;
};
// Initially without bins. Implements IRasterHistogram, IRasterHistogram2, IHistogramBinRanges, IClone, IPersistStream and IXMLSerialize.
inline constexpr GUID CLSID_RasterHistogram = "{FC9FB36B-F6AD-4F9A-91FE-5C38BF4E845B}"_guid;

// Statistics with one entry per band, or per raster. To replace an entry, remove it and insert the new one. Entries may be inserted in any
// order: Insert past the end fills the gap with null entries, for bands without statistics.
struct IRasterStatisticsArray : IUnknown {
    static constexpr GUID iid = "{A5FC656A-1A54-4CFE-A663-FCAAD164E6AD}"_guid;
    virtual HRESULT get_Count(int32_t* count) = 0;
    // null and S_OK for a null entry; E_INVALIDARG if the index does not exist
    virtual HRESULT get_Element(int32_t index, IRasterStatistics** statistics) = 0;
    virtual HRESULT Remove(int32_t index) = 0;                                 // S_FALSE past the end
    virtual HRESULT Add(IRasterStatistics* statistics) = 0;
    virtual HRESULT Insert(int32_t index, IRasterStatistics* statistics) = 0;
};
struct IRasterHistogramArray : IUnknown {                                      // like IRasterStatisticsArray, with histograms
    static constexpr GUID iid = "{55AECCF5-B4D9-4E69-AF51-76327E50F3E2}"_guid;
    virtual HRESULT get_Count(int32_t* count) = 0;
    virtual HRESULT get_Element(int32_t index, IRasterHistogram** histogram) = 0;
    virtual HRESULT Remove(int32_t index) = 0;
    virtual HRESULT Add(IRasterHistogram* histogram) = 0;
    virtual HRESULT Insert(int32_t index, IRasterHistogram* histogram) = 0;
};
// Initially empty. Implements IRasterStatisticsArray, IClone, IPersistStream and IXMLSerialize.
inline constexpr GUID CLSID_RasterStatisticsArray = "{2F5E98E2-87B5-4BDC-AA0B-A38E21B70372}"_guid;
// Initially empty. Implements IRasterHistogramArray, IClone, IPersistStream and IXMLSerialize.
inline constexpr GUID CLSID_RasterHistogramArray  = "{C6173BE6-8C5D-4C9C-97AE-72F337BB3CE4}"_guid;

// Replaces the statistics of a band; null removes them. The dataset stores them when it is refreshed (IRasterDataset3) or closed.
struct IRasterBandEdit : IUnknown {
    static constexpr GUID iid = "{0AB74C4D-7574-440E-B45A-2A36F22C57C8}"_guid;
    virtual HRESULT AlterStatistics(IRasterStatistics* statistics) = 0;
    virtual HRESULT AlterHistogram(IRasterHistogram* histogram) = 0;
};

// Computes the statistics of a whole dataset. Implemented by datasets on files, in memory and in geodatabases.
struct IDatasetStatistics : IUnknown {
    static constexpr GUID iid = "{02BA4A5F-5613-4B44-ADA6-3D6B5395246D}"_guid;
    // Computes and stores statistics and histogram of every band; reserved is ignored.
    virtual HRESULT ComputeStatistics(int32_t reserved) = 0;
};

// Statistics and histogram of one band in one object. Filled by CLSID_StatsCalculator, or value by value with SetUp, Add and Complete.
struct IStatsHistogram : IUnknown {
    static constexpr GUID iid = "{2B9062E8-DF44-4012-A0E4-CF0EFAA21693}"_guid;
    // false in a new object, and when no pixel was valid
    virtual HRESULT get_HasStatistics(VARIANT_BOOL* has) = 0;
    virtual HRESULT get_HasHistogram(VARIANT_BOOL* has) = 0;
    virtual HRESULT get_Minimum(double* minimum) = 0;
    virtual HRESULT get_Maximum(double* maximum) = 0;
    virtual HRESULT get_Mean(double* mean) = 0;
    virtual HRESULT get_StandardDeviation(double* deviation) = 0;
    virtual HRESULT GetStatistics(double* minimum, double* maximum, double* mean, double* deviation) = 0;   // in one call
    virtual HRESULT get_Counts(VARIANT* counts) = 0;                           // VT_ARRAY | VT_R8, a copy; VT_EMPTY without histogram
    virtual HRESULT GetBins(int32_t* count, double* width, double* minimum, double* maximum) = 0;   // outer edges of all bins
    // How many native pixels each counted pixel represents; 1 if all were read. Multiply the counts by this factor.
    virtual HRESULT get_CountScale(double* scale) = 0;
    virtual HRESULT SetUp(int32_t bins, double spacing, double low, double high) = 0;   // low and high: centres of the first and last bin
    // Counts the value in the bin with the nearest centre.
    virtual HRESULT Add(double value, double count) = 0;
    virtual HRESULT Complete() = 0;                                            // creates statistics and histogram
};
// The results of an IStatsHistogram as separate objects, for a band that stores them.
struct IStatsHistogramResult : IUnknown {
    static constexpr GUID iid = "{DBE269BF-6BDE-43F2-9BFB-D90551D7EFE3}"_guid;
    // The live object; null and S_FALSE if there is none.
    virtual HRESULT get_Statistics(IRasterStatistics** statistics) = 0;
    virtual HRESULT get_Histogram(IRasterHistogram** histogram) = 0;
};
// Implements IStatsHistogram, IStatsHistogramResult, IClone, IPersistStream and IXMLSerialize.
inline constexpr GUID CLSID_StatsHistogram = "{BA3027C1-49CA-4788-8B5A-3A6B387DE78C}"_guid;

// Computes statistics and histogram of one band of a raster, from the pixels that the raster shows.
struct IRasterStatsCalculator : IUnknown {
    static constexpr GUID iid = "{04DDBB5F-DBA3-4ACC-8641-43E22E8DE599}"_guid;
    virtual HRESULT Compute(IRaster* raster, int32_t band, IStatsHistogram* result) = 0;
};
// Computes statistics and histogram of a whole band at native size. ignoredValues: a number, an array of numbers, or VT_EMPTY.
struct IRasterBandStatsCalculator : IUnknown {
    static constexpr GUID iid = "{FE12D180-42D3-470B-B6D6-CC1D575CAE04}"_guid;
    virtual HRESULT Compute(IRasterBand* band, VARIANT ignoredValues, int32_t reserved, IStatsHistogram* result) = 0;   // reserved: ignored
};
// Computes statistics and histograms of all bands of a raster. results: an existing IStatsHistogram for each band.
struct IRasterBandsStatsCalculator : IUnknown {
    static constexpr GUID iid = "{5EA490EE-8638-4412-9DF6-1FDA5B9A8937}"_guid;
    virtual HRESULT Compute(IRaster* raster, IArray* results) = 0;
};
// IRasterBandsStatsCalculator under another identifier.
struct IRasterBandsStatsCalculator2 : IUnknown {
    static constexpr GUID iid = "{16CE5BE0-F053-497C-A930-A68204949FEE}"_guid;
    virtual HRESULT Compute(IRaster* raster, IArray* results) = 0;
};
// Computes statistics and histograms of the planes of a block: from `plane` on (-1: from the first), one plane for each entry of `results`.
// One object may be the entry of several planes, which are then counted together.
struct IRasterCalcStatsHistogramImpl : IUnknown {
    static constexpr GUID iid = "{210283DE-338D-43CF-83DB-CE677A4FE699}"_guid;
    virtual HRESULT Compute(IPixelBlock* block, int32_t plane, IArray* results) = 0;
};
// Implements IRasterStatsCalculator, IRasterBandStatsCalculator, IRasterBandsStatsCalculator, IRasterBandsStatsCalculator2 and
// IRasterCalcStatsHistogramImpl. All accept only results of the class CLSID_StatsHistogram.
inline constexpr GUID CLSID_StatsCalculator = "{B6195CBE-DFC1-4797-A4E2-E9DDD408D323}"_guid;

// The distinct values of a band, in ascending order, with their counts.
struct IUniqueValues : IUnknown {
    static constexpr GUID iid = "{B2768AB2-E583-4CCF-831D-36237C2F520A}"_guid;
    virtual HRESULT get_Count(int32_t* count) = 0;
    virtual HRESULT get_Value(int32_t index, VARIANT* value) = 0;              // VT_R8
    virtual HRESULT GetIndex(VARIANT value, int32_t* index) = 0;               // any numeric type; S_FALSE and -1 if it does not occur
    virtual HRESULT get_SmallestValue(int32_t* value) = 0;                     // as an integer, clamped to the range of int32_t
    virtual HRESULT GetValueCount(int32_t index, double* count) = 0;
    virtual HRESULT GetRange(double* smallest, double* largest) = 0;           // S_FALSE if there are no values
    // distinct: the present number of distinct values; may be null
    virtual HRESULT Add(double value, double count, int32_t* distinct) = 0;
};
inline constexpr GUID CLSID_UniqueValues = "{9C81F1C7-792B-467E-AC80-069E4FDF4DEF}"_guid;   // initially empty; also IPersistStream

// Counts the values of a table or a raster.
struct IUniqueValuesBuilder : IUnknown {
    static constexpr GUID iid = "{B065F7F9-C202-466C-B111-F6A89C55AB29}"_guid;
    // valueField, countField: field indexes of the values and their counts. A negative countField counts each row once.
    virtual HRESULT FromTable(ICursor* rows, int32_t valueField, int32_t countField, IUniqueValues* values) = 0;
    virtual HRESULT FromRaster(IRaster* raster, int32_t band, IUniqueValues* values) = 0;
};
inline constexpr GUID CLSID_UniqueValuesBuilder = "{E218975B-E6A0-4EEC-9716-06C10ED2359F}"_guid;

}
