/*
 * Turns the selection of attributes and the numbers of bands into table columns and value ranges,
 * and stores the selection as JSON. The band numbers must be set before columns are queried, since
 * they shift all columns after the colours. Columns and ranges are listed in the same order, so
 * that range i describes active column i.
 */
#include "analysis/segments/UsedAttributes.h"

inline namespace tessarin {

// Columns that exist without being selected are left out. With colour and sigma selected, 3
// segmentation bands and 2 extra bands, the means occupy columns 4 and 5, but the result is 1, 2,
// 3, 6, 7.
void UsedAttributes::GetActiveTableCols(std::vector<int32_t>& columns) const {
    columns.clear();
    const auto add = [&](bool isUsed, int32_t first, int32_t count) {
        for (int32_t i = 0; isUsed && i < count; ++i) columns.push_back(first + i);
    };
    add(useSize, TableColSize(), 1);
    add(useColor, TableColColor(), numSegmBands);
    add(useMean, TableColMean(), numExtraBands);
    add(useSigma, TableColSigma(), numExtraBands);
    add(useCompactness, TableColCompactness(), 1);
    add(useRectangular, TableColRectangular(), 1);
}

int32_t UsedAttributes::NumActiveCols() const {
    std::vector<int32_t> columns;
    GetActiveTableCols(columns);
    return int32_t(columns.size());
}

void UsedAttributes::ComputeMinMaxRanges(const Ranges& segmentationRanges, const Ranges& extraRanges, double largestSegment,
                                         Ranges& ranges) {
    Ranges result;
    SetBandNumbers(int32_t(segmentationRanges.size()), int32_t(extraRanges.size()));
    if (useSize) result.emplace_back(0, largestSegment);
    if (useColor) result.insert(result.end(), segmentationRanges.begin(), segmentationRanges.end());
    if (useMean) result.insert(result.end(), extraRanges.begin(), extraRanges.end());
    // Values between a minimum and a maximum deviate by at most half the range: 0 to 255 gives
    // 127.5.
    if (useSigma) for (const auto& [minimum, maximum] : extraRanges) result.emplace_back(0, (maximum - minimum) * 0.5);
    if (useCompactness) result.emplace_back(0, 1);
    if (useRectangular) result.emplace_back(0, 1);
    // Assigned last, so that `ranges` may be one of the input lists.
    ranges = std::move(result);
}

// The keys must stay the same as in ReadFromJson.
HRESULT UsedAttributes::WriteToJson(IJSONWriter* writer) const {
    if (!writer) return E_POINTER;
    writer->WriteLong(L"NumberSegmBands"_bstr, numSegmBands);
    writer->WriteLong(L"NumberExtraBands"_bstr, numExtraBands);
    writer->WriteBoolean(L"Size"_bstr, asVariantBool(useSize));
    writer->WriteBoolean(L"Color"_bstr, asVariantBool(useColor));
    writer->WriteBoolean(L"Mean"_bstr, asVariantBool(useMean));
    writer->WriteBoolean(L"Sigma"_bstr, asVariantBool(useSigma));
    writer->WriteBoolean(L"Compactness"_bstr, asVariantBool(useCompactness));
    writer->WriteBoolean(L"Rectangular"_bstr, asVariantBool(useRectangular));
    return S_OK;
}

HRESULT UsedAttributes::ReadFromJson(IJSONObject* json) {
    if (!json) return E_POINTER;
    Init(false);
    VARIANT_BOOL hasSegmentationBands = VARIANT_FALSE, hasExtraBands = VARIANT_FALSE;
    json->GetLong(L"NumberSegmBands"_bstr, &numSegmBands, &hasSegmentationBands);
    json->GetLong(L"NumberExtraBands"_bstr, &numExtraBands, &hasExtraBands);
    if (!hasSegmentationBands || !hasExtraBands) return E_FAIL;
    // A missing attribute counts as not selected, whereas missing band numbers are an error.
    const auto read = [json](BSTR name) {
        VARIANT_BOOL value = VARIANT_FALSE, found = VARIANT_FALSE;
        json->GetBoolean(name, &value, &found);
        return found && value;
    };
    useSize = read(L"Size"_bstr);
    useColor = read(L"Color"_bstr);
    useMean = read(L"Mean"_bstr);
    useSigma = read(L"Sigma"_bstr);
    useCompactness = read(L"Compactness"_bstr);
    useRectangular = read(L"Rectangular"_bstr);
    return AnySelected() ? S_OK : E_FAIL;
}

}
