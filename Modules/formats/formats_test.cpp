/*
 * Exercises the raster format catalogue, GDAL configuration, message routing and driver
 * identification through their COM interfaces, mostly on small rasters made in temporary folders.
 * Results are checked both through the returned HRESULTs and by calling GDAL directly.
 * Configuration options, the GDAL error handler and the message dispatcher are shared by the whole
 * process, so the tests that touch them put them back after use, and the order of those calls
 * matters.
 */
#include <gtest/gtest.h>
#include <gdal.h>
#include <cpl_string.h>
#include <fstream>
#include <set>
#include <thread>
#include "Modules/testing/testing.h"
#include "frame/GDALMessageDispatcher.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

BString text(const std::filesystem::path& path) { return BString(String(path.c_str())); }

TEST(FormatCatalogue, ListsFormatsThatSettingsCanKeep) {
    const auto formats = create<IRasterFormatEnumeration>(CLSID_RasterFormatCatalogue);
    int32_t count = 0;
    ASSERT_EQ(formats->get_Count(&count), S_OK);
    std::set<std::wstring> titles;
    for (int32_t i = 0; i < count; ++i) {
        ComPtr<IRasterFormat> format;
        BString title, name, extensions;
        ASSERT_EQ(formats->get_Format(i, &format), S_OK);
        format->get_Title(&title);
        format->get_DisplayName(&name);
        format->get_ExtensionTemplate(&extensions);
        // insert reports false for a title already seen, so this requires titles to be unique.
        EXPECT_TRUE(titles.insert(std::wstring(title)).second) << std::wstring(title).c_str();
        EXPECT_EQ((std::wstring(title) + std::wstring(name) + std::wstring(extensions)).find_first_of(L"\"="), std::wstring::npos);
    }
    for (const wchar_t* title : {L"TIFF", L"IMAGINE Image", L"PNG", L"NetCDF"}) EXPECT_TRUE(titles.contains(title));
}

TEST(FormatCatalogue, LooksIntoFilesUnlessForbidden) {
    const TemporaryFolder folder;
    // The stream is a temporary, so the text is flushed and the file closed at the end of this
    // statement, before any lookup reads it.
    std::ofstream(folder / "no.tif") << "no raster";
    makeFile(folder / "raster.tif");
    // The raster is created as TIFF and then given an unknown extension, so that its content alone
    // can reveal the format.
    std::filesystem::rename(folder / "raster.tif", folder / "raster.xyzq");
    const auto catalogue = create<IRasterFormatRegistration>(CLSID_RasterFormatCatalogue);
    const auto control = query<IRasterFormatControl>(catalogue);
    const auto titleOf = [&](const std::filesystem::path& path) {
        ComPtr<IRasterFormat> format;
        BString title;
        const HRESULT status = catalogue->FindFormat(text(path), &format);
        // A lookup without a match is no error: it yields S_FALSE and a null format.
        EXPECT_EQ(status, format ? S_OK : S_FALSE);
        if (format) format->get_Title(&title);
        return std::wstring(title.IsNull() ? L"" : static_cast<const wchar_t*>(title));
    };
    // By default content wins over the name: text called .tif matches nothing, while the renamed
    // raster is still TIFF. A file that does not exist is judged by its extension, in either case.
    EXPECT_EQ(titleOf(folder / "no.tif"), L"");
    EXPECT_EQ(titleOf(folder / "raster.xyzq"), L"TIFF");
    EXPECT_EQ(titleOf(folder / "missing.PNG"), L"PNG");
    int32_t oldControl = -1;
    control->get_Control(&oldControl);
    // With control 1 the content is ignored, so both earlier results flip: no.tif becomes TIFF and
    // raster.xyzq is unknown until its extension is registered.
    control->put_Control(1);
    EXPECT_EQ(titleOf(folder / "no.tif"), L"TIFF");
    EXPECT_EQ(titleOf(folder / "raster.xyzq"), L"");
    catalogue->RegisterExtension(L"TIFF"_bstr, L"XYZQ"_bstr);
    EXPECT_EQ(titleOf(folder / "raster.xyzq"), L"TIFF");
    control->put_Control(oldControl);
}

TEST(FormatCatalogue, KnowsWhatCanBeWritten) {
    const auto catalogue = create<IRasterFormatRegistration>(CLSID_RasterFormatCatalogue);
    struct Case { const wchar_t* name; int32_t bands; rstPixelType highest; };
    // Names may be extensions with a dot or format names, and the answer depends on the band
    // count. Where nothing fits, such as .gif with 2 bands, the call still returns S_OK and gives
    // rstPixelUnknown.
    for (const Case& test : {Case{L".png", 3, rstPixelU16},
                             {L".jpg", 3, rstPixelU8},
                             {L"GRID", 1, rstPixelF32},
                             {L".gif", 2, rstPixelUnknown},
                             {L".none", 1, rstPixelUnknown},
                             {L".dt2", 1, rstPixelUnknown}}) {
        rstPixelType type{};
        EXPECT_EQ(catalogue->GetHighestPixelType(const_cast<BSTR>(test.name), test.bands, VARIANT_FALSE, &type), S_OK);
        EXPECT_EQ(type, test.highest) << std::wstring(test.name).c_str();
    }
    for (const auto& [name, expected] :
         {std::pair(L"tiff", true), {L"TIFF+", true}, {L"COG", true}, {L"GRID", false}, {L"no such", false}, {L"CACHE", false}}) {
        // 7 is neither VARIANT_TRUE nor VARIANT_FALSE; if the method left it untouched, the cases
        // expecting false would fail.
        VARIANT_BOOL canSave = 7;
        EXPECT_EQ(catalogue->CanSaveAs(const_cast<BSTR>(name), &canSave), S_OK);
        EXPECT_EQ(canSave != 0, expected) << std::wstring(name).c_str();
    }
}

TEST(GdalConfiguration, AScopeBelongsToItsThread) {
    const auto configuration = create<IGdalConfiguration>(CLSID_GdalConfiguration);
    configuration->SetOption(L"TESSARIN_TEST"_bstr, L"all"_bstr);
    {
        // The scope's value hides the process-wide one on the creating thread, and a second set
        // replaces the first. Another thread still reads "all", and so does this one once the
        // scope is released at the closing brace.
        const auto scope = create<IGdalConfiguration>(CLSID_GdalConfigurationScope);
        scope->SetOption(L"TESSARIN_TEST"_bstr, L"one"_bstr);
        scope->SetOption(L"TESSARIN_TEST"_bstr, L"two"_bstr);
        EXPECT_STREQ(CPLGetConfigOption("TESSARIN_TEST", ""), "two");
        std::thread([] { EXPECT_STREQ(CPLGetConfigOption("TESSARIN_TEST", ""), "all"); }).join();
    }
    EXPECT_STREQ(CPLGetConfigOption("TESSARIN_TEST", ""), "all");
    configuration->SetOption(L"TESSARIN_TEST"_bstr, nullptr);
}

TEST(GdalMessages, ReachTheProgramOrTheLibraryByWhoseWorkTheyAreAbout) {
    struct Receiver final : Tessarin::GDALMessageReceiver {
        void HandleMessage(const String&, int severity) override { severities.insert(severity); }
        std::set<int> severities;
    } receiver;
    // Static because the error handler below is a plain function pointer, so its lambda cannot
    // capture a local.
    static std::string ofProgram;
    const TemporaryFolder folder;
    makeFile(folder / "a.tif");
    const CPLErrorHandler oldHandler = CPLSetErrorHandler([](CPLErr, CPLErrorNum, const char* message) { ofProgram += message; });
    const auto configuration = create<IGdalConfiguration>(CLSID_GdalConfiguration);
    Tessarin::GDALMessageDispatcher::GetInstance().Register(&receiver);
    // Debug output makes GDAL more talkative; the exact comparisons below thus also require that
    // debug messages reach neither the receiver nor the program's handler.
    configuration->SetOption(L"CPL_DEBUG"_bstr, L"ON"_bstr);
    CPLError(CE_Failure, 1, "a");
    // The failed open happens inside the library's work, so it arrives at the receiver as severity
    // 1, whereas the direct CPLError before it goes to the program's handler.
    EXPECT_THROW(openDataset(folder / "none.tif"), CallFailed);
    EXPECT_EQ(receiver.severities, std::set{1});
    const auto definition = create<IRasterStorageDef>(CLSID_RasterStorageDef);
    // "maybe" is not a boolean, so the save succeeds but raises a warning, which adds severity 2
    // to the set.
    check(definition->put_CreationOptions(L"SPARSE_OK=maybe"_bstr));
    ComPtr<IRasterDataset> saved;
    check(need<ISaveAs2>(fullRaster(openDataset(folder / "a.tif").get()))
              ->SaveAsRasterDataset(L"b.tif"_bstr, openFolder(folder.path()).get(), L"TIFF"_bstr, definition.get(), &saved));
    EXPECT_EQ(receiver.severities, (std::set{1, 2}));
    CPLError(CE_Warning, 1, "b");
    configuration->SetOption(L"CPL_DEBUG"_bstr, nullptr);
    // The receiver is a local object, so it must be unregistered before it goes out of scope.
    Tessarin::GDALMessageDispatcher::GetInstance().Unregister(&receiver);
    CPLSetErrorHandler(oldHandler);
    // Just the two direct CPLError calls, "a" and "b", got here; the messages from the open and
    // the save did not.
    EXPECT_EQ(ofProgram, "ab");
}

TEST(GdalIdentification, TellsDrivers) {
    const TemporaryFolder folder;
    makeFile(folder / "a.tif");
    BString driver;
    EXPECT_EQ(create<IGdalIdentification>(CLSID_GdalIdentification)->Identify(text(folder / "a.tif"), &driver), S_OK);
    EXPECT_EQ(driver, L"GTiff");
    // driver still holds "GTiff" from the call above, so the null check shows that a failure
    // leaves no stale name behind.
    EXPECT_EQ(create<IGdalIdentification>(CLSID_GdalIdentification)->Identify(text(folder / "b.tif"), &driver), E_FAIL);
    EXPECT_TRUE(driver.IsNull());
    EXPECT_EQ(create<INetCDFChecker>(CLSID_NetCDFChecker)->Check(text(folder / "a.tif")), S_FALSE);
    const GDALDatasetH source = GDALOpen((folder / "a.tif").c_str(), GA_ReadOnly);
    // Closing the copy writes it out fully, which must happen before the checker reads a.nc; the
    // source has to stay open until the copy is made.
    GDALClose(GDALCreateCopy(GDALGetDriverByName("netCDF"), (folder / "a.nc").c_str(), source, FALSE, nullptr, nullptr, nullptr));
    GDALClose(source);
    EXPECT_EQ(create<INetCDFChecker>(CLSID_NetCDFChecker)->Check(text(folder / "a.nc")), S_OK);
}

}

}
