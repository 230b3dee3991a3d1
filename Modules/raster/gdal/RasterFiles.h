// A raster's files on disk: their names, and what happens to them as a whole.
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

    // Lists those that are there. `open`: the raster as GDAL has it open, if it has. `headers`: endings of files that belong to it also
    // while it is not whole, and cannot tell its files.
    explicit RasterFiles(const std::string& main, GDALDataset* open = nullptr, const std::vector<const char*>& headers = {});
    void Add(const RasterFiles& others);
    void ExcludeTable();  // the attribute table is none of them from here on

    const std::vector<std::string>& Names() const { return names; }  // main file first
    static std::vector<std::string> SideCars(const std::string& main);  // those that are there
    // Beside a raster that is called "a", "a.xml" may be any document of the user's, and no metadata.
    static bool IsUnrelatedDocument(const std::string& file);
    // Whether it goes where the raster goes. Those that it only shows do not, nor those that it shares with others: the metadata of a whole
    // scene, "a.prj" beside a.shp, letters in the folder of a grid.
    bool IsOwn(const std::string& file) const;
    // What one of the files of `main` is called once that is called otherwise: a.tif.aux.xml, a.hdr of a.bil, a of a.ers. Empty for files
    // with names of their own.
    static std::string NameBeside(const std::string& file, const std::string& main, const std::string& newMain);

    bool WouldOverwrite(const RasterFiles& old) const;  // files that are not the old raster's, in taking its place
    // The main file goes there in one step; then the old raster's other files go, which would speak of other pixels, and ours follow.
    // STG_E_WRITEFAULT: not all of them did. After any other failure the old raster is as it was, but for its pyramid.
    // STG_E_ACCESSDENIED: some may not go, or one is a folder that holds other files too. E_NOTIMPL: its header calls the files by their
    // names.
    HRESULT TakePlaceOf(const RasterFiles& old) const;
    HRESULT CopyTo(const std::string& target) const;  // E_NOTIMPL likewise; leaves nothing there when it fails
    // The main file last: what is left can be removed again. STG_E_ACCESSDENIED: likewise.
    HRESULT Remove() const;
    // GDAL writes into side-cars where they lie. Those that are links become the raster's own, and what they lead to stays as it is. So do
    // masks, and levels of older programs, that GDAL would hide from a writer who may not change them.
    static HRESULT TakeOverLinks(const std::string& main);

    // What `main` is called until it is whole: "~NUMBER.NAME", with the number of this process.
    static std::string UnfinishedName(const std::string& main);
    static void RemoveUnfinished(const std::string& unfinished);  // with what lies beside it
    static void RemoveLeftovers(const std::string& main);  // of processes that were killed

private:
    using Moves = std::vector<std::pair<std::string, std::string>>;  // of files as they are, and as they will be
    void add(const std::string& file);
    Moves namesUnder(const std::string& newMain) const;  // main file first; without those in its folder, which go with that
    bool mayNameEachOther() const;
    bool holdsOthers(const std::string& place) const;
    bool liesAmongOthers() const;
    HRESULT refuseIfHeld() const;
    HRESULT moveOver(const RasterFiles& old, const Moves& moves) const;
    bool isWholeAs(const std::string& copy) const;
    HRESULT keepCamera(const std::string& picture) const;

    std::string main, driver;
    std::string folder;  // that the raster fills, if it is one
    bool isGrid = false;  // whose folder may hold other files too
    std::vector<std::string> names;
    std::string spareWorldFile;  // that GDAL does not list: it goes along where nothing is in its way
    std::vector<const char*> headers;
    std::vector<std::pair<const char*, CPLStringList>> camera;  // what files of its scene tell, by domains: they stay
};

}
