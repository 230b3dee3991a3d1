// The operator's source and target images, and the order of its steps.
#include "sar/foundation/OrNull.h"
#include "sar/foundation/SARProduct.h"
#include "sar/spectraldiversity/BurstPixels.h"
#include "sar/spectraldiversity/SpectralDiversityOperator.h"

// Turns the opened complex data into the images the operator reads, and prepares the products and
// tile stacks for its output. While the operator is being created, ConstructSourceMetadata makes
// an image for each sub-swath, polarisation and role, and ConstructTargetMetadata joins them in
// containers. Execute comes later: CreateTargetProduct makes products from the bands of the
// secondary images, and SetTargetImages gives each product a tile stack. The steps pass their
// results on through the operator's maps, so each needs the ones before it to have succeeded.
inline namespace tessarin {

// The && stops at the first step that fails, and SetTargetImages needs the targets that
// CreateTargetProduct fills. A second run fails in addTarget, which finds its bands already among
// the targets.
bool SpectralDiversityOperator::Execute() { return CreateTargetProduct() && SetTargetImages() && ConstructIntegrationNetworkArcs(); }

bool SpectralDiversityOperator::ConstructSourceMetadata() {
    if (complexData.empty() || date.empty() || !pairs.empty() || !referenceImages.empty() || !secondaryImages.empty()) return false;
    // All reference images are added before the secondary ones, so that each list in pairs holds
    // the reference first. Both roles are required, because addImage fails when one has no data.
    for (const char* role : {"reference", "secondary"})
        for (const auto& [swath, polarizations] : complexData)
            for (const auto& [polarization, data] : polarizations)
                if (!addImage(swath, polarization, role)) return false;
    return true;
}

bool SpectralDiversityOperator::addImage(const std::string& swath, const std::string& polarization, const std::string& role) {
    const CplxRSD* data = GetCplxRSD(polarization.c_str(), swath.c_str(), role.c_str());
    if (!data || !data->GetRSD() || data->GetRSD()->GetAllSourceBands().size() < 2) return false;
    std::unique_ptr<CplxData::SLCImageMetadata> metadata(CplxData::SLCImageMetadata::NewSLCImageMetadata(data, swath));
    if (!metadata) return false;

    Band *imaginary = nullptr, *real = nullptr;
    // Takes the first imaginary and the first real band whose names contain the polarisation,
    // sub-swath and role. Bands of other images are skipped, but a matching band that is neither
    // part makes the whole image fail.
    for (const auto& [key, entry] : data->GetRSD()->GetAllSourceBands()) {
        if (imaginary && real) break;
        if (entry.name.empty() || !entry.band) return false;
        const auto nameContains = [&, &name = entry.name](const std::string& part) { return name.find(part) != std::string::npos; };
        if (!nameContains(polarization) || !nameContains(swath) || !nameContains(role)) continue;
        const auto type = entry.band->GetBandType();
        const bool isImaginary = type == Band::ImaginaryPart || type == Band::QuadraturePart;
        if (!isImaginary && type != Band::RealPart && type != Band::InphasePart) return false;
        Band*& part = isImaginary ? imaginary : real;
        if (!part) part = entry.band.get();
    }
    if (!imaginary || !real) return false;

    const bool isReference = role == "reference";
    auto& images = isReference ? referenceImages : secondaryImages;
    const std::string name = date + "_" + swath + "_" + polarization;
    if (images.contains(name)) return false;
    // NewCplxData gets the address of a raw pointer, so ownership is given up for the call, and
    // whatever the pointer holds afterwards is taken back. If it is null by then, metadata has
    // nothing left to delete.
    auto* rawMetadata = metadata.release();
    std::unique_ptr<CplxData> image(CplxData::NewCplxData(*imaginary, *real, &rawMetadata, date, swath, nullptr));
    metadata.reset(rawMetadata);
    if (!image) return false;
    // The list in pairs only borrows the image. The address is stored before the move empties the
    // local pointer, and it stays valid because moving a unique_ptr does not move the object.
    pairs[polarization + "_" + swath].push_back(image.get());
    images[name] = std::move(image);
    return true;
}

bool SpectralDiversityOperator::ConstructTargetMetadata() {
    if (referenceImages.empty() || secondaryImages.empty()) return false;
    for (const auto& [referenceName, reference] : referenceImages)
        for (const auto& [secondaryName, secondary] : secondaryImages) {
            // Only the polarisation has to match, not the sub-swath: VV images in IW1 and IW2 give
            // 2 x 2 = 4 containers.
            if (reference->GetPolarization() != secondary->GetPolarization()) continue;
            const std::string name = "Ref" + referenceName + "+Sec" + secondaryName;
            auto& container = containers[name];
            if (container) return false;
            container.reset(CplxProductContainer::NewCplxProductContainer(true, *reference, *secondary, name));
            if (!container) return false;
        }
    return true;
}

bool SpectralDiversityOperator::CreateTargetProduct() {
    tileOrigins.clear();
    // With no secondary images this succeeds, and SetTargetImages then fails on the empty targets.
    return std::all_of(secondaryImages.begin(), secondaryImages.end(),
                       [&](const auto& entry) { return addTarget(entry.first, *entry.second); });
}

bool SpectralDiversityOperator::addTarget(const std::string& name, const CplxData& image) {
    Band &imaginary = *image.GetImaginaryBand(), &real = *image.GetRealBand();
    const auto isUnit = [](const Band& band, const char* unitA, const char* unitB) {
        return band.GetUnit() == unitA || band.GetUnit() == unitB;
    };
    const std::string swath = imaginary.GetSwath(), polarization = imaginary.GetPolarization();
    const uint64_t lines = imaginary.GetNumOfLines(), samples = imaginary.GetNumOfSamples();
    // Both bands are parts of one complex image, so they must agree in size, sub-swath and
    // polarisation, and each unit must fit its part.
    if (lines != real.GetNumOfLines() || samples != real.GetNumOfSamples() || swath.empty() || swath != real.GetSwath() ||
        name.find_first_of(swath) == std::string::npos || !isUnit(imaginary, "imaginary", "quadrature") ||
        !isUnit(real, "real", "inphase") || polarization.empty() || polarization != real.GetPolarization())
        return false;
    const CplxRSD* data = GetCplxRSD(polarization.c_str(), swath.c_str(), "secondary");
    const auto* bursts = data ? data->GetSubswathInfo(swath) : nullptr;
    auto& products = targets[swath];
    if (!bursts || products.contains(imaginary.GetBandName()) || products.contains(real.GetBandName())) return false;

    const uint64_t height = bursts->GetLinesPerBurst();
    if (!SARUtil::ComputeTileIndices(lines, samples, c_defaultTileSizeWidth, height, tileOrigins)) return false;
    return orNull([&] {
        for (Band* band : {&imaginary, &real}) {
            if (!band->SetTileDimension(c_defaultTileSizeWidth, height)) return false;
            products[band->GetBandName()] = std::make_unique<SARProduct>(band, band->GetNoData(), band->GetInputDataType(), GetOperatorID(),
                                                                         band->GetBandName(), band->GetUnit());
        }
        return true;
    });
}

bool SpectralDiversityOperator::SetTargetImages() {
    if (targets.empty() || targets.begin()->second.empty() || !targets.begin()->second.begin()->second) return false;
    const SARProduct& firstProduct = *targets.begin()->second.begin()->second;
    // The first product stands for all of them: its polarisation and sub-swath pick the data whose
    // size gives the tile counts. The null role selects the reference image.
    const CplxRSD* data = GetCplxRSD(firstProduct.GetPolarization().c_str(), firstProduct.GetSwath().c_str(), nullptr);
    if (!data) return false;
    if (!tileSizeSet) tileHeight = data->GetSubswathInfo(0)->GetLinesPerBurst();  // a tile must not reach into the next burst
    const auto *rsd = data->GetRSD();
    // Tested before the casts, which would turn a negative count into a huge unsigned one.
    if (rsd->GetNumberOfLines() < 1 || rsd->GetNumberOfSamples() < 1 ||
        !ComputeNumOfTiles(uint64_t(rsd->GetNumberOfLines()), uint64_t(rsd->GetNumberOfSamples()), tileHeight, tileWidth, tileRows,
                           tileColumns))
        return false;
    for (const auto& [swath, products] : targets) {
        auto& stacks = tileStacks[swath];
        // A sub-swath that already has stacks keeps them. Stacks are found by the address of their
        // product, so a product must not be replaced while its stack exists.
        if (!stacks.empty()) continue;
        for (const auto& [name, product] : products) {
            auto& stack = stacks[product.get()];
            stack.reset(ImageTileStackOperator::NewImageTileStackOperator(product.get(), this));
            if (!stack) return false;
        }
    }
    return true;
}

}
