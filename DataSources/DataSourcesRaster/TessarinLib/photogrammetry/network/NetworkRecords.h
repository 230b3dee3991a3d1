// Inputs and outputs of the network builders. Units are pixels, radians, and those of the model.
#pragma once
#include "frame/api.h"

inline namespace tessarin {

// The position of a point in an image, or a residual. Positions are measured from the image centre, x to the right and y downwards. With y
// upwards, the images are oriented, too, but the ground is mirrored.
struct TESSARIN_API Obs {
    float x, y;
};

struct TESSARIN_API Point3D {
    double x, y, z;
};

struct TESSARIN_API InteriorOrientation {  // camera parameters
    float focalLength = 0;
    double principalX = 0, principalY = 0;
    double k1 = 0, k2 = 0, k3 = 0;  // radial distortion
    double p1 = 0, p2 = 0;  // decentering distortion
    double scale = 1.0;
};

struct TESSARIN_API ExteriorOrientation {  // a model point X has the camera coordinates rotation * X + translation
    double translation[3]{};
    float rotationVector[3]{};  // axis times angle
    double rotation[9]{};  // row-major; zeros, not the identity, until set
};

// Settings for growing a network and for rejecting errors.
struct TESSARIN_API ConfigIncrementalBuilder {
    double minIntersectionAngle = 0.03490658503988659;  // 2 degrees; points whose rays all intersect at smaller angles are dropped
    double outlierFactor = 5.0;  // residuals of more than this many standard deviations are outliers
    double maxResidual = 20.0;  // a point with a larger residual in an image is rejected
    int maxCameraAttempts = 15;  // how often an image that does not fit is tried again
    double minBaseline = 0.05;  // images closer to each other give no new points
    double reservedLimit = 100.0;
    double minDepth = 1.0;  // points closer to a camera are rejected
    double defaultFocalLength = 3000.0;  // of images without a camera in the list
    int coreImageCount = 10;  // so many images must be consistent before others join; at least 3
    double focalLengthWeight = 0.0;  // holds the focal length near its value in the camera list; 0 means 0.0001
    double distortionWeight = 0.0;  // holds the distortion near its initial value, if distortionPrior is not 0
    double reservedWeight = 0.0;
    double distortionPrior = 0.0;  // 0: distortionWeight is ignored
    bool reservedFlag = false;
};

static_assert(sizeof(Obs) == 8 && sizeof(Point3D) == 24 && sizeof(InteriorOrientation) == 72 && sizeof(ExteriorOrientation) == 112
              && sizeof(ConfigIncrementalBuilder) == 112);

}
