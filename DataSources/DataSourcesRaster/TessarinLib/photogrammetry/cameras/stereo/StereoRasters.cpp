// The epipolar images of a stereo pair.
#include <algorithm>
#include "objects/property/fields.h"
#include "photogrammetry/cameras/stereo/StereoImages.h"
#include "util/SensorTransforms.h"

// Opens the two datasets of a pair, derives an epipolar transform for each side and sets up each
// full raster so that it is delivered in the common stereo plane. Both sources are opened before
// either side is built, because each side's transform is initialized from the transforms and
// extents of both images. Settings are changed on cloned transforms, while the rasters themselves
// are modified in place and then handed to the caller. Each side's matrix goes to the pair, and
// the positions and scales of the two sides are averaged into one set.
inline namespace tessarin {

namespace NORV {

namespace {

struct Source {  // an image as it comes from its dataset
    ComPtr<IRaster> raster;
    ComPtr<IGeodataXform> xform;  // a copy: other models and the georeferenced image also use the original
    ComPtr<IEnvelope> extent;  // in image space

    HRESULT open(IRasterDataset* dataset) {
        const auto dataset2 = query<IRasterDataset2>(dataset);
        const auto geoDataset = query<IGeoDataset2>(dataset);  // the raster of a function dataset is already in map coordinates
        if (!dataset2 || !geoDataset) return E_FAIL;
        RETURN_IF_FAILED(dataset2->CreateFullRaster(&raster));
        RETURN_IF_FAILED(geoDataset->get_GeodataXform(&xform));
        RETURN_IF_FAILED(geoDataset->get_NativeExtent(&extent));
        xform = cloneOf(xform);
        return xform && extent ? S_OK : E_FAIL;
    }
    // TransformExtent overwrites its argument, so it works on a clone. The image-space extent is
    // needed again when the other side is built.
    HRESULT footprint(ComPtr<IEnvelope>& ground) const {
        ground = cloneOf(extent);
        return ground ? xform->TransformExtent(norvTransformForward, ground.get()) : E_FAIL;
    }
};

// A transform may offer either interface, both or neither. What it does not offer is skipped, and
// the results of the calls are ignored.
void ignoreElevation(IGeodataXform* xform) {
    if (const auto raster = query<IRasterXform>(xform)) raster->put_ApplyDEM(VARIANT_FALSE);
    if (const auto sensor = query<ISensorXform>(xform)) sensor->putref_DEM(nullptr);
}

// The length is deduced from the destination, so an array of another size is rejected instead of
// being partly copied: the matrix needs exactly 12 numbers, the position 3. On failure the
// destination is unchanged.
template <size_t count> HRESULT readNumbers(const Variant& value, double (&numbers)[count]) {
    std::vector<double> found;
    if (value.vt != (VT_ARRAY | VT_R8) || !numbersOf(value, found) || found.size() != count) return E_INVALIDARG;
    std::copy_n(found.begin(), count, numbers);
    return S_OK;
}

// Clips a raster to the overlap of both images.
HRESULT clipToOverlap(IRaster* raster, const Source& left, const Source& right, IGeodataXform* epipolar) {
    ComPtr<IEnvelope> overlap, rightFootprint;
    RETURN_IF_FAILED(left.footprint(overlap));
    RETURN_IF_FAILED(right.footprint(rightFootprint));
    // Intersect compares plain coordinates, so the right footprint must first be in the spatial
    // reference of the left one.
    RETURN_IF_FAILED(rightFootprint->Project(referenceOf(left.xform.get()).get()));
    RETURN_IF_FAILED(overlap->Intersect(rightFootprint.get()));
    // From here the overlap goes from the ground into the stereo plane, in which the clip extent
    // is given. The epipolar transform expects ground coordinates in its own reference, hence the
    // projection first.
    RETURN_IF_FAILED(overlap->Project(referenceOf(epipolar).get()));
    RETURN_IF_FAILED(epipolar->TransformExtent(norvTransformForward, overlap.get()));
    ComPtr<IClipFilter> clip;
    if (HxCreateInstance(CLSID_ClipFilter, clip) < 0) return E_FAIL;
    RETURN_IF_FAILED(clip->put_Mode(1));
    RETURN_IF_FAILED(clip->put_Extent(overlap.get()));
    const auto pixelOperation = query<IPixelOperation>(raster);
    return pixelOperation ? pixelOperation->putref_PixelFilter(query<IPixelFilter>(clip).get()) : E_FAIL;
}

// The epipolar step is appended last, so a pixel goes to the ground first and from there to the
// stereo plane. A source that already is a chain is extended in place, so callers must pass a
// transform of their own, as BuildEpipolarRaster does with its clone.
HRESULT putChain(IRaster2* raster, const ComPtr<IGeodataXform>& sourceXform, IGeodataXform* epipolar) {
    ComPtr<IXformChain> chain = query<IXformChain>(sourceXform);
    if (!chain) {
        RETURN_IF_FAILED(HxCreateInstance(CLSID_XformChain, chain));
        RETURN_IF_FAILED(chain->Append(sourceXform.get()));
    }
    RETURN_IF_FAILED(chain->Append(epipolar));
    ignoreElevation(chain.get());
    return raster->put_GeodataXform(chain.get());
}

// What one side yields. The scales are in the order x, y, z, with y equal to x. The transform is
// set last, so it stays null if building the side fails.
struct Epipolar {
    ComPtr<IGeodataXform> xform;
    double matrix[12]{}, position[3]{}, scales[3]{};
};

// Transforms the raster of one side into the common epipolar plane.
HRESULT BuildEpipolarRaster(const Source& source, const Source& left, const Source& right, ISpatialReference* reference, int16_t side,
                            Epipolar& result) {
    ComPtr<IEpipolarXform> epipolar;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_EpipolarXform, epipolar));
    // Both images are passed whichever side is built; the side number alone selects the result, -1
    // for left and 0 for right.
    RETURN_IF_FAILED(epipolar->Initialize(left.xform.get(), left.extent.get(), right.xform.get(), right.extent.get(), reference, side));
    const auto xform = query<IGeodataXform>(epipolar);
    if (!xform) return E_FAIL;
    Variant matrix, position;
    RETURN_IF_FAILED(epipolar->get_GroundToStereoMatrix(matrix.Out()));
    RETURN_IF_FAILED(readNumbers(matrix, result.matrix));
    RETURN_IF_FAILED(epipolar->get_XYScale(&result.scales[0]));
    result.scales[1] = result.scales[0];
    RETURN_IF_FAILED(epipolar->get_ZScale(&result.scales[2]));
    RETURN_IF_FAILED(epipolar->get_InitialPosition(position.Out()));
    RETURN_IF_FAILED(readNumbers(position, result.position));

    // The code below switches off elevation and may extend a chain. On the source's own transform
    // this would carry over into the build of the other side, which reads both sources.
    const auto sourceXform = cloneOf(source.xform);
    ComPtr<IGeodataXform> sensor;
    GetSensorXform(sourceXform.get(), 0, &sensor);
    ignoreElevation(sensor.get());

    const auto grid = query<IRasterProps>(source.raster);
    const auto raster2 = query<IRaster2>(source.raster);
    ComPtr<IPnt> cellSize;
    ComPtr<IEnvelope> rasterExtent;
    double cellWidth = 0, cellHeight = 0;
    if (!grid) return E_FAIL;
    RETURN_IF_FAILED(grid->MeanCellSize(&cellSize));
    RETURN_IF_FAILED(cellSize->QueryCoords(&cellWidth, &cellHeight));
    RETURN_IF_FAILED(grid->get_Extent(&rasterExtent));
    auto extent = cloneOf(rasterExtent);
    // Frame images get the whole chain from image through ground to stereo plane, and keep their
    // mean cell size. RPC and ADS images get a direct image-to-stereo transform instead. For other
    // sensors the raster keeps its transform, extent and cell size.
    if (query<IFrameXform>(sensor)) {
        RETURN_IF_FAILED(clipToOverlap(source.raster.get(), left, right, xform.get()));
        RETURN_IF_FAILED(putChain(raster2.get(), sourceXform, xform.get()));
        RETURN_IF_FAILED(xform->TransformExtent(norvTransformForward, extent.get()));
    } else if (query<IRPCXform>(sensor) || query<IADSXform>(sensor)) {
        ComPtr<IGeodataXform> imageToStereo, original, coordinate;
        RETURN_IF_FAILED(epipolar->get_ImageToStereoXform(&imageToStereo));
        RETURN_IF_FAILED(raster2->put_GeodataXform(imageToStereo.get()));
        RETURN_IF_FAILED(epipolar->get_SourceXform(&original));
        GetCoordinateXform(original.get(), &coordinate);
        if (const auto xformReference = referenceOf(coordinate.get())) RETURN_IF_FAILED(grid->put_SpatialReference(xformReference.get()));
        // The raster's extent is taken back to image space and from there to the stereo plane. The
        // cell size is converted over the extent, so each of its conversions must precede the one
        // that moves the extent on.
        RETURN_IF_FAILED(sourceXform->TransformCellsize(norvTransformReverse, &cellWidth, &cellHeight, extent.get()));
        RETURN_IF_FAILED(sourceXform->TransformExtent(norvTransformReverse, extent.get()));
        RETURN_IF_FAILED(imageToStereo->TransformCellsize(norvTransformForward, &cellWidth, &cellHeight, extent.get()));
        RETURN_IF_FAILED(imageToStereo->TransformExtent(norvTransformForward, extent.get()));
    }
    WKSEnvelope box;
    // The negated comparisons also reject a cell size that is NaN, which would pass a test for <=
    // 0.
    if (extent->QueryWKSEnvelope(&box) != S_OK || !(cellWidth > 0) || !(cellHeight > 0)) return E_FAIL;
    // A remainder of at least a fifth of a cell gets a column of its own: 1000.3 cells give 1001
    // columns, 1000.1 give 1000.
    RETURN_IF_FAILED(grid->put_Width(saturated<int32_t>((box.xmax - box.xmin) / cellWidth + 0.8)));
    RETURN_IF_FAILED(grid->put_Height(saturated<int32_t>((box.ymax - box.ymin) / cellHeight + 0.8)));
    RETURN_IF_FAILED(grid->put_Extent(extent.get()));
    result.xform = xform;
    return S_OK;
}

}

// Every failure inside is reported as E_FAIL. The output pointers are assigned after the last step
// that can return an error, so a failed call leaves them as they were.
HRESULT StereoPair::GenerateStereoRasterPair(IRaster** leftStereo, IRaster** rightStereo, ISpatialReference* reference,
                                             IRaster* elevation) {
    if (!leftStereo || !rightStereo) return E_FAIL;
    CleanUpWhenExit();
    m_transformationMatrixStatus = VARIANT_FALSE;  // until both sides are valid again
    m_leftEpipolarXform = nullptr;
    m_rightEpipolarXform = nullptr;
    const HRESULT status = guarded([&]() -> HRESULT {
        Source sources[2];
        RETURN_IF_FAILED(sources[0].open(m_leftDataset.get()));
        RETURN_IF_FAILED(sources[1].open(m_rightDataset.get()));
        // The elevation raster is attached before the first side is built, because each build is
        // given both transforms. Chains and wrappers are passed over even if they also offer the
        // sensor interface.
        for (const Source& source : sources) {
            const auto sensor = query<ISensorXform>(source.xform);
            if (!elevation || !sensor || query<IXformChain>(source.xform) || query<IXformWrapper>(source.xform)) continue;
            sensor->put_CorrectGeoid(VARIANT_FALSE);
            if (const auto raster = query<IRasterXform>(source.xform)) raster->put_ApplyDEM(VARIANT_FALSE);
            sensor->putref_DEM(elevation);
        }
        bool isValid = true;
        Epipolar sides[2];
        for (const Image& image : {left(), right()}) {
            // The sides are numbered -1 and 0, so adding 1 gives the array index.
            Epipolar& side = sides[image.side + 1];
            RETURN_IF_FAILED(BuildEpipolarRaster(sources[image.side + 1], sources[0], sources[1], reference, image.side, side));
            image.epipolarXform = side.xform;
            std::copy_n(side.matrix, 12, image.groundToStereo);
            VARIANT_BOOL matrixStatus = VARIANT_FALSE;
            query<IEpipolarXform>(side.xform)->get_MatrixStatus(&matrixStatus);
            isValid = isValid && matrixStatus == VARIANT_TRUE;
        }
        // Each side reports its own values, and the pair works with their mean: z scales of 0.4
        // and 0.6 become 0.5.
        for (int i = 0; i < 3; ++i) {
            m_initialPosition[i] = (sides[0].position[i] + sides[1].position[i]) * 0.5;
            m_deltaScale[i] = (sides[0].scales[i] + sides[1].scales[i]) * 0.5;
        }
        m_transformationMatrixStatus = asVariantBool(isValid);
        ComputeInverseTransformationMatrix();
        *leftStereo = sources[0].raster.detach();
        *rightStereo = sources[1].raster.detach();
        return S_OK;
    });
    return status < 0 ? E_FAIL : S_OK;
}
}

}
