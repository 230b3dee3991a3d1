// Saving a raster as a new dataset: in a geodatabase, in a file of a given format, or in memory.
#include <atomic>
#include <cerrno>
#include <filesystem>
#include <optional>
#include <fcntl.h>
#include <unistd.h>
#include "frame/AutoLock.h"
#include "frame/ErrorChain.h"
#include "frame/ScopedHelpers.h"
#include "functions/tree/FunctionTree.h"
#include "objects/workspace/RasterSaving.h"
#include "paths/CloudFiles.h"
#include "paths/CreationOptions.h"
#include "paths/PathStrings.h"
#include "paths/UnfinishedFiles.h"
#include "pixelops/attributeTables.h"
#include "pixelops/pixelTypes.h"
#include "pixelops/saving.h"
#include "raster/BasicRaster.h"
#include "raster/BasicRasterHelpers.h"
#include "sar/supportdata/SupportData.h"
#include "util/StatisticsCopy.h"
#include "util/TimeValues.h"

inline namespace tessarin {

using namespace rasterobject;

// Some formats require changes to the raster's properties; these are restored afterwards, including all flags.
struct BasicRaster::SavedProperties {
    // The extent is copied because an envelope can be changed in place, which would change the
    // saved one too. The other objects are kept by pointer: a step of the save may replace them in
    // the raster, but must not modify them.
    explicit SavedProperties(BasicRaster& raster)
        : raster(raster),
          width(raster.width),
          height(raster.height),
          pixelType(raster.pixelType),
          noDataValues(raster.noDataValues),
          noData(raster.noData),
          extent(copyOf(raster.extent.get())),
          spatialReference(raster.spatialReference),
          xform(raster.geodataXform),
          filter(raster.pixelFilter),
          definition(raster.multidimensionalDefinition),
          xformSet(raster.xformSet),
          extentSet(raster.extentSet),
          sizeSet(raster.sizeSet) {}
    // Runs on every way out of the save, also after an error or an exception. The fields are
    // assigned directly and the three flags are put back as they were, whether or not the save has
    // touched them.
    ~SavedProperties() {
        raster.width = width;
        raster.height = height;
        raster.pixelType = pixelType;
        raster.noDataValues = std::move(noDataValues);
        raster.noData = std::move(noData);
        // The revision moves on instead of returning to its old number, so that one number never
        // stands for two different sets of NoData values.
        ++raster.noDataRevision;
        raster.extent = extent;
        raster.spatialReference = spatialReference;
        raster.geodataXform = xform;
        raster.pixelFilter = filter;
        // The information and the slices belong to the definition. They are dropped only if the
        // save has set another one; otherwise they still fit and need not be built again.
        if (raster.multidimensionalDefinition.get() != definition.get()) {
            raster.multidimensionalDefinition = definition;
            raster.multidimensionalInfo.reset();
            raster.slices.reset();
        }
        raster.xformSet = xformSet;
        raster.extentSet = extentSet;
        raster.sizeSet = sizeSet;
        // Comes after all assignments, so that whatever is built anew afterwards is based on the
        // restored values.
        raster.Invalidate();
    }
    SavedProperties(const SavedProperties&) = delete;
    SavedProperties& operator=(const SavedProperties&) = delete;

    BasicRaster& raster;
    int32_t width, height;
    rstPixelType pixelType;
    BaseArray<Variant> noDataValues;
    Variant noData;
    ComPtr<IEnvelope> extent;
    ComPtr<ISpatialReference> spatialReference;
    ComPtr<IGeodataXform> xform;
    ComPtr<IPixelFilter> filter;
    ComPtr<IMultidimensionalDefinition> definition;
    bool xformSet, extentSet, sizeSet;
};

// Parameters of a save to a folder, a memory workspace or the like.
struct BasicRaster::SaveTarget {
    String name;  // of the dataset, without its folder
    String format;
    ComPtr<IWorkspace> workspace;
    ComPtr<IRasterStorageDef> definition;
    // Not owned: this is the caller's argument, which has to outlive the save.
    IPropertySet* options = nullptr;
    // The mask path stays empty unless a TIFF+ file is written by SaveDirectly.
    String message, maskPath;
    bool multidimensional = false;
    int32_t layout = 1;  // of several slices, 1: one after the other; 2: transposed, all values of a pixel together

    bool isFormat(const wchar_t* other) const { return CompareNoCase(format, other) == 0; }
    // A dataset of this kind is stored as an IMAGINE Image. The object that created it is returned
    // to the caller, never a reopened one.
    bool isTemporary() const { return isFormat(L"Temporary Image"); }
    // Opens the dataset by its final name, so it may only be called once Replacement::finish has
    // given it that name.
    HRESULT reopen(IRasterDataset** dataset) const {
        const auto rasterWorkspace = query<IRasterWorkspace>(workspace);
        return rasterWorkspace ? rasterWorkspace->OpenRasterDataset(BString(name), dataset) : E_NOINTERFACE;
    }
};

namespace {

// Name of a dataset while it is written: a new one for each call, which no other save uses, in this process or another.
String unfinishedName(const String& name) {
    static std::atomic<uint32_t> counter;
    // For "dem.tif" in process 4660, the third call gives "dem.tif", the mark, "1234-3" and the
    // extension once more. The process number separates processes and the atomic counter separates
    // calls within one. The full name comes first because removeLeftovers searches by that prefix.
    return String().Format(L"%s%S%x-%x%s", name, unfinishedMark, uint32_t(getpid()), ++counter, FileSystemPath(name).GetExtension());
}

// Replaces an existing dataset of the same name: not while it is in use, and not before the new one is complete.
class Replacement {
public:
    // The path stays empty unless the workspace is a folder that exists on this machine. Without a
    // path, prepare and finish do nothing, and workingName returns the final name, so the dataset
    // is written in place.
    Replacement(IWorkspace* workspace, const String& name) : workspace(workspace), name(name) {
        norvWorkspaceType type = norvWorkspaceFolder;
        BString folder;
        if (FAILED(workspace->get_Type(&type)) || type != norvWorkspaceFolder || FAILED(workspace->get_PathName(&folder))) return;
        if (FileSystemPath(folder).IsDirectory()) path = AppendFile(folder, name);
    }

    // Must be called before anything is written: locks, permissions and the old dataset are
    // checked while a refusal still costs nothing.
    HRESULT prepare() {
        if (path.IsEmpty()) return S_OK;
        if (FileExists(path + L".autolock")) ForgetUnfinishedFiles(ExactHostPath(path));  // left by a save that was killed
        // The lock is a member, so it lasts as long as this object, through finish and the removal
        // of leftovers.
        if (lock.IsRefused(path))
            return RasterUtil::ChainError(E_PENDING, IRaster::iid, L"BasicRaster", RasterUtil::AutoLock::Error(L"WRITE", path), nullptr);
        // A rename would not check the file's permissions. It replaces links, not their targets.
        if (faccessat(AT_FDCWD, ExactHostPath(path).c_str(), W_OK, AT_SYMLINK_NOFOLLOW) != 0 && errno == EACCES) return STG_E_ACCESSDENIED;
        // Stays true if no dataset can be opened under this name. Such a file is not refused here;
        // replaceExisting decides what to do with it.
        VARIANT_BOOL can = VARIANT_TRUE;
        if (auto oldDataset = openExisting()) oldDataset->CanDelete(&can);
        return can == VARIANT_TRUE ? S_OK : DATASET_E_EXISTS;
    }
    String workingName() const { return path.IsEmpty() ? name : unfinishedName(name); }
    // Gives the completed dataset its final name. The caller must have written pixels, tables and
    // properties before, since others can open the dataset under that name from then on.
    HRESULT finish(IRasterDataset* output, bool permanent) {
        if (path.IsEmpty()) return S_OK;
        const auto dataset = query<IDataset>(output);
        if (!dataset) return E_NOINTERFACE;
        const HRESULT result = replaceExisting(output, dataset.get(), permanent);
        BString current;
        // Deleted only while it still has a working name. A replacement can fail after the new
        // dataset has taken the place of the old one, and deleting it then would leave neither.
        if (FAILED(result) && dataset->get_Name(&current) == S_OK && String(current).Find(String(unfinishedMark)) >= 0) dataset->Delete();
        return result;
    }
    bool isFile() const { return !path.IsEmpty(); }

private:
    // There are two ways. If the new dataset implements IDatasetReplacement, and the old one does
    // too or is an unreadable file, the new one replaces it by itself. Otherwise the old one is
    // renamed out of the way and the new one is renamed to the final name. If nothing exists yet,
    // only this last rename remains.
    HRESULT replaceExisting(IRasterDataset* output, IDataset* dataset, bool permanent) {
        auto oldDataset = openExisting();
        // A file that cannot be opened may be a raster on a network share that has just failed, and may work again at the next call.
        const bool isUnreadable = !oldDataset && isTaken() && FileSystemPath(path).IsFile();
        const bool isReplaceable = isUnreadable || query<IDatasetReplacement>(oldDataset);
        if (const auto replacement = isReplaceable ? query<IDatasetReplacement>(output) : nullptr) {
            // Lets go of the old dataset, so that this method does not keep it open while it is
            // replaced.
            oldDataset.reset();
            // before Replace, which may fail after it has replaced the old raster
            if (auto temporary = permanent ? query<ITemporaryDataset>(output) : nullptr) RETURN_IF_FAILED(temporary->MakePermanent());
            RETURN_IF_FAILED(replacement->Replace(BString(name)));
            removeLeftovers();
            return S_OK;
        }
        // The old dataset is renamed first, so that it can be restored.
        const String backupName = workingName();
        // The backup name differs from the working name of the new dataset, since the counter has
        // moved on. It also carries the mark, so removeLeftovers recognises a backup that was
        // never deleted. An unreadable file has no dataset object that could rename it, so it is
        // deleted.
        if (oldDataset) RETURN_IF_FAILED(oldDataset->Rename(BString(backupName)));
        else if (isUnreadable && !RasterUtil::DeleteFileHelper(path)) return STG_E_ACCESSDENIED;
        HRESULT hr = dataset->Rename(BString(name));
        if (SUCCEEDED(hr) && permanent)
            if (auto temporary = query<ITemporaryDataset>(output)) hr = temporary->MakePermanent();
        // The backup goes only after the new dataset has the final name; if that failed, the old
        // dataset gets its name back. The result is that of the new dataset in both cases.
        if (oldDataset && SUCCEEDED(hr)) oldDataset->Delete();
        else if (oldDataset) oldDataset->Rename(BString(name));
        if (SUCCEEDED(hr)) removeLeftovers();
        return hr;
    }
    // Files of saves that were killed: nobody else saves under this name while its lock is held.
    void removeLeftovers() const {
        // The overloads with an error code do not throw: a folder that cannot be listed ends the
        // search, and a failed clean-up does not turn a completed save into an error.
        std::error_code ignored;
        const std::filesystem::path target = ExactHostPath(path);
        if (!HasUnfinishedFiles(target)) return;
        // The whole file name is part of the prefix, so leftovers of "a.tiff" are not taken for
        // those of "a.tif".
        const std::string prefix = target.filename().string() + unfinishedMark;
        // Collected first and removed after the loop, because it is unspecified whether a
        // directory iterator notices entries removed while it runs.
        std::vector<std::filesystem::path> leftovers;
        for (std::filesystem::directory_iterator file(target.parent_path(), ignored), end; !ignored && file != end; file.increment(ignored))
            if (file->path().filename().string().starts_with(prefix)) leftovers.push_back(file->path());
        for (const auto& file : leftovers) std::filesystem::remove_all(file, ignored);
    }
    bool isTaken() const {  // by exactly this name: "a.TIF" may exist next to "a.tif"
        std::error_code ignored;
        // symlink_status looks at the link itself, so a link whose target is gone also counts as
        // taken.
        return std::filesystem::exists(std::filesystem::symlink_status(ExactHostPath(path), ignored));
    }
    // Null if the name is free and also if its owner cannot be opened; replaceExisting asks
    // isTaken to tell the two apart.
    ComPtr<IDataset> openExisting() const {
        ComPtr<IRasterDataset> dataset;
        const auto rasterWorkspace = query<IRasterWorkspace>(workspace);
        if (rasterWorkspace && isTaken()) rasterWorkspace->OpenRasterDataset(BString(name), &dataset);
        return query<IDataset>(dataset);
    }

    ComPtr<IWorkspace> workspace;
    String name, path;  // path: empty if the workspace is not a folder on this machine
    RasterUtil::AutoLock lock;
};

// If a workspace is given, a different folder in the name is ignored. This then fails if the workspace already contains a dataset with the
// same file name, since that was not meant.
HRESULT refuseUnintendedOverwrite(IWorkspace* workspace, const String& file, String name) {
    BString folder;
    if (FAILED(workspace->get_PathName(&folder)) || folder.IsEmpty()) return S_OK;
    // With a slash at the end, parent_path would return the dataset's own path instead of its
    // folder.
    RemoveTrailingSlash(name);
    std::error_code ignored;
    const String target = AppendFile(folder, file);
    const auto isInFolder = [&](const String& path) {
        // Compares the folders on disk instead of their text, so links and other spellings of the
        // same folder match. A folder that does not exist gives an error and therefore false.
        return std::filesystem::equivalent(std::filesystem::path(ExactHostPath(path)).parent_path(), ExactHostPath(folder), ignored);
    };
    // With the workspace /data and the name /other/a.tif, an existing /data/a.tif is refused,
    // since neither reading of the name leads to /data. With the name a.tif, the joined path lies
    // in /data, so replacing the file is intended and allowed.
    if (!std::filesystem::exists(ExactHostPath(target), ignored) || isInFolder(AppendFile(folder, name)) || isInFolder(name)) return S_OK;
    return RasterUtil::ChainError(DATASET_E_EXISTS, IRaster::iid, L"BasicRaster",
                                  L"The folder in the name is ignored, and the workspace already has a dataset with this name", target);
}

// What the rasters in a function tree select. For those without a selection, the rasters below them are used.
class Selections final : public ForeachOperator {
public:
    // Plain data and selections that match a slice set hasPixels. A selection without a match is
    // kept as text for the error message, the first one only. A raster without a selection decides
    // nothing.
    HRESULT Operate(IUnknown* node) override {
        const auto cube = query<IMultidimensionalRaster2>(node);
        ComPtr<IMultidimensionalDefinition> definition;
        int32_t slices = 0;
        if (!cube) return S_OK;
        if (cube->get_RasterCount(&slices) != S_OK) hasPixels = true;  // plain data
        else if (cube->get_MultidimensionalDefinition(&definition) != S_OK) return S_OK;
        else if (slices > 0) hasPixels = true;
        else if (unmatchedSelection.IsEmpty()) unmatchedSelection = selectionText(definition.get());
        return S_OK;
    }
    bool hasPixels = false;
    String unmatchedSelection;

private:
    static String selectionText(IMultidimensionalDefinition* definition) {
        String text;
        int32_t count = 0;
        definition->get_Count(&count);
        for (int32_t i = 0; i < count; ++i) {
            ComPtr<IDimensionalDefinition> item;
            ComPtr<IDoubleArray> values;
            BString variable, dimension;
            double firstValue = 0;
            if (FAILED(definition->get_Item(i, &item)) || !item) continue;
            item->get_VariableName(&variable);
            item->get_DimensionName(&dimension);
            item->get_MinimumValues(&values);
            // A variable temp with the dimension Depth at 10 gives ": temp Depth 10", which
            // continues the sentence of the error message; further items follow after commas. Only
            // the first value of each dimension is shown, and times are written as dates rather
            // than numbers.
            text += (i == 0 ? L": " : L", ") + String(variable);
            if (!values || FAILED(values->get_Element(0, &firstValue))) continue;
            const String value = dimension == L"StdTime" ? TimeToString(firstValue) : String().Format(L"%lg", firstValue);
            text += (variable.IsEmpty() ? L"" : L" ") + String(dimension) + L" " + value;
        }
        return text;
    }
};

// A raster whose bands show no slice has no pixel to save, unless a function fills it from other data.
HRESULT refuseEmptySelection(BasicRaster& raster) {
    Selections selections;
    int32_t bands = 0;
    raster.get_Count(&bands);
    if (bands == 0) return S_OK;
    for (int32_t i = 0; i < bands; ++i) {
        ComPtr<IRaster> band;
        ComPtr<IMultidimensionalDefinition> definition;
        int32_t slices = 0;
        raster.GetRaster(i, &band);
        const auto cube = query<IMultidimensionalRaster2>(band);
        // One band with plain pixels or with at least one slice is enough, so the check ends with
        // the first such band.
        if (!cube || cube->get_RasterCount(&slices) != S_OK || slices > 0) return S_OK;
        ForeachDataset(band.get(), &selections);
        // A band without a selection of its own may still be filled from the rasters below it. If
        // the band itself has a selection without a match, pixels further down do not help.
        if (cube->get_MultidimensionalDefinition(&definition) != S_OK && selections.hasPixels) return S_OK;
    }
    return refuse(E_INVALIDARG, L"No slice matches the selection" + selections.unmatchedSelection);
}

// Fails if there are several slices, since only one would be saved.
HRESULT refuseSlices(BasicRaster& raster) {
    int32_t count = 0;
    ComPtr<IRaster> firstBand;  // used if the bands come from several datasets
    if (raster.get_RasterCount(&count) != S_OK && raster.GetRaster(0, &firstBand) == S_OK)
        query<IMultidimensionalRaster2>(firstBand)->get_RasterCount(&count);
    // The count stays 0 for a raster without slices, and a single slice can be saved without loss,
    // so both pass.
    if (count < 2) return S_OK;
    return refuse(E_NOTIMPL, L"Only netCDF and Zarr files can contain several slices: use one of these formats, or save each slice "
                             L"separately");
}

// The failed step describes the error; this adds the target path.
HRESULT addTarget(HRESULT hr, IWorkspace* workspace, BSTR name) {
    ERRORINFO entry{};
    BString reason, folder;
    int32_t index = 0;
    const auto errors = createObject<IErrorRecords>(CLSID_ErrorChain);
    while (errors && SUCCEEDED(errors->GetBasicErrorInfo(uint32_t(index), &entry))
           && (entry.iid == IRasterCursor::iid || entry.iid == IRasterEdit::iid)) ++index;  // these only name the call that failed
    // A reason is used only if its record has the same error code as the failure; another record
    // may describe a different problem.
    if (entry.hrError == hr) query<IErrorMessages>(errors)->get_Message(index, &reason);
    if (workspace) workspace->get_PathName(&folder);
    // The folder is put in front of relative names only; a name with a full path is reported as
    // the caller gave it.
    const String path = folder.IsEmpty() || !PathIsRelativeW(name) ? String(name) : AppendFile(folder, name);
    // The path is left out if the reason already mentions it, so that the message does not name it
    // twice.
    return RasterUtil::ChainError(hr, IRaster::iid, L"BasicRaster", reason, String(reason).Find(path) >= 0 ? String() : path);
}

ComPtr<IGenerateRasterHelper> takeHelper() {  // one that a caller prepared, otherwise a new one; null if there is no such class
    ComPtr<IRasterObjectCache> cache;
    ComPtr<IUnknown> cachedHelper;
    const Variant key(L"_GenerateRasterHelper");
    // The prepared helper is taken out of the cache as it is used, so that a later save does not
    // find settings meant for this one.
    if (SUCCEEDED(HxCreateInstance(CLSID_RasterObjectCache, cache)) && cache->Get(key, &cachedHelper) == S_OK) cache->Remove(key);
    ComPtr<IGenerateRasterHelper> helper = query<IGenerateRasterHelper>(cachedHelper);
    if (!helper) HxCreateInstance(CLSID_GenerateRasterHelper, helper);
    return helper;
}

HRESULT buildPyramids(IRasterDataset* dataset, IRasterStorageDef* definition, rstResamplingTypes fallback, IGenerateRasterHelper* helper) {
    int32_t level = 0, quality = 0;
    // Level 0 means that no pyramids are wanted, and a definition that cannot tell its level is
    // treated the same way.
    if (FAILED(definition->get_PyramidLevel(&level)) || level == 0) return S_OK;
    HRESULT hr = S_OK;
    // With a helper, the dataset builds its levels from that; without one, or if the dataset
    // cannot do so, the definition supplies level, method and compression.
    if (auto helperBuilder = helper ? query<IHelperPyramidBuilder>(dataset) : nullptr) {
        hr = helperBuilder->BuildFrom(helper);
    } else if (auto builder = query<IPyramidBuilder>(dataset)) {
        rstResamplingTypes method = rstResampleNearest;
        norvRasterCompressionType compression = norvCompressionNone;
        definition->get_PyramidResamplingMethod(&method);
        definition->get_CompressionType(&compression);
        definition->get_CompressionQuality(&quality);
        // Nearest in the definition counts as no choice and gives way to the fallback, for which
        // the callers pass the raster's own resampling method. Any other method in the definition
        // is used as it is.
        hr = builder->Build(level, method == rstResampleNearest ? fallback : method, compression, quality, VARIANT_FALSE, 0);
    }
    return FAILED(hr) ? RasterUtil::ChainError(hr, IRaster::iid, L"BasicRaster") : S_OK;
}

}

HRESULT BasicRaster::CanSaveAs(BSTR format, VARIANT_BOOL* can) {
    // The catalogue is created by the first call and kept for the later ones; a failed creation is
    // tried again next time.
    if (!formatCatalogue) RETURN_IF_FAILED(HxCreateInstance(CLSID_RasterFormatCatalogue, formatCatalogue));
    return formatCatalogue->CanSaveAs(format, can);
}

HRESULT BasicRaster::SaveAsRasterDataset(BSTR name, IWorkspace* workspace, BSTR format, IRasterStorageDef* definition,
                                         IRasterDataset** dataset) {
    return SaveAsRasterDatasetEx(name, workspace, format, definition, nullptr, dataset);
}

// Both public save methods end here. The workspace decides the way: a geodatabase leads to
// SaveInGeodatabase, everything else to SaveAsFile, which also accepts a null workspace and then
// opens the folder in the name.
HRESULT BasicRaster::SaveAsRasterDatasetEx(BSTR name, IWorkspace* workspace, BSTR format, IRasterStorageDef* definition,
                                           IPropertySet* options, IRasterDataset** result) {
    RETURN_IF_FAILED(answer(nullptr, result));
    if (!definition) return E_INVALIDARG;
    RasterUtil::ClearErrors();  // an older one must not be reported as the reason of a failure
    RETURN_IF_FAILED(EvaluateSelf());
    return guarded([&]() -> HRESULT {
        const auto self = query<IRaster>(this);
        RETURN_IF_FAILED(refuseEmptySelection(*this));
        // Restores the raster when the lambda returns, with or without success. It has to exist
        // before SaveAsFile runs, since FitToGrid changes the extent, NoData value and pixel type
        // of this very raster.
        const SavedProperties savedProperties(*this);
        ComPtr<IStorageDefPreparer> preparer;
        if (SUCCEEDED(HxCreateInstance(CLSID_StorageDefPreparer, preparer))) preparer->Prepare(self.get(), definition);
        const MultiresolutionDatasetHelper multiresolution(self.get());

        SaveTarget target;
        target.message = RasterUtil::LoadStringW(RasterUtil::SavingText);
        target.definition = definition;
        target.options = options;
        target.workspace = workspace;
        Variant flag;
        if (options) options->GetProperty(L"ProcessAsMultidimensional"_bstr, flag.Out());
        // Accepts a Boolean or a number other than 0. A missing property set, a missing property
        // or another type means no.
        target.multidimensional = (flag.vt == VT_BOOL && flag.boolVal) || (flag.IsInteger() && double(flag) != 0);  // e.g. VARIANT_TRUE
        const HRESULT hr = query<IGeodatabaseRasterWorkspace>(workspace) ? SaveInGeodatabase(target, name, result)
                                                                         : SaveAsFile(target, name, format, result);
        return FAILED(hr) ? addTarget(hr, target.workspace.get(), name) : hr;
    });
}

HRESULT BasicRaster::SaveInGeodatabase(SaveTarget& target, BSTR name, IRasterDataset** result) {
    // The multidimensional flag asks for all slices, which this way cannot store, so a raster with
    // two or more is refused before anything is created.
    if (target.multidimensional) RETURN_IF_FAILED(refuseSlices(*this));
    const auto self = query<IRaster>(this);
    const auto geodatabase = query<IGeodatabaseRasterWorkspace>(target.workspace);
    ComPtr<ISpatialReference> reference;
    get_SpatialReference(&reference);
    ComPtr<IRasterDef> rasterDefinition;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_RasterDef, rasterDefinition));
    rasterDefinition->putref_SpatialReference(reference.get());
    BString creationOptions;
    target.definition->get_CreationOptions(&creationOptions);
    BString keyword(RasterUtil::GetOption(creationOptions, L"CONFIG_KEYWORD"));
    // The keyword comes from the creation options, so a caller can choose it there; this is the
    // value if they name none.
    if (keyword.IsEmpty()) keyword = L"DEFAULTS";

    const bool isEnterprise = bool(query<IEngineConnection>(target.workspace));  // with transactions of its own
    std::optional<RasterChange> change;
    // begin must succeed before the dataset is created, and commit is reached only after every
    // checked step has succeeded, so an early return leaves the change uncommitted.
    if (!isEnterprise) RETURN_IF_FAILED(change.emplace(target.workspace.get()).begin());
    ComPtr<IRasterDataset> dataset;
    if (isEnterprise && Contains(target.workspace.get()) == S_OK) {
        // The pixels come from the same database: they are read through the raster while the new dataset is written. It is therefore
        // created empty, and its pyramids are built afterwards.
        int32_t level = 0;
        target.definition->get_PyramidLevel(&level);
        target.definition->put_PyramidLevel(0);
        // Bands, pixel type and reference are passed one by one since the raster itself is not
        // handed over here; its pixels follow with the next call.
        RETURN_IF_FAILED(geodatabase->CreateRasterDataset(name, bands.Count(), pixelType, target.definition.get(), keyword,
                                                          rasterDefinition.get(), nullptr, &dataset));
        RETURN_IF_FAILED(::SaveAs(self.get(), dataset.get(), target.message, target.options, 0, String(), nullptr, 0, 0, 0, 0));
        if (auto pyramid = level != 0 ? query<IRasterPyramid3>(dataset) : nullptr) {
            rstResamplingTypes method = rstResampleNearest;
            target.definition->get_PyramidResamplingMethod(&method);
            pyramid->BuildPyramid(level, method);
        }
    } else {
        RETURN_IF_FAILED(
            geodatabase->SaveRasterDataset(name, self.get(), target.definition.get(), keyword, rasterDefinition.get(), nullptr, &dataset));
        if (!showsWholeBands(self.get())) CopyVAT(FindTable().get(), self.get(), dataset.get());  // for whole bands, it is copied already
    }
    CopyKeyProperties(this, dataset.get());
    if (const auto dataset3 = query<IRasterDataset3>(dataset)) RETURN_IF_FAILED(dataset3->RefreshRasterBlocks());
    // The dataset is handed to the caller only after this, so nobody receives one whose change was
    // not committed.
    if (change) RETURN_IF_FAILED(change->commit());
    return dataset.copyTo(result);
}

// Settles the format and file name first, then the workspace, and then chooses who writes: a
// format writer, SaveCloudOptimized or SaveDirectly. The order matters, since the check against
// overwriting needs the final extension and an open workspace.
HRESULT BasicRaster::SaveAsFile(SaveTarget& target, BSTR name, BSTR format, IRasterDataset** result) {
    target.name = ParseFile(name);
    target.format = format;
    // Neither an empty format nor that of a connection tells how to write a file, so the format is
    // derived from the definition, and the extension is changed to match. If the caller names a
    // file format, the name is kept as given.
    if (target.format.IsEmpty() || isConnectionFormat(target.format)) {
        String extension;
        DeriveFormat(target.definition.get(), target.format, extension);
        if (!target.name.IsEmpty() && !extension.IsEmpty()) {
            FileSystemPath file(target.name);
            file.SetExtension(extension);
            target.name = file.Text();
        }
    }
    const auto mapping = query<IFormatMappingWorkspace>(target.workspace);
    if (mapping) {
        BString mappedFormat;
        mapping->MapFormat(BString(target.format), target.definition.get(), &mappedFormat);
        if (!mappedFormat.IsEmpty()) target.format = mappedFormat;
    }
    // Works on this raster, not on a copy; SaveAsRasterDatasetEx restores the old properties after
    // the save.
    if (target.format == L"GRID") FitToGrid();
    if (!target.workspace) {
        // Without a workspace, the folder can only come from the name, so an empty name cannot be
        // saved.
        if (!name || !*name) return E_INVALIDARG;
        ComPtr<IWorkspaceFactory> factory;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_RasterWorkspaceFactory, factory));
        RETURN_IF_FAILED(factory->OpenFromFile(BString(GetFolderPath(RasterUtil::GetAbsolutePath(name, nullptr))), 0, &target.workspace));
        if (!target.workspace) return E_FAIL;
    }
    RETURN_IF_FAILED(refuseUnintendedOverwrite(target.workspace.get(), target.name, name));
    // From here on the format is plain TIFF, the name that the comparisons below know; the wish
    // for a mask is kept in this flag.
    const bool withMask = target.isFormat(L"TIFF+");
    if (withMask) target.format = L"TIFF";

    if (target.multidimensional && !target.isFormat(L"NetCDF") && !target.isFormat(L"Zarr")) RETURN_IF_FAILED(refuseSlices(*this));
    BString creationOptions;
    target.definition->get_CreationOptions(&creationOptions);
    if (RasterUtil::GetOption(creationOptions, L"MDLAYOUT") == L"Transposed") target.layout = 2;

    const auto isOneOf = [&](std::initializer_list<const wchar_t*> formats) {
        return std::any_of(formats.begin(), formats.end(), [&](const wchar_t* candidate) { return target.isFormat(candidate); });
    };
    // A dataset without a name and a workspace that maps formats go to a writer even for the
    // listed formats. If the factory cannot be created, the format falls through to the two
    // methods below instead.
    const bool generic = target.name.IsEmpty() || mapping
                         || !isOneOf({L"TIFF", L"NITF", L"COG", L"GRID", L"VRK", L"CACHE", L"IMAGINE Image"});
    ComPtr<IRasterFormatFactory> factory;
    if (generic && SUCCEEDED(HxCreateInstance(CLSID_RasterFormatFactory, factory))) return SaveByWriter(target, factory.get(), result);
    return target.isFormat(L"COG") ? SaveCloudOptimized(target, result) : SaveDirectly(target, withMask && !mapping, result);
}

// Grids always have square cells and a NoData value, and no unsigned 32-bit cells.
void BasicRaster::FitToGrid() {
    AdjustExtent();
    // The NoData value is settled before the pixel type, because the choice of type below depends
    // on it.
    if (GetNoData().vt == VT_EMPTY) {
        Variant value;
        if (SUCCEEDED(ComputeNoDataValue(value.Out()))) put_NoDataValue(value);
    }
    if (pixelType == rstPixelF32) return;
    // The narrower types are chosen anew from the NoData value and the present type together, as
    // the value may not fit the present one. The result can still be the unsigned type that the
    // next line exchanges.
    rstPixelType type = pixelType < rstPixelS32 ? GetPixelType(GetNoData(), pixelType) : pixelType;
    put_PixelType(type == rstPixelU32 ? rstPixelS32 : type);
}

// Lets the writer of the format create the dataset and then adds what the raster knows beyond its
// pixels: table, key properties, slices and support data. This happens under the working name,
// before finish makes the dataset visible. Without a name there is nothing to replace, and the
// writer's dataset is returned directly.
HRESULT BasicRaster::SaveByWriter(const SaveTarget& target, IRasterFormatFactory* factory, IRasterDataset** result) {
    const auto self = query<IRaster>(this);
    ComPtr<IRasterFormatWriter> writer;
    RETURN_IF_FAILED(factory->GetWriter(BString(target.format), &writer));
    if (!writer) return E_FAIL;
    ComPtr<IRasterDataset> dataset;
    std::optional<Replacement> replacement;
    if (!target.name.IsEmpty()) {
        replacement.emplace(target.workspace.get(), target.name);
        RETURN_IF_FAILED(replacement->prepare());
    }
    const String workingName = replacement ? replacement->workingName() : String();
    BString options;
    target.definition->get_CreationOptions(&options);
    if (target.multidimensional) {
        String extendedOptions(options);
        RasterUtil::AddOption(extendedOptions, L"ProcessAsMultidimensional", 1);
        // The writer learns of the slices from the creation options of the definition, so the flag
        // is added there for the duration of this one call.
        target.definition->put_CreationOptions(BString(extendedOptions));
    }
    // The result is checked only after the options have been put back, so that a failed save does
    // not leave the caller's definition changed either.
    const HRESULT status = writer->Save(BString(workingName), self.get(), target.definition.get(), target.workspace.get(), &dataset);
    if (target.multidimensional) target.definition->put_CreationOptions(options);  // the caller's next save may want one slice
    RETURN_IF_FAILED(status);
    // The option has to be in place before target.reopen opens the file at the end.
    if (target.isFormat(L"NetCDF") || target.isFormat(L"Zarr")) {
        ComPtr<IGdalConfiguration> configuration;
        if (SUCCEEDED(HxCreateInstance(CLSID_GdalConfiguration, configuration)))
            configuration->SetOption(L"OPEN_AS_MDIM"_bstr, L"YES"_bstr);
    }
    CopyVAT(FindTable().get(), self.get(), dataset.get());
    CopyKeyProperties(this, dataset.get());
    if (target.multidimensional) CopyMultidimensionalInfo(target.layout, dataset.get());
    RETURN_IF_FAILED(RadarUtil::CopySupportData(self.get(), dataset.get()));
    if (!replacement) return dataset.copyTo(result);
    RETURN_IF_FAILED(replacement->finish(dataset.get(), false));
    if (target.isTemporary()) return dataset.copyTo(result);  // its files are deleted with the object
    // If the file is reopened while the dataset that created it still exists, properties set later are stored in the file. A format that is
    // only copied would have to be written again for that.
    VARIANT_BOOL isEditable = VARIANT_FALSE;
    if (const auto dataset3 = query<IRasterDataset3>(dataset)) dataset3->get_IsEditable(&isEditable);
    // The flag stays false for a dataset that cannot tell, which is then released before the file
    // is opened again.
    if (isEditable != VARIANT_TRUE) dataset.reset();
    return target.reopen(result);
}

// Creates an empty dataset with the raster's grid and properties; the caller fills in the pixels.
// Name, format and lifetime are separate parameters because they can differ from the target's:
// SaveDirectly passes a working name, SaveCloudOptimized a temporary TIFF.
HRESULT BasicRaster::CreateTarget(const SaveTarget& target, const String& name, const wchar_t* format, bool permanent,
                                  ComPtr<IRasterDataset>& dataset) {
    const auto creator = query<IExtendedRasterWorkspace>(target.workspace);
    // The origin and cell size below are derived from the extent and the size, so a raster without
    // them cannot be created as a dataset.
    if (!creator || !extent || width < 1 || height < 1) return E_UNEXPECTED;
    ComPtr<IPoint> origin;
    extent->get_LowerLeft(&origin);
    double cellX = 0, cellY = 0;
    RETURN_IF_FAILED(MeanCellSize(&cellX, &cellY));
    ComPtr<ISpatialReference> reference;
    get_SpatialReference(&reference);
    RETURN_IF_FAILED(creator->CreateRasterDataset(BString(name), BString(format), origin.get(), width, height, cellX, cellY, bands.Count(),
                                                  pixelType, reference.get(), permanent ? VARIANT_TRUE : VARIANT_FALSE,
                                                  target.definition.get(), L""_bstr, &dataset));
    if (!dataset) return E_FAIL;
    CopyKeyProperties(this, dataset.get());
    if (target.multidimensional) CopyMultidimensionalInfo(target.layout, dataset.get());
    return S_OK;
}

// Creates the dataset under a working name, fills it, adds pyramids and support data, and only
// then lets it take the final name. Up to that point a failure leaves the old dataset in place.
HRESULT BasicRaster::SaveDirectly(SaveTarget& target, bool withMask, IRasterDataset** result) {
    const auto self = query<IRaster>(this);
    const bool permanent = !target.isTemporary();
    const String format = permanent ? target.format : String(L"IMAGINE Image");
    Replacement replacement(target.workspace.get(), target.name);
    RETURN_IF_FAILED(replacement.prepare());
    const String workingName = replacement.workingName();
    ComPtr<IRasterDataset> dataset;
    // A file is at first created as temporary, so that it goes with its object if a later step
    // fails; finish makes it permanent. Outside a folder the dataset has its final name at once,
    // and is permanent from the start unless the format is a temporary one.
    RETURN_IF_FAILED(CreateTarget(target, workingName, format, permanent && !replacement.isFile(), dataset));
    if (withMask) {
        BString folder;
        target.workspace->get_PathName(&folder);
        // Follows the working name, because that is what the dataset is called while its pixels
        // and mask are written.
        target.maskPath = AppendFile(folder, workingName) + L".msk";
    }

    ComPtr<IGenerateRasterHelper> helper;
    if (target.isFormat(L"CACHE") || target.isFormat(L"VRK")) {
        helper = takeHelper();
        if (helper) {
            helper->put_ResampleMethod(resampleMethod);
            helper->put_Overwrite(VARIANT_TRUE);
            if (target.layout == 2) helper->put_Layout(4);
            // A helper that does not accept this raster is dropped, and the pixels are copied by
            // ::SaveAs as for the other formats.
            if (helper->Accepts(self.get()) != S_OK) helper.reset();
        }
    }
    if (helper) RETURN_IF_FAILED(Generate(helper.get(), dataset.get()));
    else RETURN_IF_FAILED(::SaveAs(self.get(), dataset.get(), target.message, target.options, 0, target.maskPath, nullptr, 0, 0, 0, 0));
    // Pyramids and support data are added before finish, so that they move to the final name
    // together with the dataset.
    RETURN_IF_FAILED(Complete(target, helper.get(), dataset.get()));
    if (auto dataset3 = replacement.isFile() ? query<IRasterDataset3>(dataset) : nullptr) RETURN_IF_FAILED(dataset3->RefreshRasterBlocks());
    RETURN_IF_FAILED(replacement.finish(dataset.get(), permanent));
    if (!permanent) return dataset.copyTo(result);
    return target.reopen(result);
}

// Works in two stages: the raster is first written to a temporary plain TIFF with pyramids, and
// the final file is then generated from that image. Only the second stage uses the caller's
// compression.
HRESULT BasicRaster::SaveCloudOptimized(SaveTarget& target, IRasterDataset** result) {
    // Holds the settings of the caller's definition that the intermediate image needs differently.
    // The destructor covers early returns; after the explicit restore it only writes the same
    // values again.
    struct CompressionKeeper {
        explicit CompressionKeeper(IRasterStorageDef* definition) : definition(definition) {
            definition->get_CompressionType(&compression);
            definition->get_PyramidLevel(&level);
            definition->get_CreationOptions(&options);
        }
        ~CompressionKeeper() { restore(); }
        void restore() {
            definition->put_CompressionType(compression);
            definition->put_PyramidLevel(level);
            definition->put_CreationOptions(options);
        }
        ComPtr<IRasterStorageDef> definition;
        BString options;
        norvRasterCompressionType compression = norvCompressionNone;
        int32_t level = 0;
    } keeper(target.definition.get());
    target.definition->put_CompressionType(norvCompressionNone);  // compressing the intermediate image takes longer than writing it
    // For COGs, the predictor is YES or the like, which plain files do not support: they take numbers.
    target.definition->put_CreationOptions(BString(String(keeper.options) + L";PREDICTOR=1"));
    target.definition->put_Tiled(VARIANT_TRUE);
    if (keeper.level == 0) target.definition->put_PyramidLevel(-1);  // such a file requires them

    // The intermediate image is deleted with the last object that uses it.
    const auto self = query<IRaster>(this);
    ComPtr<IRasterDataset> image, dataset;
    Replacement replacement(target.workspace.get(), target.name);
    RETURN_IF_FAILED(replacement.prepare());
    // The image needs a name of its own: the cloud-optimized file gets another one from
    // workingName below, so the two do not collide in the same folder.
    RETURN_IF_FAILED(CreateTarget(target, unfinishedName(target.name), L"TIFF", false, image));
    RETURN_IF_FAILED(::SaveAs(self.get(), image.get(), target.message, target.options, 0, String(), nullptr, 0, 0, 0, 0));
    // Unlike in Complete, a failure ends the save here, because the final file is made from the
    // image together with these levels.
    RETURN_IF_FAILED(buildPyramids(image.get(), target.definition.get(), resampleMethod, nullptr));
    RETURN_IF_FAILED(RadarUtil::CopySupportData(self.get(), image.get()));
    // The image is complete. The final file has to be generated with the caller's settings, so
    // they are put back now and not only at the end of the method.
    keeper.restore();
    RETURN_IF_FAILED(
        RasterUtil::GenerateCOGDataset(replacement.workingName(), image.get(), target.definition.get(), target.workspace.get(), &dataset));
    image.reset();
    RETURN_IF_FAILED(replacement.finish(dataset.get(), false));
    // Released before the file is opened again, so that the returned dataset does not share the
    // state of the one that wrote it.
    dataset.reset();
    return target.reopen(result);
}

HRESULT BasicRaster::Generate(IGenerateRasterHelper* helper, IRasterDataset* dataset) {
    // Set before the pixels are generated, and only if the raster has NoData values of its own;
    // otherwise the dataset keeps the value it was created with.
    if (noDataValues.Count() > 0 && GetNoData().vt != VT_EMPTY)
        if (auto impl = query<IRasterDatasetImpl>(dataset)) RETURN_IF_FAILED(impl->AlterNoDataValue(GetNoData()));
    ComPtr<IRasterDataset> source;
    get_RasterDataset(&source);
    // The helper reads the source dataset, not this raster, and learns only the extent from it.
    // NoData value, attribute table and colormap are therefore passed on separately, before and
    // after this call.
    RETURN_IF_FAILED(helper->Generate(source.get(), extent.get(), dataset, 0));
    RETURN_IF_FAILED(CopyVAT(FindTable().get(), query<IRaster>(this).get(), dataset));
    if (auto edit = colormap ? query<IRasterDatasetEdit>(dataset) : nullptr) RETURN_IF_FAILED(edit->AlterColormap(colormap.get()));
    return S_OK;
}

HRESULT BasicRaster::Complete(const SaveTarget& target, IGenerateRasterHelper* helper, IRasterDataset* dataset) {
    buildPyramids(dataset, target.definition.get(), resampleMethod, helper);  // failures are ignored: pyramids can be built later
    // In contrast to the pyramids, support data that cannot be copied make the whole save fail.
    return RadarUtil::CopySupportData(query<IRaster>(this).get(), dataset);
}

// Whether the data are already stored in the workspace

HRESULT BasicRaster::Contains(IWorkspace* workspace) {
    // Such a workspace is never reported as the source, so SaveInGeodatabase takes the ordinary
    // way for it.
    if (query<IFormatMappingWorkspace>(workspace)) return S_FALSE;
    const auto isInWorkspace = [&](IUnknown* object) {
        ComPtr<IWorkspace> objectWorkspace;
        if (auto dataset = query<IDataset>(object)) dataset->get_Workspace(&objectWorkspace);
        return objectWorkspace && sameObject(objectWorkspace.get(), workspace);
    };
    ComPtr<IRasterDataset> dataset;
    get_RasterDataset(&dataset);
    if (dataset) {
        // A function dataset computes its pixels, so what counts is where its sources are stored.
        if (auto functionDataset = query<IFunctionRasterDataset>(dataset)) return Contains(workspace, functionDataset.get());
        return isInWorkspace(dataset.get()) ? S_OK : S_FALSE;
    }
    // With a width of 4096, 16 bands give exactly 65536 and are still checked, while 17 are not.
    // The answer is then S_OK, so that the new dataset is created empty and filled through the
    // raster. The product is formed in 64 bits, as it could overflow an int32_t.
    if (int64_t(bands.Count()) * width > 65536) return S_OK;  // not worth checking all of them
    // One band from the workspace is enough, since reading it already touches the database that is
    // being written.
    return std::any_of(bands.begin(), bands.end(), [&](const ComPtr<IRasterBand>& band) { return isInWorkspace(band.get()); }) ? S_OK
                                                                                                                               : S_FALSE;
}

HRESULT BasicRaster::Contains(IWorkspace* workspace, IFunctionRasterDataset* dataset) {
    if (!dataset) return S_FALSE;
    ComPtr<IArray> sources;
    int32_t count = 0;
    // Sources that cannot be listed count as stored elsewhere.
    if (FAILED(dataset->get_SourceDatasets(&sources)) || !sources) return S_FALSE;
    sources->get_Count(&count);
    for (int32_t i = 0; i < count; ++i) {
        ComPtr<IUnknown> source;
        sources->get_Element(i, &source);
        // A source that is itself a function dataset is passed over without looking into it; only
        // the workspaces of the other sources decide.
        if (query<IFunctionRasterDataset>(source)) continue;
        ComPtr<IWorkspace> sourceWorkspace;
        if (auto sourceDataset = query<IDataset>(source)) sourceDataset->get_Workspace(&sourceWorkspace);
        if (sourceWorkspace && sameObject(sourceWorkspace.get(), workspace)) return S_OK;
    }
    return S_FALSE;
}

}
