#include "paths/ScopedDataSources.h"

inline namespace tessarin {

namespace RasterUtil {

bool CanMemoize(IUnknown* object) {
    const auto properties = query<IRasterKeyProperties>(object);
    Variant value;
    if (!properties || properties->GetProperty(L"Memoization"_bstr, &value) != S_OK || !value.IsInteger()) return true;
    return static_cast<uint64_t>(value) != 0;
}

ScopedDataSourceMemoization::ScopedDataSourceMemoization() {
    const auto context = createObject<IDataSourceContext>(CLSID_DataSourceContext);
    ComPtr<IDataSourceCache> cache;
    if (!context || FAILED(context->get_Cache(&cache)) || cache) return;  // an outer scope has one
    cache = createObject<IDataSourceCache>(CLSID_DataSourceCache);
    if (!cache) return;
    cache->put_Limit(10);
    installed = SUCCEEDED(context->putref_Cache(cache.get()));
}

ScopedDataSourceMemoization::~ScopedDataSourceMemoization() {
    const auto context = installed ? createObject<IDataSourceContext>(CLSID_DataSourceContext) : nullptr;
    if (!context) return;
    ComPtr<IDataSourceCache> cache;
    context->get_Cache(&cache);
    if (cache) cache->Clear();
    context->putref_Cache(nullptr);
}

ScopedWorkingDirectory::ScopedWorkingDirectory(const wchar_t* folder) : previous(GetCurrentDirectoryW()) { SetCurrentDirectoryW(folder); }

ScopedWorkingDirectory::~ScopedWorkingDirectory() {
    if (!previous.IsEmpty()) SetCurrentDirectoryW(previous);
}

struct ImageViewInstaller::Rule {
    ComPtr<IFIDSet> ids;
    VARIANT_BOOL ascending = VARIANT_TRUE, footprintsOnly = VARIANT_FALSE, overviewsOnly = VARIANT_FALSE;
    ComPtr<IUnknown> viewpoint, areaFilter, dimensionFilter;
    BString orderField, whereClause, lockedItems;
    int32_t orderMethod = 0, mosaicOperator = 1, maximumItems = 20;
    Variant orderBase;

    explicit Rule(IMosaicFunction* mosaic) {
        mosaic->get_SelectedIds(&ids);
        mosaic->get_Ascending(&ascending);
        mosaic->get_Viewpoint(&viewpoint);
        mosaic->get_OrderField(&orderField);
        mosaic->get_WhereClause(&whereClause);
        mosaic->get_OrderMethod(&orderMethod);
        mosaic->get_OrderBase(&orderBase);
        mosaic->get_LockedItems(&lockedItems);
        mosaic->get_Operator(&mosaicOperator);
        mosaic->get_FootprintsOnly(&footprintsOnly);
        mosaic->get_MaximumItems(&maximumItems);
        mosaic->get_OverviewsOnly(&overviewsOnly);
        if (const auto filters = query<IMosaicFunction2>(mosaic)) {
            filters->get_AreaFilter(&areaFilter);
            filters->get_DimensionFilter(&dimensionFilter);
        }
    }
    void putBack(IMosaicFunction* mosaic) const {
        mosaic->put_SelectedIds(ids.get());
        mosaic->put_Ascending(ascending);
        mosaic->put_Viewpoint(viewpoint.get());
        mosaic->put_OrderField(orderField);
        mosaic->put_WhereClause(whereClause);
        mosaic->put_OrderMethod(orderMethod);
        mosaic->put_OrderBase(orderBase);
        mosaic->put_LockedItems(lockedItems);
        mosaic->put_Operator(mosaicOperator);
        mosaic->put_FootprintsOnly(footprintsOnly);
        mosaic->put_MaximumItems(maximumItems);
        mosaic->put_OverviewsOnly(overviewsOnly);
        if (const auto filters = query<IMosaicFunction2>(mosaic)) {
            filters->put_AreaFilter(areaFilter.get());
            filters->put_DimensionFilter(dimensionFilter.get());
        }
    }
};

ImageViewInstaller::ImageViewInstaller(IBasicImageView* view, IMosaicFunction* mosaic) : mosaic(mosaic), view(view) {
    if (!mosaic) return;
    saved = std::make_unique<Rule>(mosaic);
    if (!view) return;
    Variant selectedIds;
    view->GetProperty(L"MosaicRule.FIDs"_bstr, &selectedIds);
    mosaic->put_SelectedIds(query<IFIDSet>(selectedIds.Object()).get());
}

ImageViewInstaller::~ImageViewInstaller() {
    if (!saved) return;
    ComPtr<IErrorInfo> error;  // is restored, since restoring the rule may change it
    GetErrorInfo(0, &error);
    saved->putBack(mosaic.get());
    SetErrorInfo(0, error.get());
}

ScratchFileHelper::~ScratchFileHelper() { Clear(); }

void ScratchFileHelper::Clear() {
    const String text = path.Text();
    if (text.Length() > 4) {  // never a root
        if (path.IsDirectory()) File::DeleteDirectory(text);
        else FileSystemUtil::DeleteFileW(text);
    }
    path.Clear();
}

CreateRasterHelper::~CreateRasterHelper() {
    if (const auto helper = query<IImageCoordinateSystemHelper>(imageCoordinates)) helper->put_Enabled(VARIANT_FALSE);
}

HRESULT CreateRasterHelper::CreateRaster(IRasterDataset* dataset, bool imageSpace, IRaster** raster) {
    const auto source = query<IRasterDataset2>(dataset);
    if (!source) return E_INVALIDARG;
    if (!raster) return E_POINTER;
    if (const auto helper = imageSpace ? createObject<IImageCoordinateSystemHelper>(CLSID_ImageCoordinateSystemHelper) : nullptr) {
        ComPtr<ISpatialReference> reference;
        helper->put_IncludePlainImages(VARIANT_FALSE);
        helper->putref_RasterDataset(dataset);
        if (helper->get_SpatialReference(&reference) == S_OK && reference) {
            helper->put_Enabled(VARIANT_TRUE);
            imageCoordinates = helper;
            RETURN_IF_FAILED(source->CreateFullRaster(raster));
            return helper->putref_Raster(*raster);
        }
    }
    imageCoordinates.reset();
    return source->CreateFullRaster(raster);
}

}

}
