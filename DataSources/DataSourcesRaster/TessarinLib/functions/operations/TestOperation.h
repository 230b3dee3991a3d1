/*
 * Provides a small but complete block operation for tests, whose result depends on cells far
 * outside a block. Each block is read with a border of one cell. An iteration takes over larger
 * values from the neighbours' strips, spreads them inside the block and counts the changed cells
 * near its edges, so that the neighbours are processed again. Once nothing changes any more, every
 * region holds its largest value and the blocks are written to the output.
 */
#pragma once
#include "Modules/testing/testing.h"
#include "functions/operations/BasicOperation.h"
#include "pixelops/pixelops.h"

inline namespace tessarin {

namespace testing_support {

inline constexpr GUID CLSID_SpreadOperation = "{5D8C7C0E-3A0B-4B52-9A3C-0F3C6E0D5A11}"_guid;

// Spreads the largest value of a region over all of it. Cells below 0 are walls.
class SpreadOperation : public ComObject<SpreadOperation, BasicOperation> {
public:
    SpreadOperation() : ComObject(norvVeltisVersion(9)) {}
    using BasicOperation::ComputeChangeInfo, BasicOperation::ComputePixelType, BasicOperation::CreateBlock, BasicOperation::CreateDataset,
        BasicOperation::Define, BasicOperation::LoadBlock, BasicOperation::LoadLUT, BasicOperation::Mask, BasicOperation::OpenDataset,
        BasicOperation::PostMask, BasicOperation::Read, BasicOperation::SaveAs, BasicOperation::SaveBlock, BasicOperation::GetValue,
        BasicOperation::m_rasterInfo, BasicOperation::m_writePatience, BasicOperation::m_operationType;
    HRESULT GetClassID(GUID* clsid) override { return answer(CLSID_SpreadOperation, clsid); }

protected:
    HRESULT Initialize(IPropertySet* pass, IBellmanBlock** block) override {
        int32_t column = 0, row = 0;
        ComPtr<IRaster> input;
        ComPtr<IPixelBlock> pixels;
        // The fill value -1 is a wall. Read leaves cells outside the output unchanged, so the
        // border around the output stays closed.
        RETURN_IF_FAILED(CreateBlock(pass, -1, rstPixelS32, 1, block));
        GetValue(pass, L"Column", column);
        GetValue(pass, L"Row", row);
        RETURN_IF_FAILED(GetValue(L"Input", &input));
        RETURN_IF_FAILED((*block)->get_Pixels(&pixels));
        // Column and Row name the first cell inside the border, so reading starts one cell further
        // up and left: a block at (0, 0) starts at (-1, -1).
        return Read(input.get(), column - 1, row - 1, false, pixels.get());
    }

    HRESULT Iterate(IPropertySet*, IBellmanBlock* block, IArray* strips, int32_t* changes, IPropertySet*) override {
        int32_t column = 0, row = 0, width = 0, height = 0, count = 0;
        ComPtr<IPixelBlock> pixels;
        block->GetExtent(&column, &row, &width, &height);
        RETURN_IF_FAILED(block->get_Pixels(&pixels));
        auto* const cells = planeOf(pixels.get(), 0).as<int32_t>();
        // Copied before the strips are merged, so that cells raised by a neighbour count as
        // changed too.
        const std::vector<int32_t> oldCells(cells, cells + width * height);
        if (strips) strips->get_Count(&count);
        for (int32_t i = 0; i < count; ++i) {
            ComPtr<IUnknown> element;
            ComPtr<IPixelBlock> stripPixels;
            int32_t left = 0, top = 0, columns = 0, rows = 0;
            RETURN_IF_FAILED(strips->get_Element(i, &element));
            const auto strip = query<IBellmanBlock>(element);
            strip->GetExtent(&left, &top, &columns, &rows);
            strip->get_Pixels(&stripPixels);
            const auto* values = planeOf(stripPixels.get(), 0).as<int32_t>();
            // Visits the overlap of strip and block in output coordinates. With block columns -1
            // to 4 and strip columns 3 to 4, x = 3 is column 4 of the block and column 0 of the
            // strip.
            for (int32_t y = std::max(top, row); y < std::min(top + rows, row + height); ++y)
                for (int32_t x = std::max(left, column); x < std::min(left + columns, column + width); ++x) {
                    int32_t& cell = cells[(y - row) * width + x - column];
                    // A wall survives the maximum because the neighbour has the same negative
                    // value in that shared cell.
                    cell = std::max(cell, values[(y - top) * columns + x - left]);
                }
        }
        spread(cells, width, height);
        bool isChanged = false;
        for (int32_t i = 0; i < width * height; ++i)
            if (cells[i] != oldCells[size_t(i)]) isChanged = true, ComputeChangeInfo(changes, i % width, i / width, width, height, true);
        // S_FALSE keeps the existing block file, as nothing in it would differ.
        return isChanged ? S_OK : S_FALSE;
    }

    HRESULT Complete(IPropertySet*, IBellmanBlock* block, IArray* statistics) override {
        ComPtr<IRaster> output;
        RETURN_IF_FAILED(GetValue(L"Output", &output));
        return SaveAs(block, 0, output.get(), statistics);
    }
    HRESULT CopyToOutput(IPixelBlock* pixels, IPixelBlock* output, int32_t, int32_t x, int32_t y) override {
        // x and y count from inside the border, so (0, 0) is cell (1, 1) of the block.
        return Subset(x + 1, y + 1, pixels, output);
    }
    // A block without a file starts from the input again; the neighbours' changes then reach it
    // through the strips.
    HRESULT MakeBlock(IPropertySet* pass, IBellmanBlock** block) override { return Initialize(pass, block); }

public:
    // Sweeps in place until a sweep changes nothing, which must happen because values only rise
    // and never exceed the largest one. The row 1, 5, -1, 3 becomes 5, 5, -1, 3: the wall keeps
    // the 5 from the last cell. At an edge, a cell is compared with itself, which has no effect.
    // Diagonal cells are not connected.
    static void spread(int32_t* cells, int32_t width, int32_t height) {
        for (bool moves = true; moves;) {
            moves = false;
            for (int32_t i = 0; i < width * height; ++i)
                for (const int32_t next : {i % width ? i - 1 : i, (i + 1) % width ? i + 1 : i, i >= width ? i - width : i,
                                           i + width < width * height ? i + width : i})
                    if (cells[i] >= 0 && cells[next] > cells[i]) cells[i] = cells[next], moves = true;
        }
    }
};

}

}
