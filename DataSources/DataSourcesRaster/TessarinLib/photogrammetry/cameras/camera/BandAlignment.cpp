/*
 * Finds projective transforms that lay the bands of a multispectral camera on a reference band,
 * and stores them as steps in the transforms of the bands' geometric functions.
 * ComputeBandAlignment first looks for alignments that the bands already carry; failing that, it
 * strips leftovers, registers pixels and converts the results to map coordinates.
 * ApplyBandAlignment copies these transforms into the bands. The two are linked by a property set
 * keyed by band name, so names must stay the same between the calls. Between them, newly
 * registered bands carry no alignment.
 */
#include "photogrammetry/cameras/camera/BandAlignment.h"
#include <opencv2/core.hpp>
#include "functions/Values.h"
#include "objects/property/fields.h"
#include "photogrammetry/cameras/camera/BandRegistration.h"
#include "photogrammetry/cameras/camera/CameraHelpers.h"
#include "photogrammetry/cameras/camera/CameraMetadata.h"
#include "photogrammetry/cameras/camera/MultispectralCamera.h"
#include "photogrammetry/cameras/camera/XformKinds.h"
#include "util/RasterDB.h"
#include "util/SpatialReferences.h"

inline namespace tessarin {

namespace {

// alignBand writes this name and IsBandAlignmentXform looks for it, ignoring case. With another
// value, alignments stored in datasets under this name would no longer be found and replaced.
constexpr const wchar_t* alignmentName = L"MS_BAND_ALIGNMENT";

// The geometric function of a dataset, with its transform. Empty for other datasets.
struct GeometricBand {
    explicit GeometricBand(IUnknown* dataset) : dataset(dataset) {
        ComPtr<IUnknown> argumentObject;
        if (const auto functionDataset = query<IFunctionRasterDataset>(dataset)) functionDataset->get_Arguments(&argumentObject);
        arguments = query<IGeometricFunctionArguments>(argumentObject);
        if (arguments) arguments->get_GeodataXform(&xform);
    }
    explicit operator bool() const { return bool(arguments); }

    // Switches UseRasterXform off together with the new transform, then refreshes so that the
    // dataset takes up the changed arguments. The member `xform` still holds the transform read by
    // the constructor.
    HRESULT put(IGeodataXform* newXform) {
        RETURN_IF_FAILED(arguments->putref_GeodataXform(newXform));
        RETURN_IF_FAILED(arguments->put_UseRasterXform(VARIANT_FALSE));
        return refresh();
    }
    HRESULT refresh() const {
        const auto functionDataset = query<IFunctionRasterDatasetRefresh>(dataset);
        return functionDataset ? functionDataset->Refresh() : E_NOINTERFACE;
    }

    ComPtr<IUnknown> dataset;
    ComPtr<IGeometricFunctionArguments> arguments;
    ComPtr<IGeodataXform> xform;
};

// Alignments are removed from the bands before these are registered, and restored unless all registrations succeed.
class OldAlignments {
public:
    // Runs on each early return of registerBands. A destructor must not throw, hence guarded;
    // after clear() the list is empty and nothing is put back.
    ~OldAlignments() {
        guarded([&] { for (Alignment& alignment : alignments) putBack(alignment); });
    }
    void keep(IRasterDataset* band) {
        Alignment alignment{GeometricBand(band), {}, Variant(true)};
        if (!alignment.band) return;
        // The content is kept apart from its wrapper because RemoveBandAlignmentXforms leaves the
        // wrapper object in place and replaces what is inside. The saved wrapper pointer alone
        // would bring back the stripped transform.
        alignment.inner = unwrapped(alignment.band.xform.get());
        // GeometricBand::put sets this flag to false, so the earlier value must be saved too. It
        // counts as true if it cannot be read.
        if (const auto values = query<IRasterFunctionArguments>(alignment.band.arguments))
            if (Variant value; values->GetValue(L"UseRasterXform"_bstr, &value) == S_OK) alignment.useRasterXform = value;
        alignments.push_back(alignment);
    }
    void clear() { alignments.clear(); }

private:
    struct Alignment {
        GeometricBand band;
        ComPtr<IGeodataXform> inner;
        Variant useRasterXform;
    };
    // Refills the wrapper first, then restores the transform and the flag, and refreshes last so
    // that the dataset sees them together. Failure codes are ignored, so that one failing call
    // does not keep the rest from being restored.
    static void putBack(Alignment& alignment) {
        if (const auto wrapper = query<IXformWrapper>(alignment.band.xform)) wrapper->putref_Xform(alignment.inner.get());
        alignment.band.arguments->putref_GeodataXform(alignment.band.xform.get());
        if (const auto values = query<IRasterFunctionArguments>(alignment.band.arguments))
            values->PutValue(L"UseRasterXform"_bstr, alignment.useRasterXform);
        alignment.band.refresh();
    }
    std::vector<Alignment> alignments;
};

// An element is either a name object, which must be opened to get the dataset, or the dataset
// itself. E_POINTER if neither yields a raster dataset.
HRESULT bandAt(IArray* bands, int32_t index, ComPtr<IRasterDataset>& band) {
    ComPtr<IUnknown> element, object;
    RETURN_IF_FAILED(bands->get_Element(index, &element));
    if (const auto name = query<IName>(element)) RETURN_IF_FAILED(name->Open(&object));
    band = query<IRasterDataset>(object ? object : element);
    return band ? S_OK : E_POINTER;
}

HRESULT findBands(IUnknown* dataset, ComPtr<IArray>& bands, int32_t& count) {
    GetMultispectralCameraBandsOperator collector;
    ForeachDataset(dataset, &collector);
    bands = collector.bands;
    return bands ? bands->get_Count(&count) : E_INVALIDARG;
}

// Converts values of other types to text. A missing or inconvertible value gives an empty string,
// which ComputeBandAlignment takes as no reference band.
String textOf(IRasterKeyProperties* properties, const wchar_t* name) {
    Variant value;
    return readItem(properties, name, value) && ChangeVariantType(&value, &value, 0, VT_BSTR) >= 0 ? value.Text() : String(L"");
}

// The transform from pixels (column, -row) to the raster's coordinates.
HRESULT pixelsToMap(IRaster* raster, cv::Matx33d& matrix) {
    const auto properties = query<IRasterProps>(raster);
    ComPtr<IEnvelope> extent;
    WKSEnvelope box;
    int32_t columns = 0, rows = 0;
    if (!properties) return E_NOINTERFACE;
    RETURN_IF_FAILED(properties->get_Width(&columns));
    RETURN_IF_FAILED(properties->get_Height(&rows));
    RETURN_IF_FAILED(properties->get_Extent(&extent));
    // The size is tested before the divisions below, and the extent before it is queried.
    if (columns < 1 || rows < 1 || !extent || extent->QueryWKSEnvelope(&box) != S_OK) return E_FAIL;
    const double width = (box.xmax - box.xmin) / columns, height = (box.ymax - box.ymin) / rows;
    // The offsets are those of the top left pixel's centre. With x from 100 to 300 in 100 columns,
    // the width is 2 and column 3 lies at 101 + 3 * 2 = 107. With y from 0 to 50 in 50 rows, row 2
    // enters as -2 and lies at 49.5 - 2 = 47.5.
    matrix = {width, 0, box.xmin + width / 2, 0, height, box.ymax - height / 2, 0, 0, 1};
    // Callers divide by these sizes, so an empty or inverted extent is an error.
    return width > 0 && height > 0 ? S_OK : E_FAIL;
}

// The registration uses pixels of the two rasters; the band's transform chain continues in their coordinates.
HRESULT convertToMap(IRaster* band, IRaster* reference, IProjectiveXform* xform) {
    Variant value;
    std::vector<double> h;
    cv::Matx33d fromBand, toReference;
    RETURN_IF_FAILED(pixelsToMap(band, fromBand));
    RETURN_IF_FAILED(pixelsToMap(reference, toReference));
    RETURN_IF_FAILED(xform->get_Coefficients(norvTransformForward, &value));
    // Eight coefficients describe the projective matrix; the ninth is taken as 1.
    if (!numbersOf(value, h) || h.size() < 8) return E_FAIL;
    const double width = fromBand(0, 0), height = fromBand(1, 1);
    // The inverse of fromBand, written out directly since that matrix has just a scale and an
    // offset per axis.
    const cv::Matx33d toPixels{1 / width, 0, -fromBand(0, 2) / width, 0, 1 / height, -fromBand(1, 2) / height, 0, 0, 1};
    // Read from right to left: band coordinates to band pixels, to reference pixels, to reference
    // coordinates. If both rasters have pixels 2 wide and start at 101, a shift of h[2] = 3 pixels
    // takes x = 101 to column 0, then 3, then 107.
    const cv::Matx33d mapMatrix = toReference * cv::Matx33d{h[0], h[1], h[2], h[3], h[4], h[5], h[6], h[7], 1} * toPixels;
    // The product's last element is in general not 1, but put_Coefficients gets only the other
    // eight, so these are scaled to make it 1. With h[6] = 0.001, h[7] = 0, a width of 2 and a
    // first centre at 101, it is 1 - 0.001 * 50.5 = 0.9495.
    if (mapMatrix(2, 2) == 0) return E_FAIL;
    std::vector<double> coefficients(mapMatrix.val, mapMatrix.val + 8);
    for (double& coefficient : coefficients) coefficient /= mapMatrix(2, 2);
    return xform->put_Coefficients(norvTransformForward, arrayValue(coefficients));
}

// The finer image, from a longer lens or smaller pixels, gets the grid of the other: the registration searches near the same pixel.
HRESULT shareGrid(IRaster* band, IRaster* reference) {
    cv::Matx33d fromBand, fromReference;
    RETURN_IF_FAILED(pixelsToMap(band, fromBand));
    RETURN_IF_FAILED(pixelsToMap(reference, fromReference));
    // Pixel width of the band relative to the reference: 0.5 means that the band is finer, 2 that
    // the reference is.
    const double scale = fromBand(0, 0) / fromReference(0, 0);
    if (std::abs(scale - 1) < 0.03) return S_OK;  // lenses of one kind differ by less
    // Swaps the local pointers only, so that `band` is the finer raster below; the caller's roles
    // stay as they are.
    if (scale > 1) std::swap(band, reference);
    // Both queries have already succeeded inside pixelsToMap, so neither result is null here.
    const auto finer = query<IRasterProps>(band), coarser = query<IRasterProps>(reference);
    ComPtr<IEnvelope> extent;
    int32_t columns = 0, rows = 0;
    RETURN_IF_FAILED(coarser->get_Extent(&extent));
    RETURN_IF_FAILED(coarser->get_Width(&columns));
    RETURN_IF_FAILED(coarser->get_Height(&rows));
    // Extent and size are set together so that equal pixel positions mean equal places in both
    // rasters. convertToMap later reads this changed grid, which is the one the registration has
    // used.
    RETURN_IF_FAILED(finer->put_Extent(extent.get()));
    RETURN_IF_FAILED(finer->put_Width(columns));
    return finer->put_Height(rows);
}

// The order matters: the common grid comes before the tie points and the registration, which work
// in its pixels, and the conversion to map coordinates comes last.
HRESULT registerBand(IRasterDataset* band, IRasterDataset* referenceBand, ComPtr<IProjectiveXform>& xform, double& correlation) {
    ComPtr<IRaster> raster, reference;
    const auto band2 = query<IRasterDataset2>(band), referenceBand2 = query<IRasterDataset2>(referenceBand);
    if (!band2 || !referenceBand2) return E_INVALIDARG;
    RETURN_IF_FAILED(band2->CreateFullRaster(&raster));
    RETURN_IF_FAILED(referenceBand2->CreateFullRaster(&reference));
    RETURN_IF_FAILED(shareGrid(raster.get(), reference.get()));
    RETURN_IF_FAILED(HxCreateInstance(CLSID_ProjectiveXform, xform));
    // The estimate is a starting point for the registration and may fail. A new object then
    // replaces the one passed in, so that no half-written coefficients remain.
    if (EstimateBandXformFromTiePoints(raster.get(), reference.get(), xform.get()) != S_OK)
        RETURN_IF_FAILED(HxCreateInstance(CLSID_ProjectiveXform, xform));
    RETURN_IF_FAILED(RegisterBandImage(raster.get(), reference.get(), xform.get(), &correlation));
    return convertToMap(raster.get(), reference.get(), xform.get());
}

// Starts inverted, so that the first correlation replaces both ends: 0.8 gives 0.8 and 0.8, and a
// following 0.9 gives 0.8 and 0.9. `largest` is computed from `smallest`, which must therefore be
// declared first.
struct Range { double smallest = std::numeric_limits<double>::max(), largest = -smallest; };

HRESULT registerBands(IArray* bands, int32_t count, int32_t referenceIndex, IPropertySet* alignment, Range& correlations) {
    ComPtr<IRasterDataset> reference;
    RETURN_IF_FAILED(bandAt(bands, referenceIndex, reference));
    // Declared outside the loop, so that a failure at a later band also restores the bands before
    // it.
    OldAlignments oldAlignments;
    for (int32_t i = 0; i < count; ++i) {
        // The reference band gets no entry, and its transform is not touched.
        if (i == referenceIndex) continue;
        ComPtr<IRasterDataset> band;
        BString name;
        ComPtr<IProjectiveXform> xform;
        ComPtr<IPropertySet> entry;
        double correlation = 0;
        RETURN_IF_FAILED(bandAt(bands, i, band));
        RETURN_IF_FAILED(QueryBandName(band.get(), &name));
        // Must come before the removal, which changes the content of the band's wrapper.
        oldAlignments.keep(band.get());
        // Without this the raster would be drawn with the old alignment, and the new transform
        // would describe just the remaining error. alignBand strips old alignments as well, so the
        // result has to fit a stripped band.
        RETURN_IF_FAILED(RemoveBandAlignmentXforms(band.get()));
        RETURN_IF_FAILED(registerBand(band.get(), reference.get(), xform, correlation));
        correlations = {std::min(correlations.smallest, correlation), std::max(correlations.largest, correlation)};
        RETURN_IF_FAILED(HxCreateInstance(CLSID_PropertySet, entry));
        // alignBand recognizes a new alignment by this nested property set and reads "Xform" from
        // it.
        put(entry.get(), L"Xform", Variant(xform));
        put(entry.get(), L"CC", correlation);
        RETURN_IF_FAILED(alignment->SetProperty(name, Variant(entry)));
    }
    // All registrations have succeeded: from here the bands stay without alignment until
    // ApplyBandAlignment is called.
    oldAlignments.clear();
    return S_OK;
}

// Two bands with the same name would share an entry, and both get the transform of the last.
bool haveUniqueNames(const std::vector<String>& names, int32_t referenceIndex) {
    for (size_t i = 0; i < names.size(); ++i)
        for (size_t j = 0; j < i; ++j)
            if (int32_t(i) != referenceIndex && int32_t(j) != referenceIndex && names[i].CompareNoCase(names[j]) == 0) return false;
    return true;
}

// The band gets its own object, because alignBand names it and inheritReference may set its
// spatial reference; the transform in the property set stays as computed. The forward coefficients
// are enough for a projective transform, while a polynomial one is defined from both directions.
// E_FAIL for other kinds.
HRESULT copyAlignment(IUnknown* xform, ComPtr<IGeodataXform>& copy) {
    Variant forward, reverse;
    if (const auto projective = query<IProjectiveXform>(xform)) {
        ComPtr<IProjectiveXform> newXform;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_ProjectiveXform, newXform));
        RETURN_IF_FAILED(projective->get_Coefficients(norvTransformForward, &forward));
        RETURN_IF_FAILED(newXform->put_Coefficients(norvTransformForward, forward));
        copy = newXform;
        return S_OK;
    }
    const auto polynomial = query<IPolynomialXform>(xform);
    ComPtr<IPolynomialXform> newXform;
    if (!polynomial) return E_FAIL;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_PolynomialXform, newXform));
    RETURN_IF_FAILED(polynomial->get_Coefficients(norvTransformForward, &forward));
    RETURN_IF_FAILED(polynomial->get_Coefficients(norvTransformReverse, &reverse));
    RETURN_IF_FAILED(newXform->DefineFromCoefficients(forward, reverse, 1));
    copy = newXform;
    return S_OK;
}

HRESULT alignBand(IRasterDataset* band, IPropertySet* alignment) {
    const auto properties = query<IRasterKeyProperties>(band);
    Variant name, entry, xform;
    ComPtr<IGeodataXform> copy;
    if (!properties) return E_INVALIDARG;
    RETURN_IF_FAILED(properties->GetBandProperty(BString(RasterDB::c_name_BandName), 0, &name));
    if (name.vt != VT_BSTR) return E_FAIL;
    alignment->GetProperty(name.bstrVal, &entry);
    // No entry, or an entry that is a bare transform as QueryExistingBandAlignment stores it,
    // leaves the band unchanged. S_FALSE does not stop the loop in ApplyBandAlignment.
    const auto values = query<IPropertySet>(entry.Object());
    if (!values) return S_FALSE;
    values->GetProperty(L"Xform"_bstr, &xform);
    // Copied before the removal, so that an unusable entry leaves the old alignment in place.
    RETURN_IF_FAILED(copyAlignment(xform.Object().get(), copy));
    RETURN_IF_FAILED(RemoveBandAlignmentXforms(band));
    if (const auto info = query<IGeodataXformInfo>(copy)) info->put_Name(BString(alignmentName));
    return CameraUtil::AppendGeodataXformToGeometric(copy.get(), band);
}

// A chain has the spatial reference of its last step.
void inheritReference(IGeodataXform* step, IGeodataXform* previousStep) {
    ComPtr<ISpatialReference> reference, previous;
    step->get_SpatialReference(&reference);
    previousStep->get_SpatialReference(&previous);
    if (!IsValidSpatialReference(reference.get()) && IsValidSpatialReference(previous.get())) step->putref_SpatialReference(previous.get());
}

}

HRESULT QueryBandName(IRasterDataset* band, BSTR* name) {
    return guarded([&]() -> HRESULT {
        const auto properties = query<IRasterKeyProperties>(band);
        Variant value;
        if (!properties) return E_INVALIDARG;
        if (properties->GetBandProperty(BString(RasterDB::c_name_BandName), 0, &value) != S_OK || value.vt != VT_BSTR) return E_FAIL;
        const String text = value.Text();
        // An empty name is a failure, because names are the keys of the alignment set.
        return text.IsEmpty() ? E_FAIL : answer(text, name);
    });
}

bool IsBandAlignmentXform(IUnknown* xform) {
    if (!query<IProjectiveXform>(xform) && !query<IPolynomialXform>(xform)) return false;
    BString name;
    const auto info = query<IGeodataXformInfo>(xform);
    // A transform whose name is missing, unreadable or empty counts as an alignment; one with a
    // different name, such as "adjustment", does not.
    return !info || info->get_Name(&name) < 0 || name.IsEmpty() || CompareNoCase(name, alignmentName) == 0;
}

HRESULT RemoveBandAlignmentXforms(IRasterDataset* dataset) {
    return guarded([&]() -> HRESULT {
        GeometricBand band(dataset);
        if (!band) return S_FALSE;
        if (isNoXform(band.xform.get())) {  // the input's own transform remains in use
            RETURN_IF_FAILED(band.arguments->putref_GeodataXform(nullptr));
            return band.refresh();
        }
        std::vector<ComPtr<IGeodataXform>> steps = stepsOf(unwrapped(band.xform.get()).get());
        std::erase_if(steps, [](const auto& step) { return IsBandAlignmentXform(step.get()); });
        ComPtr<IGeodataXform> newXform;
        // One remaining step is used directly, none becomes an identity, and several go into a new
        // chain. The old chain is not edited, since OldAlignments may hold it to put it back.
        if (steps.size() == 1) newXform = steps.front();
        else RETURN_IF_FAILED(HxCreateInstance(steps.empty() ? CLSID_IdentityXform : CLSID_XformChain, newXform));
        if (const auto chain = query<IXformChain>(newXform); chain && steps.size() > 1)
            for (const auto& step : steps) RETURN_IF_FAILED(chain->Append(step.get()));
        // The band keeps its wrapper object and only the content changes.
        if (const auto wrapper = query<IXformWrapper>(band.xform)) {
            RETURN_IF_FAILED(wrapper->putref_Xform(newXform.get()));
            newXform = band.xform;
        }
        return band.put(newXform.get());
    });
}

HRESULT QueryExistingBandAlignment(IArray* bands, int32_t referenceIndex, IPropertySet** alignment) {
    if (!bands) return E_INVALIDARG;
    if (!alignment) return E_POINTER;
    return guarded([&]() -> HRESULT {
        // Filled locally and handed out at the end, so the caller gets no partial set on failure.
        const auto xforms = createObject<IPropertySet>(CLSID_PropertySet);
        int32_t count = 0;
        if (!xforms) return E_OUTOFMEMORY;
        RETURN_IF_FAILED(bands->get_Count(&count));
        for (int32_t i = 0; i < count; ++i) {
            if (i == referenceIndex) continue;
            ComPtr<IRasterDataset> dataset;
            BString name;
            RETURN_IF_FAILED(bandAt(bands, i, dataset));
            const GeometricBand band(dataset.get());
            if (!band || QueryBandName(dataset.get(), &name) != S_OK) return E_INVALIDARG;
            if (isNoXform(band.xform.get())) return E_FAIL;
            std::vector<ComPtr<IGeodataXform>> steps = stepsOf(unwrapped(band.xform.get()).get());
            std::erase_if(steps, [](const auto& step) { return !IsBandAlignmentXform(step.get()); });
            // With none there is nothing to reuse, and with several it is unclear which one leads
            // to the reference band. ComputeBandAlignment answers any failure here by registering
            // anew.
            if (steps.size() != 1) return E_FAIL;
            RETURN_IF_FAILED(xforms->SetProperty(name, Variant(steps.front())));
        }
        return xforms.copyTo(alignment);
    });
}

namespace CameraUtil {

HRESULT ComputeBandAlignment(IRasterDataset* dataset, const wchar_t* referenceBandName, IPropertySet** alignment) {
    const auto properties = query<IRasterKeyProperties>(dataset);
    if (!properties) return E_INVALIDARG;
    if (!alignment) return E_POINTER;
    return guarded([&]() -> HRESULT {
        Variant enabled;
        // Alignment is off only if the property exists, converts to a boolean and is false. A
        // missing or inconvertible value leaves it on.
        if (readItem(properties.get(), L"EnableBandAlignment", enabled) && ChangeVariantType(&enabled, &enabled, 0, VT_BOOL) >= 0 &&
            enabled.boolVal == VARIANT_FALSE)
            return S_FALSE;
        String reference(referenceBandName);
        if (reference.IsEmpty()) reference = textOf(properties.get(), RasterDB::c_name_ReferenceBandName);
        if (reference.IsEmpty()) return E_FAIL;

        ComPtr<IUnknown> item;
        if (const auto datasetImpl = query<IRasterDatasetImpl>(dataset)) datasetImpl->get_InnerItem(0, &item);
        const auto member = query<IRasterDataset>(item);
        if (!member) return E_INVALIDARG;
        BString flight;
        if (QueryFlightID(member.get(), &flight) != S_OK || flight.IsEmpty()) flight = L"Unknown";
        RadiometricQuantityTypeOperator quantityOperator(0);
        ForeachDataset(member.get(), &quantityOperator);
        if (IsMultispectralCameraDataset(member.get()) != S_OK) return E_FAIL;

        ComPtr<IArray> bands;
        ComPtr<IPropertySet> result;
        int32_t count = 0, referenceIndex = 0;
        std::vector<String> names;
        RETURN_IF_FAILED(findBands(member.get(), bands, count));
        if (count < 2) return S_FALSE;
        for (int32_t i = 0; i < count; ++i) {
            ComPtr<IRasterDataset> band;
            BString name;
            RETURN_IF_FAILED(bandAt(bands.get(), i, band));
            RETURN_IF_FAILED(QueryBandName(band.get(), &name));
            if (reference.CompareNoCase(name) == 0) referenceIndex = i;
            names.emplace_back(name);
        }
        // A failure leaves `result` empty, so that a new set can be created below.
        const bool isStored = QueryExistingBandAlignment(bands.get(), referenceIndex, &result) >= 0;
        Range correlations;
        if (isStored) put(result.get(), L"Existing", true);
        else {
            // Tested before registerBands changes any band.
            if (!haveUniqueNames(names, referenceIndex)) return E_FAIL;
            RETURN_IF_FAILED(HxCreateInstance(CLSID_PropertySet, result));
            RETURN_IF_FAILED(registerBands(bands.get(), count, referenceIndex, result.get(), correlations));
        }
        put(result.get(), L"FlightID", Variant(String(flight)));
        // Stored alignments come without correlations, and the range would still be inverted.
        if (!isStored) {
            put(result.get(), L"MinCC", correlations.smallest);
            put(result.get(), L"MaxCC", correlations.largest);
        }
        return result.copyTo(alignment);
    });
}

HRESULT ApplyBandAlignment(IRasterDataset* dataset, IPropertySet* alignment) {
    const auto functionDataset = query<IFunctionRasterDatasetRefresh>(dataset);
    if (!functionDataset || !alignment) return E_INVALIDARG;
    return guarded([&]() -> HRESULT {
        RETURN_IF_FAILED(IsMultispectralCameraDataset(dataset));
        ComPtr<IArray> bands;
        int32_t count = 0;
        RETURN_IF_FAILED(findBands(dataset, bands, count));
        for (int32_t i = 0; i < count; ++i) {
            ComPtr<IRasterDataset> band;
            RETURN_IF_FAILED(bandAt(bands.get(), i, band));
            RETURN_IF_FAILED(alignBand(band.get(), alignment));
        }
        // The bands are refreshed one by one as they change; the dataset that joins them must
        // follow last.
        return functionDataset->Refresh();
    });
}

HRESULT AppendGeodataXformToGeometric(IGeodataXform* xform, IRasterDataset* dataset) {
    if (!xform) return E_INVALIDARG;
    return guarded([&]() -> HRESULT {
        GeometricBand band(dataset);
        if (!band) return S_FALSE;
        // Without an earlier transform there is nothing to chain, so `xform` is used as it is,
        // wrapper included.
        if (isNoXform(band.xform.get())) return band.put(xform);
        // Both are unwrapped so that the chain holds plain steps and a single wrapper stays
        // outermost.
        const ComPtr<IGeodataXform> step = unwrapped(xform), oldXform = unwrapped(band.xform.get());
        ComPtr<IXformWrapper> wrapper = query<IXformWrapper>(band.xform);
        // The band's own wrapper has priority. If just `xform` has one, that object is reused and
        // ends up holding the whole chain.
        if (!wrapper) wrapper = query<IXformWrapper>(xform);
        // An existing chain is extended in place; otherwise a new chain starts with the old
        // transform.
        auto chain = query<IXformChain>(oldXform);
        if (!chain) {
            RETURN_IF_FAILED(HxCreateInstance(CLSID_XformChain, chain));
            if (oldXform) RETURN_IF_FAILED(chain->Append(oldXform.get()));
        }
        if (step) {
            inheritReference(step.get(), band.xform.get());
            RETURN_IF_FAILED(chain->Append(step.get()));
        }
        if (!wrapper) return band.put(chain.get());
        RETURN_IF_FAILED(wrapper->putref_Xform(chain.get()));
        return band.put(wrapper.get());
    });
}

}

}
