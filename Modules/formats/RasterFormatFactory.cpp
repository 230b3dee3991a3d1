/*
 * Creates raster files from rasters in memory or from other datasets. The factory turns a format
 * name into a writer, which either saves pixels into a new dataset of the workspace or lets GDAL
 * copy a file. Copying falls back to saving where GDAL has no file to read, or could not keep a
 * mask for each band. GDAL's copy is written under a working name beside the target, completed
 * with what GDAL leaves out, and only then put in the target's place, so a failed copy does not
 * cost the older dataset.
 */
#include <algorithm>
#include <cstring>
#include <filesystem>
#include <memory>
#include <optional>
#include <unistd.h>
#include <gdal_priv.h>
#include <vrtdataset.h>
#include "Modules/formats/SliceWriter.h"
#include "Modules/raster/gdal/BilHeader.h"
#include "Modules/raster/gdal/FileItems.h"
#include "Modules/raster/gdal/GdalErrors.h"
#include "Modules/raster/gdal/GdalFormats.h"
#include "Modules/raster/gdal/GdalGuards.h"
#include "Modules/raster/gdal/GdalSideCar.h"
#include "Modules/raster/gdal/StagedCopy.h"
#include "frame/RasterStatusHelper.h"
#include "objects/property/ValueObject.h"
#include "pixelops/saving.h"

inline namespace tessarin {

namespace {

using DatasetHandle = std::unique_ptr<void, decltype(&GDALClose)>;

// A null workspace, or one that cannot tell its type, does not count as a folder.
bool isFolder(IWorkspace* workspace) {
    norvWorkspaceType type = norvWorkspaceLocalDatabase;
    return workspace && workspace->get_Type(&type) >= 0 && type == norvWorkspaceFolder;
}

// In GDAL, flags of 0 mean a real mask that belongs to one band: not shared, not alpha, and not
// derived from a NoData value. With a single band there is nothing to lose, so the answer is no.
// It is also no for a file that cannot be opened, which leaves the error to the copy.
bool hasBandMasks(const std::string& file) {  // one per band
    const GuardedFile guarded(file);
    const GDALDatasetUniquePtr dataset(GDALDataset::Open(file.c_str(), GDAL_OF_RASTER));
    return dataset && dataset->GetRasterCount() > 1 && dataset->GetRasterBand(1)->GetMaskFlags() == 0;
}

// Goes through the image in strips to limit the memory: 600 rows are read as 256, 256 and 88. In
// each strip the flags of the bands are combined, and a pixel is missing if it is 0 in all of
// them.
bool lacksPixels(GDALDataset& photo) {  // whether some are missing in all bands
    constexpr int32_t rows = 256;
    std::vector<uint8_t> valid, flags;
    for (int32_t top = 0; top < photo.GetRasterYSize(); top += rows) {
        const PixelWindow strip{0, top, photo.GetRasterXSize(), std::min(rows, photo.GetRasterYSize() - top)};
        valid.assign(size_t(strip.width) * size_t(strip.height), 0);
        bool isWhole = false;
        for (int32_t band = 1; band <= photo.GetRasterCount() && !isWhole; ++band) {
            // Unreadable flags count as missing pixels. The caller checks for failed reads
            // afterwards, so this does not hide the error.
            if (transferFlags(GF_Read, photo.GetRasterBand(band)->GetMaskBand(), strip, flags) != CE_None) return true;
            for (size_t i = 0; i < valid.size(); ++i) valid[i] |= flags[i];
            // No zero left means that each pixel is valid in some band, and the remaining bands of
            // the strip need not be read.
            isWhole = !std::memchr(valid.data(), 0, valid.size());
        }
        if (!isWhole) return true;
    }
    return false;
}

// What to copy instead of a photograph whose NoData value the compression would change, turning other values into it: the image without a
// NoData value, but with a mask if pixels are missing. Null: the photograph itself, maybe with another compression.
GDALDatasetUniquePtr maskNoData(GDALDataset& source, const GdalFormat& format, CPLStringList& options) {
    if (!changesNoData(format, options)) return nullptr;
    bool hasValue = false;
    for (GDALRasterBand* band : source.GetBands()) {
        const int flags = band->GetMaskFlags();
        // A band with a mask or an alpha band of its own already marks its missing pixels, so the
        // photograph is copied as it is. The same holds below if all bands are valid throughout.
        if (!(flags & (GMF_NODATA | GMF_ALL_VALID))) return nullptr;
        hasValue |= flags & GMF_NODATA;
    }
    if (!hasValue) return nullptr;
    // The VRT refers to the source and holds no pixels, so the source must stay open for as long
    // as the result is used.
    GDALDatasetUniquePtr vrt(GetGDALDriverManager()->GetDriverByName("VRT")->CreateCopy("", &source, FALSE, nullptr, nullptr, nullptr));
    if (!vrt) return nullptr;
    for (const char* domain : {"COLOR_PROFILE", "xml:XMP"}) vrt->SetMetadata(source.GetMetadata(domain), domain);  // otherwise lost
    vrt->SetMetadataItem("NODATA_VALUES", nullptr);  // of all bands together
    // Taken from the source, whose masks still follow the NoData value that the VRT is about to
    // lose.
    const bool needsMask = lacksPixels(source);
    // With three levels this runs through 2, 1, 0 and -1. The levels are reached through the
    // photo's bands, so these are changed last.
    for (int level = vrt->GetRasterBand(1)->GetOverviewCount() - 1; level >= -1; --level) {  // -1: the photo itself
        const auto at = [&](GDALRasterBand* band) { return level < 0 ? band : band->GetOverview(level); };
        GDALDataset* const levelDataset = at(vrt->GetRasterBand(1))->GetDataset();
        if (!isOfDriver(*levelDataset, "VRT")) return nullptr;  // a level may be a file of its own
        // Done at every level, or pixels that the compression turns into the old value would be
        // taken as missing.
        for (GDALRasterBand* band : levelDataset->GetBands()) band->DeleteNoDataValue();
        if (!needsMask) continue;
        if (levelDataset->CreateMaskBand(GMF_PER_DATASET) != CE_None) return nullptr;
        // The cast relies on the check above that this level is a VRT, whose new mask band is of
        // this class.
        auto* const mask = static_cast<VRTSourcedRasterBand*>(levelDataset->GetRasterBand(1)->GetMaskBand());
        // Lays the flags of all bands over one mask, each with offset 0, scale 1 and NoData value
        // 0. A pixel with 0 in band 1 and 255 in band 2 gets 255, so it is missing only if all
        // bands lack it, just as in lacksPixels().
        for (GDALRasterBand* band : source.GetBands())
            mask->AddComplexSource(at(band)->GetMaskBand(), -1, -1, -1, -1, -1, -1, -1, -1, 0, 1, 0);  // a 0 does not replace a valid pixel
    }
    return vrt;
}

// Builds the pyramid that the definition specifies. Formats with levels of their own keep these.
void buildPyramid(IRasterDataset* dataset, IRasterStorageDef* definition) {
    const auto pyramid = query<IRasterPyramid3>(dataset);
    int32_t level = 0;
    rstResamplingTypes method = rstResampleNearest;
    VARIANT_BOOL present = VARIANT_FALSE;
    // A missing definition, or a dataset that cannot have a pyramid, is no error: nothing is
    // built.
    if (!definition || !pyramid || (pyramid->get_Present(&present) == S_OK && present)) return;
    definition->get_PyramidLevel(&level);
    definition->get_PyramidResamplingMethod(&method);
    // Level 0 asks for no pyramid. A negative level is passed on like a positive one.
    if (level != 0) pyramid->BuildPyramid(level, method);  // a failure does not affect the pixels, and it can be built again
}

// GDAL calls this with a share from 0 to 1, so 0.5 is shown as position 50 of 100. It stops
// copying as soon as the result is 0, which happens after a cancellation or when the position is
// not accepted.
int CPL_STDCALL showProgress(double share, const char* message, void* status) {
    return cancellableProgress(share, message, nullptr) &&
           static_cast<RasterStatusHelper*>(status)->FirePosition(int32_t(share * 100)) == S_OK;
}

class RasterFormatWriter final : public ComObject<RasterFormatWriter, IRasterFormatWriter> {
public:
    RasterFormatWriter(const wchar_t* format, bool permanent) : format(format), permanent(permanent) {}

    HRESULT Save(BSTR name, IRaster* raster, IRasterStorageDef* definition, IWorkspace* workspace, IRasterDataset** dataset) override {
        RETURN_IF_FAILED(answer(nullptr, dataset));
        const auto properties = query<IRasterProps>(raster);
        const auto bands = query<IRasterBandCollection>(raster);
        if (!properties || !bands || !workspace) return E_INVALIDARG;
        return guarded([&]() -> HRESULT {
            // Without a name the output gets a generated one and is temporary, even if the writer
            // makes permanent files. The format has to be settled first, because the generated
            // name takes its extension from it.
            const bool isTemporary = !name || !*name;
            String output = isTemporary ? L"" : name;
            String outputFormat = format;
            if (outputFormat.IsEmpty()) outputFormat = formatFor(output);
            if (isTemporary) output = temporaryName(outputFormat);
            // The pointer may be null for an unknown format; the dereference below relies on
            // savesAllSlices() to say no in that case.
            if (const GdalFormat* gdalFormat = findGdalFormat(outputFormat); savesAllSlices(raster, gdalFormat, definition))
                return saveSlices(raster, *gdalFormat, output, definition, workspace, permanent && !isTemporary, dataset);

            int32_t columns = 0, rows = 0, count = 0;
            rstPixelType type = rstPixelUnknown;
            ComPtr<IEnvelope> extent;
            ComPtr<IPnt> size;
            ComPtr<IPoint> origin;
            ComPtr<ISpatialReference> reference;
            double cellWidth = 0, cellHeight = 0;
            RETURN_IF_FAILED(properties->get_Width(&columns));
            RETURN_IF_FAILED(properties->get_Height(&rows));
            RETURN_IF_FAILED(properties->get_PixelType(&type));
            RETURN_IF_FAILED(properties->get_Extent(&extent));
            RETURN_IF_FAILED(properties->MeanCellSize(&size));
            RETURN_IF_FAILED(size->QueryCoords(&cellWidth, &cellHeight));
            RETURN_IF_FAILED(properties->get_SpatialReference(&reference));
            RETURN_IF_FAILED(bands->get_Count(&count));
            RETURN_IF_FAILED(extent->get_LowerLeft(&origin));

            ComPtr<IRasterDataset> newDataset;
            const BString outputName(output), formatName(outputFormat);
            const VARIANT_BOOL isLasting = permanent && !isTemporary ? VARIANT_TRUE : VARIANT_FALSE;
            // Tried first because it takes the storage definition; the older interface has no
            // parameter for it. A workspace with neither cannot create rasters.
            if (const auto extended = query<IExtendedRasterWorkspace>(workspace))
                RETURN_IF_FAILED(extended->CreateRasterDataset(outputName, formatName, origin.get(), columns, rows, cellWidth, cellHeight,
                                                               count, type, reference.get(), isLasting, definition, L""_bstr, &newDataset));
            else if (const auto files = query<IFileRasterWorkspace>(workspace))
                RETURN_IF_FAILED(files->CreateRasterDataset(outputName, formatName, origin.get(), columns, rows, cellWidth, cellHeight,
                                                            count, type, reference.get(), isLasting, &newDataset));
            else return E_NOTIMPL;

            // The order matters: the pyramid is built from the pixels and so follows them, and the
            // blocks are refreshed once both are there. Unlike the pyramid, a failed refresh fails
            // the whole save.
            HRESULT status = SaveAs(raster, newDataset.get(), L"", nullptr, 0, String(L""), nullptr, 0, 0, 0, 0);
            if (status >= 0) buildPyramid(newDataset.get(), definition);
            if (const auto dataset3 = status >= 0 ? query<IRasterDataset3>(newDataset) : nullptr) status = dataset3->RefreshRasterBlocks();
            if (status < 0) {   // deletes what is incomplete
                // A GDAL dataset is only marked here and goes when newDataset is released; other
                // datasets are deleted at once.
                const auto file = query<IGdalDataset>(newDataset) ? query<IRasterDatasetPrivate>(newDataset) : nullptr;
                if (file) file->put_Permanent(VARIANT_FALSE);   // deleted with the object, and not completed first
                else if (const auto object = query<IDataset>(newDataset)) object->Delete();
                // Returns the error of the save and not that of the clean-up. The caller's pointer
                // is still null.
                return status;
            }
            *dataset = newDataset.detach();
            return S_OK;
        });
    }

    HRESULT Copy(IRasterDataset* source, BSTR name, IWorkspace* workspace, IRasterStorageDef* definition,
                 IRasterDataset** dataset) override {
        RETURN_IF_FAILED(answer(nullptr, dataset));
        if (!source || !workspace) return E_INVALIDARG;
        return guarded([&]() -> HRESULT {
            // GDAL reads the source's file below and not this object, so the object has to be up
            // to date with it first.
            if (const auto dataset3 = query<IRasterDataset3>(source)) RETURN_IF_FAILED(dataset3->RefreshRasterBlocks());
            const String outputFormat = format.IsEmpty() ? formatFor(name ? name : L"") : format;
            const GdalFormat* gdalFormat = findGdalFormat(outputFormat);
            const auto opener = query<IRasterWorkspace>(workspace);
            BString sourcePath;
            // The detour through a raster: Save() then writes the pixels. The full raster is
            // preferred, and the default one is used only where the dataset offers nothing else.
            const auto save = [&](BSTR to, IRasterDataset** result) -> HRESULT {
                ComPtr<IRaster> raster;
                const auto dataset2 = query<IRasterDataset2>(source);
                RETURN_IF_FAILED(dataset2 ? dataset2->CreateFullRaster(&raster) : source->CreateDefaultRaster(&raster));
                return Save(to, raster.get(), definition, workspace, result);
            };
            // The path is asked for last, so it is filled in whenever the code goes on below. An
            // unknown format also ends here, which allows the dereference of gdalFormat later.
            if (!query<IGdalDataset>(source) || !isFolder(workspace) || !gdalFormat || !opener || source->get_CompleteName(&sourcePath) < 0)
                return save(name, dataset);   // without a file there is nothing for GDAL to copy
            String output = name && *name ? String(name) : temporaryName(outputFormat);
            // GDAL's copy needs a complete file name, so "dem" becomes "dem.tif" for a format
            // whose first extension is tif.
            if (FileSystemPath(output).GetExtension().IsEmpty()) output += extensionOf(outputFormat);
            ComPtr<IRasterDataset> copy;
            if (hasBandMasks(HostPath(sourcePath))) {   // GDAL's copies have one mask for all bands
                // Save() receives only a raster, so the key properties of the source dataset have
                // to be carried over separately.
                RETURN_IF_FAILED(save(BString(output), &copy));
                CopyKeyProperties(query<IRasterKeyProperties>(source).get(), copy.get());
            } else {
                RETURN_IF_FAILED(copyFile(sourcePath, output, workspace, *gdalFormat, definition));
                // copyFile() leaves just a file, so the result is opened through the workspace by
                // its name.
                RETURN_IF_FAILED(opener->OpenRasterDataset(BString(output), &copy));
            }
            copyDocument(source, copy.get());
            *dataset = copy.detach();
            return S_OK;
        });
    }

private:
    // The format of datasets without a file is determined by the name.
    static String formatFor(const wchar_t* name) {
        // A name that no format claims gives a TIFF.
        const GdalFormat* const gdalFormat = formatOfName(name);
        return gdalFormat ? gdalFormat->name : L"TIFF";
    }
    static String extensionOf(const wchar_t* formatName) {
        const GdalFormat* gdalFormat = findGdalFormat(formatName);
        // Splitting "*.tif;*.tiff" gives tif and tiff, and the first is used: ".tif". An unknown
        // format or one without extensions gets ".tif" too.
        const DelimitedList extensions(gdalFormat ? gdalFormat->extensions : L"", L"*.;");
        return L"." + (extensions.Count() > 0 ? extensions.Item(0) : String(L"tif"));
    }
    static String temporaryName(const wchar_t* formatName) {
        // Keeps the file name only, since the dataset goes into the workspace and not into the
        // temporary folder.
        return FileSystemPath(GenerateFileName(GetTempPath(), L"raster", extensionOf(formatName))).GetFile();
    }

    // The copy is created under another name, and replaces an older dataset once it is complete.
    HRESULT copyFile(const wchar_t* sourcePath, const wchar_t* output, IWorkspace* workspace, const GdalFormat& gdalFormat,
                     IRasterStorageDef* definition) {
        prepareGdal();
        BString folder;
        RETURN_IF_FAILED(workspace->get_PathName(&folder));
        FileSystemPath target(output);
        // A relative name is meant within the workspace; an absolute path is used as it is.
        if (PathIsRelativeW(output)) {
            target = FileSystemPath(folder);
            target.AppendFile(output);
        }
        const std::string path = ExactHostPath(target);
        const std::filesystem::path parts(path);  // GDAL treats long file extensions as part of the name
        const std::string directory = parts.parent_path(), stem = parts.stem();
        // In process 41 at tick count 900, dem.tif is first written as dem_41_900.tif. The
        // extension stays the same, and the folder too, so that replacing the target needs the
        // file name alone.
        const std::string workStem = stem + "_" + std::to_string(getpid()) + "_" + std::to_string(GetTickCount());
        const std::string workPath = parts.parent_path() / (workStem + parts.extension().string());

        HRESULT result = createCopy(HostPath(sourcePath).c_str(), workPath.c_str(), gdalFormat, definition);
        if (result >= 0) {
            ComPtr<IGdalDataset> copy;
            RETURN_IF_FAILED(HxCreateInstance(CLSID_GdalRasterDataset, copy));
            result = copy->Open(BString(String(workPath.c_str())), 0);
            // The older dataset is touched only here, after the copy has been completed and opened
            // again.
            if (result >= 0) result = query<IDatasetReplacement>(copy)->Replace(BString(String(parts.filename().c_str())));
        }
        if (result >= 0) return result;
        // Removes whatever begins with the working name, which includes files that GDAL puts
        // beside the image, such as dem_41_900.tif.aux.xml. The copy object went out of scope
        // above, so it no longer holds them open.
        const CPLStringList entries(VSIReadDir(directory.c_str()));
        for (int i = 0; i < entries.Count(); ++i)
            if (STARTS_WITH(entries[i], workStem.c_str())) VSIUnlink(CPLFormFilename(directory.c_str(), entries[i], nullptr));
        return result;
    }
    // Writes the complete copy to a path that is not yet in use. The source is opened anew from
    // its file, and whatever GDAL does not carry over is added before or after the copy is closed,
    // depending on who writes it.
    static HRESULT createCopy(const char* from, const char* to, const GdalFormat& gdalFormat, IRasterStorageDef* definition) {
        const GuardedFile guarded(from);
        const FailedReads failedReads;
        GDALDataset* fileDataset = GDALDataset::Open(from, GDAL_OF_RASTER | GDAL_OF_VERBOSE_ERROR);
        // The side-car file may put another dataset in front of the opened one. Only source is
        // closed; fileDataset remains as a plain pointer for the PAM flags below.
        const DatasetHandle source(GDALDataset::ToHandle(GdalSideCar::WithSideCar(fileDataset, from)), GDALClose);
        const GDALDriverH driver = GDALGetDriverByName(gdalFormat.driver);
        if (!source || !driver || GDALGetRasterCount(source.get()) < 1) return E_FAIL;
        if (const char* reason = whyNotBands(gdalFormat, GDALGetRasterCount(source.get())))
            return reportFailure(E_INVALIDARG, String(to), reason);
        // The first band's type stands for the whole file when the options are chosen.
        const rstPixelType type = pixelTypeOf(GDALRasterBand::FromHandle(GDALGetRasterBand(source.get(), 1)));
        CPLStringList options = creationOptions(gdalFormat, type, GDALGetRasterCount(source.get()), definition);
        prepareCopy(gdalFormat, *GDALDataset::FromHandle(source.get()), to, options);
        // Follows the choice of options, because they decide whether the compression changes
        // values. It is declared after source and so released before it, as the VRT needs.
        const GDALDatasetUniquePtr maskedPhoto = maskNoData(*GDALDataset::FromHandle(source.get()), gdalFormat, options);
        // Makes GDAL write the mask into the TIFF instead of a separate .msk file. It has to be
        // set while GDALCreateCopy() runs, so it lives until the function returns.
        std::optional<GdalOption> inside;
        if (maskedPhoto) inside.emplace("GDAL_TIFF_INTERNAL_MASK", "YES");
        // lacksPixels() treats unreadable flags as missing pixels, so a failed read has to be
        // noticed before anything is written.
        if (failedReads) return reportFailure(E_FAIL, String(from));
        const GdalErrors errors;
        const GDALDatasetH input = maskedPhoto ? maskedPhoto.get() : source.get();
        // A TIFF and its levels have one NoData value. GDAL would use the first band's, even if that belongs in the side-car file.
        const bool isTiff = formatOfDriver(gdalFormat.driver) == L"TIFF" && !maskedPhoto;
        std::vector<std::optional<double>> noData, sidecarNoData;
        for (GDALRasterBand* band : GDALDataset::FromHandle(source.get())->GetBands()) {
            // Read before the next line takes a side-car value away from the band. Both lists have
            // one entry per band, so index 0 belongs to band 1.
            noData.push_back(readNoData(band));
            sidecarNoData.push_back(isTiff ? removeSideCarNoData(band) : std::nullopt);
        }
        // Removing the values marks the dataset as changed, and GDAL would then rewrite the
        // source's .aux.xml file on closing. Clearing the flag leaves the source as it was.
        if (auto* const pam = dynamic_cast<GDALPamDataset*>(fileDataset)) pam->SetPamFlags(pam->GetPamFlags() & ~GPF_DIRTY);
        RasterStatusHelper status;
        status.FireStart(0, 100);
        // FALSE lets the driver make a copy that is not an exact equivalent, where it would
        // otherwise refuse.
        DatasetHandle copy(GDALCreateCopy(driver, to, input, FALSE, options.List(), showProgress, &status), GDALClose);
        // A cancelled copy also gives null, so this is asked first; otherwise it would be reported
        // as a GDAL error.
        if (!copy) return YorbThreading::IsCanceled() ? RASTER_E_CANCELLED : errors.Failure(to);
        // Puts the removed values back. The qualified call bypasses the TIFF driver's own method,
        // which would write the value into the TIFF for all bands; this way a value of band 2
        // stays with band 2 in the side-car file. The cast is reached only for TIFF, whose bands
        // derive from this class.
        for (size_t i = 0; i < sidecarNoData.size(); ++i)
            if (sidecarNoData[i])
                static_cast<GDALPamRasterBand*>(GDALDataset::FromHandle(copy.get())->GetRasterBand(int(i) + 1))
                    ->GDALPamRasterBand::SetNoDataValue(*sidecarNoData[i]);
        copy.reset();   // the last bytes are written here
        keepZeros(gdalFormat, type, to);
        // Asked after the closing, because a full disk may show only when the last bytes are
        // written.
        if (errors.Any()) return errors.WriteResult(to);
        // Completes a header that GDAL has finished writing, so it cannot come before the closing
        // either. The values are those read from the source's bands.
        if (EQUAL(gdalFormat.driver, "EHdr") && !completeBilHeader(to, sharedNoData(noData, type))) return STG_E_WRITEFAULT;
        // Takes the source and not the VRT, and is told whether a mask has replaced the NoData
        // value.
        return GdalSideCar::CompleteCopy(*GDALDataset::FromHandle(source.get()), to, maskedPhoto != nullptr);
    }
    static void copyDocument(IRasterDataset* source, IRasterDataset* copy) {
        const auto from = query<IMetadata>(source), to = query<IMetadata>(copy);
        ComPtr<IPropertySet> document;
        int32_t items = 0;
        VARIANT_BOOL keeps = VARIANT_FALSE;
        // The document is an extra: if either side has no metadata, or the document is empty, the
        // copy simply goes without.
        if (!from || !to || from->get_Metadata(&document) < 0 || !document || document->get_Count(&items) < 0 || items == 0) return;
        // A document can ask not to be passed on. One that cannot be asked is copied.
        if (const auto tree = query<IXmlPropertySet>(document)) tree->get_KeepsToItself(&keeps);
        if (!keeps) to->put_Metadata(document.get());
    }

    const String format;   // empty: the output's name decides
    // If false, even a named output of Save() is created as a temporary dataset.
    const bool permanent;
};

class RasterFormatFactory final : public ComObject<RasterFormatFactory, IRasterFormatFactory> {
public:
    HRESULT GetWriter(BSTR format, IRasterFormatWriter** writer) override {
        RETURN_IF_FAILED(answer(nullptr, writer));
        return guarded([&]() -> HRESULT {
            const String name = format ? format : L"";
            const auto make = [&](const wchar_t* formatName, bool permanent) {
                *writer = makeObject<RasterFormatWriter>(formatName, permanent).detach();
                return S_OK;
            };
            // These names are settled before the search for a format. This one stands for an
            // IMAGINE file that does not last.
            if (name.CompareNoCase(L"Temporary Image") == 0) return make(L"IMAGINE Image", false);
            // The empty format leaves the choice to the output's name, so saving to x.tif through
            // such a writer gives the format that claims that name.
            if (name.CompareNoCase(L"MEM") == 0 || name.CompareNoCase(L"ZIREZ") == 0) return make(L"", true);
            // Known names without a writer here; they get E_NOTIMPL, while an unknown name goes to
            // refuseFormat().
            if (name.CompareNoCase(L"CACHE") == 0 || name.CompareNoCase(L"VRK") == 0) return E_NOTIMPL;
            const GdalFormat* match = findGdalFormat(name);
            if (!match) return refuseFormat(name);
            prepareGdal();
            // A known format still needs a driver in this GDAL that can write it. The writer gets
            // the name from the format's own entry and not the caller's spelling.
            return match->writing == GdalFormat::Never || !GDALGetDriverByName(match->driver) ? E_NOTIMPL : make(match->name, true);
        });
    }
};

const RegisterClass<RasterFormatFactory> registration{CLSID_RasterFormatFactory, L"RasterFormatFactory"};

}

}
