/*
 * Answers separate questions about rasters: which tiles cover an image, what no-data value a
 * variant holds, which stored dataset lies behind a raster, and whether links join nodes into one
 * network. No state is kept between calls, so their order does not matter. The lookup for a raster
 * fetches its dataset and hands it to the lookup for datasets, which searches the members if that
 * dataset is not itself a stored one.
 */
#include <charconv>
#include <unordered_map>
#include <unordered_set>
#include "functions/tree/Members.h"
#include "sar/foundation/SARUtil.h"
#include "sar/foundation/SARUtilString.h"

inline namespace tessarin {

namespace {

// C++ division truncates towards zero, so a negative remainder takes one off to round down: -10 /
// 256 is 0 with remainder -10, which gives -1. The divisor must be positive.
int64_t floorDivide(int64_t value, int64_t divisor) { return value / divisor - (value % divisor < 0); }

// The number of tiles of a grid that contain any of `count` pixels from `first` on.
int64_t tilesTouched(int64_t first, int64_t count, int64_t tileSize, int64_t gridOrigin) {
    // With tiles of 256 and origin 0, 300 pixels from -10 on end at 289 and touch tiles -1 to 1,
    // which makes 3.
    return floorDivide(first + count - 1 - gridOrigin, tileSize) - floorDivide(first - gridOrigin, tileSize) + 1;
}

Variant elementOf(const Variant& source, size_t index) {
    Variant element;
    VARTYPE type = VT_EMPTY;
    const auto position = int32_t(index);
    if (!source.IsArray()) return source;
    if (index > INT32_MAX || SafeArrayGetDim(source.Array()) != 1) return element;
    if (FAILED(SafeArrayGetVartype(source.Array(), &type)) || type == VT_VARIANT) return element;
    // The type is set only after a successful read, so a failed one returns an empty variant.
    if (SUCCEEDED(SafeArrayGetElement(source.Array(), &position, &element.llVal))) element.vt = type;
    return element;
}

double sevenDigits(double value) {
    char text[32];
    const auto conversion = std::to_chars(text, std::end(text), value, std::chars_format::scientific, 6);
    std::from_chars(text, conversion.ptr, value);
    return value;
}

// The name of a stored dataset is that of its file, "scene.tif"; a dataset computed from it may be shown as "scene".
bool isNamedAfter(const BString& shownName, IUnknown* source) {
    BString name;
    if (const auto dataset = query<IDataset>(source)) dataset->get_Name(&name);
    // An empty name would be found in any text, so it is ruled out first.
    return !shownName.IsEmpty() && String(name).Find(shownName) >= 0;
}

}

// Tiles at the right and lower edges may reach beyond the image: 500 by 500 pixels in tiles of 256
// give (0, 0), (256, 0), (0, 256) and (256, 256). On failure the list is empty.
bool SARUtil::ComputeTileIndices(size_t rows, size_t columns, size_t tileWidth, size_t tileHeight,
                                 std::vector<std::pair<size_t, size_t>>& origins) {
    origins.clear();
    if (tileWidth < 2 || tileHeight < 2 || tileWidth > columns || tileHeight > rows) return false;
    for (size_t row = 0; row < rows; row += tileHeight)
        for (size_t column = 0; column < columns; column += tileWidth) origins.emplace_back(column, row);
    return true;
}

bool SARUtil::GetTotalNumOfTiles(int& tileRows, int& tileColumns, int& total, int64_t width, int64_t height, int64_t tileWidth,
                                 int64_t tileHeight, int64_t tileGridOriginX, int64_t minX, int64_t tileGridOriginY, int64_t minY) {
    tileRows = tileColumns = total = -1;
    if (tileWidth < 1 || tileWidth > width || tileHeight < 1 || tileHeight > height) return false;
    const int64_t rows = tilesTouched(minY, height, tileHeight, tileGridOriginY);
    const int64_t columns = tilesTouched(minX, width, tileWidth, tileGridOriginX);
    // Both factors are limited before they are multiplied, so the product fits in 64 bits.
    if (rows > INT32_MAX || columns > INT32_MAX || rows * columns > INT32_MAX) return false;
    tileRows = int(rows), tileColumns = int(columns), total = int(rows * columns);
    return true;
}

bool SARUtil::ExtractNoDataValueFromVariant(double& value, const Variant& source, size_t index) {
    value = NAN;
    try {
        const Variant element = elementOf(source, index);
        switch (element.vt) {
        case VT_I1: case VT_UI1: case VT_I2: case VT_UI2: case VT_I4: case VT_UI4: value = double(element); return true;
        case VT_R4: case VT_R8: value = sevenDigits(double(element)); return true;
        default: return false;
        }
    }
    catch (...) {
        return false;
    }
}

bool SARUtil::GetNativeRasterDataset(IRaster* raster, IRasterDataset** native) {
    if (!native) return false;
    *native = nullptr;
    ComPtr<IRasterDataset> dataset;
    if (const auto raster2 = query<IRaster2>(raster)) raster2->get_RasterDataset(&dataset);
    return dataset && GetNativeRasterDataset(dataset.get(), native);
}

bool SARUtil::GetNativeRasterDataset(IRasterDataset* dataset, IRasterDataset** native) {
    if (!native) return false;
    *native = nullptr;
    return SUCCEEDED(guarded([&] {
        if (query<INativeRasterDataset>(dataset)) return queryTo(dataset, native);
        BString name;
        ComPtr<ISet> members;
        ComPtr<IUnknown> firstMember;
        if (const auto dataset2 = query<IDataset>(dataset)) dataset2->get_BrowseName(&name);
        RETURN_IF_FAILED(HxCreateInstance(CLSID_Set, members));
        RETURN_IF_FAILED(QueryMemberDatasets(dataset, VARIANT_FALSE, VARIANT_TRUE, members.get()));
        // A match by name ends the search; the first stored member is only the fallback, also when
        // there is no browse name.
        for (ComPtr<IUnknown> member; members->Next(&member) == S_OK;) {
            if (!query<INativeRasterDataset>(member)) continue;
            if (isNamedAfter(name, member.get())) return queryTo(member, native);
            if (!firstMember) firstMember = member;
        }
        return firstMember ? queryTo(firstMember, native) : E_FAIL;
    }));
}

bool SARUtil::IsNetworkConnected(const std::vector<std::pair<int64_t, int64_t>>& links, size_t nodeCount) {
    if (links.empty() || nodeCount == 0) return false;
    try {
        std::unordered_map<int64_t, std::vector<int64_t>> neighbours;
        for (const auto& [from, to] : links) {
            // Storing both directions lets the walk follow a link from either end.
            neighbours[from].push_back(to);
            neighbours[to].push_back(from);
        }
        std::unordered_set<int64_t> visited{links.front().first};
        std::vector<int64_t> stack{links.front().first};
        while (!stack.empty()) {
            const int64_t node = stack.back();
            stack.pop_back();
            // Only nodes not seen before are stacked, so cycles end.
            for (const int64_t neighbour : neighbours[node])
                if (visited.insert(neighbour).second) stack.push_back(neighbour);
        }
        // Links 1-2 and 3-4 with 4 nodes reach only 1 and 2, which gives false.
        return visited.size() == nodeCount;
    }
    catch (...) {
        return false;
    }
}

}
