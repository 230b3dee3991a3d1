#pragma once
#include "com/bstr.h"
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

// Namespaces of the family (c_xml_ns_norv_92, c_xml_ns_norv_10, c_bstr_xml_ns_norv). Reading accepts each of them.
inline constexpr const wchar_t* c_xml_ns_norv_92 = L"urn:norv:9.2";         // least version of transforms
inline constexpr const wchar_t* c_xml_ns_norv_10 = L"urn:norv:10";          // least version of names, functions, arguments
// the current one: documents are written in it, types looked up in it
inline constexpr BSTR c_bstr_xml_ns_norv = L"urn:norv:10"_bstr;

struct IXMLSerializeData;
struct XmlNamespaceUtil {                                                   // XmlNamespaceUtil::GetDocumentNamespace
    static BString GetDocumentNamespace(IXMLSerializeData* data);           // of the document being written or read
};

struct IXMLSerialize : IUnknown {
    static constexpr GUID iid = "{59953943-9A1D-4834-A2F6-245D1ED829D9}"_guid;
    virtual HRESULT Serialize(IXMLSerializeData* data) = 0;
    virtual HRESULT Deserialize(IXMLSerializeData* data) = 0;
};
struct IXMLVersionSupport : IUnknown {
    static constexpr GUID iid = "{A034E1C4-B9CF-4FDA-A06B-1D4D3CF71FC1}"_guid;
    virtual HRESULT get_MinNamespaceSupported(BSTR* name) = 0;              // one of the constants above
};

// The element that an object writes itself to, or reads itself from. Children keep the order of adding.
struct IXMLSerializeData : IUnknown {
    static constexpr GUID iid = "{BC34E7A1-A3AB-4BAB-B017-841057CB1F35}"_guid;
    // of the element itself; an object that puts none has its class's
    virtual HRESULT put_TypeName(BSTR name) = 0;
    virtual HRESULT put_TypeNamespace(BSTR name) = 0;
    virtual HRESULT get_DocumentNamespace(BSTR* name) = 0;
    virtual HRESULT AddString(BSTR name, BSTR text) = 0;
    virtual HRESULT AddValue(BSTR name, VARIANT value) = 0;                 // any type, which comes back
    virtual HRESULT AddObject(BSTR name, IUnknown* object) = 0;             // written by the object itself; null: an empty element
    virtual HRESULT get_Count(int32_t* count) = 0;
    virtual HRESULT Find(BSTR name, int32_t* index) = 0;                    // S_OK and -1 when absent
    virtual HRESULT GetString(int32_t index, BSTR* text) = 0;
    virtual HRESULT GetValue(int32_t index, VARIANT* value) = 0;
    // the element's own type wins; empty
    virtual HRESULT GetObject(int32_t index, BSTR typeName, BSTR typeNamespace, IUnknown** object) = 0;
};                                                                                                        // element: S_OK and null

// five classes.
// XML stream: a document in memory. The object is an IStream too.
struct IXMLStream : IUnknown {
    static constexpr GUID iid = "{25064175-8A2E-4B14-B02A-7916534D7479}"_guid;
    virtual HRESULT LoadText(BSTR text) = 0;
    virtual HRESULT LoadFile(BSTR path) = 0;                                // 0x80040353 when it cannot be opened
    virtual HRESULT SaveText(BSTR* text) = 0;
    virtual HRESULT SaveFile(BSTR path) = 0;
    virtual HRESULT Reset() = 0;                                            // back to the start
};
inline constexpr GUID CLSID_XMLStream = "{D761658D-1937-4A3F-BD6C-7EFDBE3A1DC9}"_guid;

struct IXMLWriter : IUnknown {                                              // XML writer
    static constexpr GUID iid = "{FD31A2ED-7A06-4AC1-8925-8C3781D55C12}"_guid;
    virtual HRESULT put_Stream(IStream* stream) = 0;
    virtual HRESULT put_Header(VARIANT_BOOL write) = 0;                     // header operation: the XML declaration; true at birth
};
inline constexpr GUID CLSID_XMLWriter = "{E6570C69-BB17-40AB-8D5D-072607945C91}"_guid;

struct IXMLReader : IUnknown {                                              // XML reader
    static constexpr GUID iid = "{0CC75D54-5693-4DE5-8996-04361D739DB6}"_guid;
    virtual HRESULT put_Stream(IStream* stream) = 0;                        // read from where it stands
};
inline constexpr GUID CLSID_XMLReader = "{EAE29B05-D4F8-4BCB-96F4-51C6455AF79F}"_guid;

struct IXMLSerializer : IUnknown {                                          // XML serializer
    static constexpr GUID iid = "{C75C4BFD-891D-411B-B2EF-E121DF94E34A}"_guid;
    // options
    virtual HRESULT WriteObject(IXMLWriter* writer, IPropertySet* options, BSTR elementName, BSTR documentNamespace, IUnknown* object) = 0;
    virtual HRESULT ReadObject(IXMLReader* reader, IUnknown** object) = 0;  // may be null; no or an empty namespace: the current one
    // both may be null. Any saved object, a dataset name ("<XmlRasterDataset …") too
    virtual HRESULT LoadFromText(BSTR xml, IPropertySet* options, IUnknown* reserved, IUnknown** object) = 0;
};
struct IXMLSerializerOption : IUnknown {                                    // the serializer's second interface: its one extra option
    static constexpr GUID iid = "{8FD0249A-4504-4087-AAF7-BBEA1A2DB0FB}"_guid;
    virtual HRESULT Indent() = 0;                                           // a text for people
};
inline constexpr GUID CLSID_XMLSerializer = "{4FE5C28E-35E6-403F-8431-E16B1F99AE4E}"_guid;

// Carries an object without XML persistence of its own. Answers IObjectReference,
// through which values read from XML are used. Its element holds the Base64 of the object's SaveObject bytes.
struct IXMLHolder : IUnknown {
    static constexpr GUID iid = "{7301D1C5-6536-4077-949A-E4B3F33D93F4}"_guid;
    virtual HRESULT get_Object(IUnknown** object) = 0;                      // S_OK and null when it holds none
    virtual HRESULT put_Object(IUnknown* object) = 0;                       // S_OK when the object can be saved, else E_NOINTERFACE
};
inline constexpr GUID CLSID_XMLHolder = "{A46FE3EC-8CA9-446D-AA99-186956DD11E9}"_guid;

// XML type mapper: type names to objects ("SlopeFunction", "SlopeFunctionArguments"). These are the names under which classes
// register with the object factory (RegisterClass, com).
struct IXMLTypeMapper : IUnknown {
    static constexpr GUID iid = "{4C9B3147-F49D-410B-BFE4-826C8219C5FE}"_guid;
    virtual HRESULT CreateObject(BSTR typeName, BSTR typeNamespace, IUnknown** object) = 0;   // unknown: 0x80040154
    virtual HRESULT GetTypeName(const GUID& classId, BSTR* typeName) = 0;                     // S_FALSE and null when none is registered
};
inline constexpr GUID CLSID_XMLTypeMapper = "{BDD4425D-7CD5-4D4E-80CB-E13AF587CF8F}"_guid;

}
