// Files whose content makes GDAL open other files.
#include <atomic>
#include <chrono>
#include <cstring>
#include <ctime>
#include <fstream>
#include <set>
#include <sstream>
#include <thread>
#include <sys/resource.h>
#include <sys/stat.h>
#include <gdal_priv.h>
#include <gmock/gmock.h>
#include <ogrsf_frmts.h>
#define H5_USE_110_API
#include <hdf5.h>
#include <sqlite3.h>
#include "Modules/testing/testing.h"
#include "pixelops/statistics.h"

inline namespace tessarin {

using namespace testing_support;
using testing::HasSubstr;
using testing::Not;
namespace fs = std::filesystem;

namespace {

void write(const fs::path& path, const std::string& text) {
    fs::create_directories(path.parent_path());
    std::ofstream(path, std::ios::binary) << text;
}

std::string read(const fs::path& path) {
    std::ostringstream text;
    text << std::ifstream(path, std::ios::binary).rdbuf();
    return text.str();
}

// The pixels of all bands as letters; "" if the file does not open.
std::string letters(const fs::path& path) {
    ComPtr<IRasterDatasetInit> dataset;
    check(HxCreateInstance(CLSID_GdalRasterDataset, dataset));
    if (FAILED(dataset->Open(nullptr, BString(String(path.c_str()))))) return "";
    std::string text;
    try {
        for (const double value : readPixels(fullRaster(query<IRasterDataset>(dataset).get()).get())) text += char(value);
    } catch (const ComError&) { text += "?"; }
    return text;
}

// The same, plus the content of a converted copy and the lowest value of the statistics.
std::string everythingOf(const fs::path& path) {
    std::string text = letters(path);
    const TemporaryFolder target;
    try {
        const auto dataset = openDataset(path);
        ComPtr<IArray> statistics, histograms;
        ComputeStatsHistogram(query<IUnknown>(dataset).get(), &statistics, &histograms);
        ComPtr<IDataset> copy, converted;
        dataset->Copy(L"copy"_bstr, openFolder(target.path()).get(), &copy);
        query<ISaveAs>(fullRaster(dataset.get()))->SaveAs(L"b.tif"_bstr, openFolder(target.path()).get(), L"TIFF"_bstr, &converted);
        converted.reset();
        text += read(target / "b.tif");
        ComPtr<IRasterStatistics> first;
        ComPtr<IUnknown> element;
        double lowest = 0;
        if (statistics && statistics->get_Element(0, &element) == S_OK && (first = query<IRasterStatistics>(element))
            && first->get_Minimum(&lowest) == S_OK)
            text += char(lowest);
    } catch (const ComError&) {}
    return text;
}

// Its pixels at half the size, which are read from its levels. Then it is given new levels, edited and deleted, as by a user.
std::string levelsAndEndOf(const fs::path& path) {
    std::string text;
    try {
        ComPtr<IRasterDataset> dataset;
        const auto workspace = query<IRasterWorkspace>(openFolder(path.parent_path()));
        check(workspace->OpenRasterDataset(BString(String(path.filename().c_str())), &dataset));
        const auto raster = fullRaster(dataset.get()), half = fullRaster(dataset.get());
        int32_t columns = 0, rows = 0, bands = 0;
        const auto size = query<IRasterProps>(half);
        size->get_Width(&columns), size->get_Height(&rows), query<IRasterBandCollection>(half)->get_Count(&bands);
        size->put_Width(std::max(columns / 2, 1)), size->put_Height(std::max(rows / 2, 1));
        for (const double value : readPixels(half.get())) text += char(value);
        const auto pyramid = query<IRasterPyramid3>(dataset);
        pyramid->BuildPyramid(2, rstResampleNearest);
        const auto edit = makeBlock(bands, 1, 1, rstPixelU8, std::vector<double>(size_t(bands), 'x'));
        query<IRasterEdit>(raster)->Write(makePnt(0, 0).get(), edit.get());
        query<IRasterDataset3>(dataset)->RefreshRasterBlocks();
        pyramid->BuildPyramid(0, rstResampleNearest);
        query<IDataset>(dataset)->Delete();
    } catch (const ComError&) {}
    return text;
}

// Names and contents of all files below a folder.
std::string contentsOf(const fs::path& folder) {
    std::set<std::string> files;
    for (const auto& entry : fs::recursive_directory_iterator(folder))
        files.insert(entry.path().string() + "\n" + (entry.is_regular_file() ? read(entry.path()) : ""));
    std::string text;
    for (const std::string& file : files) text += file + "\n";
    return text;
}

std::string escaped(std::string text) {
    for (const auto& [sign, name] : {std::pair("&", "&amp;"), {"<", "&lt;"}})
        for (size_t at = 0; (at = text.find(sign, at)) != text.npos; ++at) text.replace(at, 1, name);
    return text;
}
std::string withLevelsIn(const std::string& file) {  // a side-car
    return "<PAMDataset><Metadata domain='OVERVIEWS'><MDI key='OVERVIEW_FILE'>" + escaped(file) + "</MDI></Metadata></PAMDataset>";
}
std::string tiffWithLevelsIn(const std::string& file) {
    const TemporaryFolder folder;
    makeFile(folder / "a.tif", {.columns = 60, .rows = 60});
    const GDALDatasetUniquePtr image(GDALDataset::Open((folder / "a.tif").c_str(), GDAL_OF_RASTER | GDAL_OF_UPDATE));
    image->SetMetadataItem("OVERVIEW_FILE", file.c_str(), "OVERVIEWS");
    image->FlushCache(false);
    return read(folder / "a.tif");
}
std::string dimap(const std::string& file) {
    return "<Dimap_Document><Raster_Dimensions><NCOLS>6</NCOLS><NROWS>1</NROWS><NBANDS>1</NBANDS></Raster_Dimensions>"
           "<Data_Access><Data_File><DATA_FILE_PATH href='" + file + "'/></Data_File></Data_Access></Dimap_Document>";
}
std::string tiles(const std::string& left, const std::string& right) {  // of three pixels each
    return "<Dimap_Document><Metadata_Identification><METADATA_FORMAT version='2.0'/></Metadata_Identification><Raster_Data>"
           "<Raster_Dimensions><NROWS>1</NROWS><NCOLS>6</NCOLS><NBANDS>1</NBANDS><Tile_Set><NTILES>2</NTILES>"
           "<Regular_Tiling><NTILES_SIZE nrows='1' ncols='3'/><NTILES_COUNT ntiles_R='1' ntiles_C='2'/></Regular_Tiling></Tile_Set>"
           "</Raster_Dimensions><Data_Access><Data_Files>"
           "<Data_File tile_R='1' tile_C='1'><DATA_FILE_PATH href='" + left + "'/></Data_File>"
           "<Data_File tile_R='1' tile_C='2'><DATA_FILE_PATH href='" + right + "'/></Data_File></Data_Files></Data_Access>"
           "<Raster_Encoding><DATA_TYPE>INTEGER</DATA_TYPE><NBITS>8</NBITS><SIGN>UNSIGNED</SIGN></Raster_Encoding></Raster_Data>"
           "</Dimap_Document>";
}
std::string mosaicWithOptions(const std::string& source, const std::string& options) {  // of six pixels
    return "<VRTDataset rasterXSize='6' rasterYSize='1'><VRTRasterBand dataType='Byte' band='1'><SimpleSource><SourceFilename>" + escaped(source)
           + "</SourceFilename><OpenOptions>" + options + "</OpenOptions></SimpleSource></VRTRasterBand></VRTDataset>";
}
std::string rawVrt(const std::string& file, bool isBesides = true) {
    return "<VRTDataset rasterXSize='6' rasterYSize='1'><VRTRasterBand dataType='Byte' band='1' subClass='VRTRawRasterBand'><SourceFilename relativeToVRT='"
         + std::string(file[0] == '/' || !isBesides ? "0" : "1") + "'>" + file + "</SourceFilename><ImageOffset>0</ImageOffset><PixelOffset>1</PixelOffset><LineOffset>6</LineOffset>"
         "</VRTRasterBand></VRTDataset>";
}
std::string mosaic(const std::string& file, const char* columns = "6") {
    return std::string("<VRTDataset rasterXSize='") + columns
           + "' rasterYSize='1'><VRTRasterBand dataType='Byte' band='1'><SimpleSource><SourceFilename relativeToVRT='1'>" + file
           + "</SourceFilename></SimpleSource></VRTRasterBand></VRTDataset>";
}
std::string mrf(const std::string& source, const std::string& files, const char* compression = "PNG") {
    return "<MRF_META><CachedSource><Source>" + source
           + "</Source></CachedSource><Raster><Size x=\"3\" y=\"1\" c=\"1\"/><PageSize x=\"3\" y=\"1\" c=\"1\"/><Compression>"
           + compression + "</Compression>" + files + "</Raster></MRF_META>";
}
std::string isis(const std::string& file) {
    return "Object = IsisCube\n  Object = Core\n    ^Core = " + file + "\n    StartByte = 1\n    Format = BandSequential\n    Group = Dimensions\n      Samples = 6\n      Lines = 1\n"
           "      Bands = 1\n    End_Group\n    Group = Pixels\n      Type = UnsignedByte\n      ByteOrder = Lsb\n      Base = 0.0\n      Multiplier = 1.0\n    End_Group\n  End_Object\nEnd_Object\nEnd\n";
}
std::string ers(const std::string& file) {
    return "DatasetHeader Begin\n\tVersion = \"6.0\"\n\tDataFile = \"" + file + "\"\n\tDataSetType = ERStorage\n\tDataType = Raster\n\tByteOrder = LSBFirst\n\tRasterInfo Begin\n"
           "\t\tCellType = Unsigned8BitInteger\n\t\tNrOfLines = 1\n\t\tNrOfCellsPerLine = 6\n\t\tNrOfBands = 1\n\tRasterInfo End\nDatasetHeader End\n";
}
std::string zarr(const std::string& file) {  // in parts of other files
    return R"({".zgroup": "{\"zarr_format\": 2}", "x/.zattrs": "{\"_ARRAY_DIMENSIONS\": [\"y\", \"x\"]}", "x/.zarray": "{\"chunks\": [1, 6],)"
           R"( \"compressor\": null, \"dtype\": \"|u1\", \"fill_value\": 0, \"filters\": null, \"order\": \"C\", \"shape\": [1, 6],)"
           R"( \"zarr_format\": 2}", "x/0.0": [")" + file + R"(", 0, 6]})";
}

// Six pixels that are in another file, or in the dataset "x" of another such file.
std::string hdf5(const std::string& file, bool isDataset = false, std::initializer_list<const char*> images = {"x"}) {
    const TemporaryFolder folder;
    const hsize_t size[] = {1, 6};
    const hid_t newFile = H5Fcreate((folder / "a.h5").c_str(), H5F_ACC_TRUNC, H5P_DEFAULT, H5P_DEFAULT);
    const hid_t space = H5Screate_simple(2, size, nullptr), plan = H5Pcreate(H5P_DATASET_CREATE);
    if (isDataset) H5Pset_virtual(plan, space, file.c_str(), "x", space);
    else H5Pset_external(plan, file.c_str(), 0, 6);
    for (const char* name : images) H5Dclose(H5Dcreate2(newFile, name, H5T_NATIVE_UCHAR, space, H5P_DEFAULT, plan, H5P_DEFAULT));
    H5Pclose(plan), H5Sclose(space), H5Fclose(newFile);
    return read(folder / "a.h5");
}
GDALDriver* findDriver(const char* name) {  // GDAL's own search fails for "MBTiles" in a Turkish locale
    for (int i = 0; i < GetGDALDriverManager()->GetDriverCount(); ++i)
        if (std::strcmp(GetGDALDriverManager()->GetDriver(i)->GetDescription(), name) == 0) return GetGDALDriverManager()->GetDriver(i);
    return nullptr;
}
std::string madeBy(const char* driverName, const char* name, const char* option = nullptr) {
    const TemporaryFolder folder;
    letters(folder.path());  // registers the drivers
    GDALDriver* driver = GetGDALDriverManager()->GetDriverByName(driverName);
    char* options[] = {const_cast<char*>(option), nullptr};
    GDALDataset* file = driver ? driver->Create((folder / name).c_str(), 6, 1, 1, GDT_Byte, options) : nullptr;
    if (!file) return "";
    file->GetRasterBand(1)->Fill(1);
    GDALClose(file);
    return read(folder / name);
}
std::string tileIndex(const std::string& picture) {
    const TemporaryFolder folder;
    GDALDriver* const driver = findDriver("GPKG");
    if (!driver) return "";
    const GDALDatasetUniquePtr newFile(driver->Create((folder / "a.gpkg").c_str(), 0, 0, 0, GDT_Unknown, nullptr));
    OGRLayer* const layer = newFile->CreateLayer("a", OGRSpatialReference::GetWGS84SRS(), wkbPolygon);
    OGRFieldDefn location("location", OFTString);
    layer->CreateField(&location);
    for (const auto& [item, value] : {std::pair("RESX", "1"), {"RESY", "1"}, {"BAND_COUNT", "1"}, {"DATA_TYPE", "Byte"}})
        layer->SetMetadataItem(item, value);  // so that the image need not be opened for them
    OGRFeature feature(layer->GetLayerDefn());
    feature.SetField(0, picture.c_str());
    OGRGeometry* polygon = nullptr;
    OGRGeometryFactory::createFromWkt("POLYGON ((0 0, 0 30, 30 30, 30 0, 0 0))", nullptr, &polygon);
    feature.SetGeometryDirectly(polygon);
    EXPECT_EQ(layer->CreateFeature(&feature), OGRERR_NONE);
    newFile->FlushCache(true);
    return read(folder / "a.gpkg");
}
std::string pcidsk(const std::string& file) {
    std::string text = madeBy("PCIDSK", "a.pix", "INTERLEAVING=FILE");
    if (const size_t name = text.find("a.001"); name != text.npos) text.replace(name, 64, file + std::string(64 - file.size(), ' '));
    return text;
}
std::string imagine(std::string letters, const fs::path& pixels) {  // pixels: their path, of 16 characters relative to the image
    const TemporaryFolder folder;
    char option[] = "USE_SPILL=YES", *options[] = {option, nullptr};
    GDALDriver* const driver = GetGDALDriverManager()->GetDriverByName("HFA");
    GDALDataset* file = driver->Create((folder / "sixteen-long.img").c_str(), 6, 1, 1, GDT_Byte, options);
    EXPECT_EQ(file->GetRasterBand(1)->RasterIO(GF_Write, 0, 0, 6, 1, letters.data(), 6, 1, GDT_Byte, 0, 0, nullptr), CE_None);
    GDALClose(file);
    fs::copy_file(folder / "sixteen-long.ige", pixels);
    std::string text = read(folder / "sixteen-long.img");
    return text.replace(text.find("sixteen-long.ige"), 16, "../" + (pixels.parent_path().filename() / pixels.filename()).string());
}
std::string number(size_t value, int bytes) {  // big-endian
    std::string big;
    while (bytes-- > 0) big += char(value >> 8 * bytes);
    return big;
}
std::string hdf4(const std::string& file) {
    std::string text = madeBy("HDF4Image", "a.hdf");
    // Turns the entry of the pixels into one that refers to a file.
    const std::string other = number(2, 2) + number(6, 4) + number(0, 4) + number(file.size(), 4) + file;
    for (size_t entry = 10; entry + 12 <= text.size() && entry < 3000; entry += 12)
        if (text.compare(entry, 2, number(702, 2)) == 0) {
            text.replace(entry, 2, number(702 | 0x4000, 2));
            text.replace(entry + 4, 8, number(text.size(), 4) + number(other.size(), 4));
        }
    return text + other;
}

// One more table of 256 x 256 pixels in a GeoPackage.
void makePackage(const fs::path& path, const char* table, char letter) {
    const TemporaryFolder folder;
    makeFile(folder / "a.tif", {.columns = 256, .rows = 256, .wkid = 3857, .value = [=](int32_t, int32_t, int32_t) { return letter; }});
    const GDALDatasetUniquePtr source(GDALDataset::Open((folder / "a.tif").c_str()));
    CPLStringList options;
    options.SetNameValue("RASTER_TABLE", table), options.SetNameValue("APPEND_SUBDATASET", fs::exists(path) ? "YES" : "NO");
    GDALClose(findDriver("GPKG")->CreateCopy(path.c_str(), source.get(), FALSE, options.List(), nullptr, nullptr));
}

struct GdalGuards : testing::Test {
    TemporaryFolder folder;
    const std::string secret = "secret";
    GdalGuards() {
        write(folder / "private/key", secret);
        write(folder / "private/.profile", "safe\n");
        for (const char* subfolder : {"in", "other"}) fs::create_directory(folder / subfolder);
        makeFile(folder / "in/source.tif", {.columns = 3, .rows = 1, .values = {'r', 'm', ';'}});
        makeFile(folder / "other/plain.tif", {.columns = 6, .rows = 1, .values = {'p', 'l', 'a', 'i', 'n', '!'}});
        const auto letter = [&](int32_t column, int32_t, int32_t) { return secret[size_t(column) % 6]; };
        makeFile(folder / "private/wedding.tif", {.columns = 30, .rows = 30, .value = letter});
        write(folder / "private/settings.xml", secret);
    }
};

}

TEST_F(GdalGuards, NoPictureReachesOtherFiles) {
    const WebServer server([&](const std::string&) { return secret; });
    const std::string key = (folder / "private/key").string(), wedding = (folder / "private/wedding.tif").string();
    const std::string web = server.Address() + "/x";
    const RasterSpec plain{.columns = 60, .rows = 60, .value = [](int32_t, int32_t, int32_t) { return '.'; }};
    makeFile(folder / "private/three.tif", {.columns = 3, .rows = 1, .values = {'s', 'e', 'c'}});
    makeFile(folder / "in/0.tif", plain);
    makeFile(folder / "in/0.bmp", plain, L"BMP");
    const std::string picture = read(folder / "in/0.tif"), bitmap = read(folder / "in/0.bmp");
    write(folder / "in/own", "inside");  // p1.h5 and p2.h5 seem to refer to this file, but refer to the key
    for (const char* name : {"n%%.h5", "b.h5"}) write(folder / "in" / name, hdf5((folder / "in/own").string()));
    for (const char* name : {"n%.h5", "below/b.h5"}) write(folder / "in" / name, hdf5(key));
    write(folder / "in/below/a.h5", hdf5("b.h5", true));
    write(folder / "in/index", std::string("\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\3", 16));
    fs::create_symlink(folder / "private/key", folder / "in/link");
    const struct { const char* name; std::string content, beside = {};
    } hostile[] = {{"a.tif", rawVrt(key)},
                   {"b.vrt", rawVrt(key)},
                   {"c.vrt", rawVrt("../private/key")},
                   {"d.vrt", rawVrt("link")},
                   {"e.lbl", isis(key)},
                   {"f.tif", isis("../private/key")},
                   {"g.ers", ers(key)},
                   {"h.tif", ers("../private/key")},
                   {"i.mrf", mrf("source.tif", "<DataFile>" + key + "</DataFile><IndexFile>index</IndexFile>", "NONE")},
                   {"j.vrt", rawVrt("/vsisubfile/0_6," + key)},
                   {"k.vrt", rawVrt(fs::relative(folder / "private/key").string(), false)},
                   {"l.vrt", rawVrt(key) + std::string(11 << 20, ' ')},
                   {"m<.tif", rawVrt(key)},
                   {"n.h5", hdf5(key)},
                   {"o0.tif", hdf5(key)},
                   {"p.nc", hdf5(key)},
                   {"p.h5", hdf5("n.h5", true)},
                   {"p1.h5", hdf5("n%%.h5", true)},
                   {"p2.h5", hdf5("below/a.h5", true)},
                   {"q.hdf", hdf4(key)},
                   {"r.tif", pcidsk("../private/key")},
                   {"s.tif", ers("../private/settings.xml")},
                   {"t.tif", dimap("../private/wedding.tif")},
                   {"1.tif", tiles("source.tif", "../private/three.tif")},
                   {"u.tif", picture, withLevelsIn("FITS:\"" + web + "(!" + (folder / "private/.profile").string() + ")\":1")},
                   {"v.tif", picture, withLevelsIn("NETCDF:\"" + web + "\":v")},
                   {"w.tif", picture, withLevelsIn("/vsicurl/" + web)},
                   {"x.tif", picture, withLevelsIn(wedding)},
                   {"y.bmp", bitmap, withLevelsIn(wedding)},
                   {"z.tif", tiffWithLevelsIn(wedding)},
                   {"0.tif", mrf((folder / "private/three.tif").string(), "")},
                   {"2.img", imagine(secret, folder / "private/a.ige")},
                   {"3.json", zarr(key)},
                   {"4.json", R"({"type": "gdal_streamed_alg", "command_line": "gdal raster convert --output-format stream )" + wedding + R"( a"})"},
                   {"5.gti.gpkg", tileIndex(wedding)}};
    const std::string before = contentsOf(folder / "private") + contentsOf(folder / "other");
    for (const auto& [name, content, beside] : hostile)
        for (const char* opened : {name, "around.vrt", "picture.tif"}) {
            write(folder / "in" / name, content);
            if (!beside.empty()) write(folder / "in" / (std::string(name) + ".aux.xml"), beside);
            write(folder / "in/around.vrt", mosaic(name));
            write(folder / "in/w_extended.json", "{\"collect\": {\"image\": {}}}");  // makes w.tif a radar product
            write(folder / "in/picture.tif", picture);
            write(folder / "in/picture.tif.aux.xml", withLevelsIn(std::string(":::BASE:::") + name));
            std::string shown = everythingOf(folder / "in" / opened);
            shown += levelsAndEndOf(folder / "in" / opened);
            EXPECT_EQ(shown.find("sec"), std::string::npos) << name << " through " << opened;
            EXPECT_EQ(contentsOf(folder / "private") + contentsOf(folder / "other"), before) << name << " through " << opened;
            EXPECT_EQ(server.Requests().size(), 0u) << name << " through " << opened;
        }
    for (const char* before : {"", " ", "x"}) EXPECT_EQ(letters(before + rawVrt(key)), "");
}

TEST_F(GdalGuards, NoPictureWritesOtherFiles) {
    const std::string source = (folder / "in/source.tif").string();
    for (const char* name : {"photo.tif", "photo.mrf"})
        for (const char* file : {"../private/.profile", "../private/new"}) {
            write(folder / "in" / name, mrf(source, std::string("<DataFile>") + file + "</DataFile><IndexFile>index</IndexFile>"));
            write(folder / "in/around.vrt", mosaic(name, "3"));
            EXPECT_EQ(letters(folder / "in" / name), "rm;");
            EXPECT_EQ(letters(folder / "in/around.vrt"), "rm;");
            EXPECT_EQ(letters(mrf(source, "<DataFile>" + (folder / "private/.profile").string() + "</DataFile>")), "rm;");
        }
    EXPECT_EQ(read(folder / "private/.profile"), "safe\n");
    EXPECT_FALSE(fs::exists(folder / "private/new"));
}

TEST_F(GdalGuards, OnlyDescriptionsOfServicesFetch) {
    const std::string tile = read(folder / "other/plain.tif");
    const WebServer server([&](const std::string&) { return tile; });
    const std::string wms = "<GDAL_WMS><Service name='TMS'><ServerUrl>" + server.Address() + "/${z}</ServerUrl></Service><DataWindow><UpperLeftX>0</UpperLeftX><UpperLeftY>1</UpperLeftY>"
        "<LowerRightX>6</LowerRightX><LowerRightY>0</LowerRightY><SizeX>6</SizeX><SizeY>1</SizeY><TileLevel>0</TileLevel></DataWindow><BlockSizeX>6</BlockSizeX><BlockSizeY>1</BlockSizeY>"
        "<BandsCount>1</BandsCount><ZeroBlockHttpCodes>404</ZeroBlockHttpCodes><Cache><Path>" + (folder / "private/web").string() + "</Path><Extension>.php</Extension></Cache></GDAL_WMS>";
    const std::string far = "/vsicurl/" + server.Address() + "/a.tif";
    const struct {
        const char* name;
        std::string content;
    } hostile[] = {{"a.tif", wms}, {"b.png", mosaic(far)}, {"c.tif", mrf(far, "")}, {"d.tif", ers(far)}};
    for (const auto& [name, content] : hostile) {
        write(folder / "in" / name, content);
        letters(folder / "in" / name);
        EXPECT_EQ(server.Requests().size(), 0u) << name;
    }
    fs::copy_file(folder / "other/plain.tif", folder / "in/picture.tif");
    for (const std::string& overview : {far, wms}) {
        std::string escaped;
        for (const char letter : overview) escaped += letter == '<' ? "&lt;" : std::string(1, letter);
        write(folder / "in/picture.tif.aux.xml",
              "<PAMDataset><Metadata domain='OVERVIEWS'><MDI key='OVERVIEW_FILE'>" + escaped + "</MDI></Metadata></PAMDataset>");
        EXPECT_EQ(letters(folder / "in/picture.tif"), "plain!");
    }
    EXPECT_EQ(server.Requests().size(), 0u);
    write(folder / "in/service.wms", wms);
    CPLSetConfigOption("GDAL_DEFAULT_WMS_CACHE_PATH", (folder / "cache").c_str());
    EXPECT_EQ(letters(folder / "in/service.wms"), "plain!");
    EXPECT_GT(server.Requests().size(), 0u);
    EXPECT_FALSE(fs::exists(folder / "private/web"));
    EXPECT_TRUE(fs::exists(folder / "cache"));
    CPLSetConfigOption("GDAL_DEFAULT_WMS_CACHE_PATH", nullptr);
}

// GDAL does more for some sources than read them, partly when it only checks whether they exist.
TEST_F(GdalGuards, SourcesOfAMosaicDoNothingButShow) {
    const std::string picture = read(folder / "other/plain.tif"), root = folder.path().string(), temporary = root + ".key";
    const WebServer server([&](const std::string& request) { return request.find(".tif ") == request.npos ? "no picture" : picture; });
    const std::string web = server.Address(), memory = CPLSPrintf("%p", secret.data());
    makePackage(folder / "in/a.gpkg", "a", 'p');
    write(folder / "private/headers", "X-Key: secret");
    write(folder / "in/list", "<VSISparseFile><SubfileRegion><Filename>" + root + "/private/wedding.tif</Filename>"
                              "<DestinationOffset>0</DestinationOffset><SourceOffset>0</SourceOffset><RegionLength>2000</RegionLength>"
                              "</SubfileRegion></VSISparseFile>");
    write(folder / "in/root.vrt", rawVrt("key"));
    write(temporary, "mine");
    CPLSetConfigOption("NGW_USERPWD", "me:secret");
    CPLSetConfigOption("GDAL_DAAS_ACCESS_TOKEN", "secret");
    const struct { std::string source, options = {}; bool isLogin = false; } hostile[] = {
        {"/vsicurl?header_file=" + root + "/private/headers&url=" + web + "/a.tif"},
        {"/vsicurl/Header%5Ffile=" + root + "/private/headers&url=" + web + "/b.tif"},
        {"/vsizip//vsicurl?proxy=" + web + "&url=http://127.0.0.1:1/a.zip/a.tif"},
        {"/vsisparse/" + root + "/in/list"},
        {"MEM:::DATAPOINTER=" + memory + ",PIXELS=6,LINES=1"},
        {web + "/" + fs::path(temporary).filename().string()},
        {"NGW:" + web + "/resource/1", "", true},
        {"DAAS:" + web + "/a", "", true},
        {root + "/in/a.gpkg", "<OOI key='PRELUDE_STATEMENTS'>VACUUM INTO '" + root + "/private/new'</OOI>"},
        {root + "/in/root.vrt", "<OOI key='ROOT_PATH'>" + root + "/private</OOI>"},
        {"WCS:" + web + "/?version=1.0.0&coverage=a", "<OOI key='CACHE'>" + root + "/private</OOI><OOI key='CLEAR_CACHE'>YES</OOI>"}};
    size_t requests = 0;
    for (const auto& [source, options, isLogin] : hostile) {
        const std::string before = contentsOf(folder / "private");
        write(folder / "in/around.vrt", mosaicWithOptions(source, options));
        const std::string shown = letters(folder / "in/around.vrt") + (isLogin ? "" : letters(source));  // files of functions name any
        EXPECT_EQ(shown.find("sec"), std::string::npos) << source;
        EXPECT_TRUE(contentsOf(folder / "private") == before) << source;
        EXPECT_EQ(read(temporary), "mine") << source;
        std::string asked;
        for (const auto all = server.Requests(); requests < all.size(); ++requests) asked += all[requests];
        for (const char* leak : {"secret", "Authorization", "127.0.0.1:1/"}) EXPECT_EQ(asked.find(leak), asked.npos) << source << leak;
    }
    fs::remove(temporary);
    CPLSetConfigOption("NGW_USERPWD", nullptr);
    CPLSetConfigOption("GDAL_DAAS_ACCESS_TOKEN", nullptr);
}

// GDAL reads a large one in threads of its own.
TEST_F(GdalGuards, SourcesOfALargeMosaicSendNoFiles) {
    const WebServer server;
    write(folder / "private/headers", "X-Key: secret");
    const std::string address = "/vsicurl?header_file=" + (folder / "private/headers").string() + "&url=" + server.Address() + "/";
    std::string parts, items;
    for (const std::string left : {"0", "1000"})
        parts += "<SimpleSource><SourceFilename>" + CPLString(address).replaceAll("&", "&amp;") + left
                 + "</SourceFilename><SourceProperties RasterXSize='1000' RasterYSize='1000' DataType='Byte' BlockXSize='1000' BlockYSize='1'/>"
                   "<SrcRect xOff='0' yOff='0' xSize='1000' ySize='1000'/><DstRect xOff='" + left
                 + "' yOff='0' xSize='1000' ySize='1000'/></SimpleSource>";
    const std::string around = "<SimpleSource><SourceFilename relativeToVRT='1'>large.vrt</SourceFilename><OpenOptions>"
                               "<OOI key='NUM_THREADS'>4</OOI></OpenOptions></SimpleSource>";
    for (const auto& [name, sources] : {std::pair("large.vrt", parts), {"around.vrt", around}}) {
        write(folder / "in" / name, "<VRTDataset rasterXSize='2000' rasterYSize='1000'><VRTRasterBand dataType='Byte' band='1'>" + sources
                                        + "</VRTRasterBand></VRTDataset>");
        letters(folder / "in" / name);
        EXPECT_EQ(server.Requests().size(), 0u) << name;
    }
    // Some drivers create one themselves, and check only its first image.
    for (const int number : {1, 2, 3})
        items += CPLSPrintf(R"(%s{"stac_extensions": ["https://stac-extensions.github.io/projection/v1.0.0/schema.json"], "properties": {},)"
                            R"( "assets": {"a": {"proj:epsg": 32633, "proj:transform": [1, 0, %d000, 0, -1, 0, 0, 0, 1],)"
                            R"( "proj:bbox": [%d000, -1000, %d999, 0], "href": "%s"}}})", number == 1 ? "" : ",", number, number, number,
                            (number == 1 ? (folder / "other/plain.tif").string() : address + std::to_string(number)).c_str());
    write(folder / "in/items.json", R"({"stac_version": "1.0.0", "features": [)" + items + "]}");
    letters(folder / "in/items.json");
    EXPECT_EQ(server.Requests().size(), 0u);
}

TEST_F(GdalGuards, SourcesOfAMosaicOpenByNameAndOption) {
    if (!findDriver("GPKG")) GTEST_SKIP() << "GDAL was built without GeoPackage";
    const std::string picture = read(folder / "other/plain.tif"), stars = madeBy("FITS", "a.fits");  // which opens only on disk
    const WebServer server([&](const std::string& request) {
        return request.find("/a.tif ") != request.npos ? picture : request.find(".fits ") != request.npos ? stars : std::string();
    });
    for (const char* table : {"a", "b"}) makePackage(folder / "in/a.gpkg", table, *table);
    const struct { std::string source, options, shown; } honest[] = {
        {server.Address() + "/a.tif", "", "plain!"},
        {server.Address() + "/" + folder.path().filename().string() + ".fits", "", stars.empty() ? "?" : "\1\1\1\1\1\1"},
        {"/vsicurl/" + server.Address() + "/a.tif", "", "plain!"},
        {"/vsicurl?max_retry=1&url=" + server.Address() + "/a.tif", "", "plain!"},
        {(folder / "in/a.gpkg").string(), "<OOI key='TABLE'>a</OOI>", "aaaaaa"},
        {(folder / "in/a.gpkg").string(), "<OOI key='TABLE'>b</OOI>", "bbbbbb"}};
    for (const auto& [source, options, shown] : honest) {
        write(folder / "in/around.vrt", mosaicWithOptions(source, options));
        EXPECT_EQ(letters(folder / "in/around.vrt"), shown) << source;
    }
    EXPECT_EQ(letters(server.Address() + "/a.tif"), "plain!");
}

// Averages, which no pixel has at full resolution
TEST_F(GdalGuards, MosaicsShowLevelsThatTheirPicturesGotLater) {
    const WebServer server([&](const std::string&) { return secret; });
    const auto part = [](const std::string& file, const char* left, const std::string& kind = "SimpleSource", const char* more = "") {
        return "<" + kind + "><SourceFilename relativeToVRT='1'>" + file + "</SourceFilename><SourceProperties RasterXSize='64'"
               " RasterYSize='64' DataType='Byte' BlockXSize='64' BlockYSize='64'/><SrcRect xOff='0' yOff='0' xSize='64' ySize='64'/>"
               "<DstRect xOff='" + left + "' yOff='0' xSize='64' ySize='64'/>" + more + "</" + kind + ">";
    };
    const auto stripes = [](int32_t column, int32_t, int32_t) { return column % 2 ? 2 : 4; };
    const auto picture = makeFile(folder / "in/a.tif", {.columns = 64, .rows = 64, .value = stripes});
    check(query<IRasterPyramid3>(picture)->BuildPyramid(2, rstResampleAverage));
    const char* const same = "<Kernel><Size>3</Size><Coefs>0 0 0 0 1 0 0 0 0</Coefs></Kernel>";
    const fs::path path = folder / "in/a.vrt";
    for (const auto& [first, expected] : {std::pair(part("/vsicurl/" + server.Address() + "/a.tif", "0"), 0), {part("gone.tif", "0"), 0},
                                          {part("a.tif", "0", "KernelFilteredSource", same), 0}, {part("a.tif", "0"), 2}}) {
        const std::string text = "<VRTDataset rasterXSize='192' rasterYSize='64'><VRTRasterBand dataType='Byte' band='1'>"
                                 "<NoDataValue>0</NoDataValue>" + first + part("a.tif", "128") + "</VRTRasterBand></VRTDataset>";
        write(path, text);
        int32_t levels = -1;
        query<IRasterPyramid3>(openDataset(path))->get_PyramidLevel(&levels);
        EXPECT_EQ(levels, expected) << first;
        EXPECT_EQ(read(path), text);
    }
    EXPECT_EQ(server.Requests().size(), 0u);
    const auto half = fullRaster(openDataset(path).get());
    query<IRasterProps>(half)->put_Width(96), query<IRasterProps>(half)->put_Height(32);
    EXPECT_EQ(pixels(half.get(), 30, 9, 4, 1) + " " + pixels(half.get(), 62, 9, 4, 1), "3 3 . . . . 3 3");

    std::string text = read(path);
    write(folder / "in/b.vrt", text.replace(text.find("a.tif"), 5, "b.tif"));
    openDataset(folder / "in/b.vrt");
    fs::copy(folder / "in/a.tif", folder / "in/b.tif");  // comes late
    EXPECT_EQ(pixels(fullRaster(openDataset(folder / "in/b.vrt").get()).get(), 0, 0, 2, 1), "4 2");
}

// GDAL provides them with the functions of SpatiaLite, some of which read and write files.
TEST_F(GdalGuards, TablesCallNoFunctionsOfTheirOwnChoice) {
    if (!findDriver("GPKG")) GTEST_SKIP() << "GDAL was built without GeoPackage";
    for (const auto& [condition, shown] : {std::pair("1", "p"), {"spatialite_version() IS NOT NULL", ""}}) {
        const fs::path path = folder / "in/photo.tif";
        fs::remove(path);
        makePackage(path, "a", 'p');
        sqlite3* tables = nullptr;
        const std::string view = "CREATE TABLE b AS SELECT * FROM a; DROP TABLE a; CREATE VIEW a AS SELECT * FROM b WHERE ";
        ASSERT_EQ(sqlite3_open(path.c_str(), &tables), SQLITE_OK);
        ASSERT_EQ(sqlite3_exec(tables, (view + condition).c_str(), nullptr, nullptr, nullptr), SQLITE_OK);
        sqlite3_close(tables);
        EXPECT_EQ(letters(path).substr(0, 1), shown) << condition;
    }
}

TEST_F(GdalGuards, PipesAndTerminalsAreNoFiles) {
    fs::copy_file(folder / "other/plain.tif", folder / "in/photo.tif");
    for (const char* name : {"photo.tif.aux.xml", "photo.tif.ovr", "photo.tif.msk", "photo.aux"})
        ASSERT_EQ(mkfifo((folder / "in" / name).c_str(), 0600), 0);
    EXPECT_EQ(letters(folder / "in/photo.tif"), "plain!");
    const std::string pipe = (folder / "in/photo.aux").string();
    for (const std::string& source : {pipe, "GPKG:" + pipe + ":a", std::string("/dev/ptmx"), std::string("FITS:\"/dev/ptmx\":1")}) {
        write(folder / "in/around.vrt", mosaicWithOptions(source, ""));
        EXPECT_EQ(letters(folder / "in/around.vrt"), "?") << source;
    }
}

TEST_F(GdalGuards, HonestFilesOpenAsBefore) {
    write(folder / "in/raw/pixels", "inside");
    write(folder / "in/mosaic.vrt", mosaic("../other/plain.tif"));
    write(folder / "in/raw.vrt", rawVrt("raw/pixels"));
    write(folder / "in/cube.lbl", isis("raw/pixels"));
    write(folder / "in/a.ers", ers("raw/pixels"));
    write(folder / "in/a0.h5", hdf5((folder / "in/raw/pixels").string()));
    write(folder / "in/b.h5", hdf5("a0.h5", true));
    write(folder / "in/raw/e.h5", hdf5((folder / "in/raw/pixels").string()));
    write(folder / "in/raw/d.h5", hdf5("e.h5", true));
    write(folder / "in/c.h5", hdf5("raw/d.h5", true));
    write(folder / "in/a.pix", pcidsk("raw/pixels"));
    write(folder / "in/a.hdf", hdf4((folder / "in/raw/pixels").string()));
    EXPECT_EQ(letters(folder / "in/mosaic.vrt"), "plain!");
    for (const char* name : {"raw.vrt", "cube.lbl", "a.ers", "a0.h5", "b.h5", "c.h5", "a.hdf", "a.pix"})
        EXPECT_EQ(letters(folder / "in" / name), "inside") << name;
    EXPECT_NE(everythingOf(folder / "in/raw.vrt").find("inside", 6), std::string::npos);  // the copy's
    EXPECT_EQ(letters(mosaic((folder / "other/plain.tif").string())), "plain!");
    write(folder / "in/cache.mrf", mrf((folder / "in/source.tif").string(), ""));
    EXPECT_EQ(letters(folder / "in/cache.mrf"), "rm;");
    EXPECT_NE(read(folder / "in/cache.ppg"), "");
}

// Pixels and pyramids on other disks, in archives and on servers.
TEST_F(GdalGuards, WhatBelongsToAPictureOpensWhereverItLies) {
    const auto move = [&](const std::string& name) {  // to another disk, with a link in its place
        fs::rename(folder / "in" / name, folder / "other" / name);
        fs::create_symlink(folder / "other" / name, folder / "in" / name);
    };
    const RasterSpec spec{.columns = 200, .rows = 200, .value = [](int32_t, int32_t, int32_t) { return 'p'; }};
    makeFile(folder / "in/a.dat", spec, L"ENVI");
    move("a.dat");
    makeFile(folder / "in/a.tif", spec);
    query<IRasterPyramid3>(openDataset(folder / "in/a.tif"))->BuildPyramid(1, rstResampleNearest);
    const std::string pixels = read(folder / "in/a.tif"), pyramid = read(folder / "in/a.tif.ovr");
    const std::string archive = "/vsizip/" + (folder / "in/a.zip").string();
    move("a.tif.ovr");

    write(folder / "in/b.tif", pixels);
    write(folder / "proxies/000.ovr", pyramid);
    write(folder / "in/b.tif.aux.xml", withLevelsIn((folder / "proxies/000.ovr").string()));
    CPLSetConfigOption("GDAL_PAM_PROXY_DIR", (folder / "proxies").c_str());

    makeFile(folder / "in/c.nc", spec, L"NetCDF");
    write(folder / "in/c.nc_0.ovr", pyramid);
    write(folder / "in/c.nc.aux.xml",
          "<PAMDataset><Subdataset name='Band1'>" + withLevelsIn(":::BASE:::c.nc_0.ovr") + "</Subdataset></PAMDataset>");

    for (const char* name : {"a.tif", "a.tif.ovr"}) CPLCopyFile((archive + "/" + name).c_str(), (folder / "in" / name).c_str());
    const WebServer server([&](const std::string& request) {
        return request.find("a.tif.ovr ") != request.npos ? pyramid : request.find("a.tif ") != request.npos ? pixels : std::string();
    });
    const std::string cube = (folder / "in/c.nc").string();
    for (const std::string& name : {(folder / "in/a.tif").string(), (folder / "in/b.tif").string(), archive + "/a.tif",
                                    "NETCDF:\"" + cube + "\":Band1", "NETCDF:" + cube + ":Band1",
                                    "/vsicurl/" + server.Address() + "/a.tif"}) {
        VARIANT_BOOL hasPyramid = VARIANT_FALSE;
        query<IRasterPyramid>(openDataset(name))->get_Present(&hasPyramid);
        EXPECT_TRUE(hasPyramid) << name;
    }
    CPLSetConfigOption("GDAL_PAM_PROXY_DIR", nullptr);

    // GDAL opens the JPEG inside by a name with commas.
    fs::create_directory(folder / "in/a,b");
    const GDALDatasetUniquePtr source(GDALDataset::Open((folder / "in/a.tif").c_str()));
    const char* const options[] = {"IC=C3", nullptr};
    GDALClose(GetGDALDriverManager()->GetDriverByName("NITF")->CreateCopy((folder / "in/a,b/c.ntf").c_str(), source.get(), FALSE,
                                                                         const_cast<char**>(options), nullptr, nullptr));
    write(folder / "in/around.vrt", mosaic("/vsicurl/" + server.Address() + "/a.tif"));
    for (const char* name : {"in/a.dat", "in/a,b/c.ntf", "in/around.vrt"}) EXPECT_EQ(letters(folder / name).substr(0, 1), "p") << name;
}

// GDAL opens the tables inside by a name that ends with the whole path.
TEST_F(GdalGuards, TilesOpenInArchivesAndOnServers) {
    makeFile(folder / "in/a.tif", {.columns = 256, .rows = 256, .wkid = 3857, .value = [](int32_t, int32_t, int32_t) { return 'p'; }});
    const GDALDatasetUniquePtr source(GDALDataset::Open((folder / "in/a.tif").c_str()));
    GDALDriver* const driver = findDriver("MBTiles");
    if (!driver) GTEST_SKIP() << "GDAL was built without MBTiles";
    GDALClose(driver->CreateCopy((folder / "in/a.mbtiles").c_str(), source.get(), FALSE, nullptr, nullptr, nullptr));
    const std::string tiles = read(folder / "in/a.mbtiles");
    const WebServer server([&](const std::string& request) { return request.find("a.mbtiles ") == request.npos ? std::string() : tiles; });
    const std::string archive = "/vsizip/" + (folder / "in/a.zip").string();
    CPLCopyFile((archive + "/a.mbtiles").c_str(), (folder / "in/a.mbtiles").c_str());
    for (const std::string& base : {archive, "/vsicurl/" + server.Address()}) EXPECT_NE(letters(base + "/a.mbtiles"), "") << base;
}

TEST_F(GdalGuards, AnArchiveMayBeThePicture) {
    makeFile(folder / "in/a.zarr", {.columns = 2, .rows = 1, .values = {'o', 'k'}}, L"Zarr").reset();
    const std::string archive = "/vsizip/" + (folder / "in/a.zip").string();
    for (const auto& file : fs::recursive_directory_iterator(folder / "in/a.zarr"))
        if (file.is_regular_file()) CPLCopyFile((archive / fs::relative(file, folder / "in/a.zarr")).c_str(), file.path().c_str());
    EXPECT_EQ(letters(archive), "ok");
}

TEST_F(GdalGuards, AFileWithSeveralImagesShowsTheFirst) {
    write(folder / "in/pixels", "inside");
    const std::string images = hdf5((folder / "in/pixels").string(), false, {"x", "y"});
    write(folder / "in/a.h5", images);
    EXPECT_EQ(letters(folder / "in/a.h5"), "inside");

    // A side-car may name another one, but only in its own folder.
    const std::string in = (folder / "in").string(), foreign = (folder / "other/plain.tif").string();
    const struct { std::string name; const char* shown; } named[] = {{"NETCDF:&quot;" + in + "/a.nc&quot;:y", "inside"},
                                                                     {"GTIFF_DIR:1:" + in + "/source.tif", "rm;"},
                                                                     {foreign, ""},
                                                                     {"GTIFF_DIR:1:" + foreign, ""},
                                                                     {"GTIFF_DIR:1," + in + "/source.tif:" + foreign, ""}};
    CPLSetConfigOption("OPEN_AS_MDIM", "NO");
    for (const auto& [name, shown] : named) {
        write(folder / "in/a.nc", images);
        write(folder / "in/a.nc.aux.xml",
              "<PAMDataset><Metadata domain='SUBDATASETS'><MDI key='SUBDATASET_1_NAME'>" + name + "</MDI></Metadata></PAMDataset>");
        EXPECT_EQ(letters(folder / "in/a.nc"), shown) << name;
    }
    CPLSetConfigOption("OPEN_AS_MDIM", nullptr);
}

// Their library would copy "a.fits(b)" into a new file b.
TEST_F(GdalGuards, FitsFilesAreNotCopiedByTheirNames) {
    const std::string pixels = madeBy("FITS", "a.fits"), copy = (folder / "in/new").string();
    if (pixels.empty()) GTEST_SKIP() << "GDAL was built without FITS";
    write(folder / "in/photo (1).fits", pixels);
    EXPECT_EQ(letters(folder / "in/photo (1).fits"), "\1\1\1\1\1\1");
    write(folder / "in/a.fits", pixels);
    const std::string copying = (folder / "in/a.fits").string() + "(" + copy + ")";
    write(folder / "in/around.vrt", mosaic("FITS:\"" + copying + "\":1"));
    for (const std::string& name : {copying + " ", "FITS:\"" + copying + "\":1", (folder / "in/around.vrt").string()}) letters(name);
    EXPECT_FALSE(fs::exists(copy));
}

TEST_F(GdalGuards, OtherUsesOfGdalAreLeftAlone) {
    letters(folder / "other/plain.tif");
    write(folder / "in/a.dat", mosaic("source.tif"));
    const std::unique_ptr<GDALDataset> host(GDALDataset::Open((folder / "in/a.dat").c_str()));
    EXPECT_TRUE(host);
    GDALOpenInfo picture((folder / "other/plain.tif").c_str(), GA_ReadOnly);
    GDALDriver* const driver = findDriver("GTiff");
    ASSERT_TRUE(driver->pfnOpen);
    EXPECT_TRUE(GDALDatasetUniquePtr(driver->pfnOpen(&picture)));

    std::atomic<char> content = 'a';
    const WebServer server([&](const std::string&) { return std::string(3, content); });
    const auto readFar = [&] {
        char text[4] = "";
        VSILFILE* const file = VSIFOpenL(("/vsicurl?proxy=&url=" + server.Address() + "/a.txt").c_str(), "rb");
        if (file) VSIFReadL(text, 1, 3, file), VSIFCloseL(file);
        return std::string(text);
    };
    EXPECT_EQ(readFar(), "aaa");
    content = 'b';
    VSICurlClearCache();
    EXPECT_EQ(readFar(), "bbb");
}

// Libraries behind GDAL trust a header, and allocate what it announces, or crash.
TEST_F(GdalGuards, SmallPicturesTakeLittle) {
    const std::string zeros(100, '\0'), netcdf = "CDF\1" + number(0, 4) + number(10, 4) + number(16'000'000, 4) + zeros;  // dimensions
    const auto thermal = [&](size_t offset) {  // a photo with one record
        const std::string header = "FFF" + std::string(17, '\0') + number(101, 4) + number(64, 4) + number(1, 4) + std::string(32, '\0');
        const std::string record = number(1, 2) + std::string(10, '\0') + number(offset, 4) + number(64, 4) + std::string(12, '\0');
        const std::string segment = std::string("FLIR\0\1\0\0", 8) + header + record + std::string(64, '\0');
        return std::string("\xFF\xD8\xFF\xE1") + number(segment.size() + 2, 2) + segment + read(folder / "in/photo.jpg").substr(2);
    };
    makeFile(folder / "in/photo.jpg", {.columns = 8, .rows = 8, .value = [](int32_t, int32_t, int32_t) { return 'p'; }}, L"JPEG");
    std::string fits = madeBy("FITS", "a.fits");
    if (const size_t width = fits.find("NAXIS1"); width != fits.npos) fits.replace(width, 30, "NAXIS1  =                    0");
    const struct { std::string content; const char* shown; } pictures[] = {
        {netcdf, ""}, {madeBy("netCDF", "a.nc", "FORMAT=NC"), "\1"}, {madeBy("netCDF", "a.nc", "FORMAT=NC2"), "\1"},
        {fits, ""},               {thermal(0xFFFFFFF0), ""},                      {thermal(96), "p"}};
    rusage before{}, after{};
    getrusage(RUSAGE_SELF, &before);
    for (const auto& [content, shown] : pictures) {
        write(folder / "in/photo.tif", content);
        EXPECT_EQ(letters(folder / "in/photo.tif").substr(0, 1), shown) << content.substr(0, 20);
        try {
            Variant value;
            query<IRasterKeyProperties>(openDataset(folder / "in/photo.tif"))->GetProperty(L"FLIR:Emissivity"_bstr, value.Out());
        } catch (const ComError&) {}
    }
    getrusage(RUSAGE_SELF, &after);
    EXPECT_LT(after.ru_maxrss - before.ru_maxrss, 100'000);  // KB
}

TEST_F(GdalGuards, SoundFilesPrintNothing) {
    write(folder / "in/a.nc", madeBy("netCDF", "a.nc", "FORMAT=NC4"));
    testing::internal::CaptureStderr();
    for (int i = 0; i < 2; ++i) std::thread([&] { EXPECT_EQ(letters(folder / "in/a.nc").substr(0, 1), "\1"); }).join();
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
}

TEST_F(GdalGuards, GridsMustHoldTheirCells) {
    write(folder / "in/a.asc", "ncols 20\nnrows 900000\nxllcorner 0\nyllcorner 0\ncellsize 1\n1 2 3\n");
    write(folder / "in/b.asc", "ncols 3\nnrows 1\nxllcorner 0\nyllcorner 0\ncellsize 1\n1 2 3\n");
    EXPECT_EQ(letters(folder / "in/a.asc"), "");
    EXPECT_EQ(letters(folder / "in/b.asc"), "\1\2\3");
}

// Damaged ones crash the process inside their library.
TEST_F(GdalGuards, Hdf4FilesOpenUnderTheirOwnEndings) {
    letters(folder / "other/plain.tif");
    GDALDriver* driver = GetGDALDriverManager()->GetDriverByName("HDF4Image");
    if (!driver) GTEST_SKIP() << "GDAL was built without HDF4";
    for (const int bands : {1, 2}) {  // each is an image of its own
        CPLStringList options;
        options.SetNameValue("RANK", "2");
        GDALDataset* file = driver->Create((folder / "in/a.hdf").c_str(), 3, 1, bands, GDT_Byte, options.List());
        ASSERT_TRUE(file);
        for (GDALRasterBand* band : file->GetBands())
            ASSERT_EQ(band->RasterIO(GF_Write, 0, 0, 3, 1, const_cast<char*>("hdf"), 3, 1, GDT_Byte, 0, 0, nullptr), CE_None);
        GDALClose(file);
        EXPECT_EQ(letters(folder / "in/a.hdf"), "hdf") << bands;
    }
    for (const char* name : {"a.tif", "a.dbf"}) {
        fs::copy_file(folder / "in/a.hdf", folder / "in" / name);
        EXPECT_EQ(letters(folder / "in" / name), "") << name;
    }
}

TEST_F(GdalGuards, AFileMayComeBackWithFewerBands) {
    const auto path = folder / "other/a.tif";
    makeFile(path, {.bands = 2});
    const auto dataset = openDataset(path);
    makeFile(folder / "other/b.tif", {.bands = 1});
    fs::rename(folder / "other/b.tif", path);
    query<IRasterDataset3>(dataset)->RefreshRasterBlocks();
    const auto band = bandOf(dataset, 1);
    ComPtr<IRasterStatistics> statistics;
    ComPtr<IRasterHistogram> histogram;
    ComPtr<IRasterColormap> colormap;
    band->get_Statistics(&statistics);
    band->get_Histogram(&histogram);
    band->get_Colormap(&colormap);
    EXPECT_FALSE(statistics || histogram || colormap);
}

TEST_F(GdalGuards, FailuresTellReasonsAndNoSecrets) {
    const WebServer server;
    const struct { std::string name; const char* told; const char* untold; } failures[] = {
        {server.Address() + "/a.tif?token=mine", "a.tif", "mine"},
        {"/vsicurl?header_file=/a&url=" + server.Address() + "/a.tif", "a header file", "not exist"}};
    for (const auto& [name, told, untold] : failures) {
        ComPtr<IRasterDatasetInit> dataset;
        check(HxCreateInstance(CLSID_GdalRasterDataset, dataset));
        EXPECT_LT(dataset->Open(nullptr, BString(String(name.c_str()))), 0);
        ComPtr<IErrorInfo> error;
        BString text;
        ASSERT_EQ(GetErrorInfo(0, &error), S_OK);
        error->GetDescription(&text);
        EXPECT_THAT(String(text).ToUtf8(), testing::AllOf(HasSubstr(told), Not(HasSubstr(untold))));
    }
}

TEST_F(GdalGuards, SilentServersEndInAnError) {
    const std::string picture = read(folder / "other/plain.tif");
    std::atomic<bool> isOver = false;
    const WebServer server([&](const std::string&) {
        for (int i = 0; i < 100 && !isOver; ++i) std::this_thread::sleep_for(std::chrono::milliseconds(100));
        return picture;
    });
    const char* const limit = "GDAL_HTTP_LOW_SPEED_TIME";
    EXPECT_GT(std::atoi(CPLGetConfigOption(limit, "0")), 0);
    const CPLConfigOptionSetter shortened(limit, "1", false);
    EXPECT_EQ(letters(server.Address() + "/a.tif"), "");
    isOver = true;
}

// The netCDF library reads settings from the folder where a process first uses it. They may send the cookies of servers into any file.
TEST_F(GdalGuards, SettingsInAStrangersFolderAreNotFollowed) {
    testing::FLAGS_gtest_death_test_style = "threadsafe";  // a new process each time
    const WebServer server([](const std::string& request) {
        const std::string variable = "Dataset { Byte v[y = 1][x = 6]; } x;\n";
        if (request.find(".dods") != request.npos) return variable + "\nData:\n" + number(6, 4) + number(6, 4) + "plain!" + number(0, 2);
        return request.find(".dds") != request.npos ? variable : "Attributes { }\n";
    });
    write(folder / "in/.ncrc", "HTTP.COOKIEJAR=" + (folder / "private/.profile").string() + "\n");
    write(folder / "in/around.vrt", mosaicWithOptions("NETCDF:\"" + server.Address() + "/x\":v", ""));
    const auto showAtHomeIn = [&](const char* home) {
        setenv("HOME", (folder / home).c_str(), 1);
        fs::current_path(folder / "in");
        std::cerr << letters("around.vrt") << " " << read(folder / "private/.profile");
        fs::remove_all(folder.path());
        std::_Exit(0);
    };
    EXPECT_EXIT(showAtHomeIn("other"), testing::ExitedWithCode(0), "\\? safe");
    EXPECT_EXIT(showAtHomeIn("in"), testing::ExitedWithCode(0), "plain!");
}

// A side-car's list that holds another one twice, that one the next, and so on.
TEST_F(GdalGuards, KeyPropertiesThatNeverEndAreClosed) {
    ComPtr<IArray> list;
    for (int level = 0; level < 40; ++level) {
        const auto outer = create<IArray>(CLSID_PersistableArray);
        for (int i = 0; i < 2; ++i) outer->Add(list.get());
        list = outer;
    }
    const std::clock_t start = std::clock();
    query<IRasterKeyProperties>(openDataset(folder / "other/plain.tif"))->SetProperty(L"list"_bstr, Variant(list));
    query<IRasterKeyProperties>(openDataset(folder / "other/plain.tif"))->SetProperty(L"a"_bstr, Variant(1));
    Variant value;
    EXPECT_EQ(query<IRasterKeyProperties>(openDataset(folder / "other/plain.tif"))->GetProperty(L"a"_bstr, value.Out()), S_OK);
    EXPECT_LT(std::clock() - start, 2 * CLOCKS_PER_SEC);
}

// Opening a file lets other users store their changes.
TEST_F(GdalGuards, ThreadsMeetInOneDataset) {
    const auto path = folder / "other/shared.tif";
    const auto dataset = makeFile(path, {.columns = 64, .rows = 64, .bands = 2, .type = rstPixelF32});
    const auto raster = fullRaster(dataset.get());
    std::vector<std::thread> threads;
    for (int worker = 0; worker < 8; ++worker)
        threads.emplace_back([&, worker] {
            const auto properties = query<IRasterKeyProperties>(dataset);
            const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(700);
            for (int i = 0; std::chrono::steady_clock::now() < end; i = (i + 1) % 40) {
                const BString name((L"n" + std::to_wstring(i % 9)).c_str());
                Variant value;
                if (worker == 0) properties->SetProperty(name, Variant(String(L"some text")));
                else if (worker == 1) properties->SetBandProperty(name, i % 2, Variant(String(L"some text")));
                else if (worker == 2)
                    query<IRasterEdit>(fullRaster(dataset.get()))
                        ->Write(makePnt(i, i).get(), makeBlock(2, 2, 2, rstPixelF32, std::vector<double>(8, (i - 20) * 1e6)).get());
                else if (worker == 3) openDataset(path);
                else if (worker == 4) ComputeStatsHistogram(query<IRasterBandCollection>(dataset).get());
                else if (worker == 5) properties->GetBandProperty(name, i % 2, value.Out());
                else if (worker == 6) properties->GetProperty(name, value.Out());
                else {
                    ComPtr<IStringArray> names;
                    ComPtr<IVariantArray> values;
                    i % 2 ? properties->GetAllProperties(&names, &values) : properties->GetAllBandProperties(0, &names, &values);
                }
            }
        });
    for (std::thread& thread : threads) thread.join();
    Variant value;
    EXPECT_EQ(query<IRasterKeyProperties>(openDataset(path))->GetProperty(L"n3"_bstr, value.Out()), S_OK);
}

}
