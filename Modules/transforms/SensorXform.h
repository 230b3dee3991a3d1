#pragma once
#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>
#include "objects/property/ValueObject.h"
#include "objects/spatialref/Projection.h"
#include "platform.h"
#include "raster/BasicXform.h"

inline namespace tessarin {

// Whether this thread is opening an elevation model. Images may refer to themselves or each other as their elevation models.
inline thread_local bool areHeightsOpening = false;

// Extends BasicXform with what the sensor models share: heights for each point, projection between the model's own ground reference and the
// one that callers see, cloning and storage. The model itself implements
//     HRESULT prepare()                        E_PENDING while something is missing
//     bool toMap(WKSPoint&, double z) const    one image point to the ground at height z, in the model's own reference; false: not visible
//     bool toImage(WKSPoint&, double z) const
//     ComPtr<ISpatialReference> modelReference() const
//     bool sameModel(const Self&) const, void copyModel(const Self&), HRESULT saveModel(IStream*) const, HRESULT loadModel(IStream*)
template <class Self, class... Marks> class SensorXform : public ComObject<Self, BasicXform, Marks...> {
public:
    HRESULT get_IsIdentity(VARIANT_BOOL* identity) override {
        if (!identity) return E_POINTER;
        openElevationModel();
        *identity = this->IsIdentity();
        return S_OK;
    }

    // Points that the sensor does not see, or at which it sees no ground, become NaN. E_FAIL if this applies to all points.
    HRESULT Transform(norvTransformDirection direction, int32_t count, WKSPoint* points) override {
        if (count < 1) return S_OK;
        if (!points) return E_POINTER;
        return guarded([&]() -> HRESULT {
            RETURN_IF_FAILED(self().prepare());
            openElevationModel();
            std::vector<WKSPoint> newPoints(points, points + count);
            RETURN_IF_FAILED(direction == norvTransformForward ? transformToMap(newPoints) : transformToImage(newPoints));
            const auto isLost = [](const WKSPoint& point) { return !std::isfinite(point.x) || !std::isfinite(point.y); };
            if (std::all_of(newPoints.begin(), newPoints.end(), isLost)) return E_FAIL;
            std::copy(newPoints.begin(), newPoints.end(), points);
            return S_OK;
        });
    }

    // An elevation model that was loaded by name is opened on first use. RASTER_E_OPEN if it is to be applied but cannot be opened.
    HRESULT get_DEM(IRaster** result) override {
        openElevationModel();
        RETURN_IF_FAILED(BasicXform::get_DEM(result));
        return elevationName && !this->dem && this->applyDEM && !areHeightsOpening ? RASTER_E_OPEN : S_OK;
    }
    HRESULT putref_DEM(IRaster* newDEM) override {
        elevationName = nullptr;
        return BasicXform::putref_DEM(newDEM);
    }
    using BasicXform::GetZ;
    HRESULT GetZ(double x, double y, double* z) override {
        openElevationModel();
        return BasicXform::GetZ(x, y, z);
    }
    HRESULT GetNearestZ(double x, double y, double* z) override {
        openElevationModel();
        return BasicXform::GetNearestZ(x, y, z);
    }
    HRESULT Prepare(int32_t option, double cellWidth, double cellHeight, IEnvelope* area) override {
        openElevationModel();
        return BasicXform::Prepare(option, cellWidth, cellHeight, area);
    }
    HRESULT Prepared(int32_t option, double cellWidth, double cellHeight, IEnvelope* area, VARIANT_BOOL* prepared) override {
        openElevationModel();
        return BasicXform::Prepared(option, cellWidth, cellHeight, area, prepared);
    }
    HRESULT ComputeMinimumMaximumZ(IEnvelope* area, double cellWidth, double cellHeight) override {
        openElevationModel();
        return BasicXform::ComputeMinimumMaximumZ(area, cellWidth, cellHeight);
    }

    HRESULT Clone(IClone** copy) override {
        RETURN_IF_FAILED(answer(nullptr, copy));
        return guarded([&] {
            const auto newXform = makeObject<Self>();
            newXform->copyFrom(self());
            *copy = ComPtr<IClone>(newXform).detach();
        });
    }
    HRESULT Assign(IClone* source) override {
        auto* const other = dynamic_cast<Self*>(source);
        if (!other) return E_INVALIDARG;
        return guarded([&] { if (other != this) copyFrom(*other); });
    }
    HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) override {
        RETURN_IF_FAILED(answer(VARIANT_FALSE, equal));
        const auto* const otherXform = dynamic_cast<const Self*>(other);
        if (!otherXform) return S_FALSE;
        RETURN_IF_FAILED(BasicXform::IsEqual(other, equal));
        return guarded([&] {
            if (*equal && otherXform != this && !self().sameModel(*otherXform)) *equal = VARIANT_FALSE;
            return *equal ? S_OK : S_FALSE;
        });
    }

    HRESULT GetClassID(GUID* clsid) override { return answer(Self::classId, clsid); }
    // Record: version 1, name, reference, settings, full name of the elevation model's dataset, the model.
    HRESULT Save(IStream* stream, BOOL) override {
        if (!stream) return E_INVALIDARG;
        return guarded([&]() -> HRESULT {
            RETURN_IF_FAILED(HxStreamWrite(stream, uint8_t(1)));
            RETURN_IF_FAILED(HxStreamWrite(stream, this->name));
            RETURN_IF_FAILED(SaveObject(this->spatialReference.get(), stream, 0));
            HRESULT result = S_OK;
            self().eachSetting([&](const auto& setting) { if (result >= 0) result = HxStreamWrite(stream, setting); });
            RETURN_IF_FAILED(result);
            RETURN_IF_FAILED(SaveObject(nameOfElevationModel().get(), stream, 0));
            return self().saveModel(stream);
        });
    }
    HRESULT Load(IStream* stream) override {
        if (!stream) return E_INVALIDARG;
        return guarded([&]() -> HRESULT {
            const auto newXform = makeObject<Self>();
            uint8_t version = 0;
            RETURN_IF_FAILED(HxStreamRead(stream, version));
            if (version != 1) return E_FAIL;
            RETURN_IF_FAILED(HxStreamRead(stream, newXform->name));
            RETURN_IF_FAILED(LoadObject(stream, newXform->spatialReference));
            HRESULT result = S_OK;
            newXform->eachSetting([&](auto& setting) { if (result >= 0) result = HxStreamRead(stream, setting); });
            RETURN_IF_FAILED(result);
            RETURN_IF_FAILED(LoadObject(stream, newXform->elevationName));
            newXform->staysClosed = areHeightsOpening;
            RETURN_IF_FAILED(newXform->loadModel(stream));
            copyFrom(*newXform);
            return S_OK;
        });
    }

protected:
    Self& self() { return static_cast<Self&>(*this); }

private:
    template <class, class...> friend class SensorXform;

    template <class Visit> void eachSetting(Visit&& visit) {
        for (double* value : {&this->constantZ, &this->zFactor, &this->zOffset, &this->minimumZ, &this->maximumZ, &this->tolerance})
            visit(*value);
        for (VARIANT_BOOL* flag :
             {&this->requireDEM, &this->correctGeoid, &this->applyDEM, &this->approximation, &this->recalculateTolerance})
            visit(*flag);
        visit(this->gridSize);
    }

    void copyFrom(Self& other) {
        this->Finish();
        this->name = other.name;
        this->spatialReference = other.spatialReference;
        this->imageSpatialReference = other.imageSpatialReference;
        this->domains = cloneOf(other.domains);
        this->dem = cloneOf(other.dem);
        elevationName = other.elevationName;
        staysClosed = other.staysClosed;
        std::vector<double> numbers;  // every setting fits into a double
        other.eachSetting([&](const auto& setting) { numbers.push_back(double(setting)); });
        size_t next = 0;
        eachSetting([&](auto& setting) { setting = std::remove_cvref_t<decltype(setting)>(numbers[next++]); });
        self().copyModel(other);
    }

    HRESULT transformToMap(std::vector<WKSPoint>& points) {
        if (this->applyDEM) {  // finds the height along the ray, calling this function again without the elevation model
            if (!this->transformer3D) HxCreateInstance(CLSID_Xform3D, this->transformer3D);
            if (!this->transformer3D) return E_FAIL;
            for (WKSPoint& point : points) {
                WKSPointZ point3D{point.x, point.y, NAN};
                point = this->transformer3D->Transform(this, 0, 1, &point3D) == S_OK ? WKSPoint{point3D.x, point3D.y} : WKSPoint{NAN, NAN};
            }
            return S_OK;
        }
        for (WKSPoint& point : points)
            if (!self().toMap(point, this->constantZ)) point = {NAN, NAN};
        Projection projection;
        RETURN_IF_FAILED(Projection::find(self().modelReference().get(), this->spatialReference.get(), nullptr, false, projection));
        projection.project(int32_t(points.size()), points.data());
        return S_OK;
    }

    HRESULT transformToImage(std::vector<WKSPoint>& points) {
        std::vector<double> heights(points.size(), this->constantZ);
        if (this->applyDEM)
            for (size_t i = 0; i < points.size(); ++i)
                if (double z = NAN; GetZ(points[i].x, points[i].y, &z) == S_OK) heights[i] = z;
        Projection projection;
        RETURN_IF_FAILED(Projection::find(this->spatialReference.get(), self().modelReference().get(), nullptr, false, projection));
        projection.project(int32_t(points.size()), points.data());
        for (size_t i = 0; i < points.size(); ++i)
            if (!self().toImage(points[i], heights[i])) points[i] = {NAN, NAN};
        return S_OK;
    }

    ComPtr<IUnknown> nameOfElevationModel() const {
        ComPtr<IRasterDataset> dataset;
        if (const auto raster = query<IRaster2>(this->dem)) raster->get_RasterDataset(&dataset);
        return dataset ? persistableForm(query<IUnknown>(dataset).get()) : elevationName;
    }

    void openElevationModel() {
        if (!elevationName || staysClosed) return;
        ComPtr<IUnknown> datasetObject;
        ComPtr<IRaster> raster;
        const bool wereOpening = std::exchange(areHeightsOpening, true);
        if (const auto dataset = query<IName>(elevationName)) dataset->Open(&datasetObject);
        staysClosed = true;
        if (const auto dataset2 = query<IRasterDataset2>(datasetObject)) dataset2->CreateFullRaster(&raster);
        else if (const auto dataset = query<IRasterDataset>(datasetObject)) dataset->CreateDefaultRaster(&raster);
        areHeightsOpening = wereOpening;
        if (raster) BasicXform::putref_DEM(raster.get());
    }

    ComPtr<IUnknown> elevationName;
    bool staysClosed = false;  // opening was tried, or is not allowed; the name is saved again all the same
};

}
