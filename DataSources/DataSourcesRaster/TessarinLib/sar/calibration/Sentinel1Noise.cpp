// The thermal noise of Sentinel-1 products: its vectors, and its removal.
#include "sar/calibration/Sentinel1NoiseMatrix.h"

// Turns the noise records of the support data into property sets and subtracts the noise they
// describe from the power of the pixels. The reading half copies range vectors and, from product
// version 2.9 on, azimuth vectors and swath bounds into one set of tables. The kernel then looks
// at the number of azimuth vectors in that set: with at least one it works from a noise matrix of
// the block, otherwise it interpolates between the two range vectors chosen for a row. Both ways
// end in subtract, which keeps negative powers out of the result.
inline namespace tessarin {

using namespace records;

namespace {

constexpr const wchar_t *startName = L"SAR_Noise_StartTime", *stopName = L"SAR_Noise_StopTime";
constexpr const wchar_t* boundNames[] = {L"firstAzimuthLine", L"lastAzimuthLine", L"firstRangeSample", L"lastRangeSample"};

// A power below the noise becomes minPower instead of a negative number; a difference of exactly
// zero stays zero.
PIXEL_LOOP void subtract(double* powers, const double* levels, size_t count) {
    for (size_t i = 0; i < count; ++i) {
        const double result = powers[i] - levels[i];
        powers[i] = result < 0 ? minPower : result;
    }
}

// Mixes the two vectors while subtracting, so a row needs no buffer for its noise. A muY of 0
// takes above alone and 1 takes below alone; levels 2.5 and 6.5 with 0.5 give 4.5. Values outside
// 0 to 1 extrapolate.
PIXEL_LOOP void subtract(double* powers, const double* above, const double* below, size_t count, double muY) {
    for (size_t i = 0; i < count; ++i) {
        const double result = powers[i] - (above[i] * (1 - muY) + below[i] * muY);
        powers[i] = result < 0 ? minPower : result;
    }
}

// A missing member leaves no property behind, so later code can tell it from a zero, as where a
// range vector without a line fails the block.
void copyText(IJSONObject* from, IPropertySet* to, const wchar_t* name) {
    if (const auto text = memberOf(from, name)) put(to, name, Variant(static_cast<const wchar_t*>(*text)));
}

// Creates a property set for each record of a list.
template <class Convert> ComPtr<IPropertySetArray> convertRecords(IJSONArray* list, Convert&& convert) {
    // A missing list is an error, whereas an empty one gives an empty array and a count of 0.
    if (!list) throw ComError(E_FAIL);
    const auto sets = make<IPropertySetArray>(CLSID_PropertySetArray);
    for (int32_t i = 0, count = countOf(list); i < count; ++i) {
        const auto set = make<IPropertySet>(CLSID_PropertySet);
        convert(recordAt(list, i).get(), set.get());
        check(sets->Add(set.get()));
    }
    return sets;
}

void convertRangeVector(IJSONObject* record, IPropertySet* set) {
    copyText(record, set, L"azimuthTime");
    copyText(record, set, L"line");
    if (const auto text = memberOf(record, L"pixel")) {
        const auto pixels = make<ILongArray>(CLSID_LongArray);
        append(*text, pixels.get());
        put(set, L"pixel", Variant(pixels));
    }
    auto levels = memberOf(record, L"noiseLut");  // the name in older products
    if (!levels) levels = memberOf(record, L"noiseRangeLut");
    // The set stays in the list even without levels, so order and count remain those of the
    // records.
    if (!levels) return;
    const auto table = make<IDoubleArray>(CLSID_DoubleArray);
    append(*levels, table.get());
    put(set, L"noiseRangeLut", Variant(table));
}

void convertAzimuthVector(IJSONObject* record, IPropertySet* set) {
    copyText(record, set, L"swath");
    for (const wchar_t* name : boundNames) copyText(record, set, name);
    if (const auto text = memberOf(record, L"line")) {
        const auto lines = make<ILongArray>(CLSID_LongArray);
        append(*text, lines.get());
        put(set, L"line", Variant(lines));
    }
    const auto table = make<IDoubleArray>(CLSID_DoubleArray);
    // Unlike the range levels, this table is put even if the record has none; it is then filled
    // from an empty text.
    append(memberOf(record, L"noiseAzimuthLut").value_or(L""), table.get());
    put(set, L"noiseAzimuthLut", Variant(table));
}

void convertSwath(IJSONObject* record, IPropertySet* set) {
    copyText(record, set, L"swath");
    ComPtr<IJSONArray> bounds;
    record->GetArray(L"swathBoundsList"_bstr, &bounds, nullptr);
    if (bounds) put(set, L"swathBoundsList", Variant(convertRecords(bounds.get(), [](IJSONObject* bound, IPropertySet* box) {
        for (const wchar_t* name : boundNames) copyText(bound, box, name);
    })));
}

}

// Lists are looked up under their name, a colon and the key of the band. A missing one ends in the
// exception of convertRecords.
HRESULT Sentinel1Calibrator::ReadThermalNoiseMetadata(const BString& band, IPropertySet** result) {
    const String key = TableKey(band);
    const auto listOf = [&](const wchar_t* name) { return objectOf<IUnknown>(m_supportData.get(), String(name) + L":" + key); };
    const auto tables = make<IPropertySet>(CLSID_PropertySet);
    const auto putList = [&](const wchar_t* name, const wchar_t* countName, const ComPtr<IUnknown>& list, auto convert) {
        const auto sets = convertRecords(query<IJSONArray>(list).get(), convert);
        if (countName) put(tables.get(), countName, Variant(countOfSets(sets.get())));
        put(tables.get(), name, Variant(sets));
    };
    PutTimes(tables.get(), startName, stopName, band, key);
    auto rangeVectors = listOf(L"SAR_Noise_NoiseVectors");
    if (!rangeVectors) rangeVectors = listOf(L"SAR_Noise_NoiseRangeVectors");
    putList(L"NoiseRangeVectors", L"nRangeVectors", rangeVectors, convertRangeVector);

    const auto version = textOf(m_supportData.get(), L"SAR_Product_Version");
    // Versions compare as numbers, not part by part: 2.89 and 2.10 are below 2.9, 2.90 is not.
    // From 2.9 on both lists below must exist, though they may be empty.
    if (version && ToDouble(*version) >= 2.9) {
        putList(L"NoiseAzimuthVectors", L"nAzimuthVectors", listOf(L"SAR_Noise_NoiseAzimuthVectors"), convertAzimuthVector);
        putList(L"SwathMergeList", nullptr, listOf(L"SAR_Product_SwathMergeList"), convertSwath);
    }
    return tables.copyTo(result);
}

HRESULT Sentinel1Calibrator::GetThermalVectorIndex(std::span<const int32_t> lines, int64_t row, int32_t* index) {
    *index = positionBefore(lines, row);
    return S_OK;
}

HRESULT Sentinel1Calibrator::GetThermalPixelIndex(int64_t column, std::span<const int32_t> pixels, int32_t* index) {
    *index = positionBefore(pixels, column);
    return S_OK;
}

HRESULT Sentinel1Calibrator::Sentinel1NoiseKernel(const PixelRows& pixels, IPnt* topLeft, IPropertySet* tables) {
    // The count is absent for older products and 0 for an empty list; both lead to the
    // interpolation by time.
    if (longOf(tables, L"nAzimuthVectors").value_or(0) < 1) return RemoveNoiseBetweenVectors(pixels, topLeft, tables);
    double x = 0, y = 0;
    topLeft->QueryCoords(&x, &y);
    const int32_t left = truncated<int32_t>(x), top = truncated<int32_t>(y);
    // The block includes its last column and row, hence the - 1. The sum is formed in double,
    // where it cannot overflow an int32_t.
    const int32_t right = truncated<int32_t>(double(left) + pixels.columns - 1), bottom = truncated<int32_t>(double(top) + pixels.rows - 1);
    NoiseMatrix matrix{.block{left, right, top, bottom}};
    RETURN_IF_FAILED(PopulateNoiseAzimuthBlock(tables, matrix));
    for (int32_t row = 0; row < pixels.rows; ++row)
        pixels.Process(row, [&](int32_t column, size_t count, double* powers) {
            alignas(64) double levels[PixelRows::partLength];
            // The buffer holds one part of a row, so this relies on Process passing at most
            // partLength pixels at a time.
            ComputeNoiseMatrix(matrix, top + row, left + column, {levels, count});
            subtract(powers, levels, count);
        });
    return S_OK;
}

// The levels of a vector at the columns of a block.
HRESULT Sentinel1Calibrator::InterpolateLevels(IPropertySet* rangeVector, double left, std::vector<double>& levels) {
    const Longs positions(rangeVector, L"pixel");
    const Doubles table(rangeVector, L"noiseRangeLut");
    if (positions.size() < 2 || !table) return E_FAIL;
    for (size_t column = 0; column < levels.size(); ++column) {
        int32_t sample = 0;
        GetThermalPixelIndex(int64_t(truncated<int32_t>(left)) + int64_t(column), positions, &sample);
        sample = std::max(sample, 0);
        const double leftPixel = positions.at(sample), rightPixel = positions.at(sample + 1);
        // The fraction of left counts here, though the search above drops it. Outside the pair the
        // line goes on: with positions 0 and 40 and levels 2 and 4, column 60 has muX 1.5 and
        // level 5.
        const double muX = (double(column) + left - leftPixel) / (rightPixel - leftPixel);
        levels[column] = (1 - muX) * table.at(sample) + muX * table.at(sample + 1);
    }
    return S_OK;
}

// Goes down the rows with a pair of vectors and keeps their levels until the pair changes. It
// needs at least two vectors, as selectVector fails where the second of a pair is missing.
HRESULT Sentinel1Calibrator::RemoveNoiseBetweenVectors(const PixelRows& pixels, IPnt* topLeft, IPropertySet* tables) {
    ImageTimes times;
    RETURN_IF_FAILED(ReadTimes(tables, startName, stopName, times));
    const auto vectors = objectOf<IPropertySetArray>(tables, L"NoiseRangeVectors");
    std::vector<int32_t> lines;
    for (int32_t i = 0, count = countOfSets(vectors.get()); i < count; ++i) {
        const auto line = longOf(setAt(vectors.get(), i).get(), L"line");
        // Entry i of lines must belong to vector i of the list, so a vector without a line cannot
        // just be skipped.
        if (!line) return E_FAIL;
        lines.push_back(*line);
    }
    double left = 0, top = 0;
    topLeft->QueryCoords(&left, &top);

    struct Side { ComPtr<IPropertySet> vector; double time = NAN; std::vector<double> levels; } above, below;  // of a row
    const auto selectVector = [&](int32_t index, Side& side) {
        side.vector = setAt(vectors.get(), index);
        if (!side.vector) return E_FAIL;
        side.time = TimeOf(BString(textOf(side.vector.get(), L"azimuthTime").value_or(L"")));
        side.levels.clear();
        return S_OK;
    };
    // Empty levels mean that they are not computed yet, which is why selectVector clears them. A
    // vector without usable columns thus fails the block only when a valid row needs it.
    const auto ensureLevels = [&](Side& side) {
        if (!side.levels.empty()) return S_OK;
        side.levels.resize(size_t(pixels.columns));
        return InterpolateLevels(side.vector.get(), left, side.levels);
    };
    int32_t currentIndex = -1;
    for (int32_t row = 0; row < pixels.rows; ++row) {
        const int64_t line = int64_t(truncated<int32_t>(top)) + row;
        int32_t index = 0;
        GetThermalVectorIndex(lines, line, &index);
        index = std::max(index, 0);
        // After the clamp an index is never -1, so the first row always selects its pair.
        if (index != std::exchange(currentIndex, index)) {
            RETURN_IF_FAILED(selectVector(index, above));
            RETURN_IF_FAILED(selectVector(index + 1, below));
        }
        if (!pixels.HasValid(row)) continue;  // needs no levels
        RETURN_IF_FAILED(ensureLevels(above));
        RETURN_IF_FAILED(ensureLevels(below));
        // Lines choose the pair, but times weight it: with 11 rows over ten days, row 5 lies
        // halfway between vectors of the first and the last day and gets 0.5.
        const double muY = WeightOfRow(times, line, above.time, below.time);
        pixels.Process(row, [&](int32_t column, size_t count, double* powers) {
            subtract(powers, &above.levels[size_t(column)], &below.levels[size_t(column)], count, muY);
        });
    }
    return S_OK;
}

}
