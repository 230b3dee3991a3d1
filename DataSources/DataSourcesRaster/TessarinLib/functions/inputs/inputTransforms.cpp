/*
 * Gives rasters their geodata transforms and relates the pixels of one raster to those of another.
 * One CopyXform puts a given transform into a raster and moves the extent along; the other lends a
 * sensor model to an image of another size by scaling pixels before the model gets them.
 * CreateScalingXform fits a linear transform through points that both rasters share on the ground.
 */
#include "functions/base/BasicFunction.h"
#include "raster/FilteredRaster.h"

inline namespace tessarin {

namespace {

constexpr double largestFitError = 2;  // pixels

ComPtr<IGeodataXform> xformOf(IRaster* raster) {
    ComPtr<IGeodataXform> xform;
    if (const auto source = query<IRaster2>(raster)) source->get_GeodataXform(&xform);
    return xform;
}

ComPtr<IEnvelope> imageExtentOf(IUnknown* dataset) {
    ComPtr<IEnvelope> extent;
    if (const auto source = query<IGeoDataset2>(dataset)) source->get_NativeExtent(&extent);
    return extent;
}

ComPtr<IRasterDataset> plainImageOf(IRaster* raster) {  // its dataset, if that is not georeferenced
    ComPtr<IRasterDataset> dataset;
    if (const auto source = query<IRaster2>(raster)) source->get_RasterDataset(&dataset);
    const auto datasetImpl = query<IRasterDatasetImpl>(dataset);
    // Starts as true, and a failed call is refused as well, so a dataset is taken only if it says
    // that it is not georeferenced.
    VARIANT_BOOL georeferenced = VARIANT_TRUE;
    return datasetImpl && SUCCEEDED(datasetImpl->get_IsGeoreferenced(&georeferenced)) && !georeferenced ? dataset : nullptr;
}

ComPtr<IGeodataXform> makeScalingXform(IEnvelope* from, IEnvelope* to) {  // scales one image space to another
    const auto affine = createObject<IAffineTransformation>(CLSID_AffineTransformation);
    const auto holder = createObject<ITransformationXform>(CLSID_TransformationXform);
    if (!affine || !holder || FAILED(affine->DefineFromEnvelopes(from, to)) || FAILED(holder->putref_Transformation(affine.get())))
        return {};
    return query<IGeodataXform>(holder);
}

// The source is shared with its raster, and must not change.
ComPtr<IGeodataXform> chainXforms(IGeodataXform* first, IGeodataXform* source) {
    ComPtr<IXformChain> chain;
    if (query<IXformChain>(source)) {
        // The scaling goes to the head of the clone, so that it runs before the model.
        if (SUCCEEDED(CloneAs<IXformChain>(source, &chain)) && SUCCEEDED(chain->Insert(0, first))) return chain;
        return {};
    }
    chain = createObject<IXformChain>(CLSID_XformChain);
    return chain && SUCCEEDED(chain->Append(first)) && SUCCEEDED(chain->Append(source)) ? chain : nullptr;
}

ComPtr<IGeodataXform> wrapXform(IGeodataXform* inner) {
    const auto wrapper = createObject<IXformWrapper>(CLSID_XformWrapper);
    return wrapper && SUCCEEDED(wrapper->putref_Xform(inner)) ? wrapper : nullptr;
}

}

// The native extent is sent through the transform: with x' = 1000 - y and y' = 2000 + x, 0 0 10 5
// becomes 995 2000 1000 2010. A null transform is replaced by an identity, which brings the raster
// back to its native extent.
HRESULT BasicFunction::CopyXform(IGeodataXform* xform, IRaster* raster) {
    const auto geoDataset = query<IGeoDataset2>(raster);
    const auto target = query<IRaster2>(raster);
    const auto properties = query<IRasterProps>(raster);
    if (!geoDataset || !target || !properties) return E_INVALIDARG;
    ComPtr<IEnvelope> extent;
    ComPtr<IGeodataXform> newXform = xform;
    RETURN_IF_FAILED(geoDataset->get_NativeExtent(&extent));
    if (xform) RETURN_IF_FAILED(xform->TransformExtent(norvTransformForward, extent.get()));
    else {
        ComPtr<ISpatialReference> nativeReference;
        geoDataset->get_NativeSpatialReference(&nativeReference);
        RETURN_IF_FAILED(HxCreateInstance(CLSID_IdentityXform, newXform));
        RETURN_IF_FAILED(newXform->putref_SpatialReference(nativeReference.get()));
    }
    // The raster is untouched until here, so a transform that cannot map the extent leaves it as
    // it was.
    RETURN_IF_FAILED(target->put_GeodataXform(newXform.get()));
    return properties->put_Extent(extent.get());
}

// Returns S_OK also when nothing was copied; only null is an error. A target with a sensor model
// of its own keeps it.
HRESULT BasicFunction::CopyXform(IRaster* source, IRaster* target) {
    if (!source || !target) return E_INVALIDARG;
    ComPtr<IGeodataXform> sensor = xformOf(source);
    if (!query<ISensorXform>(sensor) || query<ISensorXform>(xformOf(target))) return S_OK;
    const auto from = plainImageOf(source), to = plainImageOf(target);
    if (!from || !to) return S_OK;
    const auto wrapper = query<IXformWrapper>(sensor);
    // The scaling belongs inside the wrapper, so the inner transform is taken out, chained and
    // wrapped again.
    if (wrapper) wrapper->get_Xform(&sensor);
    // Leads from target to source, since a pixel of the target must become one of the source
    // before the source's model can place it.
    const auto scaling = makeScalingXform(imageExtentOf(to.get()).get(), imageExtentOf(from.get()).get());
    ComPtr<IGeodataXform> copy = scaling && sensor ? chainXforms(scaling.get(), sensor.get()) : nullptr;
    if (copy && wrapper) copy = wrapXform(copy.get());
    if (copy) query<IRaster2>(target)->put_GeodataXform(copy.get());
    return S_OK;
}

HRESULT BasicFunction::CreateScalingXform(IRaster* source, IRaster* target, IGeodataXform** xform) {
    if (!xform) return E_POINTER;
    const auto geoDataset = query<IGeoDataset>(source);
    const auto fromSource = xformOf(source), fromTarget = xformOf(target);
    if (!geoDataset || !fromSource || !fromTarget) return E_INVALIDARG;
    ComPtr<IEnvelope> extent;
    ComPtr<IControlPointGenerator> generator;
    ComPtr<IPointCollection> sourcePoints, targetPoints;
    ComPtr<IPolynomialXform> polynomial;
    RETURN_IF_FAILED(geoDataset->get_Extent(&extent));
    RETURN_IF_FAILED(HxCreateInstance(CLSID_Xform3D, generator));
    RETURN_IF_FAILED(HxCreateInstance(CLSID_Multipoint, sourcePoints));
    RETURN_IF_FAILED(HxCreateInstance(CLSID_Multipoint, targetPoints));
    RETURN_IF_FAILED(HxCreateInstance(CLSID_PolynomialXform, polynomial));
    RETURN_IF_FAILED(generator->Sample(fromSource.get(), extent.get(), 9, sourcePoints.get(), targetPoints.get()));
    // The target points are places on the ground so far; this turns them into pixels of the
    // target.
    RETURN_IF_FAILED(fromTarget->TransformPoints(norvTransformReverse, targetPoints.get()));
    RETURN_IF_FAILED(polynomial->DefineFromControlPoints(targetPoints.get(), sourcePoints.get(), 1));
    // -1 stands for an error that could not be read, and is refused like one above the limit. The
    // negated test below refuses NaN too.
    double error = -1;
    if (m_resampling != 0) polynomial->get_FitError(norvTransformForward, &error);
    if (m_resampling != 0 && !(error >= 0 && error <= largestFitError)) return S_FALSE;
    return ComPtr<IGeodataXform>(polynomial).copyTo(xform);
}

}
