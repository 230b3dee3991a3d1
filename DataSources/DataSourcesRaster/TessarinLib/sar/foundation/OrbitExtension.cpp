/*
 * Fits a list of orbit states to the time range of an image plus a margin. extendOrbit puts the
 * states in ascending order, drops those outside the range and then adds extrapolated ones at both
 * ends, spaced by the mean interval. The RadarUtil function wraps it for COM arrays: it reads them
 * into states, extends these, and writes new arrays. An empty result of extendOrbit signals
 * failure.
 */
#include "sar/foundation/OrbitExtension.h"
#include <algorithm>
#include <cmath>
#include <deque>

inline namespace tessarin {

namespace {

// Extrapolates the velocity linearly, and moves the position by the mean velocity.
OrbitState extrapolate(const OrbitState& nearState, const OrbitState& farState, double time) {
    OrbitState state{time};
    // At either end of the orbit, `days` and `span` have opposite signs, so one formula serves
    // both directions. With velocities of 100 near and 90 far and a step of one interval, the
    // ratio is -1 and the new velocity is 110.
    const auto days = time - nearState[0], span = farState[0] - nearState[0];
    for (int i = 1; i <= 3; ++i) {
        // The span is zero when the orbit has a single state, which is then passed as both
        // neighbours; its velocity is kept.
        state[i + 3] = span == 0 ? nearState[i + 3] : nearState[i + 3] + (farState[i + 3] - nearState[i + 3]) * days / span;
        // Needs the new velocity from the line above. The factor 86400 turns days into seconds: a
        // mean of 105 m/s over 10 s moves the position by 1050 m.
        state[i] = nearState[i] + (nearState[i + 3] + state[i + 3]) / 2 * days * 86400;
    }
    return state;
}

}

std::vector<OrbitState> extendOrbit(std::vector<OrbitState> states, double start, double end, int margin) {
    if (states.empty() || std::any_of(states.begin(), states.end(), [](auto& state) { return !std::isfinite(state[0]); })) return {};
    if (start > end) std::swap(start, end);
    // Reverses but does not sort, so the states must already run in one direction.
    if (states.front()[0] > states.back()[0]) std::reverse(states.begin(), states.end());

    // The mean spacing in days: five states over 40 s give 10 s. A single state has no spacing, so
    // one second is used.
    const auto interval = states.size() > 1 ? (states.back()[0] - states.front()[0]) / double(states.size() - 1) : 1 / 86400.0;
    // The tolerance of 1% of the interval keeps rounding errors from dropping or adding a state
    // right at a limit.
    const auto firstTime = start - margin * interval, lastTime = end + margin * interval, tolerance = interval / 100;
    std::deque<OrbitState> orbit(states.begin(), states.end());
    while (orbit.size() > 2 && orbit.back()[0] > lastTime + tolerance) orbit.pop_back();
    while (orbit.size() > 2 && orbit.front()[0] < firstTime - tolerance) orbit.pop_front();
    // Each pass adds at most one state per side, which bounds the extrapolation if the orbit ends
    // far from the image.
    for (int i = 0; i < margin; ++i) {
        if (const auto firstState = orbit.front(); firstState[0] > firstTime + tolerance)
            orbit.push_front(extrapolate(firstState, orbit.size() > 1 ? orbit[1] : firstState, firstState[0] - interval));
        if (const auto lastState = orbit.back(); lastState[0] < lastTime - tolerance)
            orbit.push_back(extrapolate(lastState, orbit.size() > 1 ? orbit[orbit.size() - 2] : lastState, lastState[0] + interval));
    }
    return {orbit.begin(), orbit.end()};
}

HRESULT RadarUtil::EnhanceOrbitStateVectors(double start, double end, const std::vector<ComPtr<IDoubleArray>>& input,
                                            std::vector<ComPtr<IDoubleArray>>& output, int margin) {
    return guarded([&]() -> HRESULT {
        std::vector<OrbitState> states;
        for (const auto& array : input) {
            if (!array) return E_FAIL;
            auto& state = states.emplace_back();
            for (int32_t i = 0; i < 7; ++i) RETURN_IF_FAILED(array->get_Element(i, &state[i]));
        }
        states = extendOrbit(std::move(states), start, end, margin);
        if (states.empty()) return E_FAIL;
        // Collects the results first, so that `output` stays unchanged if creating or filling an
        // array fails.
        std::vector<ComPtr<IDoubleArray>> arrays;
        for (const auto& state : states) {
            auto& array = arrays.emplace_back();
            RETURN_IF_FAILED(HxCreateInstance(CLSID_DoubleArray, array));
            for (const auto value : state) RETURN_IF_FAILED(array->Add(value));
        }
        output.insert(output.end(), arrays.begin(), arrays.end());
        return S_OK;
    });
}

}
