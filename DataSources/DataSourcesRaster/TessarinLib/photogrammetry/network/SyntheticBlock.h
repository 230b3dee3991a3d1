// A block of images over hilly ground with known truth: for tests and benchmarks.
#pragma once
#include <algorithm>
#include <cmath>
#include <random>
#include <vector>
#include "photogrammetry/network/Projection.h"
#include "photogrammetry/network/Rotation.h"

inline namespace tessarin {

// The constructor does all the work. obs, obsImage and obsTiePoint run in parallel, grouped by
// ascending point and, within a point, by ascending image. images, centres and points are the
// truth without noise, while cameras may start with a wrong focal length.
struct SyntheticBlock {
    struct Options {
        int strips = 4, perStrip = 5;
        // With the default focal length and frame, an image covers about 1000 units of ground, so
        // neighbours overlap by 80 percent along a strip and by 75 percent across.
        double forward = 200, sideways = 250, height = 1000;  // between images, and above the ground
        // The spacing is the grid step on the ground; the noise is the standard deviation in the
        // image.
        double pointSpacing = 40, noise = 0.3, wrong = 0;  // pixels; wrong: the share of wrong matches
        int cameras = 1;
        // The start error is relative: 0.01 makes a camera of 3000 start at 3030.
        double focalLength = 3000, halfFrame = 1500, startFocalError = 0;
        double tilt = 0.03, ahead = 0;  // radians; the cameras of all strips look towards +x by `ahead`
        double relief = 60;
        int stranger = -1;  // index of an image whose matches are all wrong; -1: none
        unsigned seed = 1;
    };
    std::vector<Obs> obs;
    std::vector<int> obsImage, obsTiePoint, imageCamera;
    std::vector<InteriorOrientation> cameras;  // as known at the start
    std::vector<ExteriorOrientation> images;
    std::vector<Point3D> centres, points;

    int numImages() const { return int(images.size()); }
    int numPoints() const { return int(points.size()); }
    int numObs() const { return int(obs.size()); }

    explicit SyntheticBlock(const Options& options) {
        std::mt19937 random(options.seed);
        std::normal_distribution<double> normal;
        std::uniform_real_distribution<double> uniform(0, 1);
        std::vector<InteriorOrientation> truth;
        for (int c = 0; c < options.cameras; ++c) {
            InteriorOrientation camera;
            camera.focalLength = float(options.focalLength + 40 * c);
            truth.push_back(camera);
            // Observations are projected with the true focal length, and just the copy handed to
            // the adjustment carries the error.
            camera.focalLength = float(camera.focalLength * (1 + options.startFocalError));
            cameras.push_back(camera);
        }
        for (int s = 0; s < options.strips; ++s)
            for (int k = 0; k < options.perStrip; ++k) {
                ExteriorOrientation image;
                double down[9], tilted[9], product[9]{};
                // Drawn one by one: compilers choose the order of arguments, and the block would be another one.
                const double kappa = (s % 2 ? 3.0 : 0.0) + options.tilt * normal(random);
                const double phi = options.ahead + options.tilt * normal(random), omega = options.tilt * normal(random);
                rotationFromAngles(omega, phi, kappa, tilted);
                // Reverses y and z, so that ground below the camera gets a positive depth.
                const double flip[9]{1, 0, 0, 0, -1, 0, 0, 0, -1};
                std::copy_n(flip, 9, down);
                for (int i = 0; i < 3; ++i)
                    for (int j = 0; j < 3; ++j)
                        for (int l = 0; l < 3; ++l) product[3 * i + j] += tilted[3 * i + l] * down[3 * l + j];
                clampRotation(product);
                setRotationFromMatrix(image, product);
                // Within braces the draws run from left to right by the rules of the language, so
                // they need no variables of their own.
                const Point3D centre{options.forward * k + 10 * normal(random), options.sideways * s + 10 * normal(random),
                                     options.height + 10 * normal(random)};
                setCentre(image, centre);
                images.push_back(image);
                centres.push_back(centre);
                // Strips take turns with the cameras: with two of them, strips 0 and 2 share the
                // first.
                imageCamera.push_back(s % options.cameras);
            }
        // Half the ground width of a level image, 1000 * 1500 / 3000 = 500 by default. The grid
        // extends this far beyond the outer centres, which gives 45 by 44 candidate points.
        const double reach = options.height * options.halfFrame / options.focalLength;
        for (double y = -reach; y < options.sideways * (options.strips - 1) + reach; y += options.pointSpacing)
            for (double x = -reach; x < options.forward * (options.perStrip - 1) + reach; x += options.pointSpacing) {
                const Point3D point{x + 5 * normal(random), y + 5 * normal(random), options.relief * std::sin(x / 90) * std::cos(y / 70)};
                std::vector<int> seenBy;
                for (int i = 0; i < numImages(); ++i) {
                    const ProjectedPoint p = project(truth[imageCamera[i]], images[i], point);
                    // Tests the exact position, so noise or a wrong match may still put an
                    // observation outside the frame.
                    if (std::abs(p.u) > options.halfFrame || std::abs(p.v) > options.halfFrame) continue;
                    Obs o{float(p.u + options.noise * normal(random)), float(p.v + options.noise * normal(random))};
                    if (uniform(random) < options.wrong || i == options.stranger)
                        o = {float(o.x + 300 * normal(random)), float(o.y + 300 * normal(random))};
                    obs.push_back(o);
                    obsImage.push_back(i);
                    // The index that the point will get if it is kept, so the point must be
                    // appended after this loop. Points that no image sees use up no index.
                    obsTiePoint.push_back(numPoints());
                    seenBy.push_back(i);
                }
                if (!seenBy.empty()) points.push_back(point);
            }
    }
};

}
