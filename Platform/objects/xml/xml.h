#pragma once
#include "com/bstr.h"
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

// Namespaces of our types. Reading accepts each of them.
inline constexpr const wchar_t* c_xml_ns_norv_92 = L"urn:norv:9.2";         // the minimum for geometric transforms (IXMLVersionSupport)
// the minimum for raster names, functions and their arguments (IXMLVersionSupport)
inline constexpr const wchar_t* c_xml_ns_norv_10 = L"urn:norv:10";
// the current one, in which documents are written
inline constexpr BSTR c_bstr_xml_ns_norv = L"urn:norv:10"_bstr;

struct IXMLSerializeData;
// The namespace of the document that is being written or read.
struct XmlNamespaceUtil {
    static BString GetDocumentNamespace(IXMLSerializeData* data);
};

// Writes an object as an XML element, and reads it back.
struct IXMLSerialize : IUnknown {
    static constexpr GUID iid = "{59953943-9A1D-4834-A2F6-245D1ED829D9}"_guid;
    virtual HRESULT Serialize(IXMLSerializeData* data) = 0;
    virtual HRESULT Deserialize(IXMLSerializeData* data) = 0;
};
// The first version that can read an object.
struct IXMLVersionSupport : IUnknown {
    static constexpr GUID iid = "{A034E1C4-B9CF-4FDA-A06B-1D4D3CF71FC1}"_guid;
    virtual HRESULT get_MinNamespaceSupported(BSTR* name) = 0;              // such as c_xml_ns_norv_10
};

// The element that an object writes itself to, or reads itself from. Its children keep the order of adding.
struct IXMLSerializeData : IUnknown {
    static constexpr GUID iid = "{BC34E7A1-A3AB-4BAB-B017-841057CB1F35}"_guid;
    // The type of the element itself; by default the name of the object's class.
    virtual HRESULT put_TypeName(BSTR name) = 0;
    virtual HRESULT put_TypeNamespace(BSTR name) = 0;
    virtual HRESULT get_DocumentNamespace(BSTR* name) = 0;
    virtual HRESULT AddString(BSTR name, BSTR text) = 0;
    virtual HRESULT AddValue(BSTR name, VARIANT value) = 0;                 // of any type; an object may be read back as an IXMLHolder
    virtual HRESULT AddObject(BSTR name, IUnknown* object) = 0;             // the object writes itself; null: an empty element
    virtual HRESULT get_Count(int32_t* count) = 0;
    virtual HRESULT Find(BSTR name, int32_t* index) = 0;                    // -1 and S_OK when there is none
    virtual HRESULT GetString(int32_t index, BSTR* text) = 0;
    virtual HRESULT GetValue(int32_t index, VARIANT* value) = 0;
    // typeName: used if the element specifies no type; typeNamespace is ignored. Null and S_OK for an empty element without a type.
    virtual HRESULT GetObject(int32_t index, BSTR typeName, BSTR typeNamespace, IUnknown** object) = 0;
};

// A document in memory. The object also implements IStream.
struct IXMLStream : IUnknown {
    static constexpr GUID iid = "{25064175-8A2E-4B14-B02A-7916534D7479}"_guid;
    virtual HRESULT LoadText(BSTR text) = 0;
    virtual HRESULT LoadFile(BSTR path) = 0;                                // OBJECT_E_FILE when it cannot be read
    virtual HRESULT SaveText(BSTR* text) = 0;
    virtual HRESULT SaveFile(BSTR path) = 0;
    virtual HRESULT Reset() = 0;                                            // reading restarts at the beginning
};
inline constexpr GUID CLSID_XMLStream = "{D761658D-1937-4A3F-BD6C-7EFDBE3A1DC9}"_guid;

// The output of an IXMLSerializer.
struct IXMLWriter : IUnknown {
    static constexpr GUID iid = "{FD31A2ED-7A06-4AC1-8925-8C3781D55C12}"_guid;
    virtual HRESULT put_Stream(IStream* stream) = 0;
    // whether the document begins with an XML declaration; true by default
    virtual HRESULT put_Header(VARIANT_BOOL write) = 0;
};
inline constexpr GUID CLSID_XMLWriter = "{E6570C69-BB17-40AB-8D5D-072607945C91}"_guid;

// The input of an IXMLSerializer.
struct IXMLReader : IUnknown {
    static constexpr GUID iid = "{0CC75D54-5693-4DE5-8996-04361D739DB6}"_guid;
    virtual HRESULT put_Stream(IStream* stream) = 0;                        // from its current position on
};
inline constexpr GUID CLSID_XMLReader = "{EAE29B05-D4F8-4BCB-96F4-51C6455AF79F}"_guid;

// Writes objects as XML documents, and reads them back. Objects without XML form, such as points and spatial references, are read back as
// an IXMLHolder, whose get_Object returns the object. options may be null and have no effect.
struct IXMLSerializer : IUnknown {
    static constexpr GUID iid = "{C75C4BFD-891D-411B-B2EF-E121DF94E34A}"_guid;
    // documentNamespace: null or empty for the current one.
    virtual HRESULT WriteObject(IXMLWriter* writer, IPropertySet* options, BSTR elementName, BSTR documentNamespace, IUnknown* object) = 0;
    virtual HRESULT ReadObject(IXMLReader* reader, IUnknown** object) = 0;
    // Reads any stored object, including dataset names ("<XmlRasterDataset …").
    virtual HRESULT LoadFromText(BSTR xml, IPropertySet* options, IUnknown* reserved, IUnknown** object) = 0;
};
// The only option of the serializer, which implements this interface.
struct IXMLSerializerOption : IUnknown {
    static constexpr GUID iid = "{8FD0249A-4504-4087-AAF7-BBEA1A2DB0FB}"_guid;
    virtual HRESULT Indent() = 0;                                           // writes line breaks and indentation, for people
};
inline constexpr GUID CLSID_XMLSerializer = "{4FE5C28E-35E6-403F-8431-E16B1F99AE4E}"_guid;

// Holds an object that has no XML form: its element contains the bytes written by SaveObject, as Base64. It also implements
// IObjectReference, whose get_Object returns the object.
struct IXMLHolder : IUnknown {
    static constexpr GUID iid = "{7301D1C5-6536-4077-949A-E4B3F33D93F4}"_guid;
    virtual HRESULT get_Object(IUnknown** object) = 0;                      // null and S_OK when it holds none
    virtual HRESULT put_Object(IUnknown* object) = 0;                       // E_NOINTERFACE when the object cannot be stored
};
inline constexpr GUID CLSID_XMLHolder = "{A46FE3EC-8CA9-446D-AA99-186956DD11E9}"_guid;

// The names of classes in XML: "StretchFunction", "RasterFunctionArguments". RegisterClass gives a class its name.
struct IXMLTypeMapper : IUnknown {
    static constexpr GUID iid = "{4C9B3147-F49D-410B-BFE4-826C8219C5FE}"_guid;
    virtual HRESULT CreateObject(BSTR typeName, BSTR typeNamespace, IUnknown** object) = 0;   // REGDB_E_CLASSNOTREG when there is none
    virtual HRESULT GetTypeName(const GUID& classId, BSTR* typeName) = 0;   // null and S_FALSE when there is none
};
inline constexpr GUID CLSID_XMLTypeMapper = "{BDD4425D-7CD5-4D4E-80CB-E13AF587CF8F}"_guid;

}
