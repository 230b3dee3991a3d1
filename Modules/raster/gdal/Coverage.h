#pragma once
#include <functional>
#include <unordered_map>
#include <vector>
#include "Modules/raster/PixelStore.h"

inline namespace tessarin {

// Which pixels of a new dataset were written so far: the others are invalid. Only tiles that are written in pieces take memory.
class Coverage {
public:
    Coverage(int32_t width, int32_t height);
    void Add(const PixelWindow& window);
    void Cut(const PixelWindow& window, const PixelPlane& plane, int32_t x, int32_t y) const;  // clears the mask bits of pixels not written
    bool operator==(const Coverage& other) const = default;
    bool IsComplete() const { return missing == 0; }
    // Windows that hold pixels not written; `written` has a bit a pixel, as masks do, and is null when none was.
    void ForEachGap(const std::function<void(const PixelWindow& window, const uint8_t* written)>& visit) const;

private:
    static constexpr int32_t side = 256;
    enum State : uint8_t { Empty, Partly, Full };
    PixelWindow tileAt(int32_t column, int32_t row) const;
    template <class Visit> void visitTiles(const PixelWindow& window, Visit&& visit) const;

    int32_t width, height, columns, rows;
    std::vector<State> states;
    size_t missing;
    std::unordered_map<size_t, std::vector<uint8_t>> pieces;  // what was written of a tile, a bit a pixel
};

}
