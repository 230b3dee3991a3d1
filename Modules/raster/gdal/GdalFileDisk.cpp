// What a GdalFile is on disk: its files, and what happens to them as a whole.
#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstdio>
#include <filesystem>
#include <fcntl.h>
#include <unistd.h>
#include <cpl_vsi.h>
#include "Modules/raster/gdal/FreeValue.h"
#include "Modules/raster/gdal/GdalFileHandles.h"
#include "Modules/raster/gdal/GdalSideCar.h"
#include "pixelops/noData.h"
#include "yorb/yorb.h"

// Lists, deletes, renames, replaces and copies the files that make up one dataset, and writes a
// staged dataset into its final format. listFiles finds the files, and nameBeside tells which of
// them belong to the dataset alone and what they are called at a new path. Delete, Rename, Replace
// and CopyTo take exclusive access and close the writer before they touch a file. writeCopy and
// replaceOld are a pair: the first makes a copy under a temporary name in the same folder, the
// second moves it into place. A changed diskName is set under `mutex`, and users hear of it after
// exclusive access has ended.
inline namespace tessarin {

namespace {

bool exists(const std::string& path) {
    VSIStatBufL status;
    return VSIStatL(path.c_str(), &status) == 0;
}

// A dot counts only behind the last slash: "/d/a.tar.gz" gives "/d/a.tar", but "/data.v2/scan"
// stays as it is, since its dot belongs to the folder.
std::string withoutEnding(const std::string& path) {
    const size_t dot = path.rfind('.'), slash = path.rfind('/');
    return dot == std::string::npos || (slash != std::string::npos && dot < slash) ? path : path.substr(0, dot);
}

// What one of a dataset's files is called once its main file is called otherwise: a.tif.aux.xml, a.hdr of a.bil. Empty for files that it
// shares with others, like the metadata of a whole scene.
std::string nameBeside(const std::string& file, const std::string& main, const std::string& newMain) {
    // With main "/d/a.bil" and newMain "/d/b.bil" the stem is "/d/a": "/d/a.bil.aux.xml" becomes
    // "/d/b.bil.aux.xml" by the first case, "/d/a.hdr" becomes "/d/b.hdr" by the second. Callers
    // that pass the same path as main and newMain only ask whether the file belongs to the
    // dataset: the answer is empty if not.
    const std::string stem = withoutEnding(main);
    return file.starts_with(main)                                         ? newMain + file.substr(main.size())
           : file.starts_with(stem + ".") || file.starts_with(stem + "_") ? withoutEnding(newMain) + file.substr(stem.size())
                                                                          : "";
}

// Some drivers leave it behind.
bool copyMask(GDALDataset& from, GDALDataset& to) {
    GDALRasterBand *source = from.GetRasterBand(1), *target = to.GetRasterBand(1);
    // Only a real mask shared by all bands is copied, and only if the driver has made none in the
    // target. Having nothing to copy counts as success.
    if (source->GetMaskFlags() != GMF_PER_DATASET || target->GetMaskFlags() != GMF_ALL_VALID) return true;
    return to.CreateMaskBand(GMF_PER_DATASET) == CE_None
        && GDALRasterBandCopyWholeRaster(source->GetMaskBand(), target->GetMaskBand(), nullptr, goOn, nullptr) == CE_None;
}

// A PNG picture needs a colour for each value that a pixel has.
void completeColors(GDALRasterBand& band) {
    const GDALColorTable* colors = band.GetColorTable();
    if (!colors || colors->GetColorEntryCount() >= 256 || band.GetRasterDataType() != GDT_Byte) return;
    // The band owns its table and hands it out as const, so a copy is extended. With 16 colours,
    // entries 16 to 255 become opaque black, and the first 16 keep their values.
    GDALColorTable all = *colors;
    const GDALColorEntry black{0, 0, 0, 255};
    for (int i = colors->GetColorEntryCount(); i < 256; ++i) all.SetColorEntry(i, &black);
    band.SetColorTable(&all);
}

// Tests a closed copy by opening it afresh and reading the last row of its last band. A file that
// cannot be opened fails the test; one without bands passes, as there is no row to read.
bool hasLastRow(const std::string& path) {
    const QuietGdal quiet;
    GDALDataset* file = GDALDataset::FromHandle(GDALOpenEx(path.c_str(), GDAL_OF_RASTER, nullptr, nullptr, nullptr));
    if (!file) return false;
    GDALRasterBand* band = file->GetRasterBand(file->GetRasterCount());
    // Sized for the larger case: 1000 columns give 2000 doubles, which hold 1000 complex pixels of
    // 16 bytes. Real pixels fill only the first half.
    std::vector<double> row(size_t(file->GetRasterXSize()) * 2);  // complex pixels take two
    const GDALDataType type = band && GDALDataTypeIsComplex(band->GetRasterDataType()) ? GDT_CFloat64 : GDT_Float64;
    const bool isThere = !band
                         || band->RasterIO(GF_Read, 0, band->GetYSize() - 1, band->GetXSize(), 1, row.data(), band->GetXSize(), 1, type, 0,
                                           0, nullptr)
                                == CE_None;
    GDALClose(file);
    return isThere;
}

// Some formats store a dataset as a folder, which needs the recursive call. The result is ignored,
// so callers treat this as an attempt.
void removeEntry(const std::string& path) {
    VSIStatBufL status;
    if (VSIStatL(path.c_str(), &status) == 0 && VSI_ISDIR(status.st_mode)) VSIRmdirRecursive(path.c_str());
    else VSIUnlink(path.c_str());
}

// What processes that were killed while they saved this file have left: "~NUMBER.NAME", with the number of the process. A save writes under
// a longer name until it is whole.
void removeLeftovers(const std::string& folder, std::string name) {
    // A name without that part stays whole, because find then returns npos and min picks the size.
    name.resize(std::min(name.size(), name.find(".unfinished-")));
    const CPLStringList files(VSIReadDir(folder.empty() ? "." : folder.c_str()));
    for (int i = 0; i < files.size(); ++i) {
        char* end = nullptr;
        const long process = files[i][0] == '~' ? std::strtol(files[i] + 1, &end, 10) : 0;
        const std::string_view rest = process > 0 && *end == '.' ? end + 1 : "";
        // For the name "a.tif", "~4711.a.tif" and "~4711.a.tif.aux.xml" match, but "~4711.a.tiff"
        // does not: behind the name must come the end or a dot.
        const bool isOurs = rest.starts_with(name) && (rest.size() == name.size() || rest[name.size()] == '.');
        // Signal 0 sends nothing and only asks whether the process exists. ESRCH alone means that
        // it is gone; with EPERM it runs under another user, and its file must stay.
        if (isOurs && kill(pid_t(process), 0) != 0 && errno == ESRCH)
            removeEntry(folder + files[i]);
    }
}

// A copy that did not become whole, with what lies beside it.
void removeWork(const std::string& work) {
    // rfind gives npos without a slash, and adding 1 turns that into 0, so the folder part is
    // empty and "." is read. For "/d/~4711.a.tif" the stem is "~4711.a.", which also finds
    // "~4711.a.hdr" and "~4711.a.tif.aux.xml".
    const size_t slash = work.rfind('/') + 1;
    const std::string stem = withoutEnding(work).substr(slash) + ".";
    const CPLStringList files(VSIReadDir(slash ? work.substr(0, slash).c_str() : "."));
    for (int i = 0; i < files.size(); ++i)
        if (STARTS_WITH(files[i], stem.c_str())) removeEntry(work.substr(0, slash) + files[i]);
}

HRESULT copyEntry(const std::string& from, const std::string& to) {
    VSIStatBufL status;
    // CPLCopyFile takes the target first, unlike this function.
    if (VSIStatL(from.c_str(), &status) != 0 || !VSI_ISDIR(status.st_mode))
        return CPLCopyFile(to.c_str(), from.c_str()) == 0 ? S_OK : STG_E_WRITEFAULT;
    std::error_code failure;
    std::filesystem::copy(from, to, std::filesystem::copy_options::recursive, failure);
    return failure ? STG_E_WRITEFAULT : S_OK;
}

// It names its sources from where it lies.
HRESULT copyVirtual(const std::string& from, const std::string& to) {
    // A plain copy of the XML could point to the wrong places once it lies in another folder, so
    // GDAL writes the description anew for `to`. The copy is closed before the errors are asked
    // for, because GDAL may write the file only on closing.
    const GdalErrors errors;
    GDALDataset* source = GDALDataset::Open(from.c_str(), GDAL_OF_RASTER);
    GDALDataset* copy = source ? source->GetDriver()->CreateCopy(to.c_str(), source, FALSE, nullptr, nullptr, nullptr) : nullptr;
    if (copy) GDALClose(copy);
    if (source) GDALClose(source);
    return copy ? errors.WriteResult(to) : RASTER_E_OPEN;
}

}

String GdalFile::Name() const {
    std::lock_guard guard(mutex);
    return String(diskName.c_str());
}

std::vector<std::string> GdalFile::Files() {
    Exclusive alone(*this);
    // The caller gets a list and no result code, so a failure is kept in pendingFailure.
    if (writer) pendingFailure = closeWriter();  // masks and copies are made last
    return listFiles();
}

// Lists the files of this dataset, or of the one at `other`, with the main file first if it
// exists. Names that do not exist or are already listed are dropped by `add`, so the steps below
// may offer candidates freely.
std::vector<std::string> GdalFile::listFiles(const std::string& other) {
    const std::string& path = other.empty() ? diskName : other;
    std::vector<std::string> files;
    const auto add = [&](const std::string& file) {
        if (exists(file) && std::find(files.begin(), files.end(), file) == files.end()) files.push_back(file);
    };
    add(path);
    // An open writer can be asked directly if it is the file itself. With copyFormat set it is
    // only the source of the later copy and would list its own files, so the path is opened
    // instead.
    GDALDataset* dataset = other.empty() && writer && !copyFormat ? writer : nullptr;
    GDALDataset* own = dataset || !exists(path)
                           ? nullptr
                           : GDALDataset::FromHandle(GDALOpenEx(path.c_str(), GDAL_OF_RASTER, nullptr, openOptions.List(), nullptr));
    // it lists what it shows
    if (GDALDataset* one = dataset ? dataset : own; one && one->GetDriver() && !EQUAL(one->GetDriver()->GetDescription(), "VRT")) {
        const CPLStringList listed(one->GetFileList());
        for (int i = 0; i < listed.size(); ++i) add(listed[i]);
    }
    if (const GDALDriver* driver = own       ? own->GetDriver()
                                   : dataset ? dataset->GetDriver()
                                             : nullptr;
        driver && EQUAL(driver->GetDescription(), "MRF"))
        for (const char* ending : {".idx", ".ppg", ".pjg", ".pzp", ".psz", ".til", ".lrc"}) add(withoutEnding(path) + ending);
    // Closes only the handle opened here; the writer stays open for its owner.
    if (own) GDALClose(own);
    for (const char* header : headers)  // also when the file is not whole
        if (other.empty()) add(withoutEnding(path) + "." + header);
    for (const std::string& file : SideCars(path)) add(file);
    return files;
}

// Goes by names alone and opens nothing. The endings are added to the full name, as in
// "a.tif.aux.xml", so files such as "a.hdr" are not found here.
std::vector<std::string> GdalFile::SideCars(const std::string& path) {
    std::vector<std::string> files;
    for (const char* ending : {".xml", ".msk", ".vat.dbf", ".vat.cpg", ".aux.xml", ".ovr"})
        if (exists(path + ending)) files.push_back(path + ending);
    return files;
}

// The new file takes the old one's place in one step; side-cars of the old one would speak of other pixels.
HRESULT GdalFile::replaceOld(const std::string& work) {
    // Both lists must be taken before the first rename, as afterwards diskName leads to the new
    // file. If that rename fails, the old dataset is still complete and only the copy is removed.
    const std::vector<std::string> old = listFiles(), made = listFiles(work);
    if (VSIRename(work.c_str(), diskName.c_str()) != 0) {
        removeWork(work);
        return STG_E_WRITEFAULT;
    }
    for (const std::string& file : old)
        if (file != diskName && !nameBeside(file, diskName, diskName).empty()) VSIUnlink(file.c_str());
    // Comes after the old side-cars are deleted, because the new ones take the same names:
    // "~4711.a.tif.aux.xml" becomes "a.tif.aux.xml".
    for (const std::string& file : made)
        if (file != work && VSIRename(file.c_str(), nameBeside(file, work, diskName).c_str()) != 0) return STG_E_WRITEFAULT;
    return S_OK;
}

// Into a file beside the old one.
HRESULT GdalFile::writeCopy(std::string& result) {
    // The flag is cleared at once. Without a due copy the call succeeds and leaves `result`
    // untouched, so the caller can tell the cases apart by it.
    if (!std::exchange(copyDue, false)) return S_OK;
    GDALDriver* driver = GetGDALDriverManager()->GetDriverByName(copyFormat->driver);
    if (!driver) return E_NOTIMPL;
    // Some drivers look at the ending.
    const size_t slash = diskName.rfind('/') + 1;
    // Process 4711 writes "/d/a.tif" as "/d/~4711.a.tif". The ending is kept for the driver, the
    // folder is kept so that replaceOld can simply rename, and the number lets removeLeftovers see
    // whether the writing process still runs.
    const std::string work = diskName.substr(0, slash) + CPLSPrintf("~%d.", int(getpid())) + diskName.substr(slash);
    const bool isPlain = !diskName.starts_with("/vsi");
    if (isPlain) removeLeftovers(diskName.substr(0, slash), diskName.substr(slash));
    GdalErrors errors;
    for (GDALRasterBand* band : writer->GetBands()) {  // a driver would turn 256 into 0, and valid zeros into nothing
        int has = FALSE;
        uint8_t element[16];
        // `element` is only room for the converted value, up to a complex pixel of 16 bytes; what
        // counts is whether the conversion succeeds.
        if (const double value = band->GetNoDataValue(&has); has && !NoDataAs(Variant(value), type, element)) band->DeleteNoDataValue();
    }
    // Must follow the loop above: a band that has just lost an unfit value has none now and gets a
    // free one here. The missing pixels are filled with that value before it is declared. Without
    // a free value, floating-point and byte bands go on undeclared, while other types fail.
    if (EQUAL(copyFormat->driver, "netCDF") || EQUAL(copyFormat->driver, "Zarr"))  // they take the format's own fill value for missing
        for (GDALRasterBand* band : writer->GetBands()) {
            int has = FALSE;
            if (band->GetNoDataValue(&has), has) continue;
            const std::optional<double> value = findFreeValue({{band}});
            chosenNoData = value;
            if (value && !(storeMissingAs(*value, {band}) && band->SetNoDataValue(*value) == CE_None)) return STG_E_WRITEFAULT;
            if (!value && !GDALDataTypeIsFloating(band->GetRasterDataType()) && band->GetRasterDataType() != GDT_Byte)
                return reportFailure(E_FAIL, String(diskName.c_str()), "its pixels take every value, and none is left for missing ones");
        }
    if (EQUAL(copyFormat->driver, "PNG") && writer->GetRasterCount() == 1) completeColors(*writer->GetRasterBand(1));
    if (EQUAL(copyFormat->driver, "Zarr")) {  // else its array is called like the unfinished file
        // For "/d/a.zarr.unfinished-7" slash is 3 and the mark is found at 9, so 6 characters
        // remain, "a.zarr", and the array is called "a". Without the mark, substr takes the rest
        // of the name.
        const std::string name = diskName.substr(slash, diskName.find(".unfinished-", slash) - slash);
        copyOptions.SetNameValue("ARRAY_NAME", withoutEnding(name).c_str());
    }
    // FALSE means not strict: the driver may leave out what its format cannot store. That is why
    // the mask is checked separately below.
    GDALDataset* copy = driver->CreateCopy(work.c_str(), writer, FALSE, copyOptions.List(), goOn, nullptr);
    bool isWhole = copy && copyMask(*writer, *copy);
    // The mask has to be written before this, and the checks below need the file closed, since
    // closing may still write data and raise errors.
    if (copy) GDALClose(copy);
    if (isWhole && !errors.Any() && !hasLastRow(work)) {  // some drivers do not look whether closing worked
        removeWork(work);
        return STG_E_MEDIUMFULL;
    }
    // Works on the closed copy, because closing can itself write a side-car.
    if (isWhole && !errors.Any() && isPlain && FAILED(GdalSideCar::CompleteCopy(*writer, work))) {
        removeWork(work);
        return STG_E_WRITEFAULT;
    }
    if (!isWhole || errors.Any()) {
        removeWork(work);
        // Only a cancelled copy is marked as due again, so that a later call makes it once more
        // from the writer.
        copyDue = YorbThreading::IsCanceled();
        return copyDue        ? RASTER_E_CANCELLED
               : errors.Any() ? errors.WriteResult(diskName)
                              : reportFailure(E_FAIL, String(diskName.c_str()), errors.Reason());
    }
    result = work;
    return S_OK;
}

// Side-cars without the main ending: "a.hdr" may be the header of another raster, "a.prj" that of a shapefile.
bool GdalFile::isTaken(const std::string& target, const std::vector<std::string>& files, const std::vector<std::string>& replaced) const {
    std::vector<std::string> names;
    for (const std::string& file : files) names.push_back(nameBeside(file, diskName, target));
    for (const char* header : headers) names.push_back(withoutEnding(target) + "." + header);  // it would read them
    return std::any_of(names.begin(), names.end(), [&](const std::string& name) {
        return !name.empty() && !name.starts_with(target) && exists(name)
            && std::find(replaced.begin(), replaced.end(), name) == replaced.end();
    });
}

bool GdalFile::IsOnDisk() const {
    std::lock_guard guard(mutex);
    // madeHere answers for a file that this process has created, even while nothing lies at its
    // path yet.
    return madeHere || exists(diskName);
}

bool GdalFile::IsShared() {
    std::lock_guard guard(usersMutex);
    return users.size() > 1;
}

HRESULT GdalFile::Delete() {
    if (IsShared()) return E_PENDING;
    Exclusive alone(*this);
    return removeFiles();
}

HRESULT GdalFile::removeFiles() {
    std::vector<std::string> files;
    // The writer is closed directly below, without closeWriter, so that no work goes into a file
    // about to be deleted. Listing again afterwards adds what closing has written.
    if (writer) files = listFiles();  // a file that is not whole may not tell them later
    if (writer) GDALClose(std::exchange(writer, nullptr));
    closeReaders();
    RETURN_IF_FAILED(lockFile());
    for (const std::string& file : listFiles())
        if (std::find(files.begin(), files.end(), file) == files.end()) files.push_back(file);
    unlockFile();
    VSIStatBufL status;
    GdalErrors errors;
    if (VSIStatL(diskName.c_str(), &status) != 0) return S_OK;
    // A shapefile of the same stem shares the name: beside "a.shp", "a.prj" stays when "a.tif" is
    // deleted.
    if (exists(withoutEnding(diskName) + ".shp")) std::erase(files, withoutEnding(diskName) + ".prj");
    for (auto file = files.rbegin(); file != files.rend(); ++file) {  // the main file last: what is left can be deleted again
        if (nameBeside(*file, diskName, diskName).empty() || !exists(*file)) continue;
        const bool isFolder = *file == diskName && VSI_ISDIR(status.st_mode);
        if ((isFolder ? VSIRmdirRecursive(file->c_str()) : VSIUnlink(file->c_str())) != 0) return STG_E_ACCESSDENIED;
    }
    return S_OK;
}

HRESULT GdalFile::Rename(const String& newPath) {
    const std::string target = newPath.ToUtf8();
    if (exists(target)) return DATASET_E_EXISTS;
    {
        Exclusive alone(*this);
        RETURN_IF_FAILED(closeWriter());
        closeReaders();
        // Released at once: the lock is taken only to see that it can be had, and the rename stops
        // if it cannot.
        RETURN_IF_FAILED(lockFile());
        unlockFile();
        const std::vector<std::string> files = listFiles();
        if (isTaken(target, files, {})) return DATASET_E_EXISTS;
        for (const std::string& file : files) {
            const std::string name = nameBeside(file, diskName, target);
            // An empty name marks a file shared with other datasets, which stays where it is.
            if (!name.empty() && VSIRename(file.c_str(), name.c_str()) != 0) return STG_E_ACCESSDENIED;
        }
        enterAs(target);
        std::lock_guard guard(mutex);
        // Has to come before diskName changes, since the new name is derived from the old one.
        sideCar.file = nameBeside(sideCar.file, diskName, target);
        diskName = target;
    }
    // Exclusive access and `mutex` end with the block above, so a user may call back, for example
    // Name, without blocking itself.
    std::lock_guard guard(usersMutex);
    for (User* user : users) user->FileRenamed();
    return S_OK;
}

HRESULT GdalFile::Replace(const String& oldPath) {
    const std::string target = oldPath.ToUtf8();
    if (!exists(target)) return Rename(oldPath);
    if (isOpen(target)) return DATASET_E_EXISTS;
    {
        Exclusive alone(*this);
        RETURN_IF_FAILED(closeWriter());
        closeReaders();
        const std::vector<std::string> files = listFiles(), old = listFiles(target);
        // Files of the old dataset are no obstacle, as they are about to be replaced.
        if (isTaken(target, files, old)) return DATASET_E_EXISTS;
        std::vector<std::pair<std::string, std::string>> moves;  // side-cars
        for (const std::string& file : files) {
            const std::string name = nameBeside(file, diskName, target);
            if (!name.empty() && file != diskName) moves.emplace_back(file, name);
        }
        // A plain rename cannot put a folder over a file or over a folder with content. If either
        // side is a folder, the two are exchanged in one step instead.
        VSIStatBufL status, oldStatus;
        const bool folders = VSIStatL(diskName.c_str(), &status) == 0 && VSIStatL(target.c_str(), &oldStatus) == 0
                             && (VSI_ISDIR(status.st_mode) || VSI_ISDIR(oldStatus.st_mode));
        if (folders ? renameat2(AT_FDCWD, diskName.c_str(), AT_FDCWD, target.c_str(), RENAME_EXCHANGE) != 0
                    : VSIRename(diskName.c_str(), target.c_str()) != 0)
            return STG_E_ACCESSDENIED;
        // After the exchange the old dataset lies under diskName, so the kind recorded for the
        // target decides how it is deleted.
        if (folders) VSI_ISDIR(oldStatus.st_mode) ? VSIRmdirRecursive(diskName.c_str()) : VSIUnlink(diskName.c_str());
        // Old side-cars whose names are in `moves` are left to be overwritten by the renames
        // below.
        for (const std::string& file : old) {  // they would speak of other pixels
            const bool isReplaced = std::any_of(moves.begin(), moves.end(), [&](const auto& move) { return move.second == file; });
            if (file != target && !isReplaced && !nameBeside(file, target, target).empty()) VSIUnlink(file.c_str());
        }
        // One failed side-car does not stop the others. The new name is entered in any case,
        // because the main file already lies there, and only then is the failure returned.
        bool moved = true;
        for (const auto& [from, to] : moves) moved &= VSIRename(from.c_str(), to.c_str()) == 0;
        enterAs(target);
        std::lock_guard guard(mutex);
        sideCar.file = nameBeside(sideCar.file, diskName, target);
        diskName = target;
        if (!moved) return STG_E_WRITEFAULT;
    }
    std::lock_guard guard(usersMutex);
    for (User* user : users) user->FileRenamed();
    return S_OK;
}

HRESULT GdalFile::CopyTo(const String& newPath) {
    const std::string target = newPath.ToUtf8();
    if (exists(target)) return DATASET_E_EXISTS;
    // nullptr excepts no user. Their changes must be in before closeWriter completes the file, or
    // the copy would lack them.
    letUsersStore(nullptr);
    Exclusive alone(*this);
    RETURN_IF_FAILED(closeWriter());
    for (const std::string& file : listFiles()) {
        const std::string name = nameBeside(file, diskName, target);
        // For a dataset that is a folder, copyEntry copies the whole content with the main entry,
        // so its inner files must not be copied a second time.
        if (name.empty() || file.starts_with(diskName + "/")) continue;  // those in a folder go with it
        const bool isVirtual = file == diskName && EQUAL(CPLGetExtension(file.c_str()), "vrt");
        RETURN_IF_FAILED(isVirtual ? copyVirtual(file, name) : copyEntry(file, name));
    }
    return S_OK;
}

}
