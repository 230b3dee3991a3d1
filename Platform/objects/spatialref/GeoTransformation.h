#pragma once
#include <string>
#include "objects/property/ValueObject.h"
#include "objects/spatialref/SystemDefinition.h"
#include "objects/spatialref/environment.h"

inline namespace tessarin {

// A datum transformation as a PROJ string. Points are in degrees, heights in metres.
struct DatumPipeline {
    String name;
    std::string text;
    ComPtr<IGeographicCoordinateSystem> from, to;
    const VerticalDefinition *fromVertical = nullptr, *toVertical = nullptr;  // for transformations that also change heights

    bool sameAs(const DatumPipeline& other) const;
    HRESULT save(IStream* stream) const;
    HRESULT load(IStream* stream);
    HRESULT transform(norvTransformDirection direction, int32_t count, const double* in, double* out) const;
    HRESULT transform(norvTransformDirection direction, int32_t count, WKSPointZ* points) const;
};

// Returns the best available transformation for an area in degrees (empty: the common area of use of both systems). If none is found, the
// `text` of the result is empty. name: unless empty, only the transformation with this name is considered.
DatumPipeline findDatumPipeline(const SystemDefinition& from, const VerticalDefinition* fromVertical, const SystemDefinition& to,
                                const VerticalDefinition* toVertical, const WKSEnvelope& area, const String& name = String());

ComPtr<IGeoTransformation> makeTransformation(const DatumPipeline& pipeline, bool withHeights);

}
