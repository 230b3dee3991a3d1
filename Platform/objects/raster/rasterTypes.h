#pragma once
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

// Describes the products of a sensor.
struct IRasterType : IUnknown {
    static constexpr GUID iid = "{B2E3F2D4-5182-4299-AFF5-41E5C9017D4F}"_guid;
    virtual HRESULT get_PropertySet(IPropertySet** properties) = 0;
    // MsToPanWeightsIHS, MsToPanWeightsBrovey, MsToPanWeightsNorv, MsToPanWeightsGramSchmidt: text, numbers separated by blanks
    // BandProperties: IArray of IPropertySet with BandName, WavelengthMin, WavelengthMax, DatasetTag
    // BandDefinitionKeyword, BandDefinitionFriendlyName: text
};

// Raster type name object: put the name, then IName::Open gives an IRasterType; an unknown name fails to open.
inline constexpr GUID CLSID_RasterTypeName = "{507E980B-D338-4636-A729-A939BFCAA124}"_guid;

struct IRasterTypeName : IUnknown {
    static constexpr GUID iid = "{3DE899F9-7C59-4D03-9AFA-5F526398A6B5}"_guid;
    virtual HRESULT put_Name(BSTR name) = 0;
};

// Raster type environment object.
inline constexpr GUID CLSID_RasterTypeEnvironment = "{83948533-756F-47DB-BE41-AA2987C2F40F}"_guid;

struct IRasterTypeEnvironment : IUnknown {
    static constexpr GUID iid = "{8048A07E-A363-4094-8BDB-C30449F0699F}"_guid;
    virtual HRESULT get_RasterTypeNames(IStringArray** names) = 0;
    // keyword to the raster type or band combination to look up instead
    virtual HRESULT get_KeywordAliases(IPropertySet** aliases) = 0;
};

// Scientific raster type catalogue: the types that read multidimensional data (netCDF, HDF, GRIB, Zarr).
inline constexpr GUID CLSID_ScientificRasterTypes = "{34B6B89A-DF91-466F-B949-6134B78D0B55}"_guid;

struct IScientificRasterTypes : IUnknown {
    static constexpr GUID iid = "{09589E9A-1A98-4D99-8AFC-18CB6400273A}"_guid;
    virtual HRESULT get_Types(IArray** types) = 0;                             // of IScientificRasterType
};

struct IScientificRasterType : IUnknown {
    static constexpr GUID iid = "{9E138068-E454-4002-BD5B-456BD5747043}"_guid;
    virtual HRESULT get_Name(BSTR* name) = 0;
    virtual HRESULT get_FileFilter(BSTR* filter) = 0;                          // lists extensions with their dots: ".nc;.nc4"
    virtual HRESULT IsDataSource(VARIANT path, VARIANT_BOOL* is) = 0;          // path VT_BSTR; S_OK with true: the type reads the dataset
};

// Raster query parser object: the "_raster_query" text of a query filter, tested on the rasters of a table's rows.
inline constexpr GUID CLSID_RasterQueryParser = "{85B049A3-6359-4CE2-AF5B-4B86DF114CE9}"_guid;

struct IRasterQueryParser : IUnknown {
    static constexpr GUID iid = "{98B14060-5591-4005-9289-B0780A8CCC02}"_guid;
    // the verdict is not looked at: after a text that does not parse, Test accepts nothing
    virtual HRESULT Parse(BSTR query) = 0;
    virtual HRESULT Test(IUnknown* raster) = 0;                                // S_OK accepts; any other code drops the row
};

}
