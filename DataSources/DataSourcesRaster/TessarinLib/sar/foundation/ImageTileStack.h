// Tiles that are processed together, and the band that an operator fills with them.
#pragma once
#include <vector>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

class Band;
class ImageTile;
class SAROperator;

// Does not own the tiles.
class ImageTileStack {
public:
    bool AddImageTile(ImageTile* tile) { return tile && (tiles.push_back(tile), true); }
    bool GetAllImageTile(std::vector<ImageTile*>& list) const { return list.empty() && (list = tiles, true); }
    size_t GetNumberOfTiles() const { return tiles.size(); }
    ImageTile* GetTile(size_t index) const { return index < tiles.size() ? tiles[index] : nullptr; }

private:
    std::vector<ImageTile*> tiles;
};

class TESSARIN_API ImageTileStackOperator {
public:
    static ImageTileStackOperator* NewImageTileStackOperator(const Band* band, const SAROperator* filledBy) {  // null if either is null
        return band && filledBy ? new ImageTileStackOperator(band, filledBy) : nullptr;
    }
    static bool DeleteImageTileStackOperator(ImageTileStackOperator** stack) {  // sets the pointer to null
        if (stack) delete std::exchange(*stack, nullptr);
        return true;
    }

    const Band* GetTargetBand() const { return band; }
    const SAROperator* GetOperator() const { return filledBy; }

private:
    ImageTileStackOperator(const Band* band, const SAROperator* filledBy) : band(band), filledBy(filledBy) {}
    ~ImageTileStackOperator() = default;

    const Band* band;
    const SAROperator* filledBy;
};

}
