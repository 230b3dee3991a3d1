/*
 * Works out the raster description for an operation's output from its input and arguments. Define
 * runs the steps in a fixed order: describe yields a starting description, extent and cell size
 * are brought into the output reference, then putCellSize, putExtent and snap each build on what
 * the step before left. Last, the extent is fitted to whole cells and written back with block
 * size, packet size and format. The steps share one cell size object that is changed in place,
 * while putExtent may swap the extent for another envelope.
 */
#include <cmath>
#include "frame/Conversions.h"
#include "functions/operations/BasicOperation.h"
#include "functions/operations/CellCount.h"
#include "util/CellSizeProjection.h"
#include "util/SpatialReferences.h"

inline namespace tessarin {

namespace {

// These words stand for a value worked out by AccumulateCellsize or AccumulateExtent, so callers
// must test for them before they parse the text as numbers.
bool isKeyword(const wchar_t* text) {
    return CompareNoCase(text, L"DEFAULT") == 0 || CompareNoCase(text, L"MINOF") == 0 || CompareNoCase(text, L"MAXOF") == 0;
}

// Returns S_OK with info still null if neither the input nor its default raster offers raw blocks,
// so the caller must test info as well as the result.
HRESULT descriptionOf(IDataset* input, ComPtr<IRasterInfo>& info) {
    ComPtr<IRasterInfo> inputInfo;
    ComPtr<IRaster> raster;
    auto blocks = query<IRawBlocks>(input);
    if (!blocks)
        if (const auto dataset = query<IRasterDataset>(input)) {
            RETURN_IF_FAILED(dataset->CreateDefaultRaster(&raster));
            blocks = query<IRawBlocks>(raster);
        }
    if (!blocks) return S_OK;
    RETURN_IF_FAILED(blocks->get_RasterInfo(&inputInfo));
    return CloneAs(inputInfo.get(), &info);  // the input's own description must not change
}

// Snap to the next grid line below or above the value, or to the line on the other side if that is at most a twentieth of a cell away.
double snapDown(double value, double origin, double cell) { return std::floor((value - origin) / cell + 0.05) * cell + origin; }
// With origin 0 and cell 30, snapUp takes 200 to 210, but 121 to 120, since 4.033 - 0.05 rounds up
// to 4. Likewise snapDown takes 100 to 90, but 119 to 120.
double snapUp(double value, double origin, double cell) { return std::ceil((value - origin) / cell - 0.05) * cell + origin; }

}

// The initial description: that of the input with the given extent and cell size, or the given one if the input has none.
HRESULT BasicOperation::describe(IDataset* input, rstPixelType type, ISpatialReference* outputReference, ComPtr<IRasterInfo>& info) {
    ComPtr<IRasterInfo> argumentInfo;
    ComPtr<IEnvelope> extent;
    ComPtr<IPnt> cellSize;
    RETURN_IF_FAILED(descriptionOf(input, info));
    RETURN_IF_FAILED(GetValue(L"RasterInfo", &argumentInfo));
    Variant argument;
    // GetValue also opens datasets, so its result does not tell what the argument was. The raw
    // property does: if it is itself a raster info, it is used without a copy.
    if (argumentInfo && m_arguments) m_arguments->GetProperty(L"RasterInfo"_bstr, argument.Out());
    if (argumentInfo && !query<IRasterInfo>(argument.Object())) {  // belongs to a dataset, and must not change
        ComPtr<IRasterInfo> copy;
        RETURN_IF_FAILED(CloneAs(argumentInfo.get(), &copy));
        argumentInfo = copy;
    }
    // Without the argument the input's description is enough; with neither there is nothing to
    // start from.
    if (!argumentInfo) return info ? S_OK : E_INVALIDARG;
    argumentInfo->get_Extent(&extent);
    argumentInfo->get_CellSize(&cellSize);

    // The argument becomes the description itself. Only in this branch is the requested pixel type
    // put in; a description that came from the input keeps its own type.
    if (!info) {
        info = argumentInfo;
        const auto geoDataset = query<IGeoDataset>(input);
        // The input's extent is a fallback for an argument that has none.
        if (!extent && geoDataset && SUCCEEDED(geoDataset->get_Extent(&extent)) && extent) {
            double x = 0, y = 0;
            if (cellSize && SUCCEEDED(cellSize->QueryCoords(&x, &y))) {
                if (outputReference) RETURN_IF_FAILED(extent->Project(outputReference));
                RETURN_IF_FAILED(Expand(geoDataset.get(), x, y, extent.get()));
            }
            RETURN_IF_FAILED(info->put_Extent(extent.get()));
        }
        return info->put_PixelType(type);
    }
    // An empty extent or cell size in the argument keeps the input's. Clones are put in, so that
    // info shares no object with the argument.
    if (!IsEmpty(extent.get())) {
        ComPtr<IEnvelope> copy;
        RETURN_IF_FAILED(CloneAs(extent.get(), &copy));
        RETURN_IF_FAILED(info->put_Extent(copy.get()));
    }
    // Without a cell size argument the extent stays in its own reference here, and Define projects
    // cell size and extent together.
    if (IsEmpty(cellSize.get())) return S_OK;
    ComPtr<IPnt> copy;
    RETURN_IF_FAILED(CloneAs(cellSize.get(), &copy));
    RETURN_IF_FAILED(info->put_CellSize(copy.get()));
    ComPtr<IEnvelope> infoExtent;
    info->get_Extent(&infoExtent);
    return outputReference && infoExtent ? infoExtent->Project(outputReference) : S_OK;
}

// Accepts a keyword, a number as text or a plain number: the text "30" and the number 30 both give
// square cells of 30 by 30. A missing, zero or negative size leaves the cell size as it was.
HRESULT BasicOperation::putCellSize(IPnt* cellSize) {
    BString text;
    double size = 0;
    GetValue(m_arguments.get(), L"SA.CELLSIZE", text);
    if (isKeyword(text)) return AccumulateCellsize(cellSize, text);
    if (text.IsEmpty()) GetValue(m_arguments.get(), L"SA.CELLSIZE", size);
    else size = ToDouble(String(text));
    return size > 0 ? cellSize->PutCoords(size, size) : S_OK;
}

// The extent is passed as a reference to the pointer because an envelope argument replaces the
// object, while keywords and coordinates change the present one. Without a usable argument it
// stays as it is.
HRESULT BasicOperation::putExtent(ISpatialReference* outputReference, IPnt* cellSize, ComPtr<IEnvelope>& extent) {
    BString text;
    GetValue(m_arguments.get(), L"SA.EXTENT", text);
    if (isKeyword(text)) {
        double x = 0, y = 0;
        // The accumulated extent depends on the cell size, so putCellSize must have run before.
        RETURN_IF_FAILED(cellSize->QueryCoords(&x, &y));
        return AccumulateExtent(extent.get(), x, y, text);
    }
    if (text.IsEmpty()) {
        ComPtr<IEnvelope> argumentExtent;
        GetValue(m_arguments.get(), L"SA.EXTENT", &argumentExtent);
        if (!argumentExtent) return S_OK;
        // From here on the caller's extent is a different object from the one in its raster info,
        // which is why Define has to put it back at the end.
        extent = argumentExtent;
        return IsValidSpatialReference(outputReference) ? extent->Project(outputReference) : S_OK;
    }
    const DelimitedList parts(text, L' ');
    // Text that does not split into exactly four parts is ignored. "0 0 100 50" gives left 0,
    // bottom 0, right 100 and top 50.
    if (parts.Count() != 4) return S_OK;
    RETURN_IF_FAILED(extent->PutCoords(ToDouble(parts.Item(0)), ToDouble(parts.Item(1)), ToDouble(parts.Item(2)), ToDouble(parts.Item(3))));
    // Bare numbers carry no reference, so they count as coordinates in the output reference.
    return extent->putref_SpatialReference(outputReference);
}

// Moves the edges of the extent onto the grid of the snap raster, counted from that raster's left
// bottom corner. The snap raster's cell size serves only for this rounding; the output cell size
// is not touched. No snap raster, or one without extent or cell size, means no change.
HRESULT BasicOperation::snap(ISpatialReference* outputReference, IEnvelope* extent) {
    ComPtr<IRasterInfo> raster;
    ComPtr<IEnvelope> rasterExtent, grid;
    ComPtr<IPnt> cellSize;
    RETURN_IF_FAILED(GetValue(L"SA.SNAPRASTER", &raster));
    if (!raster) return S_OK;
    raster->get_Extent(&rasterExtent);
    raster->get_CellSize(&cellSize);
    if (!rasterExtent || IsEmpty(cellSize.get())) return S_OK;
    // Project changes an envelope in place, and this one belongs to the snap raster.
    RETURN_IF_FAILED(CloneAs(rasterExtent.get(), &grid));
    double cellX = 0, cellY = 0, left = 0, bottom = 0, right = 0, top = 0, x0 = 0, y0 = 0, x1 = 0, y1 = 0;
    RETURN_IF_FAILED(cellSize->QueryCoords(&cellX, &cellY));
    if (IsValidSpatialReference(outputReference)) {
        ComPtr<ISpatialReference> gridReference;
        grid->get_SpatialReference(&gridReference);
        // The cell size goes first, while the grid extent is still in the reference that the cell
        // size is measured in.
        RETURN_IF_FAILED(ProjectCellSize(cellX, cellY, gridReference.get(), outputReference, grid.get()));
        RETURN_IF_FAILED(grid->Project(outputReference));
    }
    RETURN_IF_FAILED(grid->QueryCoords(&left, &bottom, &right, &top));
    RETURN_IF_FAILED(extent->QueryCoords(&x0, &y0, &x1, &y1));
    return extent->PutCoords(snapDown(x0, left, cellX), snapDown(y0, bottom, cellY), snapUp(x1, left, cellX), snapUp(y1, bottom, cellY));
}

// Fails if the description has no extent or cell size, since the later steps change both. The
// result is handed out only after every step has succeeded.
HRESULT BasicOperation::Define(IDataset* input, rstPixelType type, IRasterInfo** result) {
    if (!result) return E_POINTER;
    const auto helper = createObject<IOperationHelper>(CLSID_OperationHelper);
    if (!helper) return E_FAIL;
    BString format;
    ComPtr<ISpatialReference> outputReference;
    ComPtr<IRasterInfo> info;
    ComPtr<IEnvelope> extent;
    ComPtr<IPnt> cellSize;
    int32_t packet = 0, side = 0, tinySide = 0, columns = 0, rows = 0;
    double x = 0, y = 0, left = 0, bottom = 0, right = 0, top = 0;
    GetValue(m_arguments.get(), L"Format", format);
    GetValue(m_arguments.get(), L"PacketSize", packet);
    GetValue(m_arguments.get(), L"SA.OUTPUTCOORDINATESYSTEM", &outputReference);
    // Once an invalid reference is dropped, a null test is enough to tell whether to project.
    if (!IsValidSpatialReference(outputReference.get())) outputReference.reset();

    RETURN_IF_FAILED(describe(input, type, outputReference.get(), info));
    const auto storage = query<IRasterInfoStorage>(info);
    if (!storage) return E_NOINTERFACE;
    info->get_Extent(&extent);
    info->get_CellSize(&cellSize);
    if (!extent || !cellSize) return E_FAIL;
    RETURN_IF_FAILED(cellSize->QueryCoords(&x, &y));
    if (outputReference) {
        ComPtr<ISpatialReference> inputReference;
        ComPtr<IGeodataXform> xform;
        extent->get_SpatialReference(&inputReference);
        // As in snap, the cell size must be converted before the extent leaves the input
        // reference. If no output reference was given, the extent's own one takes its place for
        // the steps below.
        RETURN_IF_FAILED(ProjectCellSize(x, y, inputReference.get(), outputReference.get(), extent.get()));
        RETURN_IF_FAILED(cellSize->PutCoords(x, y));
        RETURN_IF_FAILED(extent->Project(outputReference.get()));
        RETURN_IF_FAILED(HxCreateInstance(CLSID_IdentityXform, xform));
        RETURN_IF_FAILED(xform->putref_SpatialReference(outputReference.get()));
        RETURN_IF_FAILED(info->put_GeodataXform(xform.get()));
    }
    else extent->get_SpatialReference(&outputReference);

    // The order matters: putExtent reads the final cell size, and snap must see the final extent.
    RETURN_IF_FAILED(putCellSize(cellSize.get()));
    RETURN_IF_FAILED(putExtent(outputReference.get(), cellSize.get(), extent));
    RETURN_IF_FAILED(snap(outputReference.get(), extent.get()));
    RETURN_IF_FAILED(cellSize->QueryCoords(&x, &y));
    RETURN_IF_FAILED(extent->QueryCoords(&left, &bottom, &right, &top));
    RETURN_IF_FAILED(countCells(right - left, x, columns));
    RETURN_IF_FAILED(countCells(top - bottom, y, rows));
    // Left and bottom stay fixed, and right and top move to fit whole cells. With left 90 and 4
    // columns of 30, the right edge is 210.
    RETURN_IF_FAILED(extent->PutCoords(left, bottom, left + columns * x, bottom + rows * y));
    RETURN_IF_FAILED(info->put_Extent(extent.get()));
    RETURN_IF_FAILED(info->put_CellSize(cellSize.get()));

    RETURN_IF_FAILED(helper->get_DefaultBlockSize(&side));
    // A missing or non-positive packet size is computed, using the default block side rather than
    // the tiny one that may replace it below.
    if (packet < 1) RETURN_IF_FAILED(helper->ComputePacketSize(type, m_bandCount, columns, rows, side, &packet));
    GetValue(m_arguments.get(), L"DistributeTinyBlocks.Size", tinySide);
    // A size of 0 or 1, or none at all, keeps the default block side.
    if (tinySide > 1) side = tinySide;
    RETURN_IF_FAILED(storage->put_Format(format));
    RETURN_IF_FAILED(info->put_BlockWidth(side));
    RETURN_IF_FAILED(info->put_BlockHeight(side));
    RETURN_IF_FAILED(storage->put_PacketSize(packet));
    // The description is for a single band, although m_bandCount went into the packet size.
    RETURN_IF_FAILED(info->put_BandCount(1));
    RETURN_IF_FAILED(storage->put_PyramidLevels(0));
    return answer(info, result);
}

}
