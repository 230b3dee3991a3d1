#pragma once
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

enum norvMetadataSyncAction : int32_t { norvMetadataSyncDefault = 0 };

struct IMetadata : IUnknown {  // the metadata document of a dataset
    static constexpr GUID iid = "{5DE04A82-24E4-11D3-A641-0008C7D3AE50}"_guid;
    // A copy; for a dataset without a document, a new CLSID_XmlPropertySet.
    virtual HRESULT get_Metadata(IPropertySet** metadata) = 0;
    virtual HRESULT put_Metadata(IPropertySet* metadata) = 0;
    // Writes the properties of the dataset into its document. action and interval have no effect.
    virtual HRESULT Synchronize(norvMetadataSyncAction action, int32_t interval) = 0;
};
struct IMetadataEdit : IUnknown {  // whether the document can be changed
    static constexpr GUID iid = "{97FDB978-62A4-49C5-8252-B07837B33EE9}"_guid;
    virtual HRESULT get_CanEditMetadata(VARIANT_BOOL* can) = 0;             // false for a file that cannot be written
};

// A metadata document as a tree of elements. Paths: elements below the root separated by "/", each optionally followed by "[n]" (from 0) or
// "[@name='value']". A path that begins with "/" includes the root ("/metadata/…"). Writing creates missing elements, including earlier
// siblings.
struct IXmlPropertySet : IUnknown {
    static constexpr GUID iid = "{121BD4BC-2508-11D3-A641-0008C7D3AE50}"_guid;
    virtual HRESULT CountElements(BSTR path, int32_t* count) = 0;
    // create: whether to create missing elements; if false, S_FALSE for a missing element. kind and mode are ignored.
    virtual HRESULT SetText(BSTR path, VARIANT text, int32_t kind, int32_t mode, VARIANT_BOOL create) = 0;
    // Whether the document is excluded from copies of the dataset; always false.
    virtual HRESULT get_KeepsToItself(VARIANT_BOOL* keeps) = 0;
    // mode: 0 sets the attribute of the element at the path, 3 that of a new element with this path.
    virtual HRESULT SetAttribute(BSTR path, BSTR name, VARIANT text, int32_t mode) = 0;
};
struct IXmlPathReader : IUnknown {  // reads the text of single elements of a metadata document
    static constexpr GUID iid = "{01700025-EF62-47E3-BD1E-7A47D0696541}"_guid;
    virtual HRESULT GetText(BSTR path, BSTR* text) = 0;                     // S_OK and an empty string if absent
};
// Initially only a root element "metadata". Implements IPropertySet (names are paths, values strings), IXmlPropertySet, IXmlPathReader,
// IClone and IPersistStream.
inline constexpr GUID CLSID_XmlPropertySet = "{4B9EF80A-FC3B-414B-BD2C-BE5202FFA96B}"_guid;

// Updates a metadata document from its dataset. Call IsDue, Begin, the Write methods, End. Values are written to
// "Norv/DataProperties/Item/…".
struct IMetadataSynchronizer : IUnknown {
    static constexpr GUID iid = "{7002C8B5-1D00-11D3-A63B-0008C7D3AE50}"_guid;
    virtual HRESULT IsDue(IPropertySet* metadata, norvMetadataSyncAction action, int32_t interval, VARIANT_BOOL* due) = 0;   // always true
    virtual HRESULT End(IPropertySet* metadata) = 0;
    virtual HRESULT Begin(IPropertySet* metadata) = 0;
    virtual HRESULT WriteSpatial(IGeoDataset* dataset, IPropertySet* metadata) = 0;         // name of the spatial reference, extent
    virtual HRESULT WriteBandTable(ITable* table, int32_t band, IPropertySet* metadata) = 0;   // field names of the attribute table
    virtual HRESULT WriteDataset(IDataset* dataset, IPropertySet* metadata) = 0;            // kind of dataset
};
// Without this class IMetadata::Synchronize returns E_FAIL, and no dataset has an item description.
inline constexpr GUID CLSID_MetadataSynchronizer = "{7002C8B6-1D00-11D3-A63B-0008C7D3AE50}"_guid;

struct IMetadataPropertyWriter : IUnknown {  // writes single items of a metadata document
    static constexpr GUID iid = "{6A07CA46-9575-4CFC-A0D4-F2C8F9D30569}"_guid;
    // Writes the value as text to the element of that name in Norv/DataProperties/Item: "DatasetName", "DatasetLocation", "GeoForm",
    // "NativeForm", "GeometryType".
    virtual HRESULT Write(IXmlPropertySet* metadata, BSTR item, VARIANT value) = 0;
};
struct IMetadataWriterMode : IUnknown {  // specifies when to replace existing values; no effect: they are always replaced
    static constexpr GUID iid = "{2EE1831F-BFF5-4E48-AED1-EAE8ABA9BDB3}"_guid;
    virtual HRESULT put_Action(norvMetadataSyncAction action) = 0;
};
// Implements IMetadataPropertyWriter and IMetadataWriterMode.
inline constexpr GUID CLSID_MetadataPropertyWriter = "{C10124EE-3648-445E-A16B-9D2755FBD690}"_guid;

// Convert a metadata document from and to XML text, as stored in a file of its own. E_FAIL and null if the text is not XML. Unknown content
// is kept.
HRESULT LoadMetadataDocument(const String& xml, IPropertySet** document);
HRESULT SaveMetadataDocument(IPropertySet* document, String& xml);

}
