#include "pixelops/valueRanges.h"
#include <bit>
#include <cstdlib>
#include <vector>

inline namespace tessarin {

namespace {

double neighbour(double value, bool above) {
    if (value == 0) value = above ? 0.0 : -0.0;
    const int64_t bits = std::bit_cast<int64_t>(value);
    return std::bit_cast<double>(bits + ((bits >= 0) == above ? 1 : -1));
}

}

double NextSmallestNumber(double value) { return neighbour(value, true); }

int32_t ExcludeFromDiapasones(double** bounds, int32_t** classes, int32_t boundCount, double* excludedRanges, int32_t excludedRangeValues,
                              double* excludedValues, int32_t excludedValueCount) {
    // Values on an inner bound have the class below it, so an excluded interval begins at the number before its low end. step: 1 where an
    // interval begins, 0 at a bound, -1 where an interval ends; equal values come in this order.
    struct Event { double value; int32_t nextClass, step; bool isOuter; };  // outer: the first or the last bound
    std::vector<Event> events;
    for (int32_t i = 0; i < boundCount; ++i) events.push_back({(*bounds)[i], (*classes)[i + 1], 0, i == 0 || i == boundCount - 1});
    const auto exclude = [&](double low, double high) {
        events.push_back({neighbour(low, false), 0, 1, false});
        events.push_back({high, 0, -1, false});
    };
    for (int32_t i = 0; i + 1 < excludedRangeValues; i += 2) exclude(excludedRanges[i], excludedRanges[i + 1]);
    for (int32_t i = 0; i < excludedValueCount; ++i) exclude(excludedValues[i], excludedValues[i]);
    std::stable_sort(events.begin(), events.end(),
                     [](const Event& a, const Event& b) { return a.value != b.value ? a.value < b.value : a.step > b.step; });

    std::vector<Event> boundEvents;
    std::vector<int32_t> newClasses{(*classes)[0]};
    int32_t depth = 0, currentClass = (*classes)[0];
    for (const Event& event : events) {
        const bool wasExcluded = depth != 0;
        depth += event.step;
        if (event.step == 0) currentClass = event.nextClass;
        if (event.step == 0 ? wasExcluded : wasExcluded == (depth != 0)) continue;
        boundEvents.push_back(event);
        newClasses.push_back(depth ? boundCount - 1 : currentClass);
    }

    // The first and the last bound belong to the class above them, so a bound that became or was one of these moves by the smallest step.
    std::vector<double> newBounds;
    for (const Event& event : boundEvents) {
        const bool isLast = &event == &boundEvents.back(), isInner = !isLast && &event != &boundEvents.front();
        newBounds.push_back(event.isOuter && isInner   ? neighbour(event.value, false)
                            : event.step < 0 && isLast ? neighbour(event.value, true)
                                                       : event.value);
    }

    std::free(*bounds);
    std::free(*classes);
    *bounds = static_cast<double*>(std::malloc(std::max<size_t>(newBounds.size(), 1) * sizeof(double)));
    *classes = static_cast<int32_t*>(std::malloc(newClasses.size() * sizeof(int32_t)));
    if (!*bounds || !*classes) {
        std::free(*bounds);
        std::free(*classes);
        *bounds = nullptr;
        *classes = nullptr;
        return 0;
    }
    std::copy(newBounds.begin(), newBounds.end(), *bounds);
    std::copy(newClasses.begin(), newClasses.end(), *classes);
    return int32_t(newBounds.size());
}

}
