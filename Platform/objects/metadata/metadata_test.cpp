/*
 * Checks the path rules of the XML metadata document, its behaviour as a property set, and the
 * camera lookup. The documents are created by class identifier and used through their interfaces.
 * Writes build up one document per test, so later expectations count on the elements that earlier
 * lines made. The camera test uses a small stand-alone image object that answers only for make and
 * model.
 */
#include <gtest/gtest.h>
#include "Modules/testing/testing.h"
#include "platform.h"

inline namespace tessarin {

namespace {

using testing_support::create;

// Reads through IXmlPathReader, which reports S_OK and an empty string for an absent element, so a
// missing path fails the comparison of the caller and not the check in here.
std::wstring textAt(const ComPtr<IXmlPropertySet>& document, const wchar_t* path) {
    BString text;
    EXPECT_EQ(query<IXmlPathReader>(document)->GetText(const_cast<BSTR>(path), &text), S_OK);
    return std::wstring(text);
}

TEST(XmlPropertySet, FollowsAndMakesPaths) {
    const auto document = create<IXmlPropertySet>(CLSID_XmlPropertySet);
    // The order matters. The second and the last entry name the same element, once with the root
    // and once without, so "<&>" replaces 5. The axis with type '002' is made before '001', which
    // gives '001' the index 1. The type 'a/b]' shows that a slash and a bracket within quotes do
    // not end a step.
    const std::pair<const wchar_t*, Variant> writes[] = {{L"spatRepInfo/Georect/cornerPts[2]/pos", L"1 2"},
                                                         {L"/metadata/a/b", int32_t(5)},
                                                         {L"axis[@type='002']/size", L"3"},
                                                         {L"axis[@type='001']/size", L"4"},
                                                         {L"axis[@type='a/b]']/size", L"5"},
                                                         {L"a/b", L"<&>"}};
    for (const auto& [path, value] : writes) ASSERT_EQ(document->SetText(const_cast<BSTR>(path), value, 0, 0, VARIANT_TRUE), S_OK) << path;
    EXPECT_EQ(textAt(document, L"spatRepInfo/Georect/cornerPts[2]/pos"), L"1 2");
    EXPECT_EQ(textAt(document, L"/metadata/a/b"), L"<&>");
    EXPECT_EQ(textAt(document, L"axis[1]/size"), L"4");
    EXPECT_EQ(textAt(document, L"axis[@type='a/b]']/size"), L"5");
    EXPECT_EQ(textAt(document, L"missing/path"), L"");
    // Writing to cornerPts[2] also made the siblings 0 and 1, hence 3. Counting axis[3] gives 0
    // and creates nothing, although the indexes 0 to 2 exist.
    for (const auto& [path, expected] :
         {std::pair(L"axis", 3), {L"axis[@type='002']", 1}, {L"axis[3]", 0}, {L"spatRepInfo/Georect/cornerPts", 3}, {L"none", 0}}) {
        int32_t count = -1;
        EXPECT_EQ(document->CountElements(const_cast<BSTR>(path), &count), S_OK);
        EXPECT_EQ(count, expected) << path;
    }
    // Mode 3 appends a fourth axis even though others exist; mode 0 then finds that one by its new
    // attribute.
    ASSERT_EQ(document->SetAttribute(L"axis"_bstr, L"type"_bstr, Variant(L"003"), 3), S_OK);
    ASSERT_EQ(document->SetAttribute(L"axis[@type='003']"_bstr, L"uom"_bstr, Variant(L"m"), 0), S_OK);
    int32_t count = 0;
    document->CountElements(L"axis[@uom='m']"_bstr, &count);
    EXPECT_EQ(count, 1);
    EXPECT_EQ(document->SetText(L"new"_bstr, Variant(L"x"), 0, 0, VARIANT_FALSE), S_FALSE);
    // Even with creation allowed, malformed steps and a foreign root are refused. The index
    // 999999999 is well formed, but writing to it would require all the earlier siblings.
    for (const wchar_t* path : {L"a//b", L"a[", L"a[x]", L"a[-1]", L"a[999999999]", L"/other/a", L"a b", L"a[@b=c]", L"a[@b='c]"})
        EXPECT_EQ(document->SetText(const_cast<BSTR>(path), Variant(L"x"), 0, 0, VARIANT_TRUE), E_INVALIDARG) << path;
}

TEST(XmlPropertySet, IsAPropertySetThatSurvivesAsText) {
    const auto document = create<IPropertySet>(CLSID_XmlPropertySet);
    document->SetProperty(L"a/b"_bstr, Variant(L"1"));
    document->SetProperty(L"a/b[1]"_bstr, Variant(L"2"));
    Variant missing;
    EXPECT_EQ(document->GetProperty(L"a/c"_bstr, missing.Out()), E_FAIL);
    String xml;
    ASSERT_EQ(SaveMetadataDocument(document.get(), xml), S_OK);
    ComPtr<IPropertySet> loaded;
    ASSERT_EQ(LoadMetadataDocument(xml, &loaded), S_OK);
    VARIANT_BOOL equal = 0;
    document->IsEqual(loaded.get(), &equal);
    EXPECT_TRUE(equal);
    // A plain property set with the same names and values counts as equal, so the document must
    // list its first element as "a/b" and not as "a/b[0]".
    const auto plain = create<IPropertySet>(CLSID_PropertySet);
    plain->SetProperty(L"a/b"_bstr, Variant(L"1"));
    plain->SetProperty(L"a/b[1]"_bstr, Variant(L"2"));
    document->IsEqual(plain.get(), &equal);
    EXPECT_TRUE(equal);
    EXPECT_EQ(document->RemoveProperty(L"a/b"_bstr), S_OK);
    // Removing the first b moves the second one to index 0, so nothing is left at index 1.
    EXPECT_EQ(document->RemoveProperty(L"a/b[1]"_bstr), S_FALSE);
    EXPECT_LT(LoadMetadataDocument(L"no xml", &loaded), 0);
    EXPECT_FALSE(loaded);
}

class Photo final : public ComObject<Photo, IRasterKeyProperties> {
public:
    HRESULT GetProperty(BSTR name, VARIANT* value) override {
        const BString text(name);
        if (text != L"EXIF_Make" && text != L"EXIF_Model") return E_FAIL;
        *value = Variant(text == L"EXIF_Make" ? L"dji " : model).Detach();
        return S_OK;
    }
    HRESULT SetProperty(BSTR, VARIANT) override { return E_NOTIMPL; }
    HRESULT RemoveProperty(BSTR) override { return E_NOTIMPL; }
    HRESULT GetAllProperties(IStringArray**, IVariantArray**) override { return E_NOTIMPL; }
    HRESULT GetBandProperty(BSTR, int32_t, VARIANT*) override { return E_NOTIMPL; }
    HRESULT SetBandProperty(BSTR, int32_t, VARIANT) override { return E_NOTIMPL; }
    HRESULT RemoveBandProperty(BSTR, int32_t) override { return E_NOTIMPL; }
    HRESULT GetAllBandProperties(int32_t, IStringArray**, IVariantArray**) override { return E_NOTIMPL; }
    // Can be changed between calls, so that one object plays a known and an unknown camera.
    const wchar_t* model = L"fc6310";
};

// The make "dji " and the model "fc6310" match the entry only if blanks at the end and case are
// ignored. The photo has neither a focal length nor bands, so these two checks cannot reject it.
TEST(CameraDatabase, KnowsCamerasByMakeAndModel) {
    const auto photo = makeObject<Photo>();
    const auto database = create<ICameraDatabase>(CLSID_CameraDatabase);
    ComPtr<IPropertySet> camera;
    ASSERT_EQ(database->FindCamera(Variant(photo), &camera), S_OK);
    Variant length;
    camera->GetProperty(L"focallength"_bstr, length.Out());
    EXPECT_EQ(length, Variant(8.8));
    photo->model = L"unknown";
    EXPECT_EQ(database->FindCamera(Variant(photo), &camera), S_FALSE);
    EXPECT_FALSE(camera);
}

}

}
