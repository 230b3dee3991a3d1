#pragma once
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

enum norvMetadataSyncAction : int32_t { norvMetadataSyncDefault = 0 };

struct IMetadata : IUnknown {  // the metadata document of a dataset
    static constexpr GUID iid = "{5DE04A82-24E4-11D3-A641-0008C7D3AE50}"_guid;
    // A copy; a dataset without a document: a new CLSID_XmlPropertySet.
    virtual HRESULT get_Metadata(IPropertySet** metadata) = 0;
    virtual HRESULT put_Metadata(IPropertySet* metadata) = 0;
    // Writes what the dataset is into its document. action and interval change nothing.
    virtual HRESULT Synchronize(norvMetadataSyncAction action, int32_t interval) = 0;
};
struct IMetadataEdit : IUnknown {  // whether the document can be changed
    static constexpr GUID iid = "{97FDB978-62A4-49C5-8252-B07837B33EE9}"_guid;
    virtual HRESULT get_CanEditMetadata(VARIANT_BOOL* can) = 0;             // false for a file that cannot be written
};

// A metadata document as a tree of elements. Paths: elements below the root joined by "/", each with "[n]" (from 0) or "[@name='value']"
// when wanted. A path that begins with "/" names the root too ("/metadata/…"). Writing makes what is missing, earlier siblings included.
struct IXmlPropertySet : IUnknown {
    static constexpr GUID iid = "{121BD4BC-2508-11D3-A641-0008C7D3AE50}"_guid;
    virtual HRESULT CountElements(BSTR path, int32_t* count) = 0;
    // create VARIANT_FALSE: S_FALSE where an element is missing. kind and mode are ignored.
    virtual HRESULT SetText(BSTR path, VARIANT text, int32_t kind, int32_t mode, VARIANT_BOOL create) = 0;
    // True would keep copies of the dataset from taking the document along. Always false.
    virtual HRESULT get_KeepsToItself(VARIANT_BOOL* keeps) = 0;
    // mode 0: on the element at the path; 3: on a new element there.
    virtual HRESULT SetAttribute(BSTR path, BSTR name, VARIANT text, int32_t mode) = 0;
};
struct IXmlPathReader : IUnknown {  // reads single texts of a metadata document
    static constexpr GUID iid = "{01700025-EF62-47E3-BD1E-7A47D0696541}"_guid;
    virtual HRESULT GetText(BSTR path, BSTR* text) = 0;                     // S_OK and an empty text when absent
};
// Root element "metadata". IPropertySet (names are paths, values texts), IXmlPropertySet, IXmlPathReader, IClone, IPersistStream.
inline constexpr GUID CLSID_XmlPropertySet = "{4B9EF80A-FC3B-414B-BD2C-BE5202FFA96B}"_guid;

// Brings a metadata document up to date with its dataset: IsDue, Begin, the writes, End. Texts go to "Norv/DataProperties/Item/…".
struct IMetadataSynchronizer : IUnknown {
    static constexpr GUID iid = "{7002C8B5-1D00-11D3-A63B-0008C7D3AE50}"_guid;
    virtual HRESULT IsDue(IPropertySet* metadata, norvMetadataSyncAction action, int32_t interval, VARIANT_BOOL* due) = 0;   // always
    virtual HRESULT End(IPropertySet* metadata) = 0;
    virtual HRESULT Begin(IPropertySet* metadata) = 0;
    virtual HRESULT WriteSpatial(IGeoDataset* dataset, IPropertySet* metadata) = 0;         // name of the spatial reference, extent
    virtual HRESULT WriteBandTable(ITable* table, int32_t band, IPropertySet* metadata) = 0;   // field names of the attribute table
    virtual HRESULT WriteDataset(IDataset* dataset, IPropertySet* metadata) = 0;            // kind of dataset
};
// Without this class IMetadata::Synchronize answers E_FAIL, and no dataset has an item description.
inline constexpr GUID CLSID_MetadataSynchronizer = "{7002C8B6-1D00-11D3-A63B-0008C7D3AE50}"_guid;

struct IMetadataPropertyWriter : IUnknown {  // writes single items of a metadata document
    static constexpr GUID iid = "{6A07CA46-9575-4CFC-A0D4-F2C8F9D30569}"_guid;
    // The value as text, under the item's name in Norv/DataProperties/Item: "DatasetName", "DatasetLocation", "GeoForm", "NativeForm",
    // "GeometryType".
    virtual HRESULT Write(IXmlPropertySet* metadata, BSTR item, VARIANT value) = 0;
};
struct IMetadataWriterMode : IUnknown {  // when the writer may replace what is there; every action writes the same
    static constexpr GUID iid = "{2EE1831F-BFF5-4E48-AED1-EAE8ABA9BDB3}"_guid;
    virtual HRESULT put_Action(norvMetadataSyncAction action) = 0;
};
// Answers IMetadataPropertyWriter and IMetadataWriterMode.
inline constexpr GUID CLSID_MetadataPropertyWriter = "{C10124EE-3648-445E-A16B-9D2755FBD690}"_guid;

// A metadata document as XML text, as it stands in a file of its own. Text that is no XML: E_FAIL and null. Content that is not understood
// is kept.
HRESULT LoadMetadataDocument(const String& xml, IPropertySet** document);
HRESULT SaveMetadataDocument(IPropertySet* document, String& xml);

}
