#pragma once
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

// One band of a dataset: its statistics, colours and attribute table. Its pixels are read through IRawPixels.
struct IRasterBand : IUnknown {
    static constexpr GUID iid = "{31E6C041-EC46-11D1-8D21-0000F8780535}"_guid;
    virtual HRESULT HasTable(VARIANT_BOOL* has) = 0;
    virtual HRESULT HasStatistics(VARIANT_BOOL* has) = 0;
    virtual HRESULT HasColormap(VARIANT_BOOL* has) = 0;
    virtual HRESULT get_Statistics(IRasterStatistics** statistics) = 0;        // null and S_OK when there are none
    virtual HRESULT get_Histogram(IRasterHistogram** histogram) = 0;
    virtual HRESULT get_Colormap(IRasterColormap** colormap) = 0;
    virtual HRESULT get_AttributeTable(ITable** table) = 0;
    virtual HRESULT get_ContrastTable(IUnknown** table) = 0;                   // E_FAIL
    virtual HRESULT put_ContrastTable(IUnknown* table) = 0;                    // E_FAIL
    virtual HRESULT get_DescriptorTable(IUnknown** table) = 0;                 // E_FAIL
    virtual HRESULT get_ClassNames(IStringArray** names) = 0;                  // of the colormap
    virtual HRESULT get_RasterDataset(IRasterDataset** dataset) = 0;           // never null for a band of a stored dataset
    virtual HRESULT get_RepresentationType(rstRepresentationType* type) = 0;
    virtual HRESULT put_RepresentationType(rstRepresentationType type) = 0;
    virtual HRESULT get_Bandname(BSTR* name) = 0;
    virtual HRESULT put_DirectlyOpened(VARIANT_BOOL direct) = 0;               // stored but not used by this library
    virtual HRESULT get_DirectlyOpened(VARIANT_BOOL* direct) = 0;
};

// Methods of bands that the library uses besides IRasterBand.
struct IRasterBandImpl : IUnknown {
    static constexpr GUID iid = "{C86BCE16-FAB5-429D-AFC8-6B706804577E}"_guid;
    virtual HRESULT HasHistogram(VARIANT_BOOL* has) = 0;
    virtual HRESULT Refresh() = 0;                                             // does nothing here: refresh the dataset instead
    virtual HRESULT CreateStatistics(IRasterStatistics** statistics) = 0;      // a new, empty object; the band does not keep it
    virtual HRESULT get_DisplayName(BSTR* name) = 0;
    virtual HRESULT put_DisplayName(BSTR name) = 0;
    virtual HRESULT HasUniqueValues(VARIANT_BOOL* has) = 0;
    // Counts the values from the attribute table, or in all pixels if there is none.
    virtual HRESULT ComputeUniqueValues(IUniqueValues** values) = 0;
    virtual HRESULT get_BandIndex(int32_t* index) = 0;
    virtual HRESULT get_StatsHistogram(IStatsHistogram** estimate) = 0;        // an estimate, separate from the band's own statistics
    virtual HRESULT putref_StatsHistogram(IUnknown* estimate) = 0;
    virtual HRESULT ComputeNoDataValue(VARIANT* value) = 0;                    // the band's own, or an unlikely value, such as 256
    virtual HRESULT get_AnalysisStatsHistogram(IStatsHistogram** estimate) = 0;   // stored but not used by this library
    virtual HRESULT putref_AnalysisStatsHistogram(IUnknown* estimate) = 0;
};

// Two polygons that programs may store with a band. Reading pixels ignores them.
struct IRasterMaskPrivate : IUnknown {
    static constexpr GUID iid = "{51033626-62D9-4DAE-ADE2-892314C21862}"_guid;
    virtual HRESULT putref_Mask(IPolygon* mask) = 0;
    virtual HRESULT get_Mask(IPolygon** mask) = 0;                             // null and E_FAIL when there is none
    virtual HRESULT putref_Domain(IPolygon* domain) = 0;
    virtual HRESULT get_Domain(IPolygon** domain) = 0;
};

// A band of a dataset that caches the output of a function. Not implemented in this library.
struct ICachedBand : IUnknown {
    static constexpr GUID iid = "{04FAE23E-7BB5-4FAC-993A-20BB720AB34C}"_guid;
    virtual HRESULT put_RasterInfo(IRasterInfo* info) = 0;                     // called once the cache is filled
};

}
