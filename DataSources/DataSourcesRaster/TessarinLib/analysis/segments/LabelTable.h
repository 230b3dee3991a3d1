#pragma once
#include <stdexcept>
#include <vector>
#include "com/types.h"

inline namespace tessarin {

// Labels, some of which turn out to be equivalent (union-find). The smallest label of a class represents the class. Label 0 is the
// background and always exists.
class LabelTable {
public:
    int32_t NewLabel() {
        if (labels.size() >= size_t(INT32_MAX)) throw std::length_error("labels");
        labels.push_back(int32_t(labels.size()));
        return labels.back();
    }
    bool Has(int32_t label) const { return label >= 0 && size_t(label) < labels.size(); }
    int32_t Find(int32_t label) {
        // With path compression.
        while (labels[size_t(label)] != label) label = labels[size_t(label)] = labels[size_t(labels[size_t(label)])];
        return label;
    }
    int32_t Merge(int32_t x, int32_t y) {
        x = Find(x), y = Find(y);
        return labels[size_t(x > y ? x : y)] = x > y ? y : x;
    }
    // Numbers the classes from 0, in the order of their smallest labels, and returns their count. Afterwards, only Class may be called.
    int32_t Resolve() {
        int32_t count = 0;
        for (size_t i = 0; i < labels.size(); ++i) labels[i] = labels[i] == int32_t(i) ? count++ : labels[size_t(labels[i])];
        return count;
    }
    int32_t Class(int32_t label) const { return labels[size_t(label)]; }

private:
    std::vector<int32_t> labels = {0};  // each points to a smaller one of its class, or to itself
};

}
