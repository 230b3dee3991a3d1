#pragma once
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

// Properties of the products of one sensor.
struct IRasterType : IUnknown {
    static constexpr GUID iid = "{B2E3F2D4-5182-4299-AFF5-41E5C9017D4F}"_guid;
    // MsToPanWeightsIHS, MsToPanWeightsBrovey, MsToPanWeightsNorv, MsToPanWeightsGramSchmidt: a string, numbers separated by spaces
    // BandProperties: an IArray of IPropertySet with BandName, WavelengthMin, WavelengthMax, DatasetTag
    // BandDefinitionKeyword, BandDefinitionFriendlyName: strings
    virtual HRESULT get_PropertySet(IPropertySet** properties) = 0;
};

// Implements IRasterTypeName and IName, whose Open returns the IRasterType, and fails for an unknown name.
inline constexpr GUID CLSID_RasterTypeName = "{507E980B-D338-4636-A729-A939BFCAA124}"_guid;

// The name of a raster type.
struct IRasterTypeName : IUnknown {
    static constexpr GUID iid = "{3DE899F9-7C59-4D03-9AFA-5F526398A6B5}"_guid;
    virtual HRESULT put_Name(BSTR name) = 0;
};

// Implements IRasterTypeEnvironment.
inline constexpr GUID CLSID_RasterTypeEnvironment = "{83948533-756F-47DB-BE41-AA2987C2F40F}"_guid;

// The known raster types: one for each JSON file in the installation's folder Resources/Raster/Types, with the name of the file.
struct IRasterTypeEnvironment : IUnknown {
    static constexpr GUID iid = "{8048A07E-A363-4094-8BDB-C30449F0699F}"_guid;
    virtual HRESULT get_RasterTypeNames(IStringArray** names) = 0;
    // Maps other names of raster types to the names that get_RasterTypeNames returns.
    virtual HRESULT get_KeywordAliases(IPropertySet** aliases) = 0;
};

// Implements IScientificRasterTypes.
inline constexpr GUID CLSID_ScientificRasterTypes = "{34B6B89A-DF91-466F-B949-6134B78D0B55}"_guid;

// The types that read multidimensional data: netCDF, HDF, GRIB, Zarr.
struct IScientificRasterTypes : IUnknown {
    static constexpr GUID iid = "{09589E9A-1A98-4D99-8AFC-18CB6400273A}"_guid;
    virtual HRESULT get_Types(IArray** types) = 0;                             // each an IScientificRasterType
};

// A type that reads multidimensional data.
struct IScientificRasterType : IUnknown {
    static constexpr GUID iid = "{9E138068-E454-4002-BD5B-456BD5747043}"_guid;
    virtual HRESULT get_Name(BSTR* name) = 0;
    virtual HRESULT get_FileFilter(BSTR* filter) = 0;                          // extensions with their dots: ".nc;.nc4"
    // path: VT_BSTR. False, with S_OK, if the file does not exist, has another extension, or is not recognised by any reader.
    virtual HRESULT IsDataSource(VARIANT path, VARIANT_BOOL* is) = 0;
};

// Implements IRasterQueryParser.
inline constexpr GUID CLSID_RasterQueryParser = "{85B049A3-6359-4CE2-AF5B-4B86DF114CE9}"_guid;

// Selects rows of a table by conditions on their rasters, such as "BandCount = 3". The query is the property "_raster_query" of a query
// filter.
struct IRasterQueryParser : IUnknown {
    static constexpr GUID iid = "{98B14060-5591-4005-9289-B0780A8CCC02}"_guid;
    // E_INVALIDARG if the query cannot be parsed: Test then returns S_FALSE for every raster.
    virtual HRESULT Parse(BSTR query) = 0;
    virtual HRESULT Test(IUnknown* raster) = 0;                                // S_OK if the raster meets the query
};

}
