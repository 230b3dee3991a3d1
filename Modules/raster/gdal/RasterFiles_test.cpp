// Operations on a raster's files leave those of others unchanged.
#include <csignal>
#include <fstream>
#include <map>
#include <sstream>
#include <gdal_priv.h>
#include <gmock/gmock.h>
#include <sys/resource.h>
#include "Modules/testing/testing.h"
#include "util/SpatialReferences.h"

// Copies, renames, deletes, saves and replaces small rasters in temporary folders through the
// dataset interfaces, then checks which files are left and what they contain. The helpers `make`,
// `makeGrid`, `makeZarr` and `makeHeader` create rasters of 2 x 2 pixels, with the value 7 unless
// a test passes another, so `sevens` is what such a raster must still show afterwards. `copy` and
// `rename` open the raster anew and hand back the HRESULT, so that a test can expect a refusal as
// well as a success. A typical test takes a snapshot with `contentsOf`, runs the operation and
// compares a second snapshot with the first, or with a version of it edited to the expected
// result.
inline namespace tessarin {

using namespace testing_support;
namespace fs = std::filesystem;

namespace {

// Creates missing parent folders, so a name such as "grid/more/letter" works directly. An existing
// file is replaced. Binary mode keeps zero bytes and line ends as they are given.
void write(const fs::path& path, const std::string& text) {
    fs::create_directories(path.parent_path());
    std::ofstream(path, std::ios::binary) << text;
}

using Contents = std::map<std::string, std::string>;  // by name

// Folders get an entry too, with an empty text, so a comparison also notices an empty folder that
// was left behind or removed. Names are relative to `folder`, which makes snapshots of one folder
// comparable. A symbolic link to a regular file is listed with the content of its target.
Contents contentsOf(const fs::path& folder) {
    Contents files;
    for (const auto& entry : fs::recursive_directory_iterator(folder)) {
        std::ostringstream text;
        if (entry.is_regular_file()) text << std::ifstream(entry.path(), std::ios::binary).rdbuf();
        files[entry.path().lexically_relative(folder)] = text.str();
    }
    return files;
}

// Four pixels of one value, as GDAL writes them.
void make(const fs::path& path, const char* driver, int value = 7, const char* option = "") {
    // Keeps GDAL's messages out of the test output until this function returns.
    const CPLErrorHandlerPusher quiet(CPLQuietErrorHandler);
    GDALAllRegister();
    GDALDriverManager& drivers = *GetGDALDriverManager();
    const GDALDatasetUniquePtr source(drivers.GetDriverByName("MEM")->Create("", 2, 2, 1, GDT_Byte, nullptr));
    source->GetRasterBand(1)->Fill(value);
    CPLStringList options;
    options.AddString(option);
    // The returned dataset is closed at the end of this statement, and only that guarantees that
    // its files are complete on disk. FALSE lets a driver accept a source that it cannot store
    // exactly. A failed assertion leaves only this helper, not the test that called it.
    ASSERT_TRUE(GDALDatasetUniquePtr(drivers.GetDriverByName(driver)->CreateCopy(path.c_str(), source.get(), FALSE, options.List(), nullptr,
                                                                                 nullptr)));
}

// Appends the bytes of each number from the last to the first, which gives big-endian order on a
// little-endian machine. The type of the argument sets the width: 1 becomes 00 00 00 01,
// int16_t(8) becomes 00 08, 7.f takes four bytes and 7.0 eight. A literal of another type would
// therefore shift what follows it in a file.
template <class... Numbers> std::string bigEndian(Numbers... numbers) {
    std::string bytes;
    const auto add = [&](auto number) {
        const char* const first = reinterpret_cast<const char*>(&number);
        bytes.append(std::reverse_iterator(first + sizeof number), std::reverse_iterator(first));
    };
    (add(numbers), ...);
    return bytes;
}

// Writes an ArcInfo binary grid by hand. Its name is that of the folder, but hdr.adf in it can be
// opened as well.
void makeGrid(const fs::path& folder) {
    // With the four-byte size that follows `start` and the 72 bytes of `gap`, the header of both
    // w001001 files has 24 + 4 + 72 = 100 bytes.
    const std::string start = bigEndian(0x270A, 0xFFFFFC14) + std::string(16, '\0'), gap(72, '\0');
    // The explicit length 8 keeps the zero at the end of the literal, which a std::string made
    // from the bare literal would lose.
    write(folder / "hdr.adf", std::string("GRID1.2\0", 8) + std::string(8, '\0') + bigEndian(2, 1) + std::string(232, '\0')
                                  + bigEndian(1.0, 1.0, 0.0, 0.0, 1, 1, 2, 1, 2));
    write(folder / "dblbnd.adf", bigEndian(0.0, 0.0, 2.0, 2.0));
    write(folder / "sta.adf", bigEndian(7.0, 7.0, 7.0, 0.0));
    // Sizes count units of two bytes. After the 100 bytes of the header come a two-byte size and
    // four floats, 118 bytes in total, hence 59. The size 8 covers the 16 bytes of the floats.
    // Whoever changes the pixels must adapt these numbers, those in the index below and the
    // statistics above.
    write(folder / "w001001.adf", start + bigEndian(59) + gap + bigEndian(int16_t(8), 7.f, 7.f, 7.f, 7.f));
    // The index has 100 + 8 = 108 bytes, hence 54. Its one entry says that the tile starts at unit
    // 50, which is byte 100, and has 8 units of pixels.
    write(folder / "w001001x.adf", start + bigEndian(54) + gap + bigEndian(50, 8));
}

// A Zarr array is a folder, so `folder` is the raster itself. The chunk has the shape of the whole
// array and no compressor, so the file "0.0", for chunk row 0 and column 0, consists of just the
// four pixels.
void makeZarr(const fs::path& folder) {
    write(folder / ".zarray", R"({"zarr_format": 2, "shape": [2, 2], "chunks": [2, 2], "dtype": "|u1", "compressor": null,
                                  "fill_value": null, "order": "C", "filters": null})");
    write(folder / "0.0", "\7\7\7\7");
}

// `pixels` is relative to the folder of the header and goes into it literally. It may be a name
// that does not derive from that of the header, or lie in a subfolder, which the usual ERS driver
// output would not show.
void makeHeader(const fs::path& path, const std::string& pixels) {
    write(path.parent_path() / pixels, "\7\7\7\7");
    write(path, "DatasetHeader Begin\n DataFile = \"" + pixels + "\"\n DataSetType = ERStorage\n RasterInfo Begin\n"
                " CellType = Unsigned8BitInteger\n NrOfLines = 2\n NrOfCellsPerLine = 2\n NrOfBands = 1\n RasterInfo End\n"
                "DatasetHeader End\n");
}

// Opens the raster by its name in a workspace, whereas `openDataset` takes the path. Failures
// throw through `check`.
ComPtr<IDataset> openIn(const fs::path& folder, const char* name) {
    ComPtr<IRasterDataset> dataset;
    check(query<IRasterWorkspace>(openFolder(folder))->OpenRasterDataset(BString(String(name)), &dataset));
    return query<IDataset>(dataset);
}

// The copy goes to the folder of the source. Both datasets are released before the caller looks at
// the files.
HRESULT copy(const fs::path& folder, const char* from, const wchar_t* to) {
    ComPtr<IDataset> copy;
    return query<IDataset>(openDataset(folder / from))->Copy(BString(to), openFolder(folder).get(), &copy);
}

HRESULT rename(const fs::path& folder, const char* from, const wchar_t* to) {
    return query<IDataset>(openDataset(folder / from))->Rename(BString(to));
}

// The text that `pixels` gives for the 2 x 2 pixels of the helpers, with a slash between rows.
constexpr const char* sevens = "7 7 / 7 7";

const std::string camera = [] {
    std::string text;
    for (const char* name : {"LINE", "SAMP", "LAT", "LONG", "HEIGHT"}) text += CPLSPrintf("%s_OFF: 1\n%s_SCALE: 1\n", name, name);
    for (const auto& [name, one] : {std::pair("LINE_NUM", 3), {"LINE_DEN", 1}, {"SAMP_NUM", 2}, {"SAMP_DEN", 1}})
        for (int i = 1; i <= 20; ++i) text += CPLSPrintf("%s_COEFF_%d: %d\n", name, i, i == one);
    return text;
}();

}

// Each case names a raster, how to make it, the files that must survive its deletion, and the
// result. A file that `make` writes and `others` does not list is expected to go with the raster:
// a.rpc goes if only a.txt is beside it, but stays for a.ntf.
TEST(RasterFiles, GoWithoutThoseOfOthers) {
    const struct {
        const char* name;
        std::function<void(const fs::path&)> make;
        std::vector<const char*> others;
        HRESULT result = S_OK;
    } cases[] = {
        {"LC08_1_B1.TIF", [](const fs::path& path) { make(path, "GTiff"); }, {"LC08_1_MTL.txt", "LC08_1_B2.TIF"}},
        {"LC08_1.TIF", [](const fs::path& path) { make(path, "GTiff"); }, {"LC08_1_MTL.txt", "LC08_1_B2.TIF"}},  // a stack of its bands
        {"hdr.adf", [](const fs::path& path) { makeGrid(path.parent_path()); }, {"letter", "more/letter"}},
        {"grid", makeGrid, {"grid/letter", "grid/more/letter"}},
        {"grid", makeGrid, {"letter"}},
        {"array", makeZarr, {"array/letter"}, STG_E_ACCESSDENIED},
        {"array", makeZarr, {"array/2024/letter"}, STG_E_ACCESSDENIED},
        {"array", makeZarr, {"letter"}},
        {"a.asc", [](const fs::path& path) { make(path, "AAIGrid"); }, {"a.shp", "a.prj"}},
        {"a.bil", [](const fs::path& path) { make(path, "EHdr"); }, {"a.shp", "a.prj"}},
        {"a.jpg",
         [](const fs::path& path) {
             // a.png can read a.wld too, so deleting a.jpg has to leave it there.
             make(path, "JPEG");
             write(path.parent_path() / "a.wld", "1\n0\n0\n-1\n5\n5\n");
         },
         {"a.png", "a.wld"}},
        {"SCENE.PNG",
         [](const fs::path& path) {
             // The same with names in capitals: SCENE.Tif, whose ending is in mixed case, still
             // counts as another reader of SCENE.WLD.
             make(path, "PNG");
             write(path.parent_path() / "SCENE.WLD", "1\n0\n0\n-1\n5\n5\n");
         },
         {"SCENE.Tif", "SCENE.WLD"}},
        {"a.tif", [](const fs::path& path) { make(path, "GTiff"), write(path.parent_path() / "a.rpc", camera); }, {"a.txt"}},
        {"a.tif", [](const fs::path& path) { make(path, "GTiff"), write(path.parent_path() / "a.rpc", camera); }, {"a.ntf", "a.rpc"}},
        {"a.TIF",
         [](const fs::path& path) {
             make(path, "GTiff");
             write(path.parent_path() / "a.rpc", camera);
             // Here a.tif is no second raster that could need a.rpc, so a.rpc is missing in
             // `others` and has to go although a.tif remains.
             fs::create_hard_link(path, path.parent_path() / "a.tif");  // the same file, as on case-insensitive disks
         },
         {"a.tif"}},
        {"a.ntf", [](const fs::path& path) { make(path, "NITF"); }, {"a.xml"}},
        {"a.ers", [](const fs::path& path) { make(path, "ERS"); }, {"b"}},
        {"a.ers", [](const fs::path& path) { makeHeader(path, "thesis"); }, {"thesis"}},
        {"a.ers", [](const fs::path& path) { makeHeader(path, "a_files/thesis"); }, {"a_files/thesis"}},
    };
    // Each case runs twice, with the raster opened by its path and through its workspace, because
    // both ways must delete the same files.
    for (const auto& [name, make, others, result] : cases)
        for (const bool inFolder : {false, true}) {
            const TemporaryFolder folder;
            make(folder / name);
            // Files that `make` has already written, such as a.wld or the pixels of a header, keep
            // their content.
            for (const char* other : others)
                if (!fs::exists(folder / other)) write(folder / other, "of others");
            Contents left = contentsOf(folder.path());
            // A file stays if its name is the beginning of a name in `others`. That keeps the
            // folders on the way: for "grid/more/letter", the entries "grid" and "grid/more" stay
            // as well, while "grid/hdr.adf" is expected to go.
            const auto isLeft = [&](const auto& file) {
                return std::any_of(others.begin(), others.end(), [&](const std::string& other) { return other.starts_with(file.first); });
            };
            // After a refusal, `left` remains the complete snapshot: the Zarr array must not lose
            // a single file when its folder contains something else.
            if (result == S_OK) std::erase_if(left, std::not_fn(isLeft));
            EXPECT_EQ((inFolder ? openIn(folder.path(), name) : query<IDataset>(openDataset(folder / name)))->Delete(), result) << name;
            EXPECT_EQ(contentsOf(folder.path()), left) << name << " in folder: " << inFolder;
        }
}

// "a.prj" contains the spatial reference of the shapes.
TEST(RasterFiles, ShareTheReferenceOfShapes) {
    const TemporaryFolder folder;
    make(folder / "a.bil", "EHdr");
    write(folder / "a.shp", "shapes");
    write(folder / "a.prj", "their reference");
    const Contents before = contentsOf(folder.path());
    ComPtr<IDataset> saved;
    const auto other = makeRaster({.wkid = 32632});
    // Saving with a reference would have to write a.prj, which the shapes use. Both ways of
    // creating the file must refuse this before they change anything, including the old a.bil.
    EXPECT_EQ(query<ISaveAs>(other)->SaveAs(L"a.bil"_bstr, openFolder(folder.path()).get(), L"BIL"_bstr, &saved), DATASET_E_EXISTS);
    EXPECT_THROW(makeFile(folder / "a.bil", {}, L"BIL"), ComError);
    EXPECT_EQ(contentsOf(folder.path()), before);

    EXPECT_EQ(rename(folder.path(), "a.bil", L"b.bil"), S_OK);
    Contents after = contentsOf(folder.path());
    // The shapes keep their file and the renamed raster gets a copy. A missing entry would count
    // as an empty text here, so the sum is right only if both files exist.
    EXPECT_EQ(after["a.prj"] + after["b.prj"], "their referencetheir reference");
    EXPECT_FALSE(after.count("a.bil") || after.count("a.hdr"));
    EXPECT_EQ(pixels(openDataset(folder / "b.bil").get()), sevens);
}

// Programs write the same reference in different ways.
TEST(RasterFiles, OfGridsTakeASpatialReference) {
    const TemporaryFolder folder;
    makeGrid(folder / "grid");
    // The grid has no reference yet. The datasets of this line and of the next check are opened
    // separately, so the reference must have reached the disk in between.
    ASSERT_EQ(ValidateSpatialReference(openDataset(folder / "grid").get(), spatialReference(32633).get()), S_OK);
    ComPtr<ISpatialReference> reference;
    check(need<IGeoDataset>(openDataset(folder / "grid"))->get_SpatialReference(&reference));
    EXPECT_TRUE(IsSameSpatialReference(reference.get(), spatialReference(32633).get()));
    EXPECT_TRUE(fs::exists(folder / "grid/prj.ywk"));
}

TEST(RasterFiles, ShareWhatSaysTheSame) {
    const TemporaryFolder folder;
    const auto save = [&](const char* name, const wchar_t* format, int32_t wkid) {
        ComPtr<IDataset> saved;
        const auto raster = makeRaster({.wkid = wkid});
        return query<ISaveAs>(raster)->SaveAs(BString(String(name)), openFolder(folder.path()).get(), BString(format), &saved);
    };
    ASSERT_EQ(save("a.bil", L"BIL", 32632), S_OK);
    std::string reference = contentsOf(folder.path())["a.prj"];
    // Writes the same number with more digits and adds a line end, so the text differs while the
    // reference stays the same. The old text has 18 characters. If it were not found, `replace`
    // would throw, so the test cannot go on with an unchanged reference.
    reference.replace(reference.find("0.0174532925199433"), 18, "0.017453292519943295") += "\r\n";
    for (const char* name : {"A.PRJ", "a.prj"}) write(folder / name, reference);
    // These files make the references and a.wld shared ones, so that the operations below may
    // neither remove nor rewrite them.
    for (const char* name : {"A.ASC", "a.asc", "a.tif"}) write(folder / name, "of others");
    write(folder / "a.wld", "1\n0\n0\n-1\n5\n5\n");
    make(folder / "a.png", "PNG");
    const Contents before = contentsOf(folder.path());

    // Equal references are no conflict, whatever their text, and the existing file is kept as it
    // is: the last comparison would notice a rewritten a.prj. Another reference would change what
    // the other files say, so the two calls with 32633 are refused.
    EXPECT_EQ(save("a.bil", L"BIL", 32632), S_OK);
    EXPECT_EQ(save("A.bil", L"BIL", 32632), S_OK);
    EXPECT_EQ(save("a.bil", L"BIL", 32633), DATASET_E_EXISTS);
    EXPECT_EQ(save("A.bil", L"BIL", 32633), DATASET_E_EXISTS);
    check(openIn(folder.path(), "A.bil")->Delete());
    // Each pair is renamed there and back. Copies of shared files that were made for the new name
    // have to disappear on the way back. The last pair differs only in its capitals.
    for (const auto& [name, other] : {std::pair("a.bil", "b.bil"), {"a.png", "b.png"}, {"a.png", "a.PNG"}}) {
        EXPECT_EQ(rename(folder.path(), name, BString(String(other))), S_OK);
        EXPECT_EQ(rename(folder.path(), other, BString(String(name))), S_OK);
    }
    EXPECT_EQ(contentsOf(folder.path()), before);
}

// The opposite of the test before: no other raster or shapefile uses a.prj, so it must not stay
// behind as if it were shared. After a rename, a copy back and a deletion, the folder must be as
// it was, down to the capitals in the names.
TEST(RasterFiles, LeaveNothingBehindUnderNamesInCapitals) {
    const TemporaryFolder folder;
    makeFile(folder / "a.bil", {.wkid = 32632}, L"BIL");
    const Contents before = contentsOf(folder.path());
    EXPECT_EQ(rename(folder.path(), "a.bil", L"A.bil"), S_OK);
    EXPECT_FALSE(fs::exists(folder / "a.prj"));
    EXPECT_EQ(copy(folder.path(), "A.bil", L"a.bil"), S_OK);
    check(openIn(folder.path(), "A.bil")->Delete());
    EXPECT_EQ(contentsOf(folder.path()), before);
}

// Those of older programs are in a.aux and a.rrd, and the first names the second.
TEST(RasterFiles, TakeTheirOldLevelsAlong) {
    const TemporaryFolder folder;
    const auto make = [&](const char* name, const wchar_t* format, int value) {
        makeFile(folder / name, {.columns = 200, .rows = 200, .value = [=](auto...) { return value; }}, format);
        // The options apply until the lambda returns, even where they are already set. They make
        // GDAL put the levels into separate files.
        const CPLConfigOptionSetter beside("USE_RRD", "YES", false), apart("HFA_USE_RRD", "YES", false);
        const int half = 2;
        const GDALDatasetUniquePtr file(GDALDataset::Open((folder / name).c_str()));
        ASSERT_EQ(file->BuildOverviews("NEAREST", 1, &half, 0, nullptr, nullptr, nullptr), CE_None);
    };
    make("a.tif", L"TIFF", 5);
    make("c.img", L"IMAGINE Image", 5);
    // Without these files the test would prove nothing, as the levels would lie inside the images.
    ASSERT_TRUE(fs::exists(folder / "a.rrd") && fs::exists(folder / "c.aux"));
    EXPECT_EQ(copy(folder.path(), "a.tif", L"a copy.tif"), S_OK);
    EXPECT_EQ(copy(folder.path(), "c.img", L"c copy.img"), S_OK);
    EXPECT_EQ(rename(folder.path(), "a.tif", L"b.tif"), S_OK);
    // Creates a new a.rrd with the value 8. If b.tif still referred to the old name, its level
    // would now show 8 instead of 5.
    make("a.tif", L"TIFF", 8);
    for (const char* name : {"a copy.tif", "b.tif", "c copy.img"}) {
        const GDALDatasetUniquePtr file(GDALDataset::Open((folder / name).c_str()));
        GDALRasterBand* const level = file->GetRasterBand(1)->GetOverview(0);
        uint8_t pixel = 0;
        ASSERT_TRUE(level) << name;
        EXPECT_EQ(level->RasterIO(GF_Read, 0, 0, 1, 1, &pixel, 1, 1, GDT_Byte, 0, 0, nullptr), CE_None);
        EXPECT_EQ(pixel, 5) << name;
    }
}

// GDAL reads "a.wld" before all other georeferencing, and it may belong to another image.
TEST(RasterFiles, LieWhereTheyDidBesideWorldFilesOfOthers) {
    const std::string elsewhere = "1\n0\n0\n-1\n5\n5\n";
    for (const auto& [ending, format] :
         {std::pair(".png", L"PNG"), {".PNG", L"PNG"}, {".Png", L"PNG"}, {".gif", L"GIF"}, {".bmp", L"BMP"}}) {
        const TemporaryFolder folder;
        const auto named = [&](const char* stem) { return stem + std::string(ending); };
        // A world file lies in the way of each name before the raster gets there: of the saved
        // one, the copy and the renamed one.
        for (const char* other : {"a.wld", "b.wld", "c.wld"}) write(folder / other, elsewhere);
        ComPtr<IDataset> saved;
        check(query<ISaveAs>(makeRaster({.left = 100, .bottom = 200}))
                  ->SaveAs(BString(String(named("a").c_str())), openFolder(folder.path()).get(), BString(format), &saved));
        // Releases the saved dataset, so that its file is closed before it is copied and renamed.
        saved.reset();
        EXPECT_EQ(copy(folder.path(), named("a").c_str(), BString(String(named("b").c_str()))), S_OK);
        EXPECT_EQ(rename(folder.path(), named("a").c_str(), BString(String(named("c").c_str()))), S_OK);
        for (const char* stem : {"b", "c"}) {
            ComPtr<IEnvelope> extent;
            check(query<IGeoDataset>(openDataset(folder / named(stem)))->get_Extent(&extent));
            // The corner at 100, 200 comes from the raster, which is 4 units wide and 3 high. With
            // the world file of the others, the left edge would be at 4.5.
            EXPECT_EQ(extentText(extent.get()), "100 200 104 203") << named(stem);
        }
        Contents files = contentsOf(folder.path());
        EXPECT_EQ(files["a.wld"] + files["b.wld"] + files["c.wld"], elsewhere + elsewhere + elsewhere) << format;
    }
}

TEST(RasterFiles, TakeNothingFromOneThatIsGone) {
    const TemporaryFolder folder;
    make(folder / "a.tif", "GTiff");
    Contents files = contentsOf(folder.path());
    files["b.tif"] = files["a.tif"];
    // Side-cars of a b.tif that no longer exists. They would describe the new file, so the copy
    // has to remove them: `files`, the expected result, does not contain them.
    for (const char* left : {"b.tif.msk", "b.tif.msk.ovr", "b.tif.ovr", "b.tif.aux.xml"}) write(folder / left, "of others");
    EXPECT_EQ(copy(folder.path(), "a.tif", L"b.tif"), S_OK);
    EXPECT_EQ(contentsOf(folder.path()), files);

    // The pyramid is a TIFF of its own and can be opened. As its name makes it a side-car of the
    // target b.tif, copying it there must fail, while renaming it turns it into the main file.
    fs::rename(folder / "b.tif", folder / "b.tif.ovr");  // a pyramid is all that is left
    EXPECT_NE(copy(folder.path(), "b.tif.ovr", L"b.tif"), S_OK);
    EXPECT_EQ(rename(folder.path(), "b.tif.ovr", L"b.tif"), S_OK);
    EXPECT_EQ(contentsOf(folder.path()), files);

    // Unlike the side-cars above, c.xml may be a document of something else. The copy named "c"
    // succeeds and leaves it alone.
    write(folder / "c.xml", "<metadata>of c.csv</metadata>");
    EXPECT_EQ(copy(folder.path(), "a.tif", L"c"), S_OK);
    EXPECT_EQ(contentsOf(folder.path())["c.xml"], "<metadata>of c.csv</metadata>");
}

// Those of "a" are in "a.xml", as any document may be.
TEST(RasterFiles, TakeMetadataAlongButNoOtherDocuments) {
    const TemporaryFolder folder;
    // Adds a title to the metadata and returns the result of storing it, as this is refused where
    // another document has the name.
    const auto describe = [&](const char* name) {
        const auto metadata = query<IMetadata>(openDataset(folder / name));
        ComPtr<IPropertySet> document;
        check(metadata->get_Metadata(&document));
        check(document->SetProperty(L"title"_bstr, Variant(L"heights")));
        return metadata->put_Metadata(document.get());
    };
    for (const char* name : {"a", "b"}) make(folder / name, "GTiff");
    // This root element marks a metadata document, so a.xml is updated and follows the raster to
    // its new name. The root of b.xml does not, so that file is never overwritten, moved or
    // deleted.
    write(folder / "a.xml", "<gmd:MD_Metadata/>");
    write(folder / "b.xml", "<letter/>");
    EXPECT_EQ(describe("a"), S_OK);
    EXPECT_EQ(rename(folder.path(), "a", L"c"), S_OK);
    EXPECT_EQ(describe("c"), S_OK);
    Contents files = contentsOf(folder.path());
    EXPECT_FALSE(files.count("a.xml"));
    EXPECT_THAT(files["c.xml"], testing::HasSubstr("heights"));

    EXPECT_EQ(describe("b"), DATASET_E_EXISTS);
    check(openIn(folder.path(), "b")->Delete());
    // The raster b is gone, but its name is still not free for c: the metadata of c would need the
    // name b.xml, which the letter has.
    EXPECT_EQ(copy(folder.path(), "c", L"b"), DATASET_E_EXISTS);
    EXPECT_EQ(rename(folder.path(), "c", L"b"), DATASET_E_EXISTS);
    // The snapshot is older than the deletion of b, the only change that is expected since then.
    files.erase("b");
    EXPECT_EQ(contentsOf(folder.path()), files);
}

// GDAL does not list "a.tfw" next to an image that contains its georeferencing, but applies it to the next image of that name.
TEST(RasterFiles, TakeTheirWorldFilesAlong) {
    const std::string elsewhere = "1\n0\n0\n-1\n5\n5\n";
    const TemporaryFolder folder;
    // The map contains its own position, and the world file beside it gives another one. It shows
    // only if an image without georeferencing takes the name later.
    const auto makeMap = [&](const char* name, const char* worldFile) {
        makeFile(folder / name, {.left = 100, .bottom = 200});
        write(folder / worldFile, elsewhere);
    };
    const auto isPlaced = [&](const char* name) {
        ComPtr<IEnvelope> extent;
        check(query<IGeoDataset>(openDataset(folder / name))->get_Extent(&extent));
        // True if the world file was applied to the 2 x 2 pixels of photo.tif. It puts the centre
        // of the upper left pixel at 5, 5 with a pixel size of 1, so the left edge is 5 - 0.5 =
        // 4.5, the top 5.5, the right edge 4.5 + 2 = 6.5 and the bottom 5.5 - 2 = 3.5.
        return extentText(extent.get()) == "4.5 3.5 6.5 5.5";
    };
    make(folder / "photo.tif", "GTiff");
    makeMap("a.tif", "a.tfw");
    EXPECT_EQ(copy(folder.path(), "a.tif", L"a.tiff"), S_OK);
    check(openIn(folder.path(), "a.tif")->Delete());
    EXPECT_TRUE(fs::exists(folder / "a.tfw"));  // a.tiff has it too
    EXPECT_EQ(rename(folder.path(), "a.tiff", L"b.tif"), S_OK);
    check(openIn(folder.path(), "b.tif")->Delete());
    makeMap("c.TIF", "c.TFW");
    check(openIn(folder.path(), "c.TIF")->Delete());
    makeMap("d.tif", "d.tfw");
    // Replacing an image has to remove its world file as well, or photo.tif would be moved to the
    // position of the old map.
    check(query<IDatasetReplacement>(openDataset(folder / "photo.tif"))->Replace(L"d.tif"_bstr));
    for (const wchar_t* name : {L"a.tif", L"b.tif", L"c.TIF"}) EXPECT_EQ(copy(folder.path(), "d.tif", name), S_OK);
    for (const char* name : {"a.tif", "b.tif", "c.TIF", "d.tif"}) EXPECT_FALSE(isPlaced(name)) << name;

    // No image has these names yet, so the world files count as prepared for the one that comes.
    // They are kept and give it its position.
    for (const char* prepared : {"e.tfw", "f.tfw"}) write(folder / prepared, elsewhere);
    EXPECT_EQ(copy(folder.path(), "d.tif", L"e.tif"), S_OK);
    EXPECT_EQ(rename(folder.path(), "d.tif", L"f.tif"), S_OK);
    EXPECT_TRUE(isPlaced("e.tif") && isPlaced("f.tif"));
}

TEST(RasterFiles, LeaveTheirWorldFileToItsOtherReaders) {
    // `first` is deleted while `last` still reads the same world file. `left` is the number of
    // files that remain once `last` is deleted too.
    const struct { const char *first, *firstDriver, *last, *driver, *worldFile; size_t left = 0; } cases[] = {
        {"a.png", "PNG", "a.tff", "GTiff", "a.wld"},
        {"a.png", "PNG", "a.jpe", "JPEG", "a.wld"},
        {"a.png", "PNG", "a.j2k", "JP2OpenJPEG", "a.wld"},
        {"a.png", "PNG", "a.bil", "EHdr", "a.wld", 1},  // GDAL reads it and does not list it
        {"a.jpg", "JPEG", "a.jpeg", "JPEG", "a.jgw"},
        {"a.bmp", "BMP", "a.bip", "EHdr", "a.bpw"},
        {"A.BIP", "EHdr", "A.BMP", "BMP", "A.BPW"}};
    for (const auto& [first, firstDriver, last, driver, worldFile, left] : cases) {
        const TemporaryFolder folder;
        make(folder / first, firstDriver);
        make(folder / last, driver);
        write(folder / worldFile, "1\n0\n0\n-1\n5\n5\n");
        // The world file must survive this, since `last` has no other georeferencing; the extent
        // below proves that it did and that it followed the rename.
        check(openIn(folder.path(), first)->Delete());
        // Advances the first letter and keeps the rest: "a.tff" becomes "b.tff" and "A.BMP"
        // becomes "B.BMP".
        const std::string renamed = char(*last + 1) + std::string(last + 1);
        EXPECT_EQ(rename(folder.path(), last, BString(String(renamed.c_str()))), S_OK) << last;
        ComPtr<IEnvelope> extent;
        check(query<IGeoDataset>(openDataset(folder / renamed))->get_Extent(&extent));
        EXPECT_EQ(extentText(extent.get()), "4.5 3.5 6.5 5.5") << last;
        check(openIn(folder.path(), renamed.c_str())->Delete());
        EXPECT_EQ(contentsOf(folder.path()).size(), left) << last;
    }
}

// GDAL finds "RPC_x.XML" by the names of the tiles.
TEST(RasterFiles, TakeThePolynomialsOfTheirSceneAlong) {
    const TemporaryFolder folder;
    // Writes the polynomials of a scene and two tiles of it. `offset` is stored in the five
    // offsets, so reading LAT_OFF from a tile tells which scene its polynomials come from.
    const auto makeScene = [&](const std::string& name, int offset) {
        CPLString terms, validity;
        for (const char* part : {"LINE", "SAMP", "LAT", "LONG", "HEIGHT"})
            validity += CPLSPrintf("<%s_OFF>%d</%s_OFF><%s_SCALE>1</%s_SCALE>", part, offset, part, part, part);
        for (const auto& [part, one] : {std::pair("LINE_NUM", 3), {"LINE_DEN", 1}, {"SAMP_NUM", 2}, {"SAMP_DEN", 1}})
            for (int i = 1; i <= 20; ++i) terms += CPLSPrintf("<%s_COEFF_%d>%d</%s_COEFF_%d>", part, i, i == one, part, i);
        write(folder / ("RPC_" + name + ".XML"), "<Dimap_Document><Rational_Function_Model><Global_RFM><Inverse_Model>" + terms
                                                     + "</Inverse_Model><RFM_Validity>" + validity
                                                     + "</RFM_Validity></Global_RFM></Rational_Function_Model></Dimap_Document>");
        make(folder / ("IMG_" + name + "_R1C1.TIF"), "GTiff");
        make(folder / ("IMG_" + name + "_R1C1.JP2"), "JP2OpenJPEG");
    };
    const auto latitude = [&](const char* name) {
        const GDALDatasetUniquePtr file(GDALDataset::Open((folder / name).c_str()));
        const char* const value = file->GetMetadataItem("LAT_OFF", "RPC");
        return std::string(value ? value : "none");
    };
    makeScene("a", 7);
    makeScene("b", 8);
    for (const std::string ending : {".TIF", ".JP2"}) {
        const std::string tile = "IMG_a_R1C1" + ending, copied = "copy" + ending, renamed = "renamed" + ending;
        // GDAL cannot find RPC_a.XML from a name like "copy.TIF", so the polynomials have to be
        // stored with the new file. RPC_a.XML itself stays for the other tiles.
        EXPECT_EQ(copy(folder.path(), tile.c_str(), BString(String(copied.c_str()))), S_OK);
        EXPECT_EQ(latitude(copied.c_str()), "7");
        EXPECT_EQ(rename(folder.path(), tile.c_str(), BString(String(renamed.c_str()))), S_OK);
        EXPECT_EQ(latitude(renamed.c_str()), "7");
    }
    const Contents before = contentsOf(folder.path());  // a TIFF would get the georeferencing of the other scene
    // The name is free, as this tile was renamed in the loop, but RPC_a.XML is still there. GDAL
    // would find it by the new name and report 7 where scene b has 8.
    EXPECT_EQ(copy(folder.path(), "IMG_b_R1C1.TIF", L"IMG_a_R1C1.TIF"), E_NOTIMPL);
    EXPECT_EQ(rename(folder.path(), "IMG_b_R1C1.TIF", L"IMG_a_R1C1.TIF"), E_NOTIMPL);
    EXPECT_EQ(contentsOf(folder.path()), before);

    write(folder / "IMG_b_R1C1.TIF.aux.xml", "<PAMDataset><Metadata><MDI key=\"title\">heights</MDI></Metadata></PAMDataset>");
    const Contents described = contentsOf(folder.path());
    rlimit old;
    getrlimit(RLIMIT_FSIZE, &old);
    // A write beyond the size limit raises SIGXFSZ, which ends the process by default. With the
    // signal ignored, the write fails instead, much as on a full disk.
    const auto previous = std::signal(SIGXFSZ, SIG_IGN);
    // Only the soft limit drops to 300 bytes. The hard limit is kept, because a process without
    // privileges could not raise it again.
    const rlimit full{300, old.rlim_max};
    setrlimit(RLIMIT_FSIZE, &full);
    const HRESULT renamed = rename(folder.path(), "IMG_b_R1C1.TIF", L"b.TIF");
    // The limit is lifted before the first check, as it would also cut off files that the test
    // program writes, and before the signal gets its old handler back.
    setrlimit(RLIMIT_FSIZE, &old);
    std::signal(SIGXFSZ, previous);
    EXPECT_EQ(renamed, STG_E_MEDIUMFULL);
    // The tile must still have its old name, and its .aux.xml the old text, although the new
    // polynomials could not be written.
    EXPECT_EQ(contentsOf(folder.path()), described);

    // copy.TIF had the polynomials of scene a. They must be replaced with the pixels, so 7 turns
    // into 8.
    check(query<IDatasetReplacement>(openDataset(folder / "IMG_b_R1C1.TIF"))->Replace(L"copy.TIF"_bstr));
    EXPECT_EQ(latitude("copy.TIF"), "8");
}

// A VRT may describe raw pixels, by a path relative to its folder.
TEST(RasterFiles, ShowNoZerosFarFromTheirPixels) {
    const TemporaryFolder folder;
    write(folder / "a.raw", "\7\7\7\7");
    write(folder / "near/a.raw", "\7\7\7\7");
    write(folder / "a.vrt", "<VRTDataset rasterXSize='2' rasterYSize='2'><VRTRasterBand dataType='Byte' subClass='VRTRawRasterBand'>"
                            "<SourceFilename>a.raw</SourceFilename></VRTRasterBand></VRTDataset>");
    fs::create_directory(folder / "far");
    // The source path in the copy is resolved from the folder of the copy. The root and "near"
    // have an a.raw there, and "far" has none, so the copy would show zeros and is refused.
    for (const auto& [subfolder, result] : {std::pair("", S_OK), {"near", S_OK}, {"far", HRESULT(0x80048018)}}) {
        ComPtr<IDataset> copy;
        EXPECT_EQ(query<IDataset>(openDataset(folder / "a.vrt"))->Copy(L"b.vrt"_bstr, openFolder(folder / subfolder).get(), &copy), result);
        // The pixels are compared only where a copy is expected.
        EXPECT_TRUE(result != S_OK || pixels(openDataset(folder / subfolder / "b.vrt").get()) == sevens) << subfolder;
    }
    EXPECT_TRUE(fs::is_empty(folder / "far"));
}

// Less can be read of this system file than its size says, as from a failing disk.
TEST(RasterFiles, AreNotCopiedInPart) {
    const TemporaryFolder folder;
    make(folder / "a.tif", "GTiff");
    // By its name, the link is a side-car of a.tif, so it is copied along with it. When that comes
    // up short, the copy of the image must be removed too.
    fs::create_symlink("/sys/devices/system/cpu/online", folder / "a.tif.xml");
    const Contents before = contentsOf(folder.path());
    EXPECT_EQ(copy(folder.path(), "a.tif", L"b.tif"), STG_E_WRITEFAULT);
    EXPECT_EQ(contentsOf(folder.path()), before);
}

TEST(RasterFiles, HaveNewNamesOnlyWhenTheyFindEachOther) {
    const struct {
        const char *name, *driver, *option;
        const wchar_t* newName;
        HRESULT result;
    } cases[] = {{"a.ers", "ERS", "", L"b.ers", S_OK},
                 {"a.rst", "RST", "", L"b.rst", S_OK},
                 {"a.xml", "PDS4", "", L"b.xml", E_NOTIMPL},
                 {"a.pix", "PCIDSK", "INTERLEAVING=FILE", L"b.pix", E_NOTIMPL},
                 {"hdr.adf", nullptr, "", L"b.adf", E_NOTIMPL},
                 {"a.ers", "ERS", "", L"b", DATASET_E_EXISTS}};  // header and pixels cannot both have this name
    for (const auto& [name, driver, option, newName, result] : cases) {
        const TemporaryFolder folder;
        if (driver) make(folder / name, driver, 7, option);
        else makeGrid(folder.path());
        const Contents before = contentsOf(folder.path());
        EXPECT_EQ(copy(folder.path(), name, newName), result) << name;
        // With the original deleted, the copy shows whether it finds its own files instead of
        // those of the source. Renaming it back must restore the first snapshot byte for byte,
        // including names inside headers.
        if (result == S_OK) {
            const std::string copied = String(newName).ToUtf8();
            EXPECT_EQ(openIn(folder.path(), name)->Delete(), S_OK) << name;
            EXPECT_EQ(pixels(openDataset(folder / copied).get()), sevens) << name;
            EXPECT_EQ(rename(folder.path(), copied.c_str(), BString(String(name))), S_OK) << name;
        }
        else EXPECT_EQ(rename(folder.path(), name, newName), result) << name;
        // Holds for both outcomes: after the round trip, and after a refusal that may not leave
        // partial results.
        EXPECT_EQ(contentsOf(folder.path()), before) << name;
        EXPECT_EQ(pixels(openDataset(folder / name).get()), sevens) << name;
    }
}

// "a.dat" and "a" would have the same header.
TEST(RasterFiles, SurviveNamesThatOnlyLackTheirEnding) {
    // `copied` and `renamed` differ because a copy needs both sets of files at once, while after a
    // rename the old set is gone: the header of a.dat can simply serve "a".
    const struct { const char *name, *driver, *option; HRESULT copied, renamed = S_OK;
    } cases[] = {{"a.img", "HFA", "", S_OK},
                 {"a.img", "HFA", "USE_SPILL=YES", DATASET_E_EXISTS},
                 {"a.dat", "ENVI", "", DATASET_E_EXISTS},
                 {"a.mrf", "MRF", "", DATASET_E_EXISTS, E_NOTIMPL}};  // GDAL finds the others by its extension
    for (const auto& [name, driver, option, copied, renamed] : cases) {
        const TemporaryFolder folder;
        make(folder / name, driver, 7, option);
        const Contents before = contentsOf(folder.path());
        EXPECT_EQ(copy(folder.path(), name, L"a"), copied) << name;
        // Deleting "a" must not take files of a.img, which has the same stem.
        if (copied == S_OK) check(openIn(folder.path(), "a")->Delete());
        EXPECT_EQ(contentsOf(folder.path()), before) << name;
        EXPECT_EQ(rename(folder.path(), name, L"a"), renamed) << name;
        EXPECT_EQ(pixels(openDataset(folder / (renamed == S_OK ? "a" : name)).get()), sevens) << name;
    }
    // Now the files in the way belong to other rasters: the header of a.dat and the second file of
    // a.img, which contains its pixels.
    const TemporaryFolder folder;
    for (const char* name : {"a.dat", "b.dat"}) make(folder / name, "ENVI");
    make(folder / "a.img", "HFA", 7, "USE_SPILL=YES");
    EXPECT_EQ(copy(folder.path(), "b.dat", L"a"), DATASET_E_EXISTS);
    ComPtr<IDataset> saved;
    EXPECT_EQ(query<ISaveAs>(makeRaster())->SaveAs(L"a"_bstr, openFolder(folder.path()).get(), L"IMAGINE Image"_bstr, &saved),
              DATASET_E_EXISTS);
    EXPECT_EQ(pixels(openDataset(folder / "a.img").get()), sevens);
}

// "b.hdr" would be that of "b", and is that of b.bil.
TEST(RasterFiles, TakeNoHeaderFromOthers) {
    const TemporaryFolder folder;
    make(folder / "scene", "ENVI");
    make(folder / "b.bil", "EHdr", 9);
    const Contents before = contentsOf(folder.path());
    // Renaming is refused here as well. The header in the way belongs to b.bil, not to the raster
    // that is renamed.
    EXPECT_EQ(copy(folder.path(), "scene", L"b"), DATASET_E_EXISTS);
    EXPECT_EQ(rename(folder.path(), "scene", L"b"), DATASET_E_EXISTS);
    EXPECT_EQ(contentsOf(folder.path()), before);
}

// Large ones store their pixels in a second file. They contain its name, and that of their levels.
TEST(RasterFiles, OfImaginePicturesShowTheirOwnPixels) {
    for (const char* option : {"USE_SPILL=YES", "USE_SPILL=NO"}) {
        const TemporaryFolder folder;
        // Replaces source.tif and a.img by pictures of one value and adds a level of half the
        // size. The files are complete when the lambda returns, since that closes the dataset.
        const auto make = [&](int value) {
            testing_support::makeFile(folder / "source.tif", {.columns = 200, .rows = 200, .value = [=](auto...) { return value; }});
            const CPLErrorHandlerPusher quiet(CPLQuietErrorHandler);
            CPLStringList options;
            options.AddString(option);
            const GDALDatasetUniquePtr source(GDALDataset::Open((folder / "source.tif").c_str()));
            GDALDatasetUniquePtr copy(GetGDALDriverManager()->GetDriverByName("HFA")->CreateCopy((folder / "a.img").c_str(), source.get(),
                                                                                                 FALSE, options.List(), nullptr, nullptr));
            const int half = 2;
            copy->BuildOverviews("NEAREST", 1, &half, 0, nullptr, nullptr, nullptr);
        };
        const auto firstPixels = [&](const char* name) {  // of the picture and its level
            const GDALDatasetUniquePtr file(GDALDataset::Open((folder / name).c_str()));
            uint8_t all = 0, half = 0;
            EXPECT_EQ(file->GetRasterBand(1)->RasterIO(GF_Read, 0, 0, 1, 1, &all, 1, 1, GDT_Byte, 0, 0, nullptr), CE_None);
            EXPECT_EQ(file->GetRasterBand(1)->GetOverview(0)->RasterIO(GF_Read, 0, 0, 1, 1, &half, 1, 1, GDT_Byte, 0, 0, nullptr), CE_None);
            return std::to_string(all) + " " + std::to_string(half);
        };
        make(5);
        // The new name is longer than the old one, so it does not fit into the place of the name
        // that the file contains.
        ASSERT_EQ(copy(folder.path(), "a.img", L"a longer name.img"), S_OK);
        // If the copy still named the files of a.img, these values would end up there, and a.img
        // would no longer show 5.
        writePixels(openDataset(folder / "a longer name.img").get(), {.columns = 200, .rows = 200, .value = [](auto...) { return 9; }});
        EXPECT_EQ(firstPixels("a longer name.img"), "9 9") << option;
        EXPECT_EQ(firstPixels("a.img"), "5 5") << option;

        ASSERT_EQ(rename(folder.path(), "a.img", L"b.img"), S_OK);
        // Creates new files under the old names. If b.img still referred to them, it would show 8.
        make(8);
        EXPECT_EQ(firstPixels("b.img"), "5 5") << option;

        // c.img still contains the names of the files of b.img, as a plain copy does not adapt
        // them. Copying and renaming have to cope with names that do not match that of the
        // picture.
        fs::copy(folder / "b.img", folder / "c.img");  // by hand
        if (fs::exists(folder / "b.ige")) fs::copy(folder / "b.ige", folder / "c.ige");
        EXPECT_EQ(copy(folder.path(), "c.img", L"d.img"), S_OK) << option;
        EXPECT_EQ(rename(folder.path(), "c.img", L"e.img"), S_OK) << option;
        // Each picture gives "5 5", for itself and its level, and the two texts are joined without
        // a space.
        EXPECT_EQ(firstPixels("d.img") + firstPixels("e.img"), "5 55 5") << option;
    }
}

}
