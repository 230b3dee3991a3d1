// The files of a raster on disk: their names, and copying, moving and removing them together.
#pragma once
#include <string>
#include <utility>
#include <vector>
#include <cpl_string.h>
#include "platform.h"
class GDALDataset;

inline namespace tessarin {

class RasterFiles {
public:
    static bool IsLocal(const std::string& path);  // and in none of GDAL's virtual file systems
    static bool Exists(const std::string& path);
    static bool IsPipe(const std::string& path);
    static bool IsWritable(const std::string& path);
    static bool IsRemovable(const std::string& path);  // whether this process may move or remove it

    // Lists the files that exist. `dataset`: its GDAL dataset, if it is open. `headers`: extensions of header files that belong to an
    // unfinished raster, whose files GDAL cannot list yet.
    explicit RasterFiles(const std::string& mainFile, GDALDataset* dataset = nullptr, const std::vector<const char*>& headers = {});
    void Add(const RasterFiles& others);
    void ExcludeTable();  // removes the attribute table from the list

    const std::vector<std::string>& Names() const { return names; }  // main file first
    static std::vector<std::string> SideCars(const std::string& mainFile);  // those that exist
    // Next to a raster named "a", "a.xml" may be any document of the user instead of metadata.
    static bool IsUnrelatedDocument(const std::string& file);
    // Whether a file is moved and deleted with the raster. Files that the raster only refers to are not, nor those that it shares with
    // others: the metadata of a whole scene, "a.prj" next to a.shp, documents in the folder of a grid.
    bool IsOwn(const std::string& file) const;
    // The name that `file`, one of the files of `mainFile`, gets if `mainFile` is renamed: a.tif.aux.xml, a.hdr of a.bil, a of a.ers. Empty
    // for files whose names do not derive from that of `mainFile`.
    static std::string NameBeside(const std::string& file, const std::string& mainFile, const std::string& newMain);

    bool WouldOverwrite(const RasterFiles& oldFiles) const;  // whether replacing `oldFiles` would overwrite files that belong to neither
    // Moves the main file to the old one's path in one step; then deletes the old raster's other files, which would describe other pixels,
    // and moves those of this raster. STG_E_WRITEFAULT: this failed for some of them. After any other failure the old raster is unchanged,
    // except for its pyramid. STG_E_ACCESSDENIED: some files cannot be moved or removed, or one is a folder that contains other files, too.
    // E_NOTIMPL: the raster's header refers to its files by their names.
    HRESULT ReplaceFilesOf(const RasterFiles& oldFiles) const;
    HRESULT CopyTo(const std::string& target) const;  // E_NOTIMPL as above; after a failure, no copies are left
    // Removes the main file last, so that the call can be repeated after a failure. STG_E_ACCESSDENIED as above.
    HRESULT Remove() const;
    // GDAL writes side-cars in place. Links among side-cars and masks are replaced by copies, so that their targets stay unchanged. So are
    // read-only masks and read-only .rrd pyramids, which GDAL ignores when it opens a raster for update.
    static HRESULT ReplaceLinksWithCopies(const std::string& mainFile);

    // The name of `mainFile` until it is complete: "~PROCESS-CONTAINER.NAME". In older versions, it was "~PROCESS.NAME".
    static std::string UnfinishedName(const std::string& mainFile);
    static void RemoveUnfinished(const std::string& unfinished);  // with its side-cars
    // Of processes that were killed. Those of other computers and containers may still run until nobody has written for a day.
    static void RemoveLeftovers(const std::string& mainFile);

private:
    using Moves = std::vector<std::pair<std::string, std::string>>;  // of files: old and new names
    void add(const std::string& file);
    Moves namesUnder(const std::string& newMain) const;  // main file first; without those in its folder, which are moved with that
    bool mayNameEachOther() const;
    bool containsOtherFiles(const std::string& directory) const;
    bool sharesFolder() const;
    HRESULT refuseIfHeld() const;
    HRESULT moveOver(const RasterFiles& oldFiles, const Moves& moves) const;
    bool isCompleteCopy(const std::string& copy) const;
    HRESULT keepRationalPolynomials(const std::string& image) const;

    std::string mainFile, driver;
    std::string folder;  // of the raster, if it has its own
    bool isGrid = false;  // whose folder may hold other files too
    std::vector<std::string> names;
    std::string spareWorldFile;  // not listed by GDAL: moved along if no other file is in its way
    std::vector<const char*> headers;
    std::vector<std::pair<const char*, CPLStringList>> camera;  // metadata from files of its scene, by domain: these files stay
};

}
