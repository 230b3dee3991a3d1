// Pixels, masks and overviews of a GdalFile.
#include <algorithm>
#include <cmath>
#include <cstring>
#include "Modules/raster/gdal/GdalFileHandles.h"
#include "Modules/raster/gdal/GdalPlace.h"
#include "Modules/raster/gdal/MaskFlags.h"
#include "pixelops/pixelops.h"
#include "raster/BitMask.h"
#include "yorb/yorb.h"

inline namespace tessarin {

namespace {

GDALDataType bufferType(rstPixelType type) { return gdalPixels(type).type; }

// Rows follow each other without padding: in a plane 256 wide with two bytes for a pixel, x = 3
// and y = 2 give (2 * 256 + 3) * 2 = 1030 bytes.
uint8_t* pixelAt(const PixelPlane& plane, int32_t x, int32_t y) {
    return plane.as<uint8_t>() + (size_t(y) * size_t(plane.width) + size_t(x)) * size_t(bytesPerPixel(plane.type));
}

// Bands count from 0 here and from 1 in GDAL. A negative overview means full resolution. The
// result may be null.
GDALRasterBand* bandAt(GDALDataset& dataset, int32_t band, int32_t overview) {
    GDALRasterBand* full = dataset.GetRasterBand(band + 1);
    return full && overview >= 0 ? full->GetOverview(overview) : full;
}

}

HRESULT GdalFile::Read(const PixelWindow& window, std::span<const BandPlane> bands, int32_t x, int32_t y) {
    Shared handle(*this);
    if (!handle.dataset) return reportFailure(RASTER_E_OPEN, String(diskName.c_str()));
    GdalErrors errors;
    // What goes into pendingFailure is returned once, by the next Write. A second failure does not
    // replace the first.
    const HRESULT result = readPixels(*handle.dataset, handle.isWriter, window, bands, x, y);
    // Reading makes room in GDAL's cache: pixels of earlier writes go to the disk now, and may fail to.
    if (handle.isWriter && errors.Any() && SUCCEEDED(pendingFailure)) pendingFailure = errors.WriteResult(diskName);
    // E_FAIL stands for a failed GDAL call and gets GDAL's text; other results, such as
    // E_INVALIDARG for a level that does not exist, pass unchanged.
    return result == E_FAIL ? reportFailure(result, String(diskName.c_str()), errors.Text()) : result;
}

// Large windows are walked once: their storage blocks pass through one small buffer, while GDAL would keep each in its cache. That is worth
// more where blocks must be decoded.
static bool isPlainTiff(GDALDataset& dataset) {
    return dataset.GetDriver() && EQUAL(dataset.GetDriver()->GetDescription(), "GTiff")
           && !dataset.GetMetadataItem("COMPRESSION", "IMAGE_STRUCTURE");
}
// The window must begin at a block corner and end at a block border or the edge of the image, and
// the band must have the type of the target, because ReadBlock converts nothing. target is the
// place of the window's first pixel, lineBytes the distance between its lines.
static CPLErr readWholeBlocks(GDALRasterBand* band, const PixelWindow& window, size_t pixel, uint8_t* target, size_t lineBytes) {
    int width = 0, height = 0;
    band->GetBlockSize(&width, &height);
    // ReadBlock fills a whole block even at the edge of the image, so the buffer has the full size
    // and only the part inside the window is copied.
    std::vector<uint8_t> block(size_t(width) * size_t(height) * pixel);
    for (int32_t y = 0; y < window.height; y += height)
        for (int32_t x = 0; x < window.width; x += width) {
            const CPLErr done = band->ReadBlock((window.x + x) / width, (window.y + y) / height, block.data());
            if (done != CE_None) return done;
            // A window 1000 wide with blocks of 256 copies 256, 256, 256 and then 232 columns.
            const size_t columns = size_t(std::min(width, window.width - x));
            for (int32_t row = 0; row < std::min(height, window.height - y); ++row)
                std::memcpy(target + size_t(y + row) * lineBytes + size_t(x) * pixel, &block[size_t(row) * size_t(width) * pixel],
                            columns * pixel);
        }
    return CE_None;
}

// Fills pixels and mask of one plane after the other. writable says that dataset is the writer,
// whose cache may be newer than the file. The mask comes from missing, from GDAL, or is all valid;
// after that, the chosen NoData value and the gaps of a new file take bits away.
HRESULT GdalFile::readPixels(GDALDataset& dataset, bool writable, const PixelWindow& window, std::span<const BandPlane> bands, int32_t x,
                             int32_t y) {
    int32_t overview = -1;
    // Level 1 has half the resolution and is found in levels[0], level 2 in levels[1]. A negative
    // entry means that there is no such overview.
    if (window.level > 0) {
        std::lock_guard guard(mutex);
        if (size_t(window.level) > levels.size() || (overview = levels[size_t(window.level) - 1]) < 0) return E_INVALIDARG;
    }
    std::vector<uint8_t> flags;
    for (const BandPlane& target : bands) {
        const PixelPlane& plane = target.plane;
        GDALRasterBand* band = bandAt(dataset, target.band, overview);
        if (!band) return E_FAIL;
        // The GDAL type comes from the file and the spacing from the plane, so both must have the
        // same pixel type.
        const GDALDataType buffer = bufferType(type);
        const int32_t pixel = bytesPerPixel(plane.type);
        int blockWidth = 0, blockHeight = 0;
        band->GetBlockSize(&blockWidth, &blockHeight);
        // A storage block of its own goes straight into the caller's, past GDAL's cache.
        const bool begins = !writable && bandInterleaved && window.x % blockWidth == 0 && window.y % blockHeight == 0
                           && band->GetRasterDataType() == buffer;
        // The plane must be as wide as the block, else the lines of ReadBlock would land in the
        // wrong places. The writer never takes this way: its cache may hold pixels that the file
        // does not have yet.
        const bool block = begins && plane.width == blockWidth && window.width == blockWidth && window.height == blockHeight;
        // In an image 1000 wide with blocks of 256, a window may end at 768 (768 % 256 == 0) or at
        // 1000.
        const auto ends = [](int32_t end, int32_t size, int32_t whole) { return end == whole || end % size == 0; };
        // 4 << 20 = 4194304 bytes: 1024 x 1024 pixels of four bytes just reach it.
        constexpr int64_t large = 4 << 20;  // bytes
        const bool blocks = begins && int64_t(window.width) * window.height * pixel >= large
                            && ends(window.x + window.width, blockWidth, band->GetXSize())
                            && ends(window.y + window.height, blockHeight, band->GetYSize()) && isPlainTiff(dataset);
        const CPLErr done = block ? band->ReadBlock(window.x / blockWidth, window.y / blockHeight, pixelAt(plane, x, y))
                            : blocks ? readWholeBlocks(band, window, size_t(pixel), static_cast<uint8_t*>(pixelAt(plane, x, y)),
                                                       size_t(pixel) * size_t(plane.width))
                                  : band->RasterIO(GF_Read, window.x, window.y, window.width, window.height, pixelAt(plane, x, y),
                                                   window.width, window.height, buffer, pixel, GSpacing(pixel) * plane.width, nullptr);
        if (done != CE_None) return E_FAIL;

        // While missing exists, the file itself does not yet say which pixels are missing. The
        // flags there are 1 for missing, hence the reversal.
        if (missing && writable && window.level == 0) {
            flags.resize(size_t(window.width) * size_t(window.height));
            if (missing->GetRasterBand(target.band + 1)
                    ->RasterIO(GF_Read, window.x, window.y, window.width, window.height, flags.data(), window.width, window.height,
                               GDT_Byte, 0, 0, nullptr)
                != CE_None)
                return E_FAIL;
            for (uint8_t& flag : flags) flag = !flag;
            for (int32_t row = 0; row < window.height; ++row)
                writeMaskFlags(plane.mask, size_t(y + row) * size_t(plane.width) + size_t(x), &flags[size_t(row) * size_t(window.width)],
                               size_t(window.width));
        }
        else if (!hasMask) BitMask(plane.width, plane.height, plane.mask, false).SetValid(x, y, window.width, window.height);
        else {
            // A mask shared by the bands is read for the first plane and used again for the
            // others. With ownMasks each plane reads that of its band.
            if (flags.empty() || ownMasks) {
                flags.resize(size_t(window.width) * size_t(window.height));
                if (band->GetMaskBand()->RasterIO(GF_Read, window.x, window.y, window.width, window.height, flags.data(), window.width,
                                                  window.height, GDT_Byte, 0, 0, nullptr)
                    != CE_None)
                    return E_FAIL;
                // GDAL's masks have 255 for valid pixels; from here on it is 1.
                for (uint8_t& flag : flags) flag = flag != 0;
            }
            for (int32_t row = 0; row < window.height; ++row)
                writeMaskFlags(plane.mask, size_t(y + row) * size_t(plane.width) + size_t(x), &flags[size_t(row) * size_t(window.width)],
                               size_t(window.width));
        }
        // Pixels that were stored as the chosen value become invalid again. Bands with a NoData
        // value of their own are passed over, and so is a file whose missing flags are still kept
        // apart.
        if (chosenNoData && !noData[size_t(target.band)] && !missing)
            Mask(plane.mask, plane.data, plane.type, Variant(*chosenNoData), int32_t(plane.count()));
        // Pixels that nobody wrote into a new file yet are invalid, whatever GDAL returns for
        // them. Coverage knows only full resolution.
        if (!coverage.empty() && window.level == 0) coverage[size_t(target.band)].Cut(window, plane, x, y);
    }
    return S_OK;
}

// Waits until no reader is at work and keeps others out until it returns. If an earlier write
// turned out to have failed, that result is returned and this window is not written.
HRESULT GdalFile::Write(const PixelWindow& window, std::span<const BandPlane> bands, int32_t x, int32_t y) {
    Exclusive alone(*this);
    if (FAILED(pendingFailure)) return std::exchange(pendingFailure, S_OK);
    RETURN_IF_FAILED(openWriter());
    GdalErrors errors;
    if (const HRESULT written = writePixels(window, bands, x, y); FAILED(written))
        return written == STG_E_WRITEFAULT && errors.Any() ? errors.WriteResult(diskName) : written;
    // A window counts as written only after writePixels succeeded. The last Coverage collects the
    // windows of all bands.
    if (!coverage.empty()) {
        for (const BandPlane& band : bands) coverage[size_t(band.band)].Add(window);
        coverage.back().Add(window);
    }
    // The overviews show the old pixels now; refreshLevels builds them again.
    levelsStale = !levels.empty();
    copyDue = copyFormat != nullptr;
    // GDAL may report an error although the call itself succeeded, so the errors are asked once
    // more.
    return errors.WriteResult(diskName);
}

// Writes the pixels band by band, with missing ones replaced by a NoData value, NaN or 0, and then
// records the missing ones where the pixels alone do not tell them: in the scratch dataset, in the
// shared mask or in the masks of the bands.
HRESULT GdalFile::writePixels(const PixelWindow& window, std::span<const BandPlane> bands, int32_t x, int32_t y) {
    // valid joins the bands for the shared mask: a pixel missing in the first band and present in
    // the second gives 0 | 1 = 1 and stays valid.
    std::vector<uint8_t> valid(size_t(window.width) * size_t(window.height)), copy;
    // An existing mask must be written even if no pixel is missing now, else pixels that were
    // invalid before would stay so.
    bool needsMask = hasMask;
    for (const BandPlane& source : bands) {
        const PixelPlane& plane = source.plane;
        const int32_t pixel = bytesPerPixel(plane.type);
        uint8_t* pixels = pixelAt(plane, x, y);
        GSpacing line = GSpacing(pixel) * plane.width;
        bool whole = true;
        for (int32_t row = 0; row < window.height; ++row) {
            const size_t first = size_t(y + row) * size_t(plane.width) + size_t(x);
            uint8_t* flags = &valid[size_t(row) * size_t(window.width)];
            if (!plane.mask || MaskBits::isFull(plane.mask, first, size_t(window.width))) std::fill_n(flags, window.width, uint8_t(1));
            else {
                whole = false;
                for (int32_t column = 0; column < window.width; ++column) flags[column] |= plane.isValid(first + size_t(column));
            }
        }
        if (!whole) {  // the caller's pixels stay as they are
            // The band's own NoData value goes before the one chosen for the file.
            const std::optional<double>& value = noData[size_t(source.band)] ? noData[size_t(source.band)] : chosenNoData;
            const bool floating = plane.type == rstPixelF32 || plane.type == rstPixelF64;
            // 16 bytes hold the largest pixel, a complex one of two doubles. If no value can be
            // stored, the element stays 0: missing pixels of a U8 band without NoData value are
            // written as 0, and only a mask can tell them from real zeros.
            uint8_t element[16] = {};
            if (!(value && NoDataAs(Variant(*value), plane.type, element)) && !(floating && NoDataAs(Variant(NAN), plane.type, element)))
                needsMask = true;
            copy.resize(size_t(window.width) * size_t(window.height) * size_t(pixel));
            for (int32_t row = 0; row < window.height; ++row)
                for (int32_t column = 0; column < window.width; ++column) {
                    const bool one = plane.isValid(size_t(y + row) * size_t(plane.width) + size_t(x + column));
                    std::memcpy(&copy[(size_t(row) * size_t(window.width) + size_t(column)) * size_t(pixel)],
                                one ? pixelAt(plane, x + column, y + row) : element, size_t(pixel));
                }
            pixels = copy.data();
            // The copy holds just the window, so its lines are shorter than those of the plane.
            line = GSpacing(pixel) * window.width;
        }
        GDALRasterBand* band = bandAt(*writer, source.band, -1);
        if (!band) return STG_E_WRITEFAULT;
        int tileWidth = 0, tileHeight = 0;
        band->GetBlockSize(&tileWidth, &tileHeight);
        const int column = window.x / tileWidth, row = window.y / tileHeight;
        // Only an exact block with lines that follow each other and the type of the file can go
        // past the cache, since WriteBlock neither converts nor rearranges.
        const bool isTile = bandInterleaved && tileHeight > 1 && window.width == tileWidth && window.height == tileHeight
                            && window.x % tileWidth == 0 && window.y % tileHeight == 0 && line == GSpacing(pixel) * tileWidth
                            && band->GetRasterDataType() == bufferType(type);
        CPLErr done = CE_None;
        if (isTile) {  // straight into the file, past GDAL's cache, which forgets what it had there
            // An older version of the block could otherwise be written from the cache later, over
            // the new pixels. false drops it without writing.
            band->FlushBlock(column, row, false);  // fails when there is no cache yet
            done = band->WriteBlock(column, row, pixels);
        } else {
            done = band->RasterIO(GF_Write, window.x, window.y, window.width, window.height, pixels, window.width, window.height,
                                  bufferType(type), pixel, line, nullptr);
        }
        if (done != CE_None) return STG_E_WRITEFAULT;
    }
    // In a new file with several bands it is not known yet whether the bands will miss the same
    // pixels, so each keeps its flags until settleMissing. Once missing exists, later writes go
    // there too, complete ones included.
    if (missing || (needsMask && bandCount > 1 && !coverage.empty())) return writeMissing(window, bands, x, y);
    if (!needsMask || !ownMasks) return needsMask ? writeMask(window, valid) : S_OK;
    for (const BandPlane& source : bands) {
        GDALRasterBand* band = bandAt(*writer, source.band, -1);
        // Flag 0 means a real mask of this band alone. Others come from NoData, alpha or the
        // dataset, or mean that all is valid.
        if (band->GetMaskFlags() != 0) continue;
        for (int32_t row = 0; row < window.height; ++row)
            for (int32_t column = 0; column < window.width; ++column)
                valid[size_t(row) * size_t(window.width) + size_t(column)] =
                    source.plane.isValid(size_t(y + row) * size_t(source.plane.width) + size_t(x + column)) ? 255 : 0;
        if (band->GetMaskBand()->RasterIO(GF_Write, window.x, window.y, window.width, window.height, valid.data(), window.width,
                                          window.height, GDT_Byte, 0, 0, nullptr)
            != CE_None)
            return STG_E_WRITEFAULT;
    }
    return S_OK;
}

// valid has one entry for each pixel of the window, row by row, and anything but 0 means valid.
// The mask belongs to the dataset, so writing it through the first band serves all of them.
HRESULT GdalFile::writeMask(const PixelWindow& window, const std::vector<uint8_t>& valid) {
    if (!hasMask) RETURN_IF_FAILED(makeMask());
    std::vector<uint8_t> bytes(valid.size());
    for (size_t i = 0; i < valid.size(); ++i) bytes[i] = valid[i] ? 255 : 0;
    const CPLErr done = writer->GetRasterBand(1)->GetMaskBand()->RasterIO(GF_Write, window.x, window.y, window.width, window.height,
                                                                          bytes.data(), window.width, window.height, GDT_Byte, 0, 0,
                                                                          nullptr);
    return done == CE_None ? S_OK : STG_E_WRITEFAULT;
}

// A new mask is all zero: whatever was written so far is valid.
HRESULT GdalFile::makeMask() {
    // Lets a TIFF keep the mask in the file itself, not in one beside it.
    const GdalOption internal("GDAL_TIFF_INTERNAL_MASK", "YES");
    if (writer->CreateMaskBand(GMF_PER_DATASET) != CE_None)
        return reportFailure(E_NOTIMPL, String(diskName.c_str()),
                             "pixels are missing; the format keeps no mask, and no NoData value is set");
    hasMask = true;
    GDALRasterBand* mask = writer->GetRasterBand(1)->GetMaskBand();
    constexpr int32_t rows = 256;
    // One bit and one byte for each pixel of a strip: a width of 1000 needs 1000 * 256 / 8 + 1 =
    // 32001 and 256000 bytes.
    std::vector<uint8_t> bits(size_t(width) * rows / 8 + 1), bytes(size_t(width) * rows);
    for (int32_t top = 0; top < height; top += rows) {
        const PixelWindow strip{0, top, width, std::min(rows, height - top)};
        std::fill(bits.begin(), bits.end(), uint8_t(0xFF));
        const PixelPlane plane{bytes.data(), bits.data(), width, strip.height, rstPixelU8, 1};
        // In a new file, a pixel that no band has received loses its bit. Without coverage all
        // bits stay, as all pixels were valid before there was a mask.
        if (!coverage.empty()) coverage.back().Cut(strip, plane, 0, 0);
        // Nothing was written in this strip, and the new mask is 0 there already.
        if (!MaskBits::any(bits.data(), 0, plane.count())) continue;
        for (size_t i = 0; i < plane.count(); ++i) bytes[i] = plane.isValid(i) ? 255 : 0;
        if (mask->RasterIO(GF_Write, 0, top, width, strip.height, bytes.data(), width, strip.height, GDT_Byte, 0, 0, nullptr) != CE_None)
            return STG_E_WRITEFAULT;
    }
    return S_OK;
}

// Pixels that nobody wrote into a new file are stored as invalid.
HRESULT GdalFile::fillGaps() {
    // Coverage is also empty after settleMissing has stored the gaps.
    if (coverage.empty() || std::all_of(coverage.begin(), coverage.end(), [](const Coverage& one) { return one.IsComplete(); }))
        return S_OK;
    std::vector<Coverage> gaps;
    gaps.swap(coverage);  // reads below show what is stored
    HRESULT result = S_OK;
    std::vector<uint8_t> pixels, mask;
    const Coverage& any = gaps.back();
    for (int32_t band = 0; band < bandCount; ++band)
        gaps[size_t(band)].ForEachGap([&](const PixelWindow& window, const uint8_t* written) {
            if (FAILED(result)) return;
            const size_t count = size_t(window.width) * size_t(window.height);
            pixels.assign(count * size_t(bytesPerPixel(type)), 0);
            mask.assign(count / 8 + 1, 0);
            // Pixels and mask start as 0, so a window that nobody wrote is missing as a whole.
            const BandPlane plane{band, {pixels.data(), mask.data(), window.width, window.height, type, 1}};
            // Part of the window was written. Its pixels are read first, so that writing the
            // window back keeps them.
            if (written) {
                result = readPixels(*writer, true, window, {&plane, 1}, 0, 0);
                for (size_t i = 0; i < count; ++i)
                    if (!written[i]) mask[i / 8] &= uint8_t(~(0x80 >> i % 8));
            }
            // The mask speaks for all bands: a pixel that another band holds stays valid there.
            const bool stored = noData[size_t(band)].has_value() || type == rstPixelF32 || type == rstPixelF64;
            // A pixel that no band holds is also a gap of the first band, so the gaps of that band
            // are enough for the shared mask.
            if (!stored && band > 0) return;
            if (!stored) {
                // held has the pixels that some band received. Those that the first band wrote
                // keep what the mask says of them; those that only another band wrote become
                // valid.
                std::vector<uint8_t> held(count / 8 + 1, 0xFF), valid(count);
                const PixelPlane view{pixels.data(), held.data(), window.width, window.height, type, 1};
                any.Cut(window, view, 0, 0);
                if (MaskBits::isFull(held.data(), 0, count)) return;
                for (size_t i = 0; i < count; ++i)
                    valid[i] = view.isValid(i) && (!hasMask || !written || !written[i] || plane.plane.isValid(i));
                coverage = gaps;  // a mask made now must know what was written
                result = writeMask(window, valid);
                coverage.clear();
            }
            else if (SUCCEEDED(result)) result = writePixels(window, {&plane, 1}, 0, 0);
        });
    return result;
}

// Overviews

HRESULT GdalFile::BuildLevels(int32_t count, const char* method, const CPLStringList& options, bool inImages) {
    // Builds count levels, or removes all with count 0. Pooled readers are closed first, since
    // they would go on showing the old overviews. A handle opened here belongs to this method and
    // is closed before the results are looked at.
    Exclusive alone(*this);
    if (madeHere && updatable) RETURN_IF_FAILED(openWriter());
    closeReaders();
    if (!writer && updatable && levelsInside) RETURN_IF_FAILED(openWriter());
    GDALDataset* dataset = writer ? writer : openHandle(false, nullptr);  // read only: the overviews go into <file>.ovr
    if (!dataset) return RASTER_E_OPEN;
    // less than a block: GDAL may crash
    if (count && dataset->GetDriver() && EQUAL(dataset->GetDriver()->GetDescription(), "MRF") && std::min(width, height) < 512) {
        if (!writer) GDALClose(dataset);
        return E_NOTIMPL;
    }
    std::vector<int> factors;
    // Three levels give the factors 2, 4 and 8.
    for (int32_t level = 1; level <= count; ++level) factors.push_back(1 << level);
    GdalErrors errors;
    // The settings stay in force as long as these objects live, so they must outlast the build.
    std::vector<std::unique_ptr<GdalOption>> settings;
    for (int i = 0; i < options.size(); ++i) {
        char* name = nullptr;
        const char* value = CPLParseNameValue(options[i], &name);
        if (name && value) settings.push_back(std::make_unique<GdalOption>(name, value));
        CPLFree(name);
    }
    const auto build = [&](GDALDataset* one) {
        return GDALBuildOverviews(one, count ? method : "NONE", int(factors.size()), factors.data(), 0, nullptr, goOn, nullptr);
    };
    // Stays a failure if the build throws before it returns a result.
    CPLErr done = CE_Failure;
    const HRESULT thrown = guarded([&] {
        if (!inImages) { done = build(dataset); return; }
        // The overviews are built for the files the dataset consists of. Those that do not open as
        // rasters are passed over, and so are existing overview files.
        const CPLStringList images(dataset->GetFileList());
        done = CE_None;
        for (int i = 0; i < images.size() && done == CE_None; ++i) {
            const GDALDatasetUniquePtr image(GDALDataset::Open(images[i], GDAL_OF_RASTER));
            if (image && !EQUAL(CPLGetExtension(images[i]), "ovr")) done = build(image.get());
        }
    });
    levelsStale = false;
    // GDAL forgets how it made them. Nearest neighbour goes without saying.
    const char* kept = count && !EQUAL(method, "NEAREST") ? method : nullptr;
    // old belongs to the dataset, so it is compared before the handle is closed. With "AVERAGE"
    // stored and NEAREST requested, kept is null, the two differ, and the item is removed.
    const char* old = dataset->GetMetadataItem(pyramidMethodItem, ownDomain);
    const bool differs = done == CE_None && (kept || old) && !(kept && old && EQUAL(kept, old));
    if (differs && writer) writer->SetMetadataItem(pyramidMethodItem, kept, ownDomain);
    if (!writer) {
        GDALClose(dataset);
        if (done != CE_None && !inImages) VSIUnlink((diskName + ".ovr").c_str());  // half a pyramid keeps the raster from opening
    }
    // Comes after the handle was closed, which an early return would leave open.
    RETURN_IF_FAILED(thrown);
    if (differs && !writer)
        alterBeside(ownShape(), [&](GDALDataset& side) { return side.SetMetadataItem(pyramidMethodItem, kept, ownDomain); });
    // A cancelled build is reported as cancelled even if GDAL left errors too.
    if (done != CE_None) return YorbThreading::IsCanceled() ? RASTER_E_CANCELLED : errors.Any() ? errors.WriteResult(diskName) : E_FAIL;
    if (writer) return closeWriter();
    // The old handles are gone; a new one sees the new overviews, updates the description and
    // becomes the first of the pool.
    GDALDataset* fresh = openHandle(false, nullptr);
    if (!fresh) return RASTER_E_OPEN;
    describe(*fresh);
    // Exclusive holds the mutex only while it starts and ends, so locking it here does not block.
    std::lock_guard guard(mutex);
    idle.push_back(fresh);
    return S_OK;
}

// Builds the existing overviews again from the changed pixels, with the method they were made
// with.
HRESULT GdalFile::refreshLevels() {
    if (!levelsStale || copyFormat) return S_OK;
    // Cleared before the build: after a failure, nothing is tried again until the next write.
    levelsStale = false;
    std::vector<int> factors;
    // Only levels that exist are refreshed: entries 0 and 2 give the factors 2 and 8.
    for (size_t i = 0; i < levels.size(); ++i)
        if (levels[i] >= 0) factors.push_back(2 << i);
    if (factors.empty()) return S_OK;
    // The way back from factor to entry: 8 gives log2 = 3 and so levels[2].
    GDALRasterBand* first = bandAt(*writer, 0, levels[size_t(std::log2(factors[0])) - 1]);
    // The item of BuildLevels goes first, then what GDAL noted in the overview; NEAREST if neither
    // is there.
    const char* method = writer->GetMetadataItem(pyramidMethodItem, ownDomain);
    if (!method && first) method = first->GetMetadataItem("RESAMPLING");
    GdalErrors errors;
    // The text belongs to metadata that the build may change, so GDAL gets a copy, which lives
    // until the call returns.
    const CPLErr done = GDALBuildOverviews(writer, method ? std::string(method).c_str() : "NEAREST", int(factors.size()), factors.data(), 0,
                                           nullptr, nullptr, nullptr);
    return errors.Any() ? errors.WriteResult(diskName) : done == CE_None ? S_OK : E_FAIL;
}

}
