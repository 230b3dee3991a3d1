/*
 * Gives a raster a new geodata transform, and an extent and square cell size that fit it. The work
 * happens in openInput, which copies the input, lets chooseXform pick or combine transforms, has
 * describeImage measure the untransformed image, and then sets the results on the copy. The
 * image's extent and cell size are kept as members, since the getters return these and not the
 * map's. The arguments class stores the settings under names that both classes share.
 */
#include "Modules/functions/pixels/PixelFunction.h"
#include "Modules/functions/pixels/TypedArguments.h"
#include "objects/property/fields.h"

inline namespace tessarin {

namespace {

constexpr const wchar_t *storedXform = L"GeodataXform", *useRasterXform = L"UseRasterXform", *overwrite = L"Overwrite",
                        *constantZ = L"ConstantZ";

class GeometricFunctionArguments final
    : public TypedArguments<GeometricFunctionArguments, IGeometricFunctionArguments, ISensorModelArguments> {
public:
    static constexpr GUID classId = CLSID_GeometricFunctionArguments, functionId = CLSID_GeometricFunction;
    static constexpr ArgumentType types[] = {{L"Raster", ResolveAndUpdate_ValueTypeDataset},
                                             {storedXform, ResolveAndUpdate_ValueTypeGeodataTransform},
                                             {useRasterXform, ResolveAndUpdate_ValueTypeBoolean},
                                             {overwrite, ResolveAndUpdate_ValueTypeBoolean},
                                             {constantZ, ResolveAndUpdate_ValueTypeDouble}};

    HRESULT get_Raster(IUnknown** raster) override { return getRawValue(L"Raster", raster); }
    HRESULT get_GeodataXform(IGeodataXform** xform) override { return getRawValue(storedXform, xform); }
    // Null removes the argument, after which the function falls back on the raster's own transform
    // or on an identity.
    HRESULT putref_GeodataXform(IGeodataXform* xform) override {
        if (xform) return PutValue(BString(storedXform), Variant(xform));
        Remove(BString(storedXform));
        return S_OK;
    }
    // Any nonzero value is stored as true, so 1 works like VARIANT_TRUE, which is -1.
    HRESULT put_UseRasterXform(VARIANT_BOOL use) override { return PutValue(BString(useRasterXform), Variant(use != VARIANT_FALSE)); }

    HRESULT get_PrincipalMember(IUnknown** member) override { return get_Raster(member); }
    HRESULT get_ConstantZ(double* z) override {
        if (!z) return E_POINTER;
        const HRESULT result = GetValue(constantZ, z, 0);
        // Success codes other than S_OK are not passed on to the caller.
        return result < 0 ? result : S_OK;
    }
    HRESULT put_ConstantZ(double z) override { return PutValue(BString(constantZ), Variant(z)); }

private:
    template <class T> HRESULT getRawValue(const wchar_t* name, T** out) {  // as it was set: variables are not resolved
        if (!out) return E_POINTER;
        Variant value;
        GetProperty(BString(name), value.Out());
        return query<T>(value.Object()).copyTo(out);
    }
};

// Georeferences its input by the transform.
class GeometricFunction final : public StoredByClass<GeometricFunction, PixelFunction, IGeodataXformFunction> {
public:
    GeometricFunction() { m_invalidKeyProperties.clear(); }
    static constexpr GUID classId = CLSID_GeometricFunction;

    // This getter and the next return copies, so a caller cannot change the function's state
    // through them, and answer E_PENDING as long as there are no arguments.
    HRESULT get_CellSize(IPnt** size) override { return m_arguments ? CloneAs(cellSize.get(), size) : E_PENDING; }
    HRESULT get_Extent(IEnvelope** extent) override { return m_arguments ? CloneAs(imageExtent.get(), extent) : E_PENDING; }
    HRESULT get_GeodataXform(IGeodataXform** out) override { return m_arguments ? answer(xform, out) : E_PENDING; }

protected:
    HRESULT openInput(RasterFunctionArguments& values, ComPtr<IRaster>& input) override;

private:
    HRESULT chooseXform(RasterFunctionArguments& values, IGeodataXform* rasterXform);
    HRESULT describeImage(IRaster* input);

    ComPtr<IGeodataXform> xform;  // a copy, since this function sets its height
    ComPtr<IEnvelope> imageExtent;
    ComPtr<IPnt> cellSize;  // in the image
};

// No transform counts as identity. If the question itself fails, the transform counts as a real
// one and is kept.
bool isIdentity(IGeodataXform* xform) {
    VARIANT_BOOL identity = VARIANT_FALSE;
    return !xform || (xform->get_IsIdentity(&identity) == S_OK && identity != VARIANT_FALSE);
}

// Without Overwrite, a stored transform follows the raster's own in a chain; with it, or if the
// raster's is an identity, it stands alone. UseRasterXform matters only if no stored transform is
// left: then the raster's own is used, or an identity.
HRESULT GeometricFunction::chooseXform(RasterFunctionArguments& values, IGeodataXform* rasterXform) {
    int16_t usesRasterXform = VARIANT_TRUE, overwrites = VARIANT_FALSE;
    double z = 0;
    const HRESULT heightStatus = values.number(constantZ, &z, 0);
    if (FAILED(heightStatus)) return invalid(constantZ);
    values.GetValue(useRasterXform, &usesRasterXform, VARIANT_TRUE);
    values.GetValue(overwrite, &overwrites, VARIANT_FALSE);
    ComPtr<IGeodataXform> chosenXform = values.object<IGeodataXform>(storedXform);
    // A value that is set but is no transform is an error, not a missing argument.
    if (!chosenXform && values.has(storedXform)) return invalid(storedXform);
    // Dropped so that it counts as no stored transform in the cases below.
    if (query<IIdentityXform>(chosenXform)) chosenXform.reset();
    if (chosenXform && !overwrites && !isIdentity(rasterXform)) {
        ComPtr<IXformChain> chain;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_XformChain, chain));
        RETURN_IF_FAILED(chain->Append(rasterXform));
        RETURN_IF_FAILED(chain->Append(chosenXform.get()));
        chosenXform = chain;
    }
    if (!chosenXform && usesRasterXform) chosenXform = rasterXform;
    xform = cloneOf(chosenXform);
    if (!xform) return HxCreateInstance(CLSID_IdentityXform, xform);
    const auto sensor = query<ISensorXform>(xform);
    ComPtr<IRaster> heights;
    if (sensor) RETURN_IF_FAILED(sensor->get_DEM(&heights));  // without them, the image would be displaced
    // Only S_OK sets the height; with another success code the transform keeps its own.
    return sensor && heightStatus == S_OK ? sensor->put_ConstantZ(z) : S_OK;
}

HRESULT GeometricFunction::describeImage(IRaster* input) {
    ComPtr<IRasterBand> band;
    WKSEnvelope box;
    int32_t columns = 0, rows = 0;
    // The first band stands for all of them.
    RETURN_IF_FAILED(query<IRasterBandCollection>(input)->Item(0, &band));
    const auto props = query<IRasterProps>(band);
    const auto geoDataset2 = query<IGeoDataset2>(band);
    if (!props || !geoDataset2) return E_NOINTERFACE;
    RETURN_IF_FAILED(props->get_Width(&columns));
    RETURN_IF_FAILED(props->get_Height(&rows));
    ComPtr<IEnvelope> nativeExtent;
    RETURN_IF_FAILED(geoDataset2->get_NativeExtent(&nativeExtent));
    // The counts are checked because they divide the extent: 6000 units over 2000 columns make
    // cells 3 wide.
    if (!nativeExtent || nativeExtent->QueryWKSEnvelope(&box) != S_OK || columns < 1 || rows < 1) return E_FAIL;
    RETURN_IF_FAILED(CloneAs(nativeExtent.get(), &imageExtent));
    RETURN_IF_FAILED(HxCreateInstance(CLSID_Pnt, cellSize));
    return cellSize->PutCoords((box.xmax - box.xmin) / columns, (box.ymax - box.ymin) / rows);
}

HRESULT GeometricFunction::openInput(RasterFunctionArguments& values, ComPtr<IRaster>& input) {
    ComPtr<IRaster> source;
    ComPtr<IGeodataXform> rasterXform;
    ComPtr<IEnvelope> extent;
    double width = 0, height = 0;
    RETURN_IF_FAILED(PixelFunction::openInput(values, source));
    // The transform, extent and cell size are set on a copy, so that source stays as it was
    // opened.
    RETURN_IF_FAILED(CloneAs(source.get(), &input));
    const auto raster2 = query<IRaster2>(input);
    const auto props = query<IRasterProps>(input);
    if (!raster2 || !props) return invalid(L"Raster");
    RETURN_IF_FAILED(raster2->get_GeodataXform(&rasterXform));
    RETURN_IF_FAILED(chooseXform(values, rasterXform.get()));
    if (FAILED(describeImage(input.get()))) return invalid(L"Raster");

    // Transformed as a copy: imageExtent has to stay in image coordinates for get_Extent and for
    // TransformCellsize below.
    RETURN_IF_FAILED(CloneAs(imageExtent.get(), &extent));
    RETURN_IF_FAILED(cellSize->QueryCoords(&width, &height));
    if (FAILED(xform->TransformExtent(norvTransformForward, extent.get())) || FAILED(raster2->put_GeodataXform(xform.get())) ||
        FAILED(props->put_Extent(extent.get())))
        return invalid(storedXform);
    xform->TransformCellsize(norvTransformForward, &width, &height, imageExtent.get());
    // Cells of 2 by 3 become 2 by 2, so that neither direction loses detail.
    return FAILED(putSquareCells(props.get(), std::min(width, height))) ? invalid(storedXform) : S_OK;
}

const RegisterClass<GeometricFunctionArguments> arguments{CLSID_GeometricFunctionArguments, L"GeometricFunctionArguments"};
const RegisterClass<GeometricFunction> registration{CLSID_GeometricFunction, L"GeometricFunction"};

}

}
