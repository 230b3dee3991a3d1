/*
 * Implements a spatial reference for image coordinates, which a transformation ties to a map.
 * Define supplies the transformation, the extent and the cell size; as long as a member is empty,
 * the getter that needs it returns E_PENDING. Transform converts a geometry in place in either
 * direction and then labels it with the reference its new coordinates belong to. The same three
 * members decide equality and, after the inherited domain, make up the saved form.
 */
#include "com/factory.h"
#include "objects/geometry/geometry.h"
#include "objects/pixels/pixelBlock.h"
#include "objects/spatialref/CoordinateSystems.h"
#include "objects/spatialref/Projection.h"
#include "objects/transform/transform.h"

inline namespace tessarin {

namespace {

class ImageSystem final : public SpatialReference<ImageSystem, ISpatialReference, IImageCoordinateSystem, ISpatialReferenceComparison> {
public:
    static constexpr GUID classId = CLSID_ImageCoordinateSystem;

    HRESULT get_Name(BSTR* name) override { return answer(L"Image Coordinate System", name); }
    HRESULT get_FactoryCode(int32_t* code) override { return answer(0, code); }
    // get_Name returns one fixed name, so comparing names could not tell two image systems apart.
    HRESULT IsEqualWithNames(ISpatialReference* other, VARIANT_BOOL* equal) override { return IsEqualNoNames(other, 0, equal); }
    // A null other compares as unequal, and the integer argument is ignored.
    HRESULT IsEqualNoNames(ISpatialReference* other, int32_t, VARIANT_BOOL* equal) override {
        return answer(equalReferences(this, other), equal);
    }

    // The extent and the cell size are cloned, so the caller may go on changing its own objects.
    // If either clone throws, neither cellSize nor extent has been assigned yet.
    HRESULT Define(IGeodataXform* newXform, IEnvelope* imageExtent, IPnt* newCellSize) override {
        if (!newXform || !imageExtent || !newCellSize) return E_INVALIDARG;
        return guarded([&] {
            const auto newExtent = cloneOf(ComPtr<IEnvelope>(imageExtent));
            cellSize = cloneOf(ComPtr<IPnt>(newCellSize));
            extent = newExtent;
            extent->putref_SpatialReference(nullptr);  // its reference is this system, which is set on returned copies
            xform = newXform;
        });
    }
    HRESULT get_GeodataXform(IGeodataXform** out) override { return copyMember(xform, out); }
    HRESULT get_MapSpatialReference(ISpatialReference** reference) override {
        // The output is cleared first, so that it holds null when E_PENDING is returned.
        RETURN_IF_FAILED(answer(nullptr, reference));
        return xform ? xform->get_SpatialReference(reference) : E_PENDING;
    }
    HRESULT get_GroundExtent(IEnvelope** out) override {
        RETURN_IF_FAILED(get_Extent(out));
        // The extent is already a private copy, so it can be converted in place. On failure it is
        // released again, and the caller gets null instead of a box still in image coordinates.
        const HRESULT status = xform->TransformExtent(norvTransformForward, *out);
        if (status < 0) {
            (*out)->Release();
            *out = nullptr;
        }
        return status;
    }
    HRESULT get_Extent(IEnvelope** out) override {
        RETURN_IF_FAILED(answer(nullptr, out));
        if (!extent) return E_PENDING;
        return guarded([&] {
            const auto copy = cloneOf(extent);
            // Only the copy names this system; the member would otherwise refer back to the object
            // that owns it.
            copy->putref_SpatialReference(this);
            copy.copyTo(out);
        });
    }
    HRESULT get_CellSize(IPnt** out) override {
        RETURN_IF_FAILED(answer(nullptr, out));
        if (!cellSize) return E_PENDING;
        return guarded([&] { cloneOf(cellSize).copyTo(out); });
    }

    // The geometry is tried as a box, then as a collection of points, then as a single point;
    // anything else is refused with E_INVALIDARG. The reference is replaced only after the
    // coordinates have been converted, so a failed conversion keeps the old one.
    HRESULT Transform(int32_t toMap, IGeometry* geometry) override {
        if (!geometry) return E_INVALIDARG;
        if (!xform) return E_PENDING;
        const norvTransformDirection direction = toMap ? norvTransformForward : norvTransformReverse;
        return guarded([&]() -> HRESULT {
            if (const auto box = query<IEnvelope>(geometry)) {
                RETURN_IF_FAILED(xform->TransformExtent(direction, box.get()));
            } else if (const auto points = query<IPointCollection>(geometry)) {
                RETURN_IF_FAILED(xform->TransformPoints(direction, points.get()));
            } else if (const auto point = query<IPoint>(geometry)) {
                WKSPoint position;
                RETURN_IF_FAILED(point->QueryCoords(&position.x, &position.y));
                RETURN_IF_FAILED(xform->Transform(direction, 1, &position));
                RETURN_IF_FAILED(point->PutCoords(position.x, position.y));
            } else return E_INVALIDARG;
            if (!toMap) return geometry->putref_SpatialReference(this);
            ComPtr<ISpatialReference> mapReference;
            RETURN_IF_FAILED(xform->get_SpatialReference(&mapReference));
            return geometry->putref_SpatialReference(mapReference.get());
        });
    }

    double metre() const { return 1; }
    bool equals(const ImageSystem& other) const {
        return sameField(xform, other.xform) && sameField(extent, other.extent) && sameField(cellSize, other.cellSize);
    }
    // load reads the fields in exactly this order; a change here needs the same change there, and
    // makes streams saved earlier unreadable.
    HRESULT save(IStream* stream) const {
        RETURN_IF_FAILED(domain.save(stream));
        RETURN_IF_FAILED(writeField(stream, xform));
        RETURN_IF_FAILED(writeField(stream, extent));
        return writeField(stream, cellSize);
    }
    HRESULT load(IStream* stream) {
        RETURN_IF_FAILED(domain.load(stream));
        RETURN_IF_FAILED(readField(stream, xform));
        RETURN_IF_FAILED(readField(stream, extent));
        return readField(stream, cellSize);
    }

private:
    // A member that has not been set is reported as E_PENDING, after copyTo has had the chance to
    // report its own failure.
    template <class T> static HRESULT copyMember(const ComPtr<T>& member, T** out) {
        RETURN_IF_FAILED(member.copyTo(out));
        return member ? S_OK : E_PENDING;
    }

    ComPtr<IGeodataXform> xform;  // shared: never changed through this object
    ComPtr<IEnvelope> extent;
    ComPtr<IPnt> cellSize;
};

const RegisterClass<ImageSystem> registration{CLSID_ImageCoordinateSystem, L"ImageCoordinateSystem"};

}

}
