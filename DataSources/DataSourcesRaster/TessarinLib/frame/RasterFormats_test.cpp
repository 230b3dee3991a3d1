/*
 * Runs the list of raster formats against a substitute catalogue, registered under
 * CLSID_RasterFormatCatalogue, whose contents come from the shared vector known. The one test is a
 * single sequence: build the lists, look up extensions, switch a format off, replace the
 * catalogue, reset, and change the extension check. Later steps rely on the state that earlier
 * ones leave in the process, so their order matters.
 */
#include <gmock/gmock.h>
#include <cstdlib>
#include "Modules/testing/testing.h"
#include "frame/RasterFormats.h"
#include "frame/RasterRegistry.h"

inline namespace tessarin {

namespace {

struct Format final : ComObject<Format, IRasterFormat> {
    String title, extensions;
    Format(const wchar_t* title, const wchar_t* extensions) : title(title), extensions(extensions) {}
    HRESULT get_Title(BSTR* text) override { *text = title.ToBSTR(); return S_OK; }
    HRESULT get_DisplayName(BSTR* text) override { *text = nullptr; return S_OK; }
    HRESULT get_ExtensionTemplate(BSTR* text) override { *text = extensions.ToBSTR(); return S_OK; }
    HRESULT get_NeedsNoTemplate(VARIANT_BOOL* none) override { *none = VARIANT_TRUE; return S_OK; }
    // Only the title Hidden takes no part, so the four formats of the first list count as three.
    HRESULT get_TakesPart(VARIANT_BOOL* part) override { *part = title != L"Hidden" ? VARIANT_TRUE : VARIANT_FALSE; return S_OK; }
    HRESULT get_IsRecognised(VARIANT_BOOL*) override { return E_NOTIMPL; }
    HRESULT get_IsFolder(VARIANT_BOOL*) override { return E_NOTIMPL; }
};

// Read at each call, so assigning to it changes what an existing Catalogue reports.
std::vector<std::pair<const wchar_t*, const wchar_t*>> known;

// Reports the formats above, whatever this machine can read.
struct Catalogue final : ComObject<Catalogue, IRasterFormatEnumeration, IRasterFormatRegistration> {
    HRESULT get_Count(int32_t* count) override { *count = int32_t(known.size()); return S_OK; }
    HRESULT get_Format(int32_t index, IRasterFormat** format) override {
        *format = makeObject<Format>(known[size_t(index)].first, known[size_t(index)].second).detach();
        return S_OK;
    }
    // The size of the list serves as its version: it goes from 4 to 2 when the test replaces the
    // formats.
    HRESULT get_Version(int32_t* version) override { *version = int32_t(known.size()); return S_OK; }
    HRESULT FindFormat(BSTR, IRasterFormat**) override { return E_NOTIMPL; }
    HRESULT GetHighestPixelType(BSTR, int32_t, VARIANT_BOOL, rstPixelType*) override { return E_NOTIMPL; }
    HRESULT CanSaveAs(BSTR, VARIANT_BOOL*) override { return E_NOTIMPL; }
    HRESULT RegisterExtension(BSTR, BSTR) override { return S_OK; }
    HRESULT Reload() override { return S_OK; }
};

String extensions() {
    BString list;
    GetRasterExtensions(&list);
    return list;
}

TEST(RasterFormats, KeepTheUsersChoice) {
    const testing_support::TemporaryFolder folder;
    setenv("NORV_HOME", folder.path().c_str(), 1);
    const RegisterClass<Catalogue> registration{CLSID_RasterFormatCatalogue};
    known = {{L"TIFF", L"*.tif;*.tiff"}, {L"Long", L"*.extension9"}, {L"Hidden", L"*.hid"}, {L"Text", L"*.xml"}};

    // The list cuts extension9 to its first eight characters. The last xml comes from the format
    // Text, since duplicates are kept.
    EXPECT_EQ(extensions(), L"<info>|<dir>|xml|tif|tiff|extensio|xml");
    EXPECT_EQ(GetRasterFormatCount(), 3);
    // With length 4, tiffany is read as tiff and matches. Upper case does not match, and xml is
    // refused although the active format Text has it.
    const struct { const wchar_t* extension; int32_t length, answer; } cases[]{
        {L"tif", -1, 1}, {L"tiffany", 4, 1}, {L"TIF", -1, 0}, {L"extension9", -1, 1}, {L"xml", -1, 0}, {L"hid", -1, 0}, {L"", -1, 0}};
    for (const auto& test : cases) EXPECT_EQ(CheckExt(test.extension, test.length), test.answer) << String(test.extension).ToUtf8();
    EXPECT_TRUE(CompareTitles(L"TIFF") && !CompareTitles(L"Hidden"));

    RasterFormatString tiff;
    ASSERT_TRUE(tiff.FromRegistry(1));
    EXPECT_EQ(tiff.Name(), L"TIFF");
    tiff.SetActive(false);
    tiff.ToRegistry();
    UpdateRegistry();

    known = {{L"New", L"*.new"}, {L"TIFF", L"*.tif"}};  // another release: formats come and go
    RebuildDLLFormats(0);
    EXPECT_EQ(GetRasterFormatCount(), 3);  // lists in use stay until a reset
    RebuildDLLFormats(1);
    // tif is back although TIFF was switched off above, because the reset activates every format.
    // tiff is gone because the new template has only *.tif.
    EXPECT_EQ(extensions(), L"<info>|<dir>|xml|new|tif");
    EXPECT_FALSE(tiff.FromRegistry(3));

    EXPECT_TRUE(IsExtCheckingEnabled());
    SetExtChecking(false);
    EXPECT_FALSE(IsExtCheckingEnabled());
    // Switching the check off stores 2, which differs from the fallback 1 and so proves that a
    // value was set.
    EXPECT_EQ(RasterRegistry().GetDword(L"UseExts", 1, false), 2u);
    // Writes the pending changes while the temporary folder still exists.
    UpdateRegistry();
}

}

}
