/*
 * Checks that objects and values survive being written as XML and read back, and that damaged
 * input ends in an error code and no object. The serializer tests go through two helpers:
 * written() turns an object into text by way of a writer bound to a memory stream, and read()
 * turns that text into a new object and asks it for an interface. The other tests cover the stream
 * with its files and text codings, XmlDocument with its path search, and the mapping between type
 * names and classes. Each test creates its own objects, so they can run in any order.
 */
#include <gtest/gtest.h>
#include <cmath>
#include <cstring>
#include <fstream>
#include "Modules/testing/testing.h"
#include "platform.h"

inline namespace tessarin {

namespace {

using testing_support::create;

// The writer only passes the document on to its stream, so the result is fetched from the stream
// afterwards. Indent has to be called before WriteObject to affect the output. The null namespace
// selects the current one.
std::wstring written(IUnknown* object, bool indented = false) {
    const auto stream = create<IXMLStream>(CLSID_XMLStream);
    const auto writer = create<IXMLWriter>(CLSID_XMLWriter);
    const auto serializer = create<IXMLSerializer>(CLSID_XMLSerializer);
    writer->put_Stream(query<IStream>(stream).get());
    if (indented) query<IXMLSerializerOption>(serializer)->Indent();
    EXPECT_EQ(serializer->WriteObject(writer.get(), nullptr, L"Root"_bstr, nullptr, object), S_OK);
    BString text;
    stream->SaveText(&text);
    return std::wstring(text);
}
// Gives null when the object lacks the interface T, so callers check the result before using it.
// The start of the text is printed when loading fails.
template <class T> ComPtr<T> read(const std::wstring& text) {
    ComPtr<IUnknown> object;
    EXPECT_EQ(create<IXMLSerializer>(CLSID_XMLSerializer)->LoadFromText(const_cast<BSTR>(text.c_str()), nullptr, nullptr, &object), S_OK)
        << text.substr(0, 2000);
    return query<T>(object);
}

TEST(XMLSerializer, BringsBackValuesOfEveryType) {
    const auto set = create<IPropertySet>(CLSID_PropertySet);
    // The first text combines markup characters, both quotes, line ends, a tab and outer spaces,
    // each of which needs care in XML. 4000000000 does not fit a signed 32-bit integer, and 1e-320
    // lies below the smallest normal double, about 2.2e-308.
    std::vector<Variant> values{Variant(),
                                Variant(L" a <&>\"'\n\r\t\x20AC\x1F600 "),
                                Variant(L"  "),
                                Variant(L""),
                                Variant(int32_t(-5)),
                                Variant(uint32_t(4000000000u)),
                                Variant(int64_t(1) << 60),
                                Variant(0.1),
                                Variant(0.1f),
                                Variant(double(-INFINITY)),
                                Variant(true),
                                Variant(false),
                                Variant(1e-320)};
    for (const VARTYPE type : {VT_NULL, VT_I1, VT_UI1, VT_I2, VT_UI2, VT_UI8, VT_INT, VT_UINT, VT_DATE, VT_CY, VT_DECIMAL}) {
        VARIANT value{};
        value.vt = type;
        // VT_CY carries two floats in its 8 bytes here and VT_DECIMAL two doubles, so both halves
        // must come back. The remaining types get 200 in their lowest byte, which VT_I1 reads as
        // -56.
        if (type == VT_DATE) value.date = 44381.25;
        else if (type == VT_CY) { const float pair[] = {1.5f, -2}; std::memcpy(value.bytes, pair, 8); }
        else if (type == VT_DECIMAL) value.decVal[0] = 0.3, value.decVal[1] = -1e99;
        else if (type != VT_NULL) value.bVal = 200;
        values.push_back(Variant(value));
    }
    for (const VARTYPE type : {VT_UI1, VT_I2, VT_R4, VT_R8, VT_BSTR, VT_BOOL}) {
        // Each bound is a count and a lowest index: 2 elements from 0 and 3 from -1, six in all.
        // The negative lower bound has to survive as well.
        const SAFEARRAYBOUND bounds[] = {{2, 0}, {3, -1}};
        Variant array;
        array.parray = SafeArrayCreate(type, 2, bounds);
        array.vt = VT_ARRAY | type;
        void* data = nullptr;
        SafeArrayAccessData(array.parray, &data);
        // The six texts have lengths 0 to 5, so the first is empty. Byte 3 lands in different
        // elements: it makes element 3 of the VT_UI1 array 63, element 1 of the VT_I2 array 0x3F00
        // and element 0 of the VT_R4 array 0.5.
        if (type == VT_BSTR) for (int i = 0; i < 6; ++i) static_cast<BSTR*>(data)[i] = SysAllocString(std::wstring(i, L'x').c_str());
        else if (type == VT_R8) static_cast<double*>(data)[5] = 0.1;
        else static_cast<uint8_t*>(data)[3] = 0x3F;
        // Replaces the 0x3F byte set above, which would not form a proper VARIANT_BOOL. Four bytes
        // of 0xFF make the first two elements true (-1), and the other four stay as created.
        if (type == VT_BOOL) std::memset(data, 0xFF, 4);
        values.push_back(array);
    }
    // The names contain a space, which an XML element name cannot, so they have to travel as text.
    for (size_t i = 0; i < values.size(); ++i) set->SetProperty(BString((L"value " + std::to_wstring(i)).c_str()), values[i]);
    // Indentation adds white space between elements. It must not leak into the values, nor may
    // values that are themselves only spaces be taken for it.
    const auto plain = read<IPropertySet>(written(set.get())), indented = read<IPropertySet>(written(set.get(), true));
    ASSERT_TRUE(plain && indented);
    for (size_t i = 0; i < values.size(); ++i)
        for (const auto& each : {plain, indented}) {
            Variant value;
            EXPECT_EQ(each->GetProperty(BString((L"value " + std::to_wstring(i)).c_str()), value.Out()), S_OK);
            EXPECT_EQ(value, values[i]) << i << " " << values[i].vt;
        }
}

// Nests statistics in a property set in a list, followed by a null and by an object that can only
// be stored as bytes. The three positions must come back in the same order.
TEST(XMLSerializer, BringsBackObjectsInsideEachOther) {
    const auto list = create<IArray>(CLSID_ObjectArray);
    const auto set = create<IPropertySet>(CLSID_PropertySet);
    const auto statistics = create<IRasterStatistics>(CLSID_RasterStatistics);
    const auto time = create<ITime>(CLSID_Time);   // has no XML form of its own
    statistics->put_Mean(0.1);
    time->put_Year(2021);
    set->SetProperty(L"Statistics"_bstr, Variant(statistics));
    list->Add(set.get());
    list->Add(nullptr);
    list->Add(time.get());
    const std::wstring text = written(list.get());
    EXPECT_NE(text.find(L"<Root xmlns:xsi="), std::wstring::npos);
    EXPECT_NE(text.find(L"xsi:type=\"norv:ArrayOfObject\""), std::wstring::npos);
    const auto back = read<IArray>(text);
    ASSERT_TRUE(back);
    ComPtr<IUnknown> first, second, third, held;
    back->get_Element(0, &first);
    // A null element is a valid entry: reading it succeeds and yields null, and the element after
    // it keeps index 2.
    EXPECT_EQ(back->get_Element(1, &second), S_OK);
    back->get_Element(2, &third);
    EXPECT_FALSE(second);
    Variant value;
    ASSERT_TRUE(query<IPropertySet>(first));
    // Stored as "Statistics" and fetched as "statistics": property names are found regardless of
    // case.
    query<IPropertySet>(first)->GetProperty(L"statistics"_bstr, value.Out());
    double mean = 0;
    ASSERT_TRUE(query<IRasterStatistics>(value.Object()));
    query<IRasterStatistics>(value.Object())->get_Mean(&mean);
    // Exact equality is intended: the text must hold enough digits to give back the same double.
    EXPECT_EQ(mean, 0.1);
    // The time comes back inside a holder, not as an ITime. Its get_Object gives the real object,
    // which is then compared by content because it is a new instance.
    ASSERT_TRUE(query<IObjectReference>(third) && !query<ITime>(third));
    query<IObjectReference>(third)->get_Object(&held);
    VARIANT_BOOL equal = 0;
    query<IClone>(time)->IsEqual(query<IClone>(held).get(), &equal);
    EXPECT_TRUE(equal);
}

TEST(XMLSerializer, KeepsEmptyTextsInLists) {
    const auto texts = create<IStringArray>(CLSID_StringArray);
    // An empty text leaves an element without content, and a single space leaves one with white
    // space only, which XML parsers often drop. Either loss would change the list and make IsEqual
    // fail.
    for (const wchar_t* text : {L"", L"a", L" "}) texts->Add(const_cast<BSTR>(text));
    VARIANT_BOOL equal = 0;
    query<IClone>(texts)->IsEqual(query<IClone>(read<IStringArray>(written(texts.get()))).get(), &equal);
    EXPECT_TRUE(equal);
}

TEST(XMLSerializer, RefusesDamagedAndForeignText) {
    // Well-formed text with 3000 levels. It must end in an error code like the other cases, where
    // a reader that recurses for each level could run out of stack.
    const std::wstring deep = [] {
        std::wstring text;
        for (int i = 0; i < 3000; ++i) text += L"<a>";
        for (int i = 0; i < 3000; ++i) text += L"</a>";
        return text;
    }();
    // Malformed text, a key without a value, a number that does not parse and unusable holder
    // bytes all give E_FAIL; an unknown class name has its own code. The array claims 4000000000
    // doubles, 32 GB, but contains one number, so the size must not be believed. Most cases use
    // the xsi prefix without declaring it, and it is still understood.
    const std::pair<const wchar_t*, HRESULT> cases[] =
        {{L"", E_FAIL},
         {L"no xml", E_FAIL},
         {L"<a>", E_FAIL},
         {deep.c_str(), E_FAIL},
         {L"<a xmlns:xsi='x' xsi:type='norv:NoSuchClass'/>", REGDB_E_CLASSNOTREG},
         {L"<a xsi:type='PropertySet'><Key>k</Key></a>", E_FAIL},
         {L"<a xsi:type='PropertySet'><Key>k</Key><Value xsi:type='xs:int'>x</Value></a>", E_FAIL},
         {L"<a xsi:type='PropertySet'><Key>k</Key><Value xsi:type='norv:Values' of='xs:double' size='4000000000'>1</Value></a>", E_FAIL},
         {L"<a xsi:type='XMLHolder'><Bytes>AQAAAA==</Bytes></a>", E_FAIL},
         {L"<a xsi:type='PixelBlock'/>", E_NOINTERFACE}};
    for (const auto& [text, expected] : cases) {
        ComPtr<IUnknown> object;
        EXPECT_EQ(create<IXMLSerializer>(CLSID_XMLSerializer)->LoadFromText(const_cast<BSTR>(text), nullptr, nullptr, &object), expected)
            << std::wstring(text).substr(0, 80).c_str();
        // A failed load must not hand out a partly read object.
        EXPECT_FALSE(object);
    }
}

TEST(XMLStream, KeepsTextsAndFiles) {
    const testing_support::TemporaryFolder folder;
    const BString path(String((folder / "a b.xml").c_str()));
    const auto stream = create<IXMLStream>(CLSID_XMLStream);
    // The file does not exist yet; the next line tries a folder in place of a file and expects the
    // same code.
    EXPECT_EQ(stream->LoadFile(path), HRESULT(0x80040353));
    EXPECT_EQ(stream->LoadFile(BString(String(folder.path().c_str()))), HRESULT(0x80040353));
    ASSERT_EQ(stream->LoadText(L"<?xml version='1.0' encoding='UTF-16'?><a>ä</a>"_bstr), S_OK);
    ASSERT_EQ(stream->SaveFile(path), S_OK);
    // Saving does not create missing folders.
    EXPECT_EQ(stream->SaveFile(BString(String((folder / "none" / "a.xml").c_str()))), STG_E_FILENOTFOUND);
    XmlDocument document;
    ASSERT_TRUE(document.LoadFile(String(path)));
    EXPECT_EQ(document.Root().Text(), L"ä");
    const auto second = create<IXMLStream>(CLSID_XMLStream);
    ASSERT_EQ(second->LoadFile(path), S_OK);
    BString text;
    second->SaveText(&text);
    // The text was loaded with a declaration of UTF-16, but the file is written in UTF-8, so the
    // declaration has to change with it.
    EXPECT_EQ(text, L"<?xml version=\"1.0\" encoding=\"UTF-8\"?><a>ä</a>");
}

TEST(XMLStream, SavesTheSameFileOnManyThreads) {
    const testing_support::TemporaryFolder folder;
    const BString path(String((folder / "a.xml").c_str()));
    const auto stream = create<IXMLStream>(CLSID_XMLStream);
    stream->LoadText(BString(L"<a>" + String(std::wstring(100000, L'a')) + L"</a>"));
    // Both the stream and the path are shared, so SaveFile has to bear simultaneous calls on one
    // object. The long text makes it likelier that the saves overlap.
    EXPECT_EQ(runWorkers(400, 4, [&](int64_t, int32_t) { return stream->SaveFile(path); }), S_OK);
}

TEST(XMLStream, ReadsTheCodingsOfOtherPrograms) {
    const testing_support::TemporaryFolder folder;
    const BString path(String((folder / "a.xml").c_str()));
    const std::u16string wide = u"\uFEFF<?xml version='1.0' encoding='UTF-16'?><a>Москва</a>";
    // The bytes count for more than the declaration: the third case declares windows-1251 but
    // holds UTF-8, and is read as UTF-8. A lone E4 without a declaration is not valid UTF-8 and is
    // read as ä.
    const std::pair<std::string, const wchar_t*> cases[] = {
        {"<?xml version='1.0' encoding='ISO-8859-1'?><a>\xE4</a>", L"ä"},
        {"<?xml version='1.0' encoding=\"windows-1251\"?><a>\xCC\xEE\xF1\xEA\xE2\xE0</a>", L"Москва"},
        {"<?xml version='1.0' encoding='windows-1251'?><a>Москва</a>", L"Москва"},  // an old declaration
        {"\xEF\xBB\xBF<a>Москва</a>", L"Москва"},
        {"<a>\xE4</a>", L"ä"},
        {std::string(reinterpret_cast<const char*>(wide.data()), wide.size() * 2), L"Москва"}};
    for (const auto& [bytes, expected] : cases) {
        // The temporary stream closes at the end of this statement, so the bytes are in the file
        // before it is read.
        std::ofstream(folder / "a.xml", std::ios::binary) << bytes;
        const auto stream = create<IXMLStream>(CLSID_XMLStream);
        XmlDocument document, text;
        BString read;
        EXPECT_TRUE(document.LoadFile(String(path)));
        EXPECT_EQ(document.Root().Text(), expected) << bytes;
        EXPECT_EQ(stream->LoadFile(path), S_OK);
        EXPECT_EQ(stream->SaveText(&read), S_OK);
        EXPECT_TRUE(text.Load(read));
        EXPECT_EQ(text.Root().Text(), expected) << bytes;
    }
}

TEST(XmlDocument, IsSearchedByPathsAsWritten) {
    XmlDocument document;
    // Only the prefix x is declared. Names are compared as written, prefix included, so rdf and
    // Camera work without a declaration.
    ASSERT_TRUE(document.Load(LR"(<x:xmpmeta xmlns:x="adobe:ns:meta/"><rdf:RDF><rdf:Description Camera:A="1" b="2"><Camera:P> 3 <i>4</i>
        5 </Camera:P></rdf:Description></rdf:RDF></x:xmpmeta>)"));
    const auto found = document.Select(L"/x:xmpmeta/rdf:RDF/rdf:Description");
    ASSERT_EQ(found.size(), 1u);
    EXPECT_EQ(found[0].Attribute(L"Camera:A"), L"1");
    EXPECT_EQ(found[0].Attribute(L"A"), L"");
    EXPECT_EQ(found[0].Attributes().size(), 2u);
    ASSERT_EQ(found[0].Children().size(), 1u);
    EXPECT_EQ(found[0].Children()[0].Name(), L"Camera:P");
    // The text of nested elements is included, outer white space is cut and each inner run becomes
    // one space: " 3 ", "4" and a line break before "5" give "3 4 5".
    EXPECT_EQ(found[0].Children()[0].Text(), L"3 4 5");
    // A malformed path finds nothing instead of throwing.
    EXPECT_TRUE(document.Select(L"/[").empty());
    EXPECT_FALSE(document.Load(L"<a></b>"));
    // A failed load also discards the document that was loaded before.
    EXPECT_FALSE(document.Root());
    EXPECT_EQ(XmlNode().Text(), L"");
    // Entities are never followed.
    ASSERT_TRUE(document.Load(L"<!DOCTYPE a [<!ENTITY e SYSTEM \"file:///etc/passwd\">]><a>&e;</a>"));
    EXPECT_EQ(document.Root().Text(), L"&e;");
}

TEST(XMLTypeMapper, KnowsRegisteredNames) {
    const auto mapper = create<IXMLTypeMapper>(CLSID_XMLTypeMapper);
    ComPtr<IUnknown> object;
    EXPECT_EQ(mapper->CreateObject(L"ArrayOfDouble"_bstr, c_bstr_xml_ns_norv, &object), S_OK);
    EXPECT_TRUE(query<IDoubleArray>(object));
    EXPECT_EQ(mapper->CreateObject(L"NoSuchClass"_bstr, nullptr, &object), REGDB_E_CLASSNOTREG);
    // The array created above must not remain in the pointer after the failure.
    EXPECT_FALSE(object);
    BString name;
    EXPECT_EQ(mapper->GetTypeName(CLSID_DoubleArray, &name), S_OK);
    EXPECT_EQ(name, L"ArrayOfDouble");
    EXPECT_EQ(mapper->GetTypeName(GUID_NULL, &name), S_FALSE);
}

}

}
