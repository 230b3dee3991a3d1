/*
 * Implements a growing list of geometries and a point with an attached value, both of which can be
 * copied, compared and stored in a stream. Copying an object clones the geometries in it, whereas
 * the interface methods take and return the live pointers, so a caller that changes a shape after
 * adding it also changes the element.
 */
#include <vector>
#include "com/factory.h"
#include "objects/geometry/geometry.h"
#include "objects/property/ValueObject.h"

inline namespace tessarin {

namespace {

class GeometryArray final : public PersistentObject<GeometryArray, IGeometryArray> {
public:
    static constexpr GUID classId = CLSID_GeometryArray;
    GeometryArray() = default;
    GeometryArray(const GeometryArray& other) : PersistentObject(other) {
        for (const auto& shape : other.shapes) shapes.push_back(cloneOf(shape));
    }
    GeometryArray& operator=(const GeometryArray& other) {
        // The temporary clones every shape before its list is moved in, so an exception while
        // cloning leaves the current shapes as they were, and self-assignment works.
        shapes = GeometryArray(other).shapes;
        return *this;
    }

    HRESULT Add(IGeometry* geometry) override {
        if (!geometry) return E_INVALIDARG;
        // push_back can throw when memory runs out, hence guarded. Adding the same geometry twice
        // gives two elements that share one object.
        return guarded([&] { shapes.push_back(geometry); });
    }
    HRESULT get_Count(int32_t* count) override { return answer(int32_t(shapes.size()), count); }
    HRESULT get_Element(int32_t index, IGeometry** geometry) override {
        RETURN_IF_FAILED(answer(nullptr, geometry));
        // With three shapes, 0 to 2 are valid; -1 or 3 gives E_INVALIDARG, with the output already
        // null.
        return index >= 0 && size_t(index) < shapes.size() ? shapes[size_t(index)].copyTo(geometry) : E_INVALIDARG;
    }

    bool equals(const GeometryArray& other) const { return sameField(shapes, other.shapes); }
    HRESULT save(IStream* stream) const { return writeField(stream, shapes); }
    HRESULT load(IStream* stream) { return readField(stream, shapes); }

private:
    std::vector<ComPtr<IGeometry>> shapes;
};

class ImageFeaturePoint final : public PersistentObject<ImageFeaturePoint, IImageFeaturePoint> {
public:
    static constexpr GUID classId = CLSID_ImageFeaturePoint;
    ImageFeaturePoint() = default;
    ImageFeaturePoint(const ImageFeaturePoint& other) : PersistentObject(other), point(cloneOf(other.point)), attribute(other.attribute) {}
    ImageFeaturePoint& operator=(const ImageFeaturePoint& other) {
        point = cloneOf(other.point);
        attribute = other.attribute;
        return *this;
    }

    HRESULT get_Point(IPoint** out) override { return point.copyTo(out); }
    HRESULT putref_Point(IPoint* newPoint) override {
        // Null is accepted here, unlike in GeometryArray::Add, and removes the point.
        point = newPoint;
        return S_OK;
    }
    // VariantCopy clears the destination first, so the caller must pass an initialised VARIANT.
    HRESULT get_Attribute(VARIANT* value) override { return value ? VariantCopy(value, &attribute) : E_POINTER; }
    HRESULT put_Attribute(VARIANT value) override {
        return guarded([&] { attribute = Variant(value); });
    }

    bool equals(const ImageFeaturePoint& other) const { return sameField(point, other.point) && sameField(attribute, other.attribute); }
    // The point precedes the attribute; load has to read them in the same order, and a change
    // would make streams already stored unreadable.
    HRESULT save(IStream* stream) const {
        RETURN_IF_FAILED(writeField(stream, point));
        return writeField(stream, attribute);
    }
    HRESULT load(IStream* stream) {
        RETURN_IF_FAILED(readField(stream, point));
        return readField(stream, attribute);
    }

private:
    ComPtr<IPoint> point;
    Variant attribute;
};

const RegisterClass<GeometryArray> arrayRegistration{CLSID_GeometryArray, L"GeometryArray"};
const RegisterClass<ImageFeaturePoint> pointRegistration{CLSID_ImageFeaturePoint, L"ImageFeaturePoint"};

}

}
