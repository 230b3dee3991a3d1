/*
 * Defines the destructors of the engine interfaces, and hands feature and match containers back to
 * their engine when they are destroyed.
 */
#include "photogrammetry/cameras/reconstruction/ImageRegistration.h"

inline namespace tessarin {

NORVImage::~NORVImage() = default;
NORVParameters::~NORVParameters() = default;
NORVImageRegistration::~NORVImageRegistration() = default;
void NORVImageRegistration::Finish() {}

bool NORVFeaturePoint::operator<(const NORVFeaturePoint& other) const { return m_data.at(0) > other.m_data.at(0); }

FEATUREPOINTS::~FEATUREPOINTS() {
    // The owner is null until an engine fills the container. Members are still intact here, so the
    // engine can read them.
    if (m_owner) m_owner->ReleaseFeaturePoints(this);
}
MATCHPOINTS::~MATCHPOINTS() {
    if (m_owner) m_owner->ReleaseMatchPoints(this);
}

}
