// Statistics, histogram and colormap of a band: its own, or those of a variable of multidimensional data. Also what is computed from them.
#include "pixelops/TableWriting.h"
#include "pixelops/noData.h"
#include "raster/BasicRasterBand.h"
#include "util/CellSizes.h"

// Statistics, histogram and colormap are each loaded on first use into a member, and two bits in
// flags record that the part was loaded and that it is the band's own. The plain getters load the
// member and return it, while the getters with a variable name look into that variable's property
// set and weigh what they find against the band's own object. Changes replace the member or go
// into the variable's properties, and then Dirty makes the next getter load again. Unique values
// and a NoData value are computed on demand from the attribute table, the pixels or the
// statistics.
inline namespace tessarin {

namespace {

// Moves a part bit to its own-object bit: histogramPart, 2, becomes 0x200.
constexpr uint32_t bandFlag(uint32_t part) { return part << 8; }

// Null, an empty name and a name that begins with an asterisk all count as no particular variable.
bool isEveryVariable(const wchar_t* variable) { return !variable || !*variable || *variable == L'*'; }

}

// Loading and replacing

template <class T> HRESULT BasicRasterBand::loadOnce(uint32_t part, ComPtr<T>& member, HRESULT (BasicRasterBand::*getter)(BSTR, T**)) {
    const std::lock_guard guard(lock);
    if (flags & part) return S_OK;
    // The bit must be set before the getter runs, because the getter calls the Initialize method
    // again and would otherwise recurse without end. That nested call also takes the lock a second
    // time on the same thread, so the lock has to be re-entrant. A load that finds nothing is not
    // repeated until Dirty clears the bit.
    flags |= part;
    // A member that is already filled came from an override or from an Alter call, so it is the
    // band's own.
    if (member) {
        flags |= bandFlag(part);
    } else {
        ComPtr<T> variableObject;
        (this->*getter)(L"*"_bstr, &variableObject);
        member = variableObject;
    }
    return S_OK;
}

HRESULT BasicRasterBand::InitializeStats() {
    return loadOnce<IRasterStatistics>(statisticsPart, statistics, &BasicRasterBand::get_Statistics);
}
HRESULT BasicRasterBand::InitializeHistogram() {
    return loadOnce<IRasterHistogram>(histogramPart, histogram, &BasicRasterBand::get_Histogram);
}
HRESULT BasicRasterBand::InitializeColormap() { return loadOnce<IRasterColormap>(colormapPart, colormap, &BasicRasterBand::get_Colormap); }

template <class T> HRESULT BasicRasterBand::replaceOwn(uint32_t part, ComPtr<T>& member, T* object) {
    const std::lock_guard guard(lock);
    member = object;
    // The loaded bit stays as it is. If the part was already loaded, passing null therefore leaves
    // the member empty instead of fetching the object of a variable again.
    flags = object ? flags | bandFlag(part) : flags & ~bandFlag(part);
    return S_OK;
}

HRESULT BasicRasterBand::AlterStatistics(IRasterStatistics* newStatistics) { return replaceOwn(statisticsPart, statistics, newStatistics); }
HRESULT BasicRasterBand::AlterHistogram(IRasterHistogram* newHistogram) { return replaceOwn(histogramPart, histogram, newHistogram); }
HRESULT BasicRasterBand::put_Colormap(IRasterColormap* newColormap) { return replaceOwn(colormapPart, colormap, newColormap); }

HRESULT BasicRasterBand::Dirty(uint32_t parts) {
    // The owner is looked up first, so nothing is discarded if the change cannot be reported to
    // it.
    const auto owner = query<IRasterDatasetPrivate>(rasterDataset);
    if (!owner) return E_UNEXPECTED;
    {
        const std::lock_guard guard(lock);
        flags &= ~parts;
        // The band's own object is kept and just loses its bits. With own statistics, flags goes
        // from 0x101 to 0, and the next loadOnce finds the member filled and restores 0x101. An
        // object taken from a variable is dropped instead, so that the next load reads the
        // variable anew.
        if (flags & bandFlag(parts)) {
            flags &= ~bandFlag(parts);
        } else {
            if (parts & statisticsPart) statistics.reset();
            if (parts & histogramPart) histogram.reset();
            if (parts & colormapPart) colormap.reset();
        }
    }
    // The dataset is called after the lock was released.
    return owner->put_Changed(VARIANT_TRUE);
}

// For the band

HRESULT BasicRasterBand::HasStatistics(VARIANT_BOOL* has) {
    // Loading comes first, since an empty member may only mean that nobody has asked for it yet.
    InitializeStats();
    return answer(asVariantBool(bool(lock.copy(statistics))), has);
}

HRESULT BasicRasterBand::HasHistogram(VARIANT_BOOL* has) {
    InitializeHistogram();
    return answer(asVariantBool(bool(lock.copy(histogram))), has);
}

HRESULT BasicRasterBand::HasColormap(VARIANT_BOOL* has) {
    InitializeColormap();
    return answer(asVariantBool(bool(lock.copy(colormap))), has);
}

HRESULT BasicRasterBand::get_Statistics(IRasterStatistics** result) {
    InitializeStats();
    return answer(lock.copy(statistics), result);
}

HRESULT BasicRasterBand::get_Histogram(IRasterHistogram** result) {
    InitializeHistogram();
    return answer(lock.copy(histogram), result);
}

HRESULT BasicRasterBand::get_Colormap(IRasterColormap** result) {
    InitializeColormap();
    return answer(lock.copy(colormap), result);
}

HRESULT BasicRasterBand::get_ClassNames(IStringArray** names) {
    RETURN_IF_FAILED(answer(nullptr, names));
    ComPtr<IRasterColormap> colors;
    // This getter also delivers a colormap loaded from a variable, so class names can come from
    // there too. No colormap, or one without classes, gives E_FAIL.
    get_Colormap(&colors);
    const auto classes = query<IRasterColormapClasses>(colors);
    return classes ? classes->get_ClassNames(names) : E_FAIL;
}

HRESULT BasicRasterBand::CreateStatistics(IRasterStatistics** result) {
    RETURN_IF_FAILED(answer(nullptr, result));
    ComPtr<IRasterStatistics> newStatistics;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_RasterStatistics, newStatistics));
    return answer(newStatistics, result);
}

HRESULT BasicRasterBand::get_StatsHistogram(IStatsHistogram** estimate) { return answer(lock.copy(statsHistogram), estimate); }
HRESULT BasicRasterBand::putref_StatsHistogram(IUnknown* estimate) {
    // An object that lacks IStatsHistogram empties the member, as null does, and the call still
    // succeeds.
    lock.replace(statsHistogram, query<IStatsHistogram>(estimate)); return S_OK;
}
HRESULT BasicRasterBand::get_AnalysisStatsHistogram(IStatsHistogram** estimate) {
    return answer(lock.copy(analysisStatsHistogram), estimate);
}
HRESULT BasicRasterBand::putref_AnalysisStatsHistogram(IUnknown* estimate) {
    lock.replace(analysisStatsHistogram, query<IStatsHistogram>(estimate)); return S_OK;
}

// For a variable

HRESULT BasicRasterBand::variableProperties(const wchar_t* variable, bool toChange, ComPtr<IPropertySet>& properties) {
    const auto dataset = query<IMultidimensionalDataset>(rasterDataset);
    ComPtr<IMultidimensionalInfo> info;
    // S_FALSE means that there are no variables to look in, which callers treat as a normal case
    // and not as an error.
    if (!dataset || FAILED(dataset->get_MultidimensionalInfo(&info)) || !info) return S_FALSE;
    BString name = variable;
    if (name.IsEmpty() || name == L"*") {  // the first one
        ComPtr<IStringArray> names;
        if (FAILED(info->GetVariableNames(&names)) || !names || FAILED(names->get_Element(0, &name))) return E_INVALIDARG;
    }
    // The information is marked as changed before its property set is handed out, because the
    // caller is about to modify that set directly.
    if (const auto edit = toChange ? query<IMultidimensionalInfoEdit>(info) : nullptr) edit->put_Changed(VARIANT_TRUE);
    info->GetVariableInfo(name, &properties);
    return properties ? S_OK : S_FALSE;
}

HRESULT BasicRasterBand::GetVariableProperty(const wchar_t* variable, const wchar_t* property, IUnknown* fallback, IUnknown** object) {
    RETURN_IF_FAILED(answer(nullptr, object));
    ComPtr<IPropertySet> properties;
    // A fallback is given only by callers that intend to store something, so its presence also
    // decides whether the information is marked as changed.
    if (const HRESULT hr = variableProperties(variable, fallback != nullptr, properties); hr != S_OK) return hr;
    const BString name = property;
    Variant value;
    properties->GetProperty(name, value.Out());
    ComPtr<IUnknown> found = value.Object();
    // The fallback becomes part of the variable's properties, so what the caller later adds to the
    // returned object belongs to the variable.
    if (!found && fallback) {
        RETURN_IF_FAILED(properties->SetProperty(name, Variant(fallback)));
        found = fallback;
    }
    *object = found.detach();
    return *object ? S_OK : S_FALSE;
}

template <class Array, class T>
HRESULT BasicRasterBand::findInVariable(const wchar_t* variable, const wchar_t* property, ComPtr<T>& found) {
    ComPtr<IUnknown> object;
    if (GetVariableProperty(variable, property, nullptr, &object) != S_OK) return S_FALSE;
    const auto elements = query<Array>(object);
    int32_t band = -1;
    if (!elements) return S_FALSE;
    if (FAILED(get_BandIndex(&band))) return E_FAIL;
    // The array holds one element per band, addressed by the band index. If it has none for this
    // band, found stays empty and the result is still S_OK.
    elements->get_Element(band, &found);
    return S_OK;
}

// The band's own object takes precedence over that of a variable unless the variable was named.
template <class T> HRESULT BasicRasterBand::choose(uint32_t part, const wchar_t* variable, const ComPtr<T>& variableItem,
                                                   HRESULT (BasicRasterBand::*get)(T**), T** result) {
    // With own statistics, a request for "*" returns them even if the variable has some, while a
    // request by name returns those of the variable. A named variable that has none falls back to
    // the band's own. If neither exists, S_FALSE is returned and result is not written.
    if (lock.copy(flags) & bandFlag(part) && (!variableItem || isEveryVariable(variable))) return (this->*get)(result);
    return variableItem ? answer(variableItem, result) : S_FALSE;
}

HRESULT BasicRasterBand::get_Statistics(BSTR variable, IRasterStatistics** result) {
    if (!result) return E_POINTER;
    ComPtr<IRasterStatistics> variableStatistics;
    RETURN_IF_FAILED(findInVariable<IRasterStatisticsArray>(variable, L"Statistics", variableStatistics));
    // The own-object bit is settled only by loading, so this has to come before choose tests it.
    InitializeStats();
    return choose<IRasterStatistics>(statisticsPart, variable, variableStatistics, &BasicRasterBand::get_Statistics, result);
}

HRESULT BasicRasterBand::get_Histogram(BSTR variable, IRasterHistogram** result) {
    if (!result) return E_POINTER;
    ComPtr<IRasterHistogram> variableHistogram;
    RETURN_IF_FAILED(findInVariable<IRasterHistogramArray>(variable, L"Histograms", variableHistogram));
    InitializeHistogram();
    return choose<IRasterHistogram>(histogramPart, variable, variableHistogram, &BasicRasterBand::get_Histogram, result);
}

HRESULT BasicRasterBand::get_Colormap(BSTR variable, IRasterColormap** result) {
    if (!result) return E_POINTER;
    ComPtr<IUnknown> object;
    // A variable has a single colormap object instead of an array by band, so no band index is
    // needed. A failed lookup counts as no colormap.
    GetVariableProperty(variable, L"Colormap", nullptr, &object);
    InitializeColormap();
    return choose<IRasterColormap>(colormapPart, variable, query<IRasterColormap>(object), &BasicRasterBand::get_Colormap, result);
}

// S_FALSE: the data have no variables, so the object is to become the band's own.
template <class Array, class T> HRESULT BasicRasterBand::storeInVariable(const wchar_t* variable, const wchar_t* property,
                                                                         const GUID& arrayClass, uint32_t part, T* object) {
    ComPtr<Array> newArray;
    // The array is created up front to serve as the fallback; it is stored only if the variable
    // has no such property yet.
    RETURN_IF_FAILED(HxCreateInstance(arrayClass, newArray));
    ComPtr<IUnknown> content;
    const auto elements = GetVariableProperty(variable, property, newArray.get(), &content) == S_OK ? query<Array>(content) : nullptr;
    if (!elements) return S_FALSE;
    int32_t band = -1, count = 0;
    if (FAILED(get_BandIndex(&band))) return E_FAIL;
    // A copy that the band loaded from the variable is now outdated and has to be discarded,
    // whereas an object of the band's own survives.
    Dirty(part);
    RETURN_IF_FAILED(elements->get_Count(&count));
    // An index equal to the count is appended: band 0 goes into a new, empty array this way. With
    // 3 elements and band 1, the old element is removed and the new one inserted at the same
    // position, so the other bands keep their indexes.
    if (band == count) return elements->Add(object);
    elements->Remove(band);
    return elements->Insert(band, object);
}

HRESULT BasicRasterBand::AlterStatistics(BSTR variable, IRasterStatistics* newStatistics) {
    const HRESULT hr = storeInVariable<IRasterStatisticsArray>(variable, L"Statistics", CLSID_RasterStatisticsArray, statisticsPart,
                                                               newStatistics);
    return hr == S_FALSE ? AlterStatistics(newStatistics) : hr;
}

HRESULT BasicRasterBand::AlterHistogram(BSTR variable, IRasterHistogram* newHistogram) {
    const HRESULT hr = storeInVariable<IRasterHistogramArray>(variable, L"Histograms", CLSID_RasterHistogramArray, histogramPart,
                                                              newHistogram);
    return hr == S_FALSE ? AlterHistogram(newHistogram) : hr;
}

HRESULT BasicRasterBand::AlterColormap(BSTR variable, IRasterColormap* newColormap) {
    ComPtr<IPropertySet> properties;
    // Any result but S_OK, including a failure to find the first variable, makes the colormap the
    // band's own.
    if (variableProperties(variable, true, properties) != S_OK) return put_Colormap(newColormap);
    // Null removes the property, so the variable then has no colormap.
    RETURN_IF_FAILED(newColormap ? properties->SetProperty(L"Colormap"_bstr, Variant(static_cast<IUnknown*>(newColormap)))
                                 : properties->RemoveProperty(L"Colormap"_bstr));
    Dirty(colormapPart);
    return S_OK;
}

// Computed values

HRESULT BasicRasterBand::HasUniqueValues(VARIANT_BOOL* has) {
    return lock.copy(uniqueValues) ? answer(VARIANT_TRUE, has) : HasTable(has);
}

HRESULT BasicRasterBand::ComputeUniqueValues(IUniqueValues** values) {
    RETURN_IF_FAILED(answer(lock.copy(uniqueValues), values));
    // An earlier result is reused, so the table or the pixels are evaluated just once as long as
    // the member stays filled.
    if (*values) return S_OK;

    ComPtr<ITable> table;
    ComPtr<IUniqueValuesBuilder> builder;
    ComPtr<IUniqueValues> newValues;
    RETURN_IF_FAILED(get_AttributeTable(&table));
    RETURN_IF_FAILED(HxCreateInstance(CLSID_UniqueValuesBuilder, builder));
    RETURN_IF_FAILED(HxCreateInstance(CLSID_UniqueValues, newValues));
    // An attribute table already lists values and counts, which spares a pass over the pixels. The
    // raster is scanned only if there is no table.
    if (table) {
        ComPtr<ICursor> rows;
        RETURN_IF_FAILED(table->Search(nullptr, VARIANT_TRUE, &rows));
        RETURN_IF_FAILED(builder->FromTable(rows.get(), findValueField(table.get()), findCountField(table.get()), newValues.get()));
    } else {
        ComPtr<IRaster> raster;
        RETURN_IF_FAILED(CreateDefaultRaster(&raster));
        RETURN_IF_FAILED(ShowStoredPixels(this, raster.get()));
        RETURN_IF_FAILED(builder->FromRaster(raster.get(), 0, newValues.get()));
    }
    const std::lock_guard guard(lock);
    // The computation ran without the lock, so another thread may have finished first. Its result
    // is then kept and this one dropped, and both callers get the same object.
    if (!uniqueValues) uniqueValues = newValues;
    return answer(uniqueValues, values);
}

HRESULT BasicRasterBand::ComputeNoDataValue(VARIANT* value) {
    RETURN_IF_FAILED(get_NoDataValue(value));
    // A NoData value that is already set takes precedence over a computed one.
    if (value->vt != VT_EMPTY) return S_OK;
    ComPtr<IRasterStatistics> stats;
    get_Statistics(&stats);
    int32_t columnStep = 0, rowStep = 0;
    double minimum = 0.0, maximum = 0.0;
    // The range is used only if the statistics cover every column and row. With a step of 2 in
    // both directions just one pixel in four was seen, and a value outside that range could still
    // occur in the data.
    if (stats && SUCCEEDED(stats->get_SkipFactorX(&columnStep)) && SUCCEEDED(stats->get_SkipFactorY(&rowStep))
        && columnStep == 1 && rowStep == 1 && SUCCEEDED(stats->get_Minimum(&minimum)) && SUCCEEDED(stats->get_Maximum(&maximum)))
        ::ComputeNoDataValue(pixelType, minimum, maximum, value);
    // Without usable statistics, or if no value was found from them, the choice depends on the
    // pixel type alone.
    return value->vt == VT_EMPTY ? ::GetNoDataValue(pixelType, value) : S_OK;
}

}
