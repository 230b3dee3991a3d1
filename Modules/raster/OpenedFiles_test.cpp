// Properties set on an opened file are there for the next process, or the call fails; and reading changes nothing.
#include <atomic>
#include <fstream>
#include <map>
#include <thread>
#include <gdal_priv.h>
#include <gmock/gmock.h>
#include "Modules/testing/OtherProcess.h"
#include "Modules/testing/testing.h"
#include "paths/QueryPaths.h"
#include "pixelops/noData.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

// A kind of file that the tests go through, with the driver's name, the file's name and the shape
// of its raster. The file names differ from each other, so that one folder can hold a file of each
// kind.
struct Format { const wchar_t* name; const char* file; int32_t bands = 1; rstPixelType type = rstPixelU8; };
// The BIL file has a stem of its own: like ENVI files, it has its header beside it in a .hdr file,
// and a shared stem would make the two collide. The last entry is a TIFF seen through a virtual
// raster, which make recognizes by the extension.
const Format formats[] = {{L"TIFF", "a.tif"},          {L"TIFF", "bands.tif", 3}, {L"COG", "cloud.tif"},
                          {L"IMAGINE Image", "a.img"}, {L"BMP", "a.bmp"},         {L"PNG", "a.png"},
                          {L"PNG", "bands.png", 3},    {L"GIF", "a.gif"},         {L"JPEG", "a.jpg"},
                          {L"JP2", "a.jp2"},           {L"BIL", "b.bil"},         {L"ENVI", "a.dat"},
                          {L"ENVI", "bands.dat", 2},   {L"MRF", "a.mrf"},         {L"NITF", "a.ntf"},
                          {L"NetCDF", "a.nc"},         {L"Zarr", "a.zarr"},       {L"ENVI", "wide.dat", 1, rstPixelU16},
                          {L"TIFF", "wide.tif", 1, rstPixelU16}, {L"TIFF", "a.vrt"}};

// Builds a first-order transform from four corner pairs. It swaps the axes, scales by 10 and
// shifts: x' = 100 + 10y and y' = 200 + 10x, so (8, 0) goes to (100, 280). An 8 by 8 raster at the
// origin thereby gets the extent 100 200 180 280, which the "transform" property expects.
ComPtr<IGeodataXform> turn() {
    const auto xform = create<IPolynomialXform>(CLSID_PolynomialXform);
    const WKSPoint from[] = {{0, 0}, {8, 0}, {0, 8}, {8, 8}}, to[] = {{100, 200}, {100, 280}, {180, 200}, {180, 280}};
    const auto sources = create<IPointCollection>(CLSID_Multipoint), targets = create<IPointCollection>(CLSID_Multipoint);
    check(sources->SetPoints(4, from));
    check(targets->SetPoints(4, to));
    check(xform->DefineFromControlPoints(sources.get(), targets.get(), 1));
    return query<IGeodataXform>(xform);
}

// Goes through the dataset's name object, since the metadata is asked of that and not of the
// dataset itself.
ComPtr<IMetadata> metadataOf(IUnknown* dataset) {
    ComPtr<IName> name;
    check(query<IDataset>(dataset)->get_FullName(&name));
    return query<IMetadata>(name);
}

// Gives values a text that can be compared: text as it is, numbers with up to 15 digits, so that
// 5.0 becomes "5", and "none" for the rest, such as an empty value.
std::string textOf(const Variant& value) {
    return value.IsText() ? String(value.Text()).ToUtf8() : value.IsNumeric() ? CPLSPrintf("%.15g", double(value)) : "none";
}

// Describes one thing that can be put on a dataset: how to put it, how to read it back as text,
// and the text wanted then. A null take means that the removal is not tested; without is the text
// expected after a removal. The functions are plain pointers, so the lambdas in the table cannot
// capture anything.
struct Property {
    const char* name;
    HRESULT (*put)(IUnknown* dataset);
    std::string (*tell)(IUnknown* dataset);
    const char* wanted;
    HRESULT (*take)(IUnknown* dataset) = nullptr;  // away again
    const char* without = "none";
};
// NoData has to stay first: ImagesInsideKeepWhatIsPutOnThem recognizes it by its address and takes
// properties[0] for it. Other tests choose entries by name, so a new name in the table has to be
// added there too if it needs an exception.
const Property properties[] = {
    {"NoData", [](IUnknown* dataset) { return query<IRasterProps>(bandOf(dataset))->put_NoDataValue(Variant(int32_t(5))); },
     [](IUnknown* dataset) {
         // Tells the value and its effect on the pixels. Three pixels of the first row are read
         // from column 4 on; with NoData 5, "4 5 6" becomes "4 . 6". The text is cut to five
         // characters, which leaves out the other bands of files that have several.
         Variant value;
         query<IRasterProps>(bandOf(dataset))->get_NoDataValue(value.Out());
         return textOf(value) + ", " + pixels(fullRaster(dataset).get(), 4, 0, 3, 1).substr(0, 5);
     },
     "5, 4 . 6", [](IUnknown* dataset) { return query<IRasterProps>(bandOf(dataset))->put_NoDataValue(Variant()); }, "none, 4 5 6"},
    {"name", [](IUnknown* dataset) { return query<IRasterKeyProperties>(dataset)->SetBandProperty(L"BandName"_bstr, 0, Variant(L"near")); },
     [](IUnknown* dataset) {
         BString name;
         bandOf(dataset)->get_Bandname(&name);
         return String(name).ToUtf8();
     },
     "near"},
    {"reference",
     [](IUnknown* dataset) { return query<IGeoDatasetSchemaEdit>(dataset)->AlterSpatialReference(spatialReference(32632).get()); },
     [](IUnknown* dataset) {
         // The code identifies the reference: 32632 after it was put, and 0 for the one that take
         // puts in its place.
         ComPtr<ISpatialReference> reference;
         int32_t code = 0;
         query<IGeoDataset>(dataset)->get_SpatialReference(&reference);
         reference->get_FactoryCode(&code);
         return std::to_string(code);
     },
     "32632",
     [](IUnknown* dataset) { return query<IGeoDatasetSchemaEdit>(dataset)->AlterSpatialReference(spatialReference(0).get()); }, "0"},
    {"colours", [](IUnknown* dataset) { return query<IRasterDatasetEdit>(dataset)->AlterColormap(redMap().get()); },
     [](IUnknown* dataset) {
         ComPtr<IRasterColormap> colormap;
         Variant colors, color;
         // A file without colours may answer with another result than S_OK or with a null
         // colormap; both count as none.
         if (bandOf(dataset)->get_Colormap(&colormap) != S_OK || !colormap) return std::string("none");
         check(colormap->get_Colors(colors.Out()));
         check(GetSafeArrayElement(colors, 1, color));
         return textOf(color);
     },
     "-16776961", [](IUnknown* dataset) { return query<IRasterDatasetEdit>(dataset)->AlterColormap(nullptr); }},
    {"statistics",
     [](IUnknown* dataset) {
         const auto statistics = create<IRasterStatistics>(CLSID_RasterStatistics);
         statistics->put_Minimum(1);
         statistics->put_Maximum(70);
         // The mean is what gets read back. 30.25 has an exact binary form, so its shortest text
         // is the same after storing.
         statistics->put_Mean(30.25);
         statistics->put_StandardDeviation(3);
         return query<IRasterBandEdit>(bandOf(dataset))->AlterStatistics(statistics.get());
     },
     [](IUnknown* dataset) {
         ComPtr<IRasterStatistics> statistics;
         double mean = 0;
         VARIANT_BOOL has = VARIANT_FALSE;
         // Asks whether the band has statistics before it gets them, so that the answer does not
         // depend on what get_Statistics does for a band without any.
         bandOf(dataset)->HasStatistics(&has);
         if (!has || bandOf(dataset)->get_Statistics(&statistics) != S_OK || !statistics) return std::string("none");
         statistics->get_Mean(&mean);
         return ShortestText(mean).ToUtf8();
     },
     "30.25", [](IUnknown* dataset) { return query<IRasterBandEdit>(bandOf(dataset))->AlterStatistics(nullptr); }},
    {"histogram",
     [](IUnknown* dataset) {
         const auto histogram = create<IRasterHistogram2>(CLSID_RasterHistogram);
         // Three bins from 0 to 6, each 2 wide. Reading takes the count at index 1, hence the
         // wanted "4"; the counts differ, so a shifted bin would show.
         const double counts[] = {3, 4, 5};
         check(histogram->Define(3, 0, 6, nullptr, counts));
         return query<IRasterBandEdit>(bandOf(dataset))->AlterHistogram(query<IRasterHistogram>(histogram).get());
     },
     [](IUnknown* dataset) {
         ComPtr<IRasterHistogram> histogram;
         Variant counts, second;
         VARIANT_BOOL has = VARIANT_FALSE;
         query<IRasterBandImpl>(bandOf(dataset))->HasHistogram(&has);
         if (!has || bandOf(dataset)->get_Histogram(&histogram) != S_OK || !histogram) return std::string("none");
         histogram->get_Counts(counts.Out());
         return GetSafeArrayElement(counts, 1, second) == S_OK ? textOf(second) : std::string("none");
     },
     "4", [](IUnknown* dataset) { return query<IRasterBandEdit>(bandOf(dataset))->AlterHistogram(nullptr); }},
    {"transform", [](IUnknown* dataset) { return query<IGeoDatasetSchemaEdit2>(dataset)->AlterGeodataXform(turn().get()); },
     [](IUnknown* dataset) {
         // Looks at the effect and not at the transform: the extent has to be the one that turn
         // gives to an 8 by 8 raster.
         ComPtr<IEnvelope> extent;
         check(query<IGeoDataset>(dataset)->get_Extent(&extent));
         return extentText(extent.get());
     },
     "100 200 180 280"},
    {"property", [](IUnknown* dataset) { return query<IRasterKeyProperties>(dataset)->SetProperty(L"SensorName"_bstr, Variant(L"eye")); },
     [](IUnknown* dataset) {
         Variant value;
         query<IRasterKeyProperties>(dataset)->GetProperty(L"SensorName"_bstr, value.Out());
         return textOf(value);
     },
     "eye", [](IUnknown* dataset) { return query<IRasterKeyProperties>(dataset)->RemoveProperty(L"SensorName"_bstr); }},
    {"metadata",
     [](IUnknown* dataset) {
         ComPtr<IPropertySet> document;
         const auto metadata = metadataOf(dataset);
         // The document is fetched, changed and put back whole, so that the title is added to what
         // is there already.
         check(metadata->get_Metadata(&document));
         check(document->SetProperty(L"title"_bstr, Variant(L"of my own")));
         return metadata->put_Metadata(document.get());
     },
     [](IUnknown* dataset) {
         ComPtr<IPropertySet> document;
         Variant title;
         check(metadataOf(dataset)->get_Metadata(&document));
         document->GetProperty(L"title"_bstr, title.Out());
         return textOf(title);
     },
     "of my own"},
    {"table",
     [](IUnknown* dataset) {
         // The row has Value 1, Count 2 and Class water; just the first and the last are read
         // back, as "1 water".
         const auto table = makeTable(memoryWorkspace().get(), L"classes",
                                      {{L"Value", norvFieldInteger}, {L"Count", norvFieldDouble}, {L"Class", norvFieldText}},
                                      {{1, 2, L"water"}});
         // The result is kept until the table is gone. The name "classes" is the same for each
         // file, so the table must leave the shared workspace before the next call makes another
         // one there, even if this file refused it.
         const HRESULT result = query<IRasterDatasetEdit>(dataset)->AlterAttributeTable(table.get());
         check(query<IDataset>(table)->Delete());  // the workspace is that of the whole process
         return result;
     },
     [](IUnknown* dataset) {
         ComPtr<ITable> table;
         query<IRasterBand>(bandOf(dataset))->get_AttributeTable(&table);
         return table ? rows(table.get(), {L"Value", L"Class"}) : std::string("none");
     },
     "1 water"},
};

// A virtual raster shows another file.
ComPtr<IRasterDataset> make(const std::filesystem::path& path, const RasterSpec& spec, const wchar_t* format) {
    // For a .vrt file, the pixels go to source.tif in the same folder. That dataset is released at
    // once so that the file is complete when GDAL opens it, and the copy made by the VRT driver
    // then refers to it.
    if (path.extension() != ".vrt") return makeFile(path, spec, format);
    const auto file = path.parent_path() / "source.tif";
    makeFile(file, spec, format).reset();
    const GDALDatasetUniquePtr source(GDALDataset::Open(file.c_str()));
    GDALClose(GetGDALDriverManager()->GetDriverByName("VRT")->CreateCopy(path.c_str(), source.get(), FALSE, nullptr, nullptr, nullptr));
    return openDataset(path);
}

using Contents = std::map<std::string, std::string>;

// Maps the relative path of each regular file below the folder to its bytes, so that two states
// can be compared with ==. Formats that are folders, such as Zarr, appear as their single files.
// Folders have no entry of their own, so an empty one that was added goes unnoticed here.
Contents contentsOf(const std::filesystem::path& folder) {
    Contents contents;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder)) {
        if (!entry.is_regular_file()) continue;
        std::ifstream file(entry.path(), std::ios::binary);
        contents[entry.path().lexically_relative(folder)] = {std::istreambuf_iterator<char>(file), {}};
    }
    return contents;
}

// Gives each property two folders, such as "new NoData" and "opened NoData", so that what was put
// on one file cannot turn up in another test case. The writing process and the checking one get
// the same path from it.
std::filesystem::path placeOf(const TemporaryFolder& folder, const Property& property, bool isNew) {
    return folder / (std::string(isNew ? "new " : "opened ") + property.name);
}

}

// One process puts each property on each kind of file, and after it has ended this one opens the
// files and reads them back. Both ways of getting a dataset are tried: the one that made the file,
// and one opened on the finished file.
TEST(OpenedFiles, TellOtherProcessesWhatWasPutOnThem) {
    const TemporaryFolder folder;
    OtherProcess writer([&](OtherProcess&) {
        for (const Property& property : properties)
            for (const bool isNew : {false, true}) {
                std::filesystem::create_directory(placeOf(folder, property, isNew));
                for (const auto& [format, file, bands, type] : formats) {
                    const auto path = placeOf(folder, property, isNew) / file;
                    auto dataset = make(path, {.columns = 8, .rows = 8, .bands = bands, .type = type}, format);
                    // Releases the dataset that made the file before opening, so that the new one
                    // starts from what is on disk.
                    if (!isNew) dataset.reset(), dataset = openDataset(path);
                    HRESULT result = property.put(dataset.get());
                    // Refreshing is what stores the change, so a refusal may come from the put or
                    // from here; both count the same.
                    if (SUCCEEDED(result)) result = query<IRasterDataset3>(dataset)->RefreshRasterBlocks();
                    // The two processes share nothing but the folder, so a refusal is passed on as
                    // an empty file beside the raster.
                    if (FAILED(result)) std::ofstream(path.string() + ".refused");
                }
            }
    });
    // Waits until the writer has ended, so that nothing is read before its datasets are closed.
    ASSERT_EQ(writer.end(), 0);
    for (const Property& property : properties)
        for (const bool isNew : {false, true})
            for (const Format& format : formats) {
                const auto path = placeOf(folder, property, isNew) / format.file;
                const bool refused = std::filesystem::exists(path.string() + ".refused");
                // Tables are to be refused for files with several bands: bands.tif, bands.png and
                // bands.dat. Each other combination has to succeed.
                EXPECT_EQ(refused, property.name == std::string_view("table") && format.bands > 1) << path;
                // For a refused property the wanted text is compared with itself, so the file is
                // not opened.
                EXPECT_EQ(refused ? property.wanted : property.tell(openDataset(path).get()), property.wanted) << path;
            }
}

// Puts each removable property on the files, stores it, takes it away and stores again, all in
// another process. Afterwards a fresh dataset in this process must show the state without it.
TEST(OpenedFiles, LoseWhatIsTakenAwayAgain) {
    const TemporaryFolder folder;
    OtherProcess writer([&](OtherProcess&) {
        for (const Property& property : properties) {
            // Leaves out "transform", "metadata" and "table", which have no take.
            if (!property.take) continue;
            for (const bool isNew : {false, true}) {
                std::filesystem::create_directory(placeOf(folder, property, isNew));
                for (const auto& [format, file, bands, type] : formats) {
                    const auto path = placeOf(folder, property, isNew) / file;
                    auto dataset = make(path, {.columns = 8, .rows = 8, .bands = bands, .type = type}, format);
                    check(property.put(dataset.get()));
                    // Stores the property first, so that the removal has to undo something on disk
                    // and not just a pending change.
                    EXPECT_EQ(query<IRasterDataset3>(dataset)->RefreshRasterBlocks(), S_OK) << path;
                    // The dataset that made the file is asked for the property before the removal.
                    // A reopened one is not, so there the removal has to work even though the
                    // stored property was not read through this dataset before.
                    if (isNew) EXPECT_EQ(property.tell(dataset.get()), property.wanted) << path;
                    else dataset.reset(), dataset = openDataset(path);  // and nobody looks
                    EXPECT_EQ(property.take(dataset.get()), S_OK) << path;
                    EXPECT_EQ(query<IRasterDataset3>(dataset)->RefreshRasterBlocks(), S_OK) << path;
                }
            }
        }
    });
    ASSERT_EQ(writer.end(), 0);
    for (const Property& property : properties) {
        if (!property.take) continue;
        for (const bool isNew : {false, true})
            for (const Format& format : formats) {
                // On the dataset that made a GIF, taking the colours away must succeed, but what
                // its file shows afterwards is not compared, as a GIF has a colour table of its
                // own.
                const bool keepsGreys = isNew && format.name == std::wstring_view(L"GIF");
                if (keepsGreys && property.name == std::string_view("colours")) continue;
                const auto path = placeOf(folder, property, isNew) / format.file;
                EXPECT_EQ(property.tell(openDataset(path).get()), property.without) << path;
            }
    }
}

// The editor makes three files and waits. This process opens and measures them, the editor then
// overwrites their pixels, and the measured datasets are closed last. The statistics computed here
// belong to the former pixels, so the files must not claim to have any.
TEST(OpenedFiles, KeepNoStatisticsOfPixelsThatAnotherProcessReplaced) {
    const TemporaryFolder folder;
    const char* const files[] = {"a.tif", "a.img", "a.dat"};
    OtherProcess editor([&](OtherProcess& parent) {
        // Chooses the format by position: index 0 is TIFF, 1 is IMAGINE Image and 2 is ENVI,
        // matching the extensions in files.
        for (size_t i = 0; i < std::size(files); ++i) makeFile(folder / files[i], {}, i ? i > 1 ? L"ENVI" : L"IMAGINE Image" : L"TIFF");
        parent.tell();
        parent.await();
        for (const char* file : files) writePixels(openDataset(folder / file).get(), {.values = std::vector<double>(12, 99)});
        parent.tell();
    });
    editor.await();
    // Keeps the datasets open while the editor writes, so that they still hold statistics of the
    // old pixels.
    std::vector<ComPtr<IRasterDataset>> measured;
    for (const char* file : files) measured.push_back(openDataset(folder / file));
    for (const auto& dataset : measured) check(query<IDatasetStatistics>(dataset)->ComputeStatistics(0));
    editor.tell();
    editor.await();
    // Closes them after the edit and before the files are opened again: this is the moment at
    // which outdated statistics could be stored.
    measured.clear();
    for (const char* file : files) {
        // Starts as true, so that a failing call, which leaves it as it is, fails the test.
        VARIANT_BOOL has = VARIANT_TRUE;
        bandOf(openDataset(folder / file).get())->HasStatistics(&has);
        EXPECT_FALSE(has) << file;
    }
    EXPECT_EQ(editor.end(), 0);
}

// Each step names the process, one of its two datasets on the file, and what it does: edit, compute statistics, both, or close.
TEST(OpenedFiles, KeepNoStatisticsOfOtherPixelsWhenProcessesTakeTurns) {
    // In the first sequence, process 0 closes one dataset, process 1 edits and measures, and
    // process 0 does the same through its other dataset, which was opened before that edit. The
    // second one ends with an edit by process 1 that nobody measures.
    for (const std::string steps : {"01c 10b 00b", "11b 00b 11c 01e 00m 10e"}) {
        const TemporaryFolder folder;
        // Runs in both processes with the same steps, each having two datasets of its own. A
        // process carries out the steps that begin with its digit and waits during the others, so
        // that just one of them acts at a time.
        const auto play = [&](char process, OtherProcess& other) {
            ComPtr<IRasterDataset> opened[] = {openDataset(folder / "a.tif"), openDataset(folder / "a.tif")};
            // Tells and then waits, so that both processes have their datasets open on the
            // original file before the first step.
            other.tell();
            other.await();
            // A step takes four characters with the blank, so i is 0, 4, 8 and so on.
            for (size_t i = 0; i < steps.size(); i += 4) {
                if (steps[i] != process) { other.await(); continue; }
                auto& dataset = opened[steps[i + 1] - '0'];
                const char step = steps[i + 2];
                // The value depends on the position, so each edit writes other pixels: 99 at i =
                // 0, 95 at 4, 91 at 8. Statistics left over from an earlier step therefore have a
                // different maximum.
                if (step == 'e' || step == 'b') writePixels(dataset.get(), {.values = std::vector<double>(12, 99 - double(i))});
                if (step == 'm' || step == 'b') check(query<IDatasetStatistics>(dataset)->ComputeStatistics(0));
                // A closed dataset cannot be refreshed. After the other steps, refreshing stores
                // the change before the other process gets its turn.
                if (step == 'c') dataset.reset();
                else check(query<IRasterDataset3>(dataset)->RefreshRasterBlocks());
                other.tell();
            }
        };
        // Started before the file exists, so it waits for the first tell. The second one, from
        // within play, then starts the steps.
        OtherProcess other([&](OtherProcess& parent) {
            parent.await();
            play('1', parent);
        });
        makeFile(folder / "a.tif").reset();
        other.tell();
        play('0', other);
        // Waits for the other process to end, since its datasets are closed at the end of play and
        // might store something then.
        EXPECT_EQ(other.end(), 0);
        const auto dataset = openDataset(folder / "a.tif");
        // An edit gives the same value to all pixels, so the first one is also the maximum that
        // correct statistics have.
        const double stored = readPixels(fullRaster(dataset.get()).get())[0];
        ComPtr<IRasterStatistics> statistics;
        // Begins with the stored value, so that a file without statistics passes: they may be
        // missing, but not belong to other pixels.
        double maximum = stored;
        if (bandOf(dataset.get())->get_Statistics(&statistics) == S_OK && statistics) statistics->get_Maximum(&maximum);
        EXPECT_EQ(maximum, stored) << steps;
    }
}

TEST(OpenedFiles, StayAsTheyWere) {
    const TemporaryFolder folder;
    std::vector<std::string> names;
    for (const auto& [format, file, bands, type] : formats) {
        make(folder / file, {.columns = 300, .rows = 300, .bands = bands, .type = type}, format);
        names.push_back(folder / file);
    }
    for (const char* file : {"a.tif", "a.png", "a.img"}) {
        names.push_back("/vsizip/" + (folder / "all.zip").string() + "/" + file);
        // The target comes first in CPLCopyFile. Writing below /vsizip/ adds the file to the
        // archive, so the three copies end up in one all.zip.
        ASSERT_EQ(CPLCopyFile(names.back().c_str(), (folder / file).c_str()), 0);
    }
    names.push_back("/vsigzip/" + (folder / "a.tif.gz").string());
    ASSERT_EQ(CPLCopyFile(names.back().c_str(), (folder / "a.tif").c_str()), 0);

    // Elevations that their driver finds in the archive by itself.
    std::ofstream(folder / "N10W110.hgt") << std::string(1201 * 1201 * 2, '\1');
    // Opened by the path of the archive itself, without /vsizip/, unlike the ones above.
    names.push_back(folder / "N10W110.hgt.zip");
    ASSERT_EQ(CPLCopyFile(("/vsizip/" + names.back() + "/N10W110.hgt").c_str(), (folder / "N10W110.hgt").c_str()), 0);

    const Contents before = contentsOf(folder.path());
    for (const std::string& name : names) {
        const auto dataset = openDataset(name);
        // Reads pixels as well, since not just opening but also reading could leave something
        // behind. The dataset is closed at the end of each round, and so before the folder is
        // compared.
        pixels(fullRaster(dataset.get()).get(), 0, 0, 20, 20);
        for (const Property& property : properties) property.tell(dataset.get());
    }
    EXPECT_EQ(contentsOf(folder.path()), before);

    for (const std::string& name : names) check(query<IDatasetStatistics>(openDataset(name))->ComputeStatistics(0));
    // Not const, because the lookup below uses []. A file that has vanished gives empty contents
    // there and so differs from before.
    Contents after = contentsOf(folder.path());
    for (const auto& [file, content] : before) EXPECT_TRUE(file.ends_with(".aux.xml") || after[file] == content) << file;
    // What remains are new files other than side-cars, such as temporary ones; there must be none.
    std::erase_if(after, [&](const auto& file) { return before.contains(file.first) || file.first.ends_with(".aux.xml"); });
    EXPECT_EQ(after, Contents());
    // Statistics of the compressed file must not leave a side-car beside it either, which the
    // comparison above would let pass.
    EXPECT_FALSE(std::filesystem::exists(folder / "a.tif.gz.aux.xml"));
}

// Copies a file of each kind into another folder, compares the pixels, and deletes the copy.
TEST(OpenedFiles, CanBeCopiedElsewhere) {
    const TemporaryFolder folder;
    std::filesystem::create_directory(folder / "elsewhere");
    for (const auto& [format, file, bands, type] : formats) {
        make(folder / file, {.bands = bands, .type = type}, format);
        const auto dataset = openDataset(folder / file);
        const std::string wanted = pixels(dataset.get());
        const auto name = "copy of " + std::string(file);
        const auto target = openFolder(folder / "elsewhere");
        ComPtr<IDataset> copy;
        EXPECT_EQ(query<IDataset>(dataset)->Copy(BString(String(name.c_str())), target.get(), &copy), S_OK) << file;
        // Releases the copy first, so that the comparison opens what has arrived on disk.
        copy.reset();
        EXPECT_EQ(pixels(openDataset(folder / "elsewhere" / name).get()), wanted) << file;
        // Deleting must also remove headers, side-cars and whatever else belongs to the copy. The
        // folder is empty afterwards, so the next format starts without leftovers.
        EXPECT_EQ(query<IDataset>(openDataset(folder / "elsewhere" / name))->Delete(), S_OK) << file;
        EXPECT_TRUE(std::filesystem::is_empty(folder / "elsewhere")) << file;
    }
}

// Each image stores its own next to the file, as do formats that never look there. A page of a TIFF cannot store any there.
TEST(OpenedFiles, ImagesInsideKeepWhatIsPutOnThem) {
    const TemporaryFolder folder;
    // Joining an empty name leaves a separator at the end, so that file names can be appended to
    // the string inside the quoted names below.
    const std::string path = folder / "";
    makeFile(folder / "a.tif", {.columns = 8, .rows = 8, .bands = 2}).reset();
    const GDALDatasetUniquePtr source(GDALDataset::Open((folder / "a.tif").c_str()));
    for (const auto& [driver, file, table] : {std::tuple("netCDF", "a.nc", ""), {"GPKG", "a.gpkg", "one"}, {"GPKG", "a.gpkg", "two"},
                                              {"RRASTER", "a.grd", ""}}) {
        CPLStringList options;
        options.SetNameValue("RASTER_TABLE", table);
        // The second GeoPackage table finds the file already there and is appended to it; the
        // first one creates the file.
        options.SetNameValue("APPEND_SUBDATASET", std::filesystem::exists(folder / file) ? "YES" : "NO");
        GDALClose(GetGDALDriverManager()->GetDriverByName(driver)->CreateCopy((folder / file).c_str(), source.get(), FALSE, options.List(),
                                                                              nullptr, nullptr));
    }
    for (const auto& [image, first] : {std::pair("NETCDF:\"" + path + "a.nc\":Band1", "5, 4 . 6"),
                                       {"NETCDF:\"" + path + "a.nc\":Band2", "5, 104 1"},
                                       {"GPKG:" + path + "a.gpkg:one", "5, 4 . 6"}, {"GPKG:" + path + "a.gpkg:two", "5, 4 . 6"},
                                       {path + "a.grd", "5, 4 . 6"}})
        for (const Property& property : properties) {
            // Metadata and tables are not tried on these images.
            if (property.name == std::string_view("metadata") || property.name == std::string_view("table")) continue;
            // The dataset lives until the end of the statement, so the next line opens the image
            // anew and sees what was stored. The properties pile up on the same image, as nothing
            // is taken away in between.
            EXPECT_EQ(property.put(openDataset(image).get()), S_OK) << image << ' ' << property.name;
            // The first property is NoData, whose text depends on the image. Pixels of the second
            // band are 100 higher, so it reads "104 105 106", cut to "104 1", and has no 5 that
            // could turn into a dot.
            const char* const wanted = &property == properties ? first : property.wanted;
            EXPECT_EQ(property.tell(openDataset(image).get()), wanted) << image << ' ' << property.name;
        }
    const auto page = openDataset("GTIFF_DIR:1:" + path + "a.tif");
    // The page accepts the value in memory; it is the storing that fails, and the refresh has to
    // report it.
    EXPECT_EQ(properties[0].put(page.get()), S_OK);
    EXPECT_EQ(query<IRasterDataset3>(page)->RefreshRasterBlocks(), STG_E_ACCESSDENIED);
    // An image inside a file gets no pyramid, so building one is refused outright.
    EXPECT_EQ(query<IRasterPyramid3>(openDataset("NETCDF:\"" + path + "a.nc\":Band1"))->BuildPyramid(1, rstResampleNearest), E_NOTIMPL);
}

// A folder has the name of the side-car at first.
TEST(OpenedFiles, StoreLaterWhatCouldNotBeStored) {
    const TemporaryFolder folder;
    for (const Property& property : properties) {
        const std::string name = property.name;
        // Just these three are tried. The name is a std::string here, so != compares its text.
        if (name != "NoData" && name != "name" && name != "property") continue;
        const auto path = folder / (name + ".jpg"), beside = folder / (name + ".jpg.aux.xml");
        // The contents are PNG in spite of the .jpg name. The pixels equal their column, which
        // gives the "4 . 6" that NoData 5 is expected to show.
        makeFile(path, {.columns = 8, .rows = 8, .value = [](int32_t column, int32_t, int32_t) { return column; }}, L"PNG").reset();
        std::filesystem::remove(beside);
        // The folder is given something inside, so that it cannot be removed like an empty one to
        // make room for the side-car.
        std::filesystem::create_directories(beside / "taken");
        const auto dataset = openDataset(path);
        EXPECT_EQ(property.put(dataset.get()), S_OK) << name;
        openDataset(path);  // tries to store the change, and fails
        // Fails twice on purpose: the first failure must not make the dataset forget that it still
        // has something to store.
        for (int i = 0; i < 2; ++i) EXPECT_EQ(query<IRasterDataset3>(dataset)->RefreshRasterBlocks(), STG_E_ACCESSDENIED) << name;
        std::filesystem::remove_all(beside);
        EXPECT_EQ(query<IRasterDataset3>(dataset)->RefreshRasterBlocks(), S_OK) << name;
        EXPECT_EQ(property.tell(openDataset(path).get()), property.wanted) << name;
    }
}

// Four threads share one dataset. Each sets NoData on a band of its own 200 times and refreshes,
// which stores the other bands' changes as well. A value must survive the others' refreshes.
TEST(OpenedFiles, KeepWhatSeveralThreadsPutAtOnce) {
    const TemporaryFolder folder;
    makeFile(folder / "a.tif", {.bands = 4}).reset();
    const auto dataset = openDataset(folder / "a.tif");
    std::atomic<int32_t> missing = 0;
    std::vector<std::thread> threads;
    // The band number is captured by value, since the loop goes on while the thread runs.
    for (int32_t band = 0; band < 4; ++band) threads.emplace_back([&, band] {
        const auto own = query<IRasterProps>(bandOf(dataset.get(), band));
        for (int32_t value = 1; value <= 200; ++value) {
            EXPECT_EQ(own->put_NoDataValue(Variant(value)), S_OK);
            EXPECT_EQ(query<IRasterDataset3>(dataset)->RefreshRasterBlocks(), S_OK);
            Variant kept;
            own->get_NoDataValue(kept.Out());
            // Counts a value that is absent or not the one just put. No other thread touches this
            // band, so a difference means that it was lost.
            missing += !kept.IsNumeric() || double(kept) != value;
        }
    });
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(missing, 0);
}

// Images in one file share its side-car, and NITF stores the spatial reference of its first one there.
TEST(OpenedFiles, KeepWhatOthersPutBesideThem) {
    const TemporaryFolder folder;
    // Both files get UTM zone 33 as their reference, which is checked again at the end.
    makeFile(folder / "a.ntf", {.wkid = 32633}, L"NITF").reset();
    makeFile(folder / "a.png", {.wkid = 32633}, L"PNG").reset();
    {
        const auto path = (folder / "a.png.aux.xml").string();
        CPLXMLNode* document = CPLParseXMLFile(path.c_str());
        const char* const other = "<Subdataset name='x'><PAMDataset><Metadata><MDI key='k'>kept</MDI></Metadata></PAMDataset></Subdataset>";
        // Adds an element as another image in the file would have it. The document takes over the
        // new node and frees it when it is destroyed.
        CPLAddXMLChild(document, CPLParseXMLString(other));
        ASSERT_TRUE(CPLSerializeXMLTreeToFile(document, path.c_str()));
        CPLDestroyXMLNode(document);
    }
    for (const char* file : {"a.ntf", "a.png"}) {
        {
            // The inner block closes the dataset before GDAL opens the file on its own.
            const auto dataset = openDataset(folder / file);
            check(query<IRasterKeyProperties>(dataset)->SetProperty(L"SensorName"_bstr, Variant(L"eye")));
            EXPECT_EQ(query<IRasterDataset3>(dataset)->RefreshRasterBlocks(), S_OK);
        }
        const GDALDatasetUniquePtr plain(GDALDataset::Open((folder / file).c_str(), GDAL_OF_RASTER));
        // Storing the property must keep the reference in the side-car: code 32633 is the northern
        // UTM zone 33, which GDAL tells as 33.
        EXPECT_TRUE(plain->GetSpatialRef() && plain->GetSpatialRef()->GetUTMZone() == 33) << file;
    }
    // The foreign element must still be there after the side-car was written again.
    EXPECT_NE(contentsOf(folder.path())["a.png.aux.xml"].find("kept"), std::string::npos);
}

// Even if a dataset still shows the previous bands. Some libraries identify open files by name, others by their location on disk.
TEST(OpenedFiles, OutliveBandsThatAnotherProgramAddsOrTakesAway) {
    for (const int32_t bands : {1, 3}) {
        const TemporaryFolder folder;
        // The other file has 4 - bands bands, so 1 becomes 3 in the first round and 3 becomes 1 in
        // the second.
        const RasterSpec before{.columns = 1, .rows = 1, .bands = bands}, now{.columns = 1, .rows = 1, .bands = 4 - bands};
        makeFile(folder / "a.tif", before).reset();
        makeFile(folder / "b.tif", now).reset();
        const auto old = openDataset(folder / "a.tif");
        // Overwrites the file in place while old is still open on it, so both its name and its
        // location stay the same.
        std::filesystem::copy_file(folder / "b.tif", folder / "a.tif", std::filesystem::copy_options::overwrite_existing);
        const auto fresh = openDataset(folder / "a.tif");
        writePixels(fresh.get(), now);
        // The old dataset has three bands where the file now has one, so writing through it must
        // fail instead of damaging the file. In the other direction nothing is written through it.
        if (bands == 3) { EXPECT_THROW(writePixels(old.get(), before), ComError); }
        // One pixel for each band, the second and third being 100 and 200 higher.
        EXPECT_EQ(pixels(fresh.get()), bands == 3 ? "0" : "0 | 100 | 200");
    }
}

TEST(OpenedFiles, AreMissingOnceTheirArchiveIsDeleted) {
    const TemporaryFolder folder;
    const std::string inside = "/vsizip/" + (folder / "a.zip").string() + "/a.tif";
    makeFile(folder / "a.tif", {}).reset();
    ASSERT_EQ(CPLCopyFile(inside.c_str(), (folder / "a.tif").c_str()), 0);
    const auto dataset = openDataset(inside);
    // The loop value is also the number of missing paths expected: none in the first round, and
    // one in the second, after the archive was removed at the end of the first.
    for (const int32_t missing : {0, 1}) {
        const auto paths = create<IStringArray>(CLSID_StringArray);
        int32_t count = 0;
        EXPECT_EQ(QueryDatasetPaths(dataset.get(), paths.get(), norvQueryNames | norvQueryMissing), S_OK);
        paths->get_Count(&count);
        EXPECT_EQ(count, missing);
        std::filesystem::remove(folder / "a.zip");
    }
}

// Changes a file in three ways while datasets are open on it. A dataset opened afterwards must
// show the new state, and one opened before keeps showing the old pixels unless these were
// overwritten in place.
TEST(OpenedFiles, ShowWhatIsThereNow) {
    GDALAllRegister();
    const TemporaryFolder folder;
    // Hides the function make above: this one fills both bands with a single value and lets a
    // given GDAL driver write the file.
    const auto make = [&](const std::filesystem::path& path, const char* driver, int32_t value) {
        makeFile(folder / "source.tif", {.bands = 2, .value = [&](int32_t, int32_t, int32_t) { return value; }}).reset();
        const GDALDatasetUniquePtr source(GDALDataset::Open((folder / "source.tif").c_str()));
        CPLStringList options;
        // Asks for the HDF5-based variety, so that the .h5 file can be opened by the HDF5 driver
        // too.
        if (driver == std::string_view("netCDF")) options.SetNameValue("FORMAT", "NC4");
        GDALClose(GetGDALDriverManager()->GetDriverByName(driver)->CreateCopy(path.c_str(), source.get(), FALSE, options.List(), nullptr,
                                                                              nullptr));
    };
    const auto shown = [](const ComPtr<IRasterDataset>& dataset) { return readPixels(fullRaster(dataset.get()).get())[0]; };
    // Lets four threads read the first pixel 50 times each while meanwhile runs in this one. A
    // wrong value and a failed read both count as failures; exceptions are caught inside the
    // threads, since one that escaped would end the process.
    const auto showsToAll = [&](const ComPtr<IRasterDataset>& dataset, double value, const std::function<void()>& meanwhile = [] {}) {
        std::atomic<int> failures = 0;
        std::vector<std::thread> readers;
        for (int i = 0; i < 4; ++i) readers.emplace_back([&] {
            for (int read = 0; read < 50; ++read)
                try { failures += shown(dataset) != value; }
                catch (const ComError&) { ++failures; }
        });
        meanwhile();
        for (std::thread& reader : readers) reader.join();
        return failures == 0;
    };
    // A dataset's name is start + path + end, and the one opened beside it has other in place of
    // end. Where these are empty, both are opened on the file as a whole.
    for (const auto& [driver, file, start, end, other] : {std::tuple("netCDF", "a.nc", "", "", ""),
                                                          {"netCDF", "parts.nc", "NETCDF:\"", "\":Band1", "\":Band2"},
                                                          {"netCDF", "a.h5", "HDF5:\"", "\"://Band1", "\"://Band2"},
                                                          {"HDF4Image", "a.hdf", "", "", ""},
                                                          {"Zarr", "a.zarr", "", "", ""},
                                                          {"GTiff", "a.tif", "", "", ""}})
        for (const std::string way : {"replaced", "rewritten", "deleted"}) {
            SCOPED_TRACE(file + (" " + way));
            const auto path = folder / file, next = folder / (std::string("next ") + file);
            // Clears what the previous way left at this path, so that each one starts with a new
            // file of value 1 and a second one of value 2.
            std::filesystem::remove_all(path);
            make(path, driver, 1);
            make(next, driver, 2);
            const auto old = openDataset(start + path.string() + end), beside = openDataset(start + path.string() + other);
            // Both show 1. Reading them here makes sure that they have worked before the change.
            EXPECT_EQ(shown(old) + shown(beside), 2);
            using enum std::filesystem::copy_options;
            // Rewriting copies over the existing files and so changes what open datasets read
            // from. The other two ways move the old file to another name, where its contents live
            // on; for "replaced", the new one then takes its place.
            const auto change = [&] {
                if (way == "rewritten") std::filesystem::copy(next, path, recursive | overwrite_existing);
                else std::filesystem::rename(path, folder / (way + " " + file));
                if (way == "replaced") std::filesystem::rename(next, path);
            };
            // Changes the file while four threads open it again and again. Waiting for 8 attempts
            // makes sure that they are under way; leaving the scope stops and joins them. An
            // attempt may fall between the two renames and fail, so errors are ignored.
            const auto changeWhileOpening = [&] {
                std::atomic<int> opened = 0;
                std::vector<std::jthread> others;
                for (int i = 0; i < 4; ++i) others.emplace_back([&](const std::stop_token& stop) {
                    for (; !stop.stop_requested(); ++opened)
                        try { openDataset(start + path.string() + end); }
                        catch (const ComError&) {}
                });
                while (opened < 8) std::this_thread::yield();
                change();
            };
            // Rewriting in place and folders are changed with nobody reading. For a single file
            // that is moved, the old dataset must show 1 throughout, even while others open the
            // same path.
            if (way == "rewritten" || is_directory(path)) change();
            else EXPECT_TRUE(showsToAll(old, 1, changeWhileOpening));
            // Tries both parts, since a library that still holds the old file open for one of them
            // could hand it out again for the other.
            for (const char* part : {end, other})
                if (way == "deleted") EXPECT_THROW(openDataset(start + path.string() + part), ComError);
                else EXPECT_EQ(shown(openDataset(start + path.string() + part)), 2);
            // After a move, both old datasets must go on showing the former pixels. After
            // rewriting, what they show is left open.
            EXPECT_TRUE(way == "rewritten" || (showsToAll(old, 1) && showsToAll(beside, 1)));
            // Needed for "rewritten" and "deleted", which leave the second file behind; after
            // "replaced" it has already moved and nothing is removed.
            std::filesystem::remove_all(next);
        }
}

}
