#pragma once
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

struct IRasterStatistics : IUnknown {                                          // of one band
    static constexpr GUID iid = "{7E7E6103-FA34-11D1-8D22-0000F8780535}"_guid;
    virtual HRESULT get_Minimum(double* minimum) = 0;
    virtual HRESULT put_Minimum(double minimum) = 0;
    virtual HRESULT get_Maximum(double* maximum) = 0;
    virtual HRESULT put_Maximum(double maximum) = 0;
    virtual HRESULT get_Mean(double* mean) = 0;
    virtual HRESULT put_Mean(double mean) = 0;
    virtual HRESULT get_StandardDeviation(double* deviation) = 0;              // below 0: not known
    virtual HRESULT put_StandardDeviation(double deviation) = 0;
    virtual HRESULT get_IgnoredValues(VARIANT* values) = 0;                    // a number or an array; VT_EMPTY: none
    virtual HRESULT put_IgnoredValues(VARIANT values) = 0;
    // only valid statistics are copied, merged or used as a display range. Unless put: true while the maximum is not below the minimum
    virtual HRESULT get_IsValid(VARIANT_BOOL* valid) = 0;
    // the "further setting", -1: put by those who know only the value range
    virtual HRESULT put_IsValid(VARIANT_BOOL valid) = 0;
    virtual HRESULT get_SkipFactorX(int32_t* factor) = 0;                      // columns behind one that was read
    virtual HRESULT put_SkipFactorX(int32_t factor) = 0;                       // below 1: E_INVALIDARG
    virtual HRESULT get_SkipFactorY(int32_t* factor) = 0;
    virtual HRESULT put_SkipFactorY(int32_t factor) = 0;
};
// Raster statistics. At birth: minimum 0, maximum -1, mean 0, deviation -1, no ignored values, so not valid; factors 1. Adds IClone,
// IPersistStream, IXMLSerialize.
inline constexpr GUID CLSID_RasterStatistics = "{8446EB83-3251-4F20-8B79-1D5421E39D4A}"_guid;

struct IRasterHistogram : IUnknown {
    static constexpr GUID iid = "{2EA05319-6F1C-42DB-9F2F-9A0F877934F5}"_guid;
    virtual HRESULT get_Counts(VARIANT* counts) = 0;                           // VT_ARRAY | VT_R8, a copy; VT_EMPTY before there are bins
    virtual HRESULT GetBin(double value, int32_t* bin) = 0;                    // that holds the value; limited to the bins
};
// Second interface of a histogram object.
struct IRasterHistogram2 : IUnknown {
    static constexpr GUID iid = "{4F2176E6-A2B9-4EC1-945F-8B7B0D0F35AF}"_guid;
    virtual HRESULT GetBins(int32_t* count, double* minimum, double* maximum) = 0;            // outer edges of the first and last bin
    // VT_ARRAY | VT_R8, copied; fills a new object
    virtual HRESULT SetBins(int32_t count, double minimum, double maximum, VARIANT counts) = 0;
    // the same from plain numbers; reserved: null
    virtual HRESULT Define(int32_t count, double minimum, double maximum, IUnknown* reserved, const double* counts) = 0;
    // the two integer settings: only bins from the first to the last, both included,
    virtual HRESULT put_FirstBin(int32_t bin) = 0;
    // take part in the cuts. 0 and count - 1 after SetBins; callers put 2 or 3, and count minus 2, 3 or 5
    virtual HRESULT put_LastBin(int32_t bin) = 0;
    // centres of the bins that cut these shares off the two ends;
    virtual HRESULT GetValuesAt(double lowPercent, double highPercent, double* low, double* high) = 0;
};                                                                             // 2.2e-16 percent gives the lowest and highest value present
// Bin-range object of a histogram: answered by the histogram itself, also for bins of unequal width of other makers.
struct IHistogramBinRanges : IUnknown {
    static constexpr GUID iid = "{3B96E037-2F98-4B60-9731-A829E2A8A355}"_guid;
    virtual HRESULT get_Count(int32_t* bins) = 0;
    virtual HRESULT GetRange(int32_t bin, double* low, double* high) = 0;
};
// New histogram object. Answers the three above, IClone, IPersistStream, IXMLSerialize. Empty until its bins are set.
inline constexpr GUID CLSID_RasterHistogram = "{FC9FB36B-F6AD-4F9A-91FE-5C38BF4E845B}"_guid;

// One entry a band, or a raster. Remove, then Insert, replaces an entry. An index past the end: Remove answers S_FALSE, Insert fills the
// gap with null entries (bands store their statistics in any order). Null may be added, too: a band without statistics.
struct IRasterStatisticsArray : IUnknown {
    static constexpr GUID iid = "{A5FC656A-1A54-4CFE-A663-FCAAD164E6AD}"_guid;
    virtual HRESULT get_Count(int32_t* count) = 0;
    virtual HRESULT get_Element(int32_t index, IRasterStatistics** statistics) = 0;   // null, S_OK for a null entry; E_INVALIDARG outside
    virtual HRESULT Remove(int32_t index) = 0;
    virtual HRESULT Add(IRasterStatistics* statistics) = 0;
    virtual HRESULT Insert(int32_t index, IRasterStatistics* statistics) = 0;
};
struct IRasterHistogramArray : IUnknown {                                      // the same with histograms
    static constexpr GUID iid = "{55AECCF5-B4D9-4E69-AF51-76327E50F3E2}"_guid;
    virtual HRESULT get_Count(int32_t* count) = 0;
    virtual HRESULT get_Element(int32_t index, IRasterHistogram** histogram) = 0;
    virtual HRESULT Remove(int32_t index) = 0;
    virtual HRESULT Add(IRasterHistogram* histogram) = 0;
    virtual HRESULT Insert(int32_t index, IRasterHistogram* histogram) = 0;
};
// Statistics collection (statistics list, statistics array object) and histogram collection (histogram array object): empty at birth;
// IClone, IPersistStream, IXMLSerialize.
inline constexpr GUID CLSID_RasterStatisticsArray = "{2F5E98E2-87B5-4BDC-AA0B-A38E21B70372}"_guid;
inline constexpr GUID CLSID_RasterHistogramArray  = "{C6173BE6-8C5D-4C9C-97AE-72F337BB3CE4}"_guid;

// Band statistics edit interface. Not among the band base's own interfaces: each concrete band adds
// it and hands both calls to the base's virtual AlterStatistics and AlterHistogram.
struct IRasterBandEdit : IUnknown {
    static constexpr GUID iid = "{0AB74C4D-7574-440E-B45A-2A36F22C57C8}"_guid;
    virtual HRESULT AlterStatistics(IRasterStatistics* statistics) = 0;        // stores the object as the band's statistics
    virtual HRESULT AlterHistogram(IRasterHistogram* histogram) = 0;
};

// Statistics interface of a raster dataset; answered by file and in-memory datasets.
struct IDatasetStatistics : IUnknown {
    static constexpr GUID iid = "{02BA4A5F-5613-4B44-ADA6-3D6B5395246D}"_guid;
    // computes and stores statistics and histogram of every band, at the end of a save
    virtual HRESULT ComputeStatistics(int32_t reserved) = 0;
};

// Statistics and histogram of one band in one object; bands hold it as their estimate, functions hand it to their host.
struct IStatsHistogram : IUnknown {
    static constexpr GUID iid = "{2B9062E8-DF44-4012-A0E4-CF0EFAA21693}"_guid;
    // both false in a new object; false also when no pixel was valid
    virtual HRESULT get_HasStatistics(VARIANT_BOOL* has) = 0;
    virtual HRESULT get_HasHistogram(VARIANT_BOOL* has) = 0;
    virtual HRESULT get_Minimum(double* minimum) = 0;
    virtual HRESULT get_Maximum(double* maximum) = 0;
    virtual HRESULT get_Mean(double* mean) = 0;
    virtual HRESULT get_StandardDeviation(double* deviation) = 0;
    virtual HRESULT GetStatistics(double* minimum, double* maximum, double* mean, double* deviation) = 0;   // in one call
    virtual HRESULT get_Counts(VARIANT* counts) = 0;                           // VT_ARRAY | VT_R8, a copy; VT_EMPTY without histogram
    // Bin layout and count scale.
    virtual HRESULT GetBins(int32_t* count, double* width, double* minimum, double* maximum) = 0;   // outer edges
    // multiplies every count: pixels behind one that was read; 1.0 when all were
    virtual HRESULT get_CountScale(double* scale) = 0;
    // Accumulating: set up, add, complete.
    virtual HRESULT SetUp(int32_t bins, double spacing, double low, double high) = 0;   // low and high: CENTRES of the first and last bin
    // a value on a bin centre belongs to that bin; one outside to the nearest
    virtual HRESULT Add(double value, double count) = 0;
    virtual HRESULT Complete() = 0;                                            // statistics and histogram are there
};
// Statistics-histogram result interface; bands take either interface for the object.
struct IStatsHistogramResult : IUnknown {
    static constexpr GUID iid = "{DBE269BF-6BDE-43F2-9BFB-D90551D7EFE3}"_guid;
    // the same object each time; null, S_FALSE when there are none
    virtual HRESULT get_Statistics(IRasterStatistics** statistics) = 0;
    virtual HRESULT get_Histogram(IRasterHistogram** histogram) = 0;
};
// Statistics-histogram object, statistics-and-histogram accumulator. Answers both, IClone, IPersistStream, IXMLSerialize.
inline constexpr GUID CLSID_StatsHistogram = "{BA3027C1-49CA-4788-8B5A-3A6B387DE78C}"_guid;

struct IRasterStatsCalculator : IUnknown {                                     // statistics calculator access, one-band form
    static constexpr GUID iid = "{04DDBB5F-DBA3-4ACC-8641-43E22E8DE599}"_guid;
    virtual HRESULT Compute(IRaster* raster, int32_t band, IStatsHistogram* result) = 0;
};
struct IRasterBandStatsCalculator : IUnknown {                                 // band form: the whole band at native size
    static constexpr GUID iid = "{FE12D180-42D3-470B-B6D6-CC1D575CAE04}"_guid;
    virtual HRESULT Compute(IRasterBand* band, VARIANT ignoredValues, int32_t reserved, IStatsHistogram* result) = 0;   // VT_EMPTY, -1
};
struct IRasterBandsStatsCalculator : IUnknown {                                // all-band form: one IStatsHistogram a band
    static constexpr GUID iid = "{5EA490EE-8638-4412-9DF6-1FDA5B9A8937}"_guid;
    virtual HRESULT Compute(IRaster* raster, IArray* results) = 0;
};
struct IRasterBandsStatsCalculator2 : IUnknown {                               // the same; callers run it once more for histograms
    static constexpr GUID iid = "{16CE5BE0-F053-497C-A930-A68204949FEE}"_guid;
    virtual HRESULT Compute(IRaster* raster, IArray* results) = 0;
};
struct IRasterCalcStatsHistogramImpl : IUnknown {                              // over pixel blocks
    static constexpr GUID iid = "{210283DE-338D-43CF-83DB-CE677A4FE699}"_guid;
    // plane -1: all, one entry a plane; an object that stands for several accumulates them
    virtual HRESULT Compute(IPixelBlock* block, int32_t plane, IArray* results) = 0;
};
// statistics calculator object; answers all five
inline constexpr GUID CLSID_StatsCalculator = "{B6195CBE-DFC1-4797-A4E2-E9DDD408D323}"_guid;

struct IUniqueValues : IUnknown {                                              // distinct cell values with their counts, ascending
    static constexpr GUID iid = "{B2768AB2-E583-4CCF-831D-36237C2F520A}"_guid;
    virtual HRESULT get_Count(int32_t* count) = 0;                             // of distinct values
    virtual HRESULT get_Value(int32_t index, VARIANT* value) = 0;              // VT_R8
    virtual HRESULT GetIndex(VARIANT value, int32_t* index) = 0;               // S_OK when present, else S_FALSE and -1; any numeric type
    virtual HRESULT get_SmallestValue(int32_t* value) = 0;                     // saturated
    virtual HRESULT GetValueCount(int32_t index, double* count) = 0;           // counts interface
    virtual HRESULT GetRange(double* smallest, double* largest) = 0;           // range interface; S_FALSE when empty
    // collector: how many distinct values it holds now; distinct may be null
    virtual HRESULT Add(double value, double count, int32_t* distinct) = 0;
};
inline constexpr GUID CLSID_UniqueValues = "{9C81F1C7-792B-467E-AC80-069E4FDF4DEF}"_guid;          // empty at birth; IPersistStream

struct IUniqueValuesBuilder : IUnknown {                                       // unique-values builder access
    static constexpr GUID iid = "{B065F7F9-C202-466C-B111-F6A89C55AB29}"_guid;
    virtual HRESULT FromTable(ICursor* rows, int32_t valueField, int32_t countField, IUniqueValues* values) = 0;
    virtual HRESULT FromRaster(IRaster* raster, int32_t band, IUniqueValues* values) = 0;   // counts the valid pixels
};
inline constexpr GUID CLSID_UniqueValuesBuilder = "{E218975B-E6A0-4EEC-9716-06C10ED2359F}"_guid;

}
