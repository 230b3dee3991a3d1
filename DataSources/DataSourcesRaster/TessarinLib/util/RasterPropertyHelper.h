// Properties of rasters for a scope, and sets of properties.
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

// Keeps properties of a raster and puts them back at the end of the scope. mask: which ones, such as saveRasterGrid.
class TESSARIN_API RasterPropertyHelper {
public:
    RasterPropertyHelper(IRasterProps* properties, int32_t mask);
    RasterPropertyHelper(IRaster* raster, int32_t mask);
    virtual ~RasterPropertyHelper();
    RasterPropertyHelper(const RasterPropertyHelper&) = default;  // every copy puts the properties back
    RasterPropertyHelper& operator=(const RasterPropertyHelper&) = default;
    RasterPropertyHelper& operator=(IRaster* raster);  // lets go of what it held and saves everything of this one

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

// Can be combined. norvMergeKeepExisting keeps nothing: what both sets hold goes from the target.
enum _norvPropertySetMergeOptions : int32_t { norvMergeEmptyValues = 1, norvMergeKeepExisting = 2 };
// A name becomes prefix.name.suffix, without the text `remove` wherever that stands in it.
TESSARIN_API HRESULT MergePropertySets(IPropertySet* source, IPropertySet* target, _norvPropertySetMergeOptions options,
                                       const wchar_t* prefix, const wchar_t* suffix, const wchar_t* remove);
// names: with commas between them.
TESSARIN_API HRESULT CopyProperties(IPropertySet* source, IPropertySet* target, const wchar_t* names, bool overwrite);
TESSARIN_API bool IsPropEnabled(IPropertySet* properties, const wchar_t* name);  // whether it is the text "true"

}
