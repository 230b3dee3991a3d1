/*
 * Masks out the pixels of a classified raster whose value does not belong to a table row that
 * meets a query filter. Binding does the table work once: openInput fetches the attribute table,
 * and define runs the filter and gathers the matching values in a set. Read then needs no table.
 * It looks up the pixels of the first plane in the set and clears the mask bits of the others in
 * all planes.
 */
#include <unordered_set>
#include "Modules/functions/pixels/PixelFunction.h"
#include "Modules/functions/pixels/TypedArguments.h"

inline namespace tessarin {

namespace {

class QueryFilterFunctionArguments final : public TypedArguments<QueryFilterFunctionArguments, IQueryFilterFunctionArguments> {
public:
    static constexpr GUID classId = CLSID_QueryFilterFunctionArguments, functionId = CLSID_QueryFilterFunction;
    static constexpr ArgumentType types[] = {{L"Raster", ResolveAndUpdate_ValueTypeDataset}};
    HRESULT put_RasterDataset(IRasterDataset* dataset) override {
        return dataset ? PutValue(L"Raster"_bstr, Variant(dataset)) : E_INVALIDARG;
    }
    HRESULT put_QueryFilter(IQueryFilter* filter) override {
        return filter ? PutValue(L"QueryFilter"_bstr, Variant(filter)) : E_INVALIDARG;
    }
};

// Keeps the pixels whose row in the attribute table meets a filter.
class QueryFilterFunction final : public StoredByClass<QueryFilterFunction, PixelFunction, IValueMaskFunction> {
public:
    static constexpr GUID classId = CLSID_QueryFilterFunction;

    HRESULT Read(IPnt* topLeft, IRaster* grid, IPixelBlock* block) override {
        ComPtr<IPixelBlock> pixels;
        int32_t planes = 0;
        RETURN_IF_FAILED(readInput(topLeft, grid, block, &pixels));
        RETURN_IF_FAILED(block->get_Planes(&planes));
        const PixelPlane classes = planeOf(pixels.get(), 0);
        if (!classes) return E_INVALIDARG;
        return guarded([&]() -> HRESULT {
            std::vector<size_t> maskedPixels;
            // The first plane holds the classes and decides for all planes.
            visitElementType(classes.type, [&](auto zero) {
                const auto* values = classes.as<decltype(zero)>();
                // NaN differs from everything, so the first pixel is always looked up. For the
                // values 5, 5, 7 the set is searched twice. A pixel that is NaN is never found in
                // the set and is masked.
                double last = NAN;
                bool isMatch = false;
                for (size_t i = 0; i < classes.count(); ++i) {  // neighbours often have the same class
                    if (const double value = double(values[i]); value != last) isMatch = matchingValues.contains(last = value);
                    if (!isMatch) maskedPixels.push_back(i);
                }
            });
            for (int32_t i = 0; i < planes; ++i) {
                const PixelPlane from = planeOf(pixels.get(), i), to = planeOf(block, i);
                if (!from || !to || !to.mask) return E_INVALIDARG;
                // If the input was read straight into the output block, its values and mask are
                // already in place.
                if (from.data != to.data) {
                    RETURN_IF_FAILED(Convert(from.data, to.data, from.type, to.type, int32_t(from.count()), 0, from.values, to.values));
                    copyMask(from, to);
                }
                // The highest bit of a byte belongs to its first pixel. For pixel 10, 0x80 is
                // shifted by 2 to 0x20, which is cleared in byte 1. Bits are only cleared, so
                // pixels that are invalid in the input stay invalid.
                for (const size_t pixel : maskedPixels) to.mask[pixel / 8] &= uint8_t(~(0x80 >> pixel % 8));
            }
            return S_OK;
        });
    }

protected:
    HRESULT openInput(RasterFunctionArguments& values, ComPtr<IRaster>& input) override {
        RETURN_IF_FAILED(PixelFunction::openInput(values, input));
        // Drops the table of an earlier binding, so that an input without a table is refused.
        table.reset();
        if (const auto raster2 = query<IRaster2>(input)) raster2->get_AttributeTable(&table);
        return table ? S_OK : invalid(L"Raster");
    }

    HRESULT define(RasterFunctionArguments& values, IRasterInfo* info) override {
        const auto filter = values.object<IQueryFilter>(L"QueryFilter");
        rstPixelType type = rstPixelUnknown;
        int32_t field = -1;
        ComPtr<ICursor> rows;
        info->get_PixelType(&type);
        // The empty visitor only asks whether the type is one that Read can visit.
        if (valuesPerPixel(type) != 1 || !visitElementType(type, [](auto) {})) return invalid(L"Raster");
        if (FAILED(table->FindField(L"Value"_bstr, &field)) || field < 0) return invalid(L"Raster");
        if (!filter || FAILED(table->Search(filter.get(), VARIANT_TRUE, &rows))) return invalid(L"QueryFilter");
        // Values from an earlier binding would otherwise go on matching.
        matchingValues.clear();
        for (ComPtr<IRow> row;;) {
            Variant value;
            if (FAILED(rows->NextRow(&row))) return invalid(L"QueryFilter");
            // The cursor reports its end with a null row, not with a failure.
            if (!row) break;
            RETURN_IF_FAILED(row->get_Value(field, value.Out()));
            if (value.IsNumeric()) matchingValues.insert(double(value));
        }
        table.reset();
        // Statistics and histograms of the input also count the pixels that are now masked.
        return query<IRasterInfoBands>(info)->ClearStatsHistograms();
    }

private:
    ComPtr<ITable> table;  // set by openInput, released by define
    std::unordered_set<double> matchingValues;
};

const RegisterClass<QueryFilterFunctionArguments> argumentsRegistration{CLSID_QueryFilterFunctionArguments,
                                                                        L"QueryFilterFunctionArguments"};
const RegisterClass<QueryFilterFunction> registration{CLSID_QueryFilterFunction, L"QueryFilterFunction"};

}

}
