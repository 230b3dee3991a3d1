// What the network builders take and give. Units are pixels, radians, and those of the model.
#pragma once
#include "frame/api.h"

inline namespace tessarin {

// Where an image shows a point, or how far beside it. Counts from the image's middle, x to the right and y downwards: with y upwards the
// images find together all the same, but the ground is mirrored.
struct TESSARIN_API Obs {
    float x, y;
};

struct TESSARIN_API Point3D {
    double x, y, z;
};

struct TESSARIN_API InteriorOrientation {  // how a camera sees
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

// How a network grows, and what it takes for an error.
struct TESSARIN_API ConfigIncrementalBuilder {
    double minIntersectionAngle = 0.03490658503988659;  // 2 degrees; a point whose rays all meet at less is dropped
    double outlierFactor = 5.0;  // an observation is wrong that lies further off than so many standard deviations
    double maxResidual = 20.0;  // a point that lies further off in an image is not taken
    int maxCameraAttempts = 15;  // how often an image that does not fit is tried again
    double minBaseline = 0.05;  // images nearer to each other give no new points
    double reservedLimit = 100.0;
    double minDepth = 1.0;  // points nearer to a camera are not taken
    double defaultFocalLength = 3000.0;  // of images without a camera in the list
    int coreImageCount = 10;  // these must fit together before others join; at least 3
    double focalLengthWeight = 0.0;  // holds the focal length near that of the list; 0 stands for 0.0001
    double distortionWeight = 0.0;  // holds the distortion near its start, if distortionPrior is not 0
    double reservedWeight = 0.0;
    double distortionPrior = 0.0;  // other than 0: distortionWeight counts. Does nothing while that is 0
    bool reservedFlag = false;
};

static_assert(sizeof(Obs) == 8 && sizeof(Point3D) == 24 && sizeof(InteriorOrientation) == 72 && sizeof(ExteriorOrientation) == 112
              && sizeof(ConfigIncrementalBuilder) == 112);

}
