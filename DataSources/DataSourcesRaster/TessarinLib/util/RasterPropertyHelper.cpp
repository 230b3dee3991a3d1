/*
 * Takes a snapshot of chosen raster properties and writes it back later, and merges, copies and
 * tests entries of property sets. The constructors go through Init to Save, which stores the
 * values that the mask selects; Restore writes the same selection back and then releases the
 * raster. The destructor calls Restore, so an explicit call is needed only to end the change
 * early. The property set functions are independent of the class and share the test in holds,
 * which treats an empty value like a missing one.
 */
#include "util/RasterPropertyHelper.h"

inline namespace tessarin {

RasterPropertyHelper::RasterPropertyHelper(IRasterProps* properties, int32_t mask) { Init(properties, mask); }
// A raster without IRasterProps gives a null pointer here; the helper then stays empty and Restore
// does nothing.
RasterPropertyHelper::RasterPropertyHelper(IRaster* raster, int32_t mask) { Init(query<IRasterProps>(raster).get(), mask); }

RasterPropertyHelper::~RasterPropertyHelper() {  // the caller's error information must survive restoring
    ComPtr<IErrorInfo> error;
    // GetErrorInfo takes the error object away from the thread, so the calls in Restore cannot
    // destroy it. It is put back afterwards, if there was one.
    GetErrorInfo(0, &error);
    Restore();
    if (error) SetErrorInfo(0, error.get());
}

RasterPropertyHelper& RasterPropertyHelper::operator=(IRaster* raster) {
    // Init returns before Save if the new raster is null; without this line the helper would then
    // stay attached to the previous raster.
    properties.reset();
    Init(query<IRasterProps>(raster).get(), saveRasterAll);
    return *this;
}

HRESULT RasterPropertyHelper::Init(IRasterProps* newProperties, int32_t newMask) {
    width = height = mask = 0;
    pixelType = rstPixelUnknown;
    noData.Clear();
    return newProperties ? Save(newProperties, newMask) : S_OK;
}

HRESULT RasterPropertyHelper::Save(IRasterProps* newProperties, int32_t newMask) {
    // A helper that is used again first puts the earlier state back. If both calls concern the
    // same raster, its original state is therefore saved again, not the temporary one.
    Restore();
    properties = newProperties;
    if (!properties) return S_OK;
    mask = newMask;
    if (mask & saveRasterPixelType) properties->get_PixelType(&pixelType);
    if (mask & saveRasterNoData) {
        noData.Clear();
        properties->get_NoDataValue(&noData);
    }
    if (mask & saveRasterGrid) {
        properties->get_SpatialReference(&reference);
        properties->get_Width(&width);
        properties->get_Height(&height);
        properties->get_Extent(&extent);
    }
    // The interface is queried only if its bit is set, and a raster that lacks it is skipped.
    // Restore makes the same test, so the two stay symmetric.
    if (const auto slices = mask & saveRasterMultidimensional ? query<IMultidimensionalRaster>(properties) : nullptr)
        slices->get_MultidimensionalDefinition(&definition);
    if (mask & saveRasterXform) {
        if (const auto pixelOperation = query<IPixelOperation>(properties)) pixelOperation->get_PixelFilter(&pixelFilter);
        if (const auto raster2 = query<IRaster2>(properties)) raster2->get_GeodataXform(&xform);
    }
    return S_OK;
}

HRESULT RasterPropertyHelper::Restore() {
    // The pointer also tells whether a snapshot is pending. It is released below, so a second
    // call, such as the one in the destructor, writes nothing.
    if (!properties) return S_OK;
    if (mask & saveRasterPixelType) properties->put_PixelType(pixelType);
    if (mask & saveRasterNoData) properties->put_NoDataValue(noData);
    if (mask & saveRasterGrid) {
        properties->put_SpatialReference(reference.get());
        properties->put_Width(width);
        properties->put_Height(height);
        properties->put_Extent(extent.get());
    }
    if (const auto slices = mask & saveRasterMultidimensional ? query<IMultidimensionalRaster>(properties) : nullptr)
        slices->putref_MultidimensionalDefinition(definition.get());
    if (mask & saveRasterXform) {
        if (const auto pixelOperation = query<IPixelOperation>(properties)) pixelOperation->putref_PixelFilter(pixelFilter.get());
        if (const auto raster2 = query<IRaster2>(properties)) {  // only if it differs: setting a transform changes the grid
            ComPtr<IGeodataXform> currentXform;
            raster2->get_GeodataXform(&currentXform);
            if (xform && !sameObject(currentXform.get(), xform.get())) raster2->put_GeodataXform(xform.get());
        }
    }
    properties.reset();
    extent.reset();
    reference.reset();
    definition.reset();
    xform.reset();
    pixelFilter.reset();
    noData.Clear();
    return S_OK;
}

namespace {

bool holds(IPropertySet* properties, BSTR name) {
    Variant value;
    return properties->GetProperty(name, &value) == S_OK && !value.IsEmpty();
}

}

HRESULT MergePropertySets(IPropertySet* source, IPropertySet* target, _norvPropertySetMergeOptions options, const wchar_t* prefix,
                          const wchar_t* suffix, const wchar_t* remove) {
    if (!source || !target) return E_INVALIDARG;
    Variant names, values;
    RETURN_IF_FAILED(source->GetAllProperties(&names, &values));
    if (!names.Array() || !values.Array()) return E_FAIL;
    // The dots are added only for a prefix or suffix that is not empty: name "Date" with prefix
    // "A" and no suffix becomes "A.Date".
    const String keyStart = prefix && *prefix ? String(prefix) + L"." : String(),
                 keyEnd = suffix && *suffix ? L"." + String(suffix) : String(), removedText(remove);
    int32_t last = -1;
    RETURN_IF_FAILED(SafeArrayGetUBound(names.Array(), 1, &last));
    // The upper bound is inclusive, and it is -1 for an empty zero-based array, so the loop is
    // then skipped and the result is S_OK. A failure inside the loop leaves the entries merged so
    // far in the target.
    for (int32_t i = 0; i <= last; ++i) {
        BString text;
        Variant value;
        RETURN_IF_FAILED(SafeArrayGetElement(names.Array(), &i, &text));
        RETURN_IF_FAILED(SafeArrayGetElement(values.Array(), &i, static_cast<VARIANT*>(&value)));
        if (value.IsEmpty() && !(options & norvMergeEmptyValues)) continue;
        String name(text);
        // The search starts again after each deletion and ignores case, so text that a deletion
        // joins is deleted too: removing "ab" from "aabb" gives "ab" and then an empty name.
        // Prefix and suffix are added later and stay intact.
        if (!removedText.IsEmpty())
            for (int32_t at; (at = name.FindNoCase(removedText)) >= 0;) name.Remove(at, removedText.Length());
        const BString key(keyStart + name + keyEnd);
        if (options & norvMergeKeepExisting && holds(target, key)) target->RemoveProperty(key);
        else target->SetProperty(key, value);
    }
    return S_OK;
}

HRESULT CopyProperties(IPropertySet* source, IPropertySet* target, const wchar_t* names, bool overwrite) {
    if (!source || !target || !names || !*names) return E_INVALIDARG;
    for (const String& text : DelimitedList(names, L",", true)) {
        const BString name(text);
        Variant value;
        // An empty value in the target does not count as existing and is replaced even without
        // overwrite. Names that the source lacks are skipped and do not change the result.
        if (!overwrite && holds(target, name)) continue;
        if (source->GetProperty(name, &value) == S_OK) target->SetProperty(name, value);
    }
    return S_OK;
}

// The comparison ignores case, so "TRUE" counts as well. A Boolean value, a missing property and a
// null set all give false.
bool IsPropEnabled(IPropertySet* properties, const wchar_t* name) {
    Variant value;
    return properties && properties->GetProperty(BString(name), &value) == S_OK && value.vt == VT_BSTR
           && value.Text().CompareNoCase(L"true") == 0;
}

}
