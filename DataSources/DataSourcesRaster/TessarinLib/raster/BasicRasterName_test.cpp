/*
 * Tests what a raster name does with its text and its workspace: setting the workspace can change
 * both the name that is read back and the joined path, JSON and XML must restore what was put in,
 * and connection secrets must not be written. A small concrete class stands in for real names. It
 * is registered so that the XML test can get a new object back from text alone.
 */
#include <gmock/gmock.h>
#include "Modules/testing/testing.h"
#include "raster/BasicRasterName.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

constexpr GUID CLSID_TestRasterName = "{7A0A3A5E-70B4-4E0C-8E2B-3A2C55C6B0D1}"_guid;

// Adds what the base leaves to derived classes, with stream persistence and Open refused because
// no test needs them. The protected fullPath is made public so that the joined path can be checked
// directly.
struct TestRasterName : ComObject<TestRasterName, BasicRasterName> {
    using BasicRasterName::fullPath;
    HRESULT Open(IUnknown**) override { return E_NOTIMPL; }
    HRESULT GetClassID(GUID* clsid) override { *clsid = CLSID_TestRasterName; return S_OK; }
    HRESULT Load(IStream*) override { return E_NOTIMPL; }
    HRESULT Save(IStream*, BOOL) override { return E_NOTIMPL; }
    using BasicRasterName::Serialize;
    // The base answers E_NOTIMPL here, so the type name has to be supplied by the derived class.
    // It is the same text as in the registration below.
    HRESULT Serialize(IXMLSerializeData* data) override { return Serialize(data, L"TestRasterName"); }
};
const RegisterClass<TestRasterName> registration{CLSID_TestRasterName, L"TestRasterName"};

ComPtr<IWorkspaceName> workspaceAt(const wchar_t* path, const wchar_t* factory = nullptr, const wchar_t* connection = nullptr) {
    ComPtr<IWorkspaceName> name;
    HxCreateInstance(CLSID_WorkspaceName, name);
    if (factory) name->put_WorkspaceFactoryProgID(BString(factory));
    if (connection) name->put_ConnectionString(BString(connection));
    name->put_PathName(BString(path));
    return name;
}

// The getter's status is dropped: a call that fails without writing shows up as empty text, not as
// an error.
template <class Getter> BString textOf(Getter getter) {
    BString text;
    getter(&text);
    return text;
}

}

TEST(BasicRasterName, FollowsItsWorkspace) {
    // In the first row only the folder is exchanged: /data/old becomes /data/new, while a.h5 and
    // the part after the quotes stay. In the second the folders differ only in case, which counts
    // as equal, so the stored spelling is kept. The last two names contain no folder that could be
    // replaced.
    const struct { const wchar_t *workspace, *name, *expected; } cases[] = {
        {L"/data/new", L"HDF5:\"/data/old/a.h5\"://band", L"HDF5:\"/data/new/a.h5\"://band"},
        {L"/data/old", L"HDF5:\"/DATA/old/a.h5\"://band", L"HDF5:\"/DATA/old/a.h5\"://band"},
        {L"/data/new", L"a.tif", L"a.tif"},
        {L"/data/new", L"HDF5:\"a.h5\"://band", L"HDF5:\"a.h5\"://band"},
    };
    for (const auto& c : cases) {
        const auto name = makeObject<TestRasterName>();
        name->put_Name(BString(c.name));
        name->putref_WorkspaceName(workspaceAt(c.workspace).get());
        EXPECT_EQ(textOf([&](BSTR* text) { name->get_Name(text); }), BString(c.expected));
    }
}

TEST(BasicRasterName, JoinsPathsInFolders) {
    const auto name = makeObject<TestRasterName>();
    EXPECT_EQ(textOf([&](BSTR* text) { name->get_Category(text); }), BString(L"Raster Dataset"));
    EXPECT_EQ(name->put_NameString(nullptr), E_POINTER);
    name->put_Name(L"a.tif"_bstr);
    name->putref_WorkspaceName(workspaceAt(L"/data").get());
    EXPECT_EQ(name->fullPath, String(L"/data/a.tif"));
    // This name is already a full path and does not lie below /other. Nothing is joined, and
    // fullPath still holds the result of the first workspace after both calls.
    name->put_Name(L"/vsizip/b.zip/b.tif"_bstr);
    name->putref_WorkspaceName(workspaceAt(L"/other").get());
    EXPECT_EQ(name->fullPath, String(L"/data/a.tif")) << "no path below the workspace";
}

TEST(BasicRasterName, IsReadBackFromJSON) {
    const auto name = makeObject<TestRasterName>(), copy = makeObject<TestRasterName>();
    name->put_Name(L"a.tif"_bstr);
    name->put_NameString(L"one"_bstr);
    name->put_Category(L"two"_bstr);
    name->putref_WorkspaceName(workspaceAt(L"/data").get());
    ComPtr<IJSONObjectEx> json;
    HxCreateInstance(CLSID_JSONObject, json);
    EXPECT_EQ(name->SerializeJSONObject(nullptr, nullptr), E_INVALIDARG);
    ASSERT_EQ(name->SerializeJSONObject(nullptr, json.get()), S_OK);
    // The copy has received no values of its own, so whatever it returns below must have come
    // through the JSON object.
    ASSERT_EQ(copy->DeserializeJSONObject(nullptr, json.get()), S_OK);
    EXPECT_EQ(textOf([&](BSTR* text) { copy->get_Name(text); }), BString(L"a.tif"));
    EXPECT_EQ(textOf([&](BSTR* text) { copy->get_NameString(text); }), BString(L"one"));
    EXPECT_EQ(textOf([&](BSTR* text) { copy->get_Category(text); }), BString(L"two"));
    ComPtr<IWorkspaceName> workspace;
    copy->get_WorkspaceName(&workspace);
    ASSERT_TRUE(workspace);
    EXPECT_EQ(textOf([&](BSTR* text) { workspace->get_PathName(text); }), BString(L"/data"));
}

TEST(BasicRasterName, IsReadBackFromXML) {
    const auto name = makeObject<TestRasterName>();
    name->put_Name(L"a.tif"_bstr);
    name->putref_WorkspaceName(workspaceAt(L"/data").get());
    ComPtr<IXMLStream> stream;
    ComPtr<IXMLWriter> writer;
    ComPtr<IXMLSerializer> serializer;
    HxCreateInstance(CLSID_XMLStream, stream);
    HxCreateInstance(CLSID_XMLWriter, writer);
    HxCreateInstance(CLSID_XMLSerializer, serializer);
    // The writer needs its stream before WriteObject, as the text is taken from that stream
    // afterwards.
    writer->put_Stream(query<IStream>(stream).get());
    ASSERT_EQ(serializer->WriteObject(writer.get(), nullptr, L"Name"_bstr, nullptr, name->asUnknown()), S_OK);
    ComPtr<IUnknown> object;
    ASSERT_EQ(serializer->LoadFromText(textOf([&](BSTR* text) { stream->SaveText(text); }), nullptr, nullptr, &object), S_OK);
    const auto copy = query<IDatasetName>(object);
    ASSERT_TRUE(copy);
    EXPECT_EQ(textOf([&](BSTR* text) { copy->get_Name(text); }), BString(L"a.tif"));
    ComPtr<IWorkspaceName> workspace;
    copy->get_WorkspaceName(&workspace);
    EXPECT_TRUE(workspace);
}

TEST(BasicRasterName, WritesNoCredentials) {
    const auto workspace = workspaceAt(L"/data/a.quv", L"norvDataSourcesJOV.QuvWorkspaceFactory.1",
                                       L"SERVER=s;USER=u;ENCRYPTED_PASSWORD=secret");
    norvWorkspaceType type{};
    workspace->get_Type(&type);
    // Connection properties are left out for remote databases only, so the check below means
    // something only if the workspace has this type.
    ASSERT_EQ(type, norvWorkspaceRemoteDatabase);
    const auto name = makeObject<TestRasterName>();
    name->putref_WorkspaceName(workspace.get());
    ComPtr<IJSONObjectEx> json;
    HxCreateInstance(CLSID_JSONObject, json);
    name->SerializeJSONObject(nullptr, json.get());
    EXPECT_EQ(String(textOf([&](BSTR* text) { json->ToText(0, text); })).Find(L"secret"), -1);
    // The properties must be removed from a copy: the caller still holds this workspace and needs
    // its full connection string.
    EXPECT_GE(String(textOf([&](BSTR* text) { workspace->get_ConnectionString(text); })).Find(L"secret"), 0)
        << "the name's own workspace stays";
}

}
