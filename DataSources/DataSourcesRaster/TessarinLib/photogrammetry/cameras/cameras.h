// Where a photograph was taken and how its camera sees: from metadata, camera tables and orientation files to transforms.
#pragma once
#include "photogrammetry/cameras/camera/CameraFiles.h"
#include "photogrammetry/cameras/camera/CameraHelpers.h"
#include "photogrammetry/cameras/camera/CameraLookup.h"
#include "photogrammetry/cameras/camera/CameraMetadata.h"
#include "photogrammetry/cameras/camera/FrameCamera.h"
#include "photogrammetry/cameras/camera/LensDistortion.h"
#include "photogrammetry/cameras/camera/OrientationFiles.h"
#include "photogrammetry/cameras/reconstruction/ImageRegistration.h"
#include "photogrammetry/cameras/reconstruction/JsonProperties.h"
