// Statistics, histograms and colormaps, which are stored with the bands; for multidimensional data, one for each variable.
#include <algorithm>
#include "raster/BasicRaster.h"
#include "raster/BasicRasterHelpers.h"

inline namespace tessarin {

using namespace rasterobject;

namespace {

// Only the first item of the definition counts. The name also stays null if that item cannot be
// fetched.
BString variableOf(IMultidimensionalDefinition* definition) {  // null without a definition
    BString name;
    ComPtr<IDimensionalDefinition> firstItem;
    if (definition && SUCCEEDED(definition->get_Item(0, &firstItem)) && firstItem) firstItem->get_VariableName(&name);
    return name;
}

// The band's editing interface for one variable; empty if the selection names no variable or the band has none.
ComPtr<IMultidimensionalRasterBandEdit> variableEdit(IRasterBand* band, const BString& variable) {
    // An empty name and "*" do not select one variable, so callers fall back to the band's
    // ordinary editing interface.
    return variable.IsEmpty() || CompareText(variable, L"*") == 0 ? nullptr : query<IMultidimensionalRasterBandEdit>(band);
}

}

// Looks for the colormap in two places: a first band that supports variables is asked for the one
// of the current variable, otherwise the raster's own is returned. A raster without bands fails
// even if a colormap was set on it.
HRESULT BasicRaster::get_Colormap(IRasterColormap** result) {
    RETURN_IF_FAILED(answer(nullptr, result));
    if (bands.Count() == 0) return E_UNEXPECTED;
    // Leaving band null when a colormap was set is what makes the raster's own one win.
    const auto band = colormapSet ? nullptr : query<IMultidimensionalRasterBand>(bands[0]);
    return band ? band->get_Colormap(variableOf(multidimensionalDefinition.get()), result) : colormap.copyTo(result);
}

// A colormap set on the raster takes precedence over those of its bands.
HRESULT BasicRaster::putref_Colormap(IRasterColormap* map) {
    // Putting null clears the flag, so the colormap of the first band shows through again.
    colormapSet = map != nullptr;
    return FilteredRaster::putref_Colormap(map);
}

// Collects one entry for each band in band order, so element i belongs to band i. The status of
// the band's getter is ignored: a band without statistics passes a null entry to Add and does not
// end the loop.
HRESULT BasicRaster::get_Statistics(IRasterStatisticsArray** result) {
    RETURN_IF_FAILED(answer(nullptr, result));
    ComPtr<IRasterStatisticsArray> statisticsArray;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_RasterStatisticsArray, statisticsArray));
    const BString variable = variableOf(multidimensionalDefinition.get());
    for (const ComPtr<IRasterBand>& band : bands) {
        ComPtr<IRasterStatistics> statistics;
        // Without a definition the name is null, and the band itself decides what to return for
        // it.
        if (auto ofVariable = query<IMultidimensionalRasterBand>(band)) ofVariable->get_Statistics(variable, &statistics);
        else band->get_Statistics(&statistics);
        RETURN_IF_FAILED(statisticsArray->Add(statistics.get()));
    }
    return statisticsArray.copyTo(result);
}

// Works like get_Statistics, with the same pairing of element and band. The array is handed out
// only after all entries were added.
HRESULT BasicRaster::get_Histograms(IRasterHistogramArray** result) {
    RETURN_IF_FAILED(answer(nullptr, result));
    ComPtr<IRasterHistogramArray> histogramArray;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_RasterHistogramArray, histogramArray));
    const BString variable = variableOf(multidimensionalDefinition.get());
    for (const ComPtr<IRasterBand>& band : bands) {
        ComPtr<IRasterHistogram> histogram;
        if (auto ofVariable = query<IMultidimensionalRasterBand>(band)) ofVariable->get_Histogram(variable, &histogram);
        else band->get_Histogram(&histogram);
        RETURN_IF_FAILED(histogramArray->Add(histogram.get()));
    }
    return histogramArray.copyTo(result);
}

// Stores the elements with the bands, under the current variable if there is one and the band can
// edit variables, otherwise for the band as a whole. The first failure ends the loop, and bands
// before it keep their new statistics.
HRESULT BasicRaster::AlterStatistics(IRasterStatisticsArray* statisticsArray) {
    if (!statisticsArray) return E_INVALIDARG;
    int32_t count = 0;
    RETURN_IF_FAILED(statisticsArray->get_Count(&count));
    const BString variable = variableOf(multidimensionalDefinition.get());
    // The shorter of the two lists decides: two elements for three bands change bands 0 and 1 and
    // leave band 2 alone.
    for (int32_t i = 0; i < std::min(count, bands.Count()); ++i) {
        ComPtr<IRasterStatistics> statistics;
        RETURN_IF_FAILED(statisticsArray->get_Element(i, &statistics));
        if (auto edit = variableEdit(bands[i].get(), variable)) RETURN_IF_FAILED(edit->AlterStatistics(variable, statistics.get()));
        else if (auto bandEdit = query<IRasterBandEdit>(bands[i])) RETURN_IF_FAILED(bandEdit->AlterStatistics(statistics.get()));
        else return E_NOTIMPL;
    }
    return S_OK;
}

// Follows the same route as AlterStatistics: variable first, then the whole band, and E_NOTIMPL if
// the band offers neither interface.
HRESULT BasicRaster::AlterHistograms(IRasterHistogramArray* histogramArray) {
    if (!histogramArray) return E_INVALIDARG;
    int32_t count = 0;
    RETURN_IF_FAILED(histogramArray->get_Count(&count));
    const BString variable = variableOf(multidimensionalDefinition.get());
    for (int32_t i = 0; i < std::min(count, bands.Count()); ++i) {
        ComPtr<IRasterHistogram> histogram;
        RETURN_IF_FAILED(histogramArray->get_Element(i, &histogram));
        if (auto edit = variableEdit(bands[i].get(), variable)) RETURN_IF_FAILED(edit->AlterHistogram(variable, histogram.get()));
        else if (auto bandEdit = query<IRasterBandEdit>(bands[i])) RETURN_IF_FAILED(bandEdit->AlterHistogram(histogram.get()));
        else return E_NOTIMPL;
    }
    return S_OK;
}

// Writes to the first band only, the one get_Colormap asks. The raster's own colormap is not
// changed, so one set with putref_Colormap still takes precedence afterwards.
HRESULT BasicRaster::AlterColormap(IRasterColormap* map) {
    if (!map) return E_INVALIDARG;
    if (bands.Count() == 0) return E_UNEXPECTED;
    const BString variable = variableOf(multidimensionalDefinition.get());
    if (auto edit = variableEdit(bands[0].get(), variable)) return edit->AlterColormap(variable, map);
    const auto bandColormap = query<IRasterBandColormap>(bands[0]);
    return bandColormap ? bandColormap->put_Colormap(map) : E_NOTIMPL;
}

}
