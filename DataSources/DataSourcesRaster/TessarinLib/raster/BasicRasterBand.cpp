/*
 * Implements a raster band that belongs to a dataset. What the band holds itself, such as its
 * size, extent, names and no-data value, it answers from its own fields, mostly copied under the
 * lock. Much of the rest goes to the dataset through ask, which queries for the interface needed
 * and returns a chosen error if it is missing. Setters for size, pixel type, extent and spatial
 * reference refuse with E_FAIL. References to the band are counted on the dataset as well, which
 * keeps the dataset alive while the band is in use.
 */
#include "raster/BasicRasterBand.h"

#include <cmath>
#include "pixelops/noData.h"
#include "raster/DatasetSupport.h"

inline namespace tessarin {

using namespace rasterobject;

namespace {

// Calls the dataset through interface I; returns `fallback` if it does not implement it.
template <class I, class Call> HRESULT ask(IRasterDataset* dataset, HRESULT fallback, Call call) {
    // The queried pointer is held in a local, so the interface stays referenced until the call has
    // returned.
    const auto target = query<I>(dataset);
    return target ? call(*target) : fallback;
}

}

BasicRasterBand::BasicRasterBand() { HxCreateInstance(CLSID_Envelope, nativeExtent); }
BasicRasterBand::~BasicRasterBand() = default;

uint32_t BasicRasterBand::InternalAddRef() {
    // rasterDataset is a plain pointer that holds no reference of its own, so the dataset is
    // referenced along with the band. InternalRelease reads the same pointer; changing it while
    // references are out would put the two counts out of step.
    if (rasterDataset) rasterDataset->AddRef();
    return refCount.add();
}

uint32_t BasicRasterBand::InternalRelease() {
    // Once the count has dropped, and again after the owner's Release, the band may be gone. What
    // is still needed then, the owner and the new count, is therefore kept in locals.
    IRasterDataset* const owner = rasterDataset;
    const uint32_t newCount = refCount.drop();
    if (newCount == 0) {
        refCount.add();  // releasing references that are taken during destruction must not delete it again
        delete this;
    } else if (owner) {
        owner->Release();  // may destroy the band, too
    }
    return newCount;
}

// Halves go up, also below zero: 2.5 becomes 3 and -2.5 becomes -2.
double BasicRasterBand::Round(double value) { return std::floor(value + 0.5); }

void BasicRasterBand::SetNoData(double value) {
    // noData is rewritten in place, so the lock is held for the whole call. get_NoDataValue copies
    // it under the same lock and cannot see a half-written value.
    const std::lock_guard guard(lock);
    MakeNoData(value, pixelType, noData);
}

// IDataset

HRESULT BasicRasterBand::get_Name(BSTR* text) { return answer(name, text); }
HRESULT BasicRasterBand::get_BrowseName(BSTR* text) { return answer(lock.copy(browseName), text); }
HRESULT BasicRasterBand::put_BrowseName(BSTR text) { lock.replace(browseName, String(text)); return S_OK; }
HRESULT BasicRasterBand::get_Type(norvDatasetType* type) { return answer(norvDatasetTypeRasterBand, type); }
HRESULT BasicRasterBand::get_Subsets(IEnumDataset** subsets) { return answer(nullptr, subsets); }

HRESULT BasicRasterBand::get_Workspace(IWorkspace** workspace) {
    RETURN_IF_FAILED(answer(nullptr, workspace));
    return ask<IDataset>(rasterDataset, E_FAIL, [&](IDataset& dataset) { return dataset.get_Workspace(workspace); });
}

HRESULT BasicRasterBand::get_PropertySet(IPropertySet** properties) {
    RETURN_IF_FAILED(answer(nullptr, properties));
    ComPtr<IPropertySet> set;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_PropertySet, set));
    VARIANT hasTable{};
    // HasTable writes its 16-bit result straight into iVal, so the type is set to match
    // beforehand. The property thus arrives as a short, not as VT_BOOL, and stays 0 if HasTable
    // writes nothing.
    hasTable.vt = VT_I2;
    HasTable(&hasTable.iVal);
    set->SetProperty(L"KIND"_bstr, Variant(L"BAND"));
    set->SetProperty(L"HAS_TABLE"_bstr, hasTable);
    return answer(set, properties);
}

// IRasterBand

HRESULT BasicRasterBand::get_ContrastTable(IUnknown**) { return E_FAIL; }
HRESULT BasicRasterBand::put_ContrastTable(IUnknown*) { return E_FAIL; }
HRESULT BasicRasterBand::get_DescriptorTable(IUnknown**) { return E_FAIL; }
HRESULT BasicRasterBand::get_RasterDataset(IRasterDataset** dataset) { return answer(ComPtr(rasterDataset), dataset); }

HRESULT BasicRasterBand::get_RepresentationType(rstRepresentationType* type) {
    const std::lock_guard guard(lock);
    // An unknown type is settled as continuous on the first read and stored. Test and assignment
    // share one lock, so a type set by another thread in between is not overwritten.
    if (type && representationType == rstRepresentationUnknown) representationType = rstRepresentationContinuous;
    return answer(representationType, type);
}

HRESULT BasicRasterBand::put_RepresentationType(rstRepresentationType type) { lock.replace(representationType, type); return S_OK; }
HRESULT BasicRasterBand::get_Bandname(BSTR* text) { return answer(name, text); }
HRESULT BasicRasterBand::put_DirectlyOpened(VARIANT_BOOL direct) { lock.replace(directlyOpened, direct); return S_OK; }
HRESULT BasicRasterBand::get_DirectlyOpened(VARIANT_BOOL* direct) { return answer(lock.copy(directlyOpened), direct); }

// IRasterProps

HRESULT BasicRasterBand::get_Width(int32_t* columns) { return answer(lock.copy(width), columns); }
HRESULT BasicRasterBand::put_Width(int32_t) { return E_FAIL; }
HRESULT BasicRasterBand::get_Height(int32_t* rows) { return answer(lock.copy(height), rows); }
HRESULT BasicRasterBand::put_Height(int32_t) { return E_FAIL; }
HRESULT BasicRasterBand::get_PixelType(rstPixelType* type) { return answer(pixelType, type); }
HRESULT BasicRasterBand::put_PixelType(rstPixelType) { return E_FAIL; }
HRESULT BasicRasterBand::get_MapModel(IUnknown**) { return E_FAIL; }
HRESULT BasicRasterBand::put_MapModel(IUnknown*) { return E_FAIL; }

HRESULT BasicRasterBand::get_NoDataValue(VARIANT* value) {
    if (!value) return E_POINTER;
    // VariantCopy clears its target before it writes, so memory the caller has not initialised
    // must be made a valid empty VARIANT first. Anything the caller still had in it is not freed.
    VariantInit(value);
    const std::lock_guard guard(lock);
    return VariantCopy(value, &noData);
}

HRESULT BasicRasterBand::put_NoDataValue(VARIANT value) {
    Variant copy;
    // The copy is made before the field is touched, so if it fails the old no-data value stays. It
    // also gives the band its own data, independent of the argument, which remains the caller's.
    RETURN_IF_FAILED(VariantCopy(&copy, &value));
    lock.replace(noData, copy);
    return S_OK;
}

HRESULT BasicRasterBand::MeanCellSize(IPnt** size) {
    RETURN_IF_FAILED(answer(nullptr, size));
    std::unique_lock guard(lock);  // read together, since the band may be growing
    // std::tuple copies its arguments, so box holds its own reference to the envelope and stays
    // valid after the unlock, even if extent is replaced meanwhile.
    const auto [columns, rows, box] = std::tuple(width, height, extent);
    guard.unlock();
    const WKSEnvelope corners = cornersOf(box.get());
    if (corners.IsEmpty() || columns < 1 || rows < 1) return RASTER_E_CELLSIZE;
    ComPtr<IPnt> cell;
    RETURN_IF_FAILED(makePnt((corners.xmax - corners.xmin) / columns, (corners.ymax - corners.ymin) / rows, cell));
    return answer(cell, size);
}

HRESULT BasicRasterBand::get_IsInteger(VARIANT_BOOL* integer) {
    // Relies on the order of the enumeration: the integer types have to lie together from
    // rstPixelU1 to rstPixelS32, and a new type placed between them would count as integer.
    return answer(asVariantBool(pixelType >= rstPixelU1 && pixelType <= rstPixelS32), integer);
}

HRESULT BasicRasterBand::get_SpatialReference(ISpatialReference** reference) {
    RETURN_IF_FAILED(answer(nullptr, reference));
    // The pointer is copied under the lock and called outside it, so the transformation runs
    // without blocking other users of the band. Without a transformation this fails, unlike
    // get_NativeSpatialReference, which has fallbacks.
    const ComPtr<IGeodataXform> xform = lock.copy(geodataXform);
    return xform ? xform->get_SpatialReference(reference) : E_FAIL;
}

HRESULT BasicRasterBand::put_SpatialReference(ISpatialReference*) { return E_FAIL; }
HRESULT BasicRasterBand::get_Extent(IEnvelope** result) { return answer(lock.copy(extent), result); }
HRESULT BasicRasterBand::put_Extent(IEnvelope*) { return E_FAIL; }

// IRasterDataset

HRESULT BasicRasterBand::CreateDefaultRaster(IRaster** raster) {
    RETURN_IF_FAILED(answer(nullptr, raster));
    // Built in a local and handed out only after the last step. If adding the band or setting the
    // pixel type fails, the unfinished raster is released and the caller does not receive it.
    ComPtr<IRaster> newRaster;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_Raster, newRaster));
    const auto bands = query<IRasterBandCollection>(newRaster);
    const auto properties = query<IRasterProps>(newRaster);
    if (!bands || !properties) return E_NOINTERFACE;
    RETURN_IF_FAILED(bands->Add(this, 0));
    RETURN_IF_FAILED(properties->put_PixelType(pixelType));
    return answer(newRaster, raster);
}

HRESULT BasicRasterBand::get_RasterInfo(IRasterInfo** info) {
    RETURN_IF_FAILED(answer(nullptr, info));
    return describe(asUnknown(), info);
}

// IGeoDataset2, INativeTypeInfo

HRESULT BasicRasterBand::get_GeodataXform(IGeodataXform** xform) { return answer(lock.copy(geodataXform), xform); }

HRESULT BasicRasterBand::get_NativeSpatialReference(ISpatialReference** reference) {
    RETURN_IF_FAILED(answer(nullptr, reference));
    const ComPtr<IGeodataXform> xform = lock.copy(geodataXform);
    // Three sources are tried in turn. S_FALSE from the transformation means it has no answer; any
    // other result, errors included, is final. Next comes the reference of the native extent, and
    // if that is null, a newly made unknown reference.
    if (const HRESULT hr = nativeSpatialReference(xform.get(), reference); hr != S_FALSE) return hr;
    if (const auto box = lock.copy(nativeExtent)) box->get_SpatialReference(reference);
    return *reference ? S_OK : makeUnknownReference(reference);
}

HRESULT BasicRasterBand::get_NativeExtent(IEnvelope** result) {
    // The lock is held until the clone is finished, because the envelope itself is read here, not
    // just the pointer to it.
    const std::lock_guard guard(lock);
    return CloneAs(nativeExtent.get(), result);
}

HRESULT BasicRasterBand::get_NativeType(INativeType** type) {
    RETURN_IF_FAILED(answer(nullptr, type));
    ComPtr<IWorkspace> workspace;
    get_Workspace(&workspace);
    const auto source = query<INativeTypeSource>(workspace);
    // A workspace that offers no native types is not treated as an error: the caller gets S_FALSE
    // and has to check for it, since SUCCEEDED accepts that too.
    return source ? source->get_NativeType(norvDatasetTypeRasterBand, BString(name), type) : S_FALSE;
}

// IRasterMaskPrivate, IRasterPyramid

HRESULT BasicRasterBand::putref_Mask(IPolygon* newMask) { lock.replace(mask, ComPtr(newMask)); return S_OK; }

HRESULT BasicRasterBand::get_Mask(IPolygon** result) {
    // A mask that was never set, or was set to null, is reported as E_FAIL, so callers must be
    // ready for failure in the ordinary case of no mask. *result is read only after answer has
    // accepted the pointer. get_Domain follows the same rule.
    RETURN_IF_FAILED(answer(lock.copy(mask), result));
    return *result ? S_OK : E_FAIL;
}

HRESULT BasicRasterBand::putref_Domain(IPolygon* newDomain) { lock.replace(domain, ComPtr(newDomain)); return S_OK; }

HRESULT BasicRasterBand::get_Domain(IPolygon** result) {
    RETURN_IF_FAILED(answer(lock.copy(domain), result));
    return *result ? S_OK : E_FAIL;
}

HRESULT BasicRasterBand::get_Present(VARIANT_BOOL* present) {
    // The pyramid calls go to the dataset without saying which band asked, so a minimum size set
    // or a pyramid created through one band concerns the dataset as a whole.
    return ask<IRasterPyramid>(rasterDataset, E_FAIL, [&](IRasterPyramid& pyramid) { return pyramid.get_Present(present); });
}
HRESULT BasicRasterBand::put_MinimumSize(IPnt* size) {
    return ask<IRasterPyramid>(rasterDataset, E_FAIL, [&](IRasterPyramid& pyramid) { return pyramid.put_MinimumSize(size); });
}
HRESULT BasicRasterBand::get_MinimumSize(IPnt** size) {
    return ask<IRasterPyramid>(rasterDataset, E_FAIL, [&](IRasterPyramid& pyramid) { return pyramid.get_MinimumSize(size); });
}
HRESULT BasicRasterBand::Create() {
    return ask<IRasterPyramid>(rasterDataset, E_FAIL, [](IRasterPyramid& pyramid) { return pyramid.Create(); });
}

// IRasterBandImpl, except for statistics

HRESULT BasicRasterBand::Refresh() { return S_OK; }

HRESULT BasicRasterBand::get_DisplayName(BSTR* text) {
    const String label = lock.copy(displayName);
    // An empty display name means that none is set, so storing an empty string brings back the
    // band's own name.
    return label.IsEmpty() ? get_Name(text) : answer(label, text);
}

HRESULT BasicRasterBand::put_DisplayName(BSTR text) { lock.replace(displayName, String(text)); return S_OK; }

HRESULT BasicRasterBand::get_BandIndex(int32_t* index) {
    // The index starts at -1, so a caller that overlooks a failure does not take it for the first
    // band.
    RETURN_IF_FAILED(answer(-1, index));
    // The band does not store its position but has the dataset look it up by name, so the answer
    // follows the dataset's current band order.
    return ask<IRasterBandCollection>(rasterDataset, E_FAIL,
                                      [&](IRasterBandCollection& bands) { return bands.get_BandIndex(BString(name), index); });
}

// IMultidimensionalDataset3, IMultidimensionalRasterDataset

HRESULT BasicRasterBand::putref_MultidimensionalInfo(IMultidimensionalInfo* info) {
    // For the multidimensional calls a dataset without the interface gives E_NOTIMPL, not E_FAIL
    // as above. Errors of the dataset's own methods pass through unchanged.
    return ask<IMultidimensionalDataset>(rasterDataset, E_NOTIMPL,
                                         [&](auto& dataset) { return dataset.putref_MultidimensionalInfo(info); });
}
HRESULT BasicRasterBand::get_MultidimensionalInfo(IMultidimensionalInfo** info) {
    return ask<IMultidimensionalDataset>(rasterDataset, E_NOTIMPL, [&](auto& dataset) { return dataset.get_MultidimensionalInfo(info); });
}
HRESULT BasicRasterBand::get_IsMultidimensional(VARIANT_BOOL* is) {
    return ask<IMultidimensionalDataset>(rasterDataset, E_NOTIMPL, [&](auto& dataset) { return dataset.get_IsMultidimensional(is); });
}
HRESULT BasicRasterBand::ConstructQueryExpression(IMultidimensionalDefinition* definition, BSTR* whereClause) {
    return ask<IMultidimensionalDataset>(rasterDataset, E_NOTIMPL,
                                         [&](auto& dataset) { return dataset.ConstructQueryExpression(definition, whereClause); });
}
HRESULT BasicRasterBand::RenameVariable(BSTR oldName, BSTR newName, IPropertySet* properties) {
    // Asks for the second version of the interface. A dataset that has only the first still
    // answers the calls above and gives E_NOTIMPL from here on.
    return ask<IMultidimensionalDataset2>(rasterDataset, E_NOTIMPL,
                                          [&](auto& dataset) { return dataset.RenameVariable(oldName, newName, properties); });
}
HRESULT BasicRasterBand::RemoveVariable(BSTR variable) {
    return ask<IMultidimensionalDataset2>(rasterDataset, E_NOTIMPL, [&](auto& dataset) { return dataset.RemoveVariable(variable); });
}
HRESULT BasicRasterBand::AddDimension(BSTR dimension, BSTR variable, double value, IPropertySet* properties) {
    return ask<IMultidimensionalDataset2>(rasterDataset, E_NOTIMPL,
                                          [&](auto& dataset) { return dataset.AddDimension(dimension, variable, value, properties); });
}
HRESULT BasicRasterBand::AddDimension(BSTR dimension, BSTR variable, double minimum, double maximum, IPropertySet* properties) {
    // The overload with a range needs the third version of the interface, while the one with a
    // single value is content with the second.
    return ask<IMultidimensionalDataset3>(rasterDataset, E_NOTIMPL, [&](auto& dataset) {
        return dataset.AddDimension(dimension, variable, minimum, maximum, properties);
    });
}
HRESULT BasicRasterBand::AppendSlices(IMultidimensionalDataset2* source, IStringArray* variables) {
    return ask<IMultidimensionalDataset3>(rasterDataset, E_NOTIMPL, [&](auto& dataset) { return dataset.AppendSlices(source, variables); });
}
HRESULT BasicRasterBand::PutVariableAttributes(BSTR variable, IPropertySet* attributes) {
    return ask<IMultidimensionalDataset3>(rasterDataset, E_NOTIMPL,
                                          [&](auto& dataset) { return dataset.PutVariableAttributes(variable, attributes); });
}
HRESULT BasicRasterBand::ReplaceSlices(IMultidimensionalDataset2* source, IStringArray* variables) {
    return ask<IMultidimensionalDataset3>(rasterDataset, E_NOTIMPL,
                                          [&](auto& dataset) { return dataset.ReplaceSlices(source, variables); });
}
HRESULT BasicRasterBand::AppendVariables(IMultidimensionalDataset2* source) {
    return ask<IMultidimensionalDataset3>(rasterDataset, E_NOTIMPL, [&](auto& dataset) { return dataset.AppendVariables(source); });
}
HRESULT BasicRasterBand::RemoveDimension() {
    return ask<IMultidimensionalDataset3>(rasterDataset, E_NOTIMPL, [](auto& dataset) { return dataset.RemoveDimension(); });
}

HRESULT BasicRasterBand::CreateRasters(IArray** rasters) {
    RETURN_IF_FAILED(answer(nullptr, rasters));
    const auto dataset = query<IMultidimensionalRasterDataset>(rasterDataset);
    if (!dataset) return E_NOTIMPL;
    ComPtr<IArray> sliceRasters;
    // The dataset's rasters are not yet limited to this band. The loop below swaps each one for a
    // raster of this band alone, at the same position, so the order of the array is kept.
    RETURN_IF_FAILED(dataset->CreateRasters(&sliceRasters));
    int32_t band = -1, count = 0;
    // Compared with S_OK rather than tested with FAILED, so that a mere S_FALSE also stops here
    // and band is not used as an index while it may still be -1.
    if (get_BandIndex(&band) != S_OK) return E_FAIL;
    const auto elements = query<IArrayReplace>(sliceRasters);
    if (!elements) return E_FAIL;
    // The result is not checked; if the call writes nothing, count stays 0 and the loop is
    // skipped.
    sliceRasters->get_Count(&count);
    for (int32_t i = 0; i < count; ++i) {
        ComPtr<IUnknown> slice;
        ComPtr<IRaster> bandRaster;
        sliceRasters->get_Element(i, &slice);
        const auto raster = query<IRasterImpl>(slice);
        if (!raster) return E_UNEXPECTED;
        RETURN_IF_FAILED(raster->GetRaster(band, &bandRaster));
        RETURN_IF_FAILED(elements->Replace(i, bandRaster.get()));
    }
    // Reached only when every element has been replaced. An error in the loop releases the array,
    // so the caller never gets a mixture of full and single-band rasters.
    return answer(sliceRasters, rasters);
}

}
