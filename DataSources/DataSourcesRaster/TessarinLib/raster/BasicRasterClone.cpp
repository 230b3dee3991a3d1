// Copying properties from one raster to another.
#include "raster/BasicRaster.h"
#include "raster/BasicRasterHelpers.h"

inline namespace tessarin {

using namespace rasterobject;

// The copy is a new raster that takes everything over in Assign. The output is set to null first,
// so it is defined if the creation fails.
HRESULT BasicRaster::Clone(IClone** result) {
    RETURN_IF_FAILED(answer(nullptr, result));
    ComPtr<IClone> copy;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_Raster, copy));
    copy->Assign(this);
    return copy.copyTo(result);
}

HRESULT BasicRaster::IsEqual(IClone* other, VARIANT_BOOL* equal) { return IsIdentical(other, equal); }

// Rasters are compared by identity, not by content, so even a fresh clone is unequal to its
// original. S_FALSE counts as success in COM, so callers have to look at the flag or compare with
// S_OK.
HRESULT BasicRaster::IsIdentical(IClone* other, VARIANT_BOOL* identical) {
    if (!identical) return E_POINTER;
    const bool same = sameObject(other, static_cast<IClone*>(this));
    *identical = same ? VARIANT_TRUE : VARIANT_FALSE;
    return same ? S_OK : S_FALSE;
}

// The bands come first and the properties after them, so that the settings of the source replace
// whatever Clear and AppendBands leave behind. Each interface is queried separately: a source that
// lacks one just leaves those settings as they are.
HRESULT BasicRaster::Assign(IClone* source) {
    const auto sourceBands = query<IRasterBandCollection>(source);
    if (!sourceBands) return E_INVALIDARG;
    // This has to precede Clear, which would otherwise empty the source too.
    if (sameObject(source, static_cast<IClone*>(this))) return S_OK;
    Clear();
    AppendBands(sourceBands.get());

    if (auto properties = query<IRasterProps>(source)) {
        properties->get_Width(&width);
        properties->get_Height(&height);
        properties->get_PixelType(&pixelType);
        properties->get_Extent(&extent);
        Variant value;
        // An empty value means that the source has none, so nothing is set.
        if (SUCCEEDED(properties->get_NoDataValue(value.Out())) && !value.IsEmpty()) put_NoDataValue(value);
    }
    if (auto raster = query<IRaster>(source)) raster->get_ResampleMethod(&resampleMethod);
    if (auto operation = query<IPixelOperation>(source)) {
        operation->get_PixelFilter(&pixelFilter);
        // Preparing such a filter for one raster would spoil it for the other.
        ComPtr<IPixelFilter> filterCopy;
        // Filters without preparation are shared by both rasters, and so is one that cannot be
        // cloned.
        if (query<IPixelFilterPreparation>(pixelFilter) && SUCCEEDED(CloneAs<IPixelFilter>(pixelFilter.get(), &filterCopy)) && filterCopy)
            pixelFilter = filterCopy;
    }
    if (auto raster = query<IRaster2>(source)) {
        raster->get_GeodataXform(&geodataXform);
        raster->get_GeoTransformations(&geoTransformations);
        // Whether a colormap or table was set explicitly is read from the fields, which needs the
        // concrete class. For a source of another class the colormap counts as not set, but the
        // table as set.
        const auto* basicRaster = dynamic_cast<BasicRaster*>(source);
        raster->get_Colormap(&colormap);
        colormapSet = basicRaster && basicRaster->colormapSet;
        tableSet = !basicRaster || basicRaster->tableSet;
        // A table that was not set belongs to the band, and FindTable gets it from there when
        // asked.
        if (tableSet) raster->get_AttributeTable(&attributeTable);
    }
    ComPtr<IPropertySet> settings;
    const auto switches = query<IRasterPrivate>(source);
    // Only S_OK will do, as S_FALSE would also pass a test for success. The transformer has to be
    // initialized before it can take the settings.
    if (switches && switches->get_RasterXFormerProps(&settings) == S_OK && settings && SUCCEEDED(InitializeXformer())) {
        Variant tolerance, resampler;
        settings->GetProperty(L"ApproximationTolerance"_bstr, tolerance.Out());
        settings->GetProperty(L"PixelResampler"_bstr, resampler.Out());
        // The variant's type decides which member of its union may be read; a property of another
        // type, or one that was not found, is skipped.
        if (tolerance.vt == VT_R8) rasterXformer->put_ApproximationTolerance(tolerance.dblVal);
        if (resampler.vt == VT_UNKNOWN) rasterXformer->putref_PixelResampler(resampler.punkVal);
    }
    if (auto control = query<IRasterResamplingControl>(source)) control->get_ResamplingHint(&resamplingHint);
    if (auto analysis = query<IRasterAnalysisProps>(source)) {
        analysis->get_AnalysisExtent(&analysisExtent);
        analysis->get_PixelWidth(&analysisCellWidth);
        analysis->get_PixelHeight(&analysisCellHeight);
    }
    if (switches) {
        switches->get_Resampling(&resampling);
        switches->get_IgnoreXform(&ignoreXform);
    }
    if (auto multidimensionalRaster = query<IMultidimensionalRaster2>(source)) {
        multidimensionalRaster->get_MultidimensionalDefinition(&multidimensionalDefinition);
        multidimensionalRaster->get_IgnoreMultidimensionalRules(&ignoreMultidimensionalRules);
        if (const auto* basicRaster = dynamic_cast<BasicRaster*>(source)) areSlicesJoined = basicRaster->areSlicesJoined;
    }
    // What was derived from the former bands and definition is dropped, to be determined anew.
    multidimensionalInfo.reset();
    slices.reset();
    Invalidate();
    return S_OK;
}

// In contrast to Assign, the raster keeps its bands, colormap and attribute table. Both interfaces
// are required before the first field changes, so a refused source leaves the raster as it was.
HRESULT BasicRaster::CopyProperties(IRaster* other) {
    const auto properties = query<IRasterProps>(other);
    const auto operation = query<IPixelOperation>(other);
    if (!properties || !operation) return E_INVALIDARG;
    other->get_ResampleMethod(&resampleMethod);
    properties->get_Width(&width);
    properties->get_Height(&height);
    properties->get_PixelType(&pixelType);
    properties->get_Extent(&extent);
    Variant value;
    // An empty value is passed on as well, unlike in Assign: nothing was cleared before, so the
    // raster may still have a NoData value of its own.
    if (SUCCEEDED(properties->get_NoDataValue(value.Out()))) put_NoDataValue(value);
    operation->get_PixelFilter(&pixelFilter);
    if (auto raster = query<IRaster2>(other)) {
        ComPtr<IGeodataXform> xform;
        raster->get_GeodataXform(&xform);
        put_GeodataXform(xform.get());
        raster->get_GeoTransformations(&geoTransformations);
    }
    if (auto control = query<IRasterResamplingControl>(other)) control->get_ResamplingHint(&resamplingHint);
    if (auto switches = query<IRasterPrivate>(other)) {
        switches->get_Resampling(&resampling);
        switches->get_IgnoreXform(&ignoreXform);
    }
    if (auto multidimensionalRaster = query<IMultidimensionalRaster>(other))
        multidimensionalRaster->get_MultidimensionalDefinition(&multidimensionalDefinition);
    multidimensionalInfo.reset();
    slices.reset();
    return Invalidate();
}

// The attribute table and colormap of a raster are those of its first band, if it has at most two bands. The table is queried whenever it
// is needed, since that of the band may have been replaced.
HRESULT BasicRaster::InitializeVATandColormap() {
    if (bands.Count() != 1 && bands.Count() != 2) {
        attributeTable.reset();
        tableSet = false;
        // A colormap set by the caller survives any number of bands; one taken from a band goes as
        // soon as there are, say, three.
        if (!colormapSet) colormap.reset();
        return S_FALSE;
    }
    VARIANT_BOOL has = VARIANT_FALSE;
    // The band is only asked while there is no colormap, so one that was set is not overwritten.
    if (!colormap && bands[0]->HasColormap(&has) == S_OK && has == VARIANT_TRUE) bands[0]->get_Colormap(&colormap);
    return S_OK;
}

ComPtr<ITable> BasicRaster::FindTable() {
    // A table that was set is returned even if it is null. With no bands or more than two, the
    // field is returned as well, which InitializeVATandColormap has emptied.
    if (tableSet || bands.Count() < 1 || bands.Count() > 2) return attributeTable;
    VARIANT_BOOL has = VARIANT_FALSE;
    ComPtr<ITable> table;
    if (SUCCEEDED(bands[0]->HasTable(&has)) && has) bands[0]->get_AttributeTable(&table);
    return table;
}

HRESULT BasicRaster::get_AttributeTable(ITable** table) { return answer(FindTable(), table); }

HRESULT BasicRaster::putref_AttributeTable(ITable* table) {
    // This also holds for null: the raster then shows no table, even if its band has one.
    tableSet = true;
    return FilteredRaster::putref_AttributeTable(table);
}

// Only a colormap or table that was set explicitly is handed on; otherwise the target keeps its
// own. A target without IRaster2 is no error, there is just nothing to do.
HRESULT BasicRaster::CopyVATandColormapandXform(IRaster* target) {
    const auto raster = query<IRaster2>(target);
    if (!raster) return S_OK;
    if (colormapSet) raster->putref_Colormap(colormap.get());
    if (tableSet) raster->putref_AttributeTable(attributeTable.get());
    // The transformation is left out in one case only: it is an identity and the bands come from
    // two or more datasets.
    if (!isIdentity(geodataXform.get()) || FindRasterDatasets() < 2) raster->put_GeodataXform(geodataXform.get());
    raster->putref_GeoTransformations(geoTransformations.get());

    if (!rasterXformer) return S_OK;  // its settings are the default ones
    ComPtr<IRasterXformer> xformer;
    raster->get_RasterXformer(&xformer);
    if (!xformer) return S_OK;
    double tolerance = 0;
    if (SUCCEEDED(rasterXformer->get_ApproximationTolerance(&tolerance))) xformer->put_ApproximationTolerance(tolerance);
    ComPtr<IUnknown> resampler, copy;
    rasterXformer->get_PixelResampler(&resampler);
    // The target gets its own resampler, so the two transformers share no state.
    CloneAs<IUnknown>(resampler.get(), &copy);
    xformer->putref_PixelResampler(copy.get());
    return S_OK;
}

}
