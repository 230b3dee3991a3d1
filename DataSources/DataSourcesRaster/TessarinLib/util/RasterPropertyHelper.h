// Saving and restoring properties of rasters, and operations on property sets.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

enum : int32_t {
    saveRasterPixelType = 1,
    saveRasterNoData = 2,
    saveRasterGrid = 4,
    saveRasterMultidimensional = 32,
    saveRasterXform = 64,
    saveRasterAll = -1
};

// Saves properties of a raster and restores them at the end of the scope. mask: the properties to save, such as saveRasterGrid.
class TESSARIN_API RasterPropertyHelper {
public:
    RasterPropertyHelper(IRasterProps* properties, int32_t mask);
    RasterPropertyHelper(IRaster* raster, int32_t mask);
    virtual ~RasterPropertyHelper();
    RasterPropertyHelper(const RasterPropertyHelper&) = default;  // every copy restores the properties
    RasterPropertyHelper& operator=(const RasterPropertyHelper&) = default;
    RasterPropertyHelper& operator=(IRaster* raster);  // discards what was saved without restoring it, and saves all of this raster

    HRESULT Save(IRasterProps* properties, int32_t mask);
    HRESULT Restore();
private:
    HRESULT Init(IRasterProps* properties, int32_t mask);
    ComPtr<IRasterProps> properties;
    ComPtr<IEnvelope> extent;
    ComPtr<ISpatialReference> reference;
    int32_t width = 0, height = 0;
    rstPixelType pixelType = rstPixelUnknown;
    Variant noData;
    ComPtr<IMultidimensionalDefinition> definition;
    ComPtr<IGeodataXform> xform;
    ComPtr<IPixelFilter> pixelFilter;
    int32_t mask = 0;
};

// Can be combined. norvMergeKeepExisting keeps nothing: properties that are in both sets are removed from the target.
enum _norvPropertySetMergeOptions : int32_t { norvMergeEmptyValues = 1, norvMergeKeepExisting = 2 };
// A name becomes prefix.name.suffix, with all occurrences of the string `remove` deleted from the name.
TESSARIN_API HRESULT MergePropertySets(IPropertySet* source, IPropertySet* target, _norvPropertySetMergeOptions options,
                                       const wchar_t* prefix, const wchar_t* suffix, const wchar_t* remove);
// names: comma-separated.
TESSARIN_API HRESULT CopyProperties(IPropertySet* source, IPropertySet* target, const wchar_t* names, bool overwrite);
TESSARIN_API bool IsPropEnabled(IPropertySet* properties, const wchar_t* name);  // whether it is the string "true"

}
