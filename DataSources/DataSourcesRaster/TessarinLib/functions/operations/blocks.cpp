/*
 * Moves rectangular blocks of cells between memory, temporary files and neighbouring blocks, and
 * derives the extent and cell size of an output from its inputs. CreateBlock makes a block with a
 * border, and SaveBlock and LoadBlock carry it from one pass to the next. While a block is
 * computed, ComputeChangeInfo counts the changed cells near its edges, and GenerateChangeBlocks
 * then cuts a strip for each neighbour that has to hear of them. Both use the same table of
 * directions, so an index in the counts and the direction of a strip mean the same. The strips
 * need m_rasterInfo, which tells where the raster ends.
 */
#include "functions/operations/BasicOperation.h"
#include "os/filePermissions.h"
#include "util/Helpers.h"

inline namespace tessarin {

namespace {

struct Direction { int32_t x, y; };  // -1: the left or upper edge, 1: the right or lower one, 0: the full length
// The order is a contract: the four sides come first, since a count without corners stops after
// them, and the index is handed to the strip as its direction.
constexpr Direction directions[]{{-1, 0}, {0, -1}, {1, 0}, {0, 1}, {-1, -1}, {1, -1}, {1, 1}, {-1, 1}};
// With a border of 1, a block for columns 0 to 7 holds -1 to 8 and the next one holds 7 to 16, so
// both have columns 7 and 8.
constexpr int32_t edge = 2;  // cells that neighbours share

int32_t edgeStart(int32_t side, int32_t start, int32_t length) { return side == 1 ? start + length - edge : start; }
// The start includes the border. In a raster of 16 columns, a block from -1 with length 10 has no
// left neighbour, but a right one, as 9 <= 16; one from 7 ends at 17 and has none there.
bool hasNeighbour(int32_t side, int32_t start, int32_t length, int32_t end) {
    return side == 0 || (side < 0 ? start >= 0 : start + length <= end);
}
bool isAtEdge(int32_t side, int32_t position, int32_t length) {
    return side == 0 || (side < 0 ? position < edge : position >= length - edge);
}

// Written from memory in one piece: a file stream first allocates disk space, which costs more than a block that exists for seconds.
HRESULT writeBlockFile(const wchar_t* path, IBellmanBlock* block) {
    ComPtr<IMemoryBlobStream> memory;
    void* content = nullptr;
    int32_t size = 0;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_MemoryBlobStream, memory));
    RETURN_IF_FAILED(SaveObject(block, memory.get(), 1));
    RETURN_IF_FAILED(memory->GetMemory(&content, &size));
    File file(path);
    // Opened after the block is in memory, so that a block that cannot be serialised leaves no
    // file behind.
    if (!file.Open(0, 1, 0, 0, 0)) return STG_E_ACCESSDENIED;
    const bool isWritten = file.Write(content, size) == size;
    // Close comes first in the condition, so that the file is closed after a short write too, and
    // an error on closing counts as a failed write.
    return file.Close() && isWritten ? S_OK : STG_E_WRITEFAULT;
}

template <class Visit> HRESULT eachObject(IArray* list, Visit&& visit) {
    int32_t count = 0;
    if (list) RETURN_IF_FAILED(list->get_Count(&count));
    for (int32_t i = 0; i < count; ++i) {
        ComPtr<IUnknown> object;
        // An element that is null or cannot be fetched is passed over, and the visitor has no way
        // to stop the loop.
        if (SUCCEEDED(list->get_Element(i, &object)) && object) visit(object);
    }
    return S_OK;
}

}

HRESULT BasicOperation::LoadBlock(const wchar_t* path, IBellmanBlock** block) {
    RETURN_IF_FAILED(answer(nullptr, block));
    ComPtr<IFileStream> file;
    ComPtr<IUnknown> object;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_FileStream, file));
    RETURN_IF_FAILED(file->Open(BString(path), 1));
    RETURN_IF_FAILED(LoadObject(query<IStream>(file).get(), object));
    return object ? queryTo(object, block) : E_FAIL;
}

// The block goes to a file with a unique name beside the target, which is then renamed over it. A
// reader of the path thus finds the former block or the whole new one, and a failure leaves the
// former one in place.
HRESULT BasicOperation::SaveBlock(const wchar_t* path, IBellmanBlock* block) {
    if (!path || !*path || !block) return E_INVALIDARG;
    const String partPath = String(path) + L"." + GetUniqueName() + L".part";
    HRESULT status = writeBlockFile(partPath, block);
    if (SUCCEEDED(status) && !RenameOver(ExactHostPath(partPath), ExactHostPath(path))) status = STG_E_ACCESSDENIED;
    if (FAILED(status)) DeleteFileW(partPath);
    return status;
}

HRESULT BasicOperation::CreateBlock(IPropertySet* properties, int32_t value, rstPixelType type, int32_t border, IBellmanBlock** block) {
    RETURN_IF_FAILED(answer(nullptr, block));
    int32_t column = 0, row = 0, width = 0, height = 0;
    GetValue(properties, L"Column", column);
    GetValue(properties, L"Row", row);
    GetValue(properties, L"Width", width);
    GetValue(properties, L"Height", height);
    constexpr int32_t farthest = INT32_MAX / 4;  // so that positions with their borders do not overflow
    if (width < 1 || height < 1 || border < 0) return E_INVALIDARG;
    for (const int32_t number : {column, row, width, height, border})
        if (number > farthest || number < -farthest) return E_INVALIDARG;
    ComPtr<IBellmanBlock> newBlock;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_BellmanBlock, newBlock));
    // Column 0 and width 8 with a border of 1 become start -1 and length 10.
    RETURN_IF_FAILED(newBlock->Initialize(column - border, row - border, width + 2 * border, height + 2 * border, value, type));
    return answer(newBlock, block);
}

// Takes a position within the block, border included, and adds one for each strip that holds the
// cell. In a block of 10 by 10, cell (8, 1) counts for the right, the upper and the upper right
// strip, and cell (5, 5) for none. The array needs 8 elements with corners, else 4.
HRESULT BasicOperation::ComputeChangeInfo(int32_t* changes, int32_t column, int32_t row, int32_t width, int32_t height, bool corners) {
    for (int32_t i = 0; i < (corners ? 8 : 4); ++i)
        if (isAtEdge(directions[i].x, column, width) && isAtEdge(directions[i].y, row, height)) ++changes[i];
    return S_OK;
}

HRESULT BasicOperation::GenerateChangeBlocks(IBellmanBlock* block, const int32_t* changes, IArray** strips) {
    // S_FALSE means that no edge changed, and strips is left alone. Changes that point just beyond
    // the raster give S_OK with an empty list instead.
    if (std::none_of(changes, changes + 8, [](int32_t count) { return count > 0; })) return S_FALSE;
    if (!m_rasterInfo) return E_PENDING;
    ComPtr<IArray> list;
    int32_t columns = 0, rows = 0, column = 0, row = 0, width = 0, height = 0;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_PersistableArray, list));
    RETURN_IF_FAILED(m_rasterInfo->get_Columns(&columns));
    RETURN_IF_FAILED(m_rasterInfo->get_Rows(&rows));
    RETURN_IF_FAILED(block->GetExtent(&column, &row, &width, &height));
    for (int32_t i = 0; i < 8; ++i) {
        const auto [x, y] = directions[i];
        if (changes[i] < 1 || !hasNeighbour(x, column, width, columns) || !hasNeighbour(y, row, height, rows)) continue;
        ComPtr<IBellmanBlock> strip;
        RETURN_IF_FAILED(
            block->GetEdgeStrip(edgeStart(x, column, width), edgeStart(y, row, height), x ? edge : width, y ? edge : height, i, &strip));
        if (!strip) return E_FAIL;
        RETURN_IF_FAILED(list->Add(strip.get()));
    }
    return answer(list, strips);
}

bool BasicOperation::IsEmpty(IEnvelope* extent) {
    VARIANT_BOOL empty = VARIANT_FALSE;
    return !extent || (SUCCEEDED(extent->get_IsEmpty(&empty)) && empty == VARIANT_TRUE);
}

// Meant for sizes, not places: a zero in one coordinate is enough, and a point that cannot be read
// is empty, whereas an envelope that cannot be read is not.
bool BasicOperation::IsEmpty(IPnt* point) {
    double x = 0, y = 0;
    return !point || FAILED(point->QueryCoords(&x, &y)) || x == 0 || y == 0;
}

// Rows count downwards from the upper left origin. The borders belong to the cells on both sides,
// so a point on a common border is in either. Adding 1.0 keeps the sum out of integer arithmetic,
// where the largest index would overflow.
bool BasicOperation::Contain(int32_t column, int32_t row, double x, double y) const {
    return m_originX + column * m_cellWidth <= x && x <= m_originX + (column + 1.0) * m_cellWidth
           && m_originY - (row + 1.0) * m_cellHeight <= y && y <= m_originY - row * m_cellHeight;
}

// Points have no area, so their extent grows by half a cell to give the outermost ones room. Other
// data gets S_FALSE and keeps its extent; the negated test also turns away a cell size that is
// NaN.
HRESULT BasicOperation::Expand(IGeoDataset* dataset, double cellWidth, double cellHeight, IEnvelope* extent) {
    norvGeometryType type{};
    const auto features = query<IFeatureClass>(dataset);
    if (!(cellWidth > 0 && cellHeight > 0) || !features || FAILED(features->get_ShapeType(&type))) return S_FALSE;
    if (type != norvGeometryPoint && type != norvGeometryMultipoint) return S_FALSE;
    return extent->Expand(cellWidth / 2, cellHeight / 2, VARIANT_FALSE);
}

HRESULT BasicOperation::AccumulateExtent(IEnvelope* extent, double cellWidth, double cellHeight, BString& rule) {
    ComPtr<ISpatialReference> reference;
    extent->get_SpatialReference(&reference);
    return eachObject(m_inputDatasets.get(), [&](const ComPtr<IUnknown>& input) {
        const auto dataset = query<IGeoDataset>(input);
        ComPtr<IEnvelope> datasetExtent;
        if (dataset) dataset->get_Extent(&datasetExtent);
        if (!datasetExtent) return;
        // Projected before it is expanded, because the cell size is in the units of the target
        // extent.
        if (reference) datasetExtent->Project(reference.get());
        Expand(dataset.get(), cellWidth, cellHeight, datasetExtent.get());
        if (CompareNoCase(rule, L"MINOF") == 0) extent->Intersect(datasetExtent.get());
        else extent->Union(datasetExtent.get());
    });
}

// The size passed in takes part in the comparison, so it has to be a real one: a zero would win
// under MINOF. Width and height are chosen apart, so 10 by 30 and 20 by 5 give 10 by 5 under MINOF
// and 20 by 30 under a rule such as MAXOF.
HRESULT BasicOperation::AccumulateCellsize(IPnt* cellSize, BString& rule) {
    const bool smallest = CompareNoCase(rule, L"MINOF") == 0 || CompareNoCase(rule, L"DEFAULT") == 0;
    double x = 0, y = 0;
    cellSize->QueryCoords(&x, &y);
    eachObject(m_inputDatasets.get(), [&](const ComPtr<IUnknown>& input) {
        ComPtr<IRasterInfo> info;
        ComPtr<IPnt> size;
        double inputX = 0, inputY = 0;
        if (const auto blocks = query<IRawBlocks>(input)) blocks->get_RasterInfo(&info);
        if (info) info->get_CellSize(&size);
        if (!size || FAILED(size->QueryCoords(&inputX, &inputY))) return;
        x = smallest ? std::min(x, inputX) : std::max(x, inputX);
        y = smallest ? std::min(y, inputY) : std::max(y, inputY);
    });
    return cellSize->PutCoords(x, y);
}

}
