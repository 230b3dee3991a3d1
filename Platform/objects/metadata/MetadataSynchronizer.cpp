/*
 * Writes facts about a dataset into a metadata document: the name of the spatial reference, the
 * extent, the field names of band tables and the category. Each writing method of the synchronizer
 * needs a property set that also implements IXmlPropertySet, and sends its values through
 * writeItem. Begin and End only check their argument and keep no state, so the writing methods do
 * not depend on them. MetadataPropertyWriter writes one item of the caller's choice through the
 * same helper.
 */
#include "objects/geometry/geometry.h"
#include "objects/metadata/metadata.h"
#include "objects/property/ValueObject.h"
#include "objects/property/propertySet.h"
#include "objects/raster/geodataset.h"
#include "objects/spatialref/spatialref.h"
#include "objects/table/fields.h"
#include "objects/table/table.h"
#include "objects/workspace/dataset.h"

inline namespace tessarin {

namespace {

// The item L"Extent/XMin" becomes Norv/DataProperties/Item/Extent/XMin. Missing elements are
// created on the way, and XmlPropertySet overwrites the text of an existing one, so repeated
// writing adds no duplicates.
HRESULT writeItem(IXmlPropertySet* metadata, const wchar_t* item, const VARIANT& value) {
    return metadata->SetText(BString(String(L"Norv/DataProperties/Item/") + item), value, 0, 0, VARIANT_TRUE);
}

class MetadataSynchronizer final : public ComObject<MetadataSynchronizer, IMetadataSynchronizer> {
public:
    HRESULT IsDue(IPropertySet* metadata, norvMetadataSyncAction, int32_t, VARIANT_BOOL* due) override {
        // The action plays no part: every document is due. For null metadata the answer is
        // VARIANT_FALSE together with E_INVALIDARG.
        if (!due) return E_POINTER;
        *due = metadata ? VARIANT_TRUE : VARIANT_FALSE;
        return metadata ? S_OK : E_INVALIDARG;
    }
    HRESULT Begin(IPropertySet* metadata) override { return metadata ? S_OK : E_INVALIDARG; }
    HRESULT End(IPropertySet* metadata) override { return metadata ? S_OK : E_INVALIDARG; }

    HRESULT WriteSpatial(IGeoDataset* dataset, IPropertySet* metadata) override {
        const auto document = query<IXmlPropertySet>(metadata);
        if (!dataset || !document) return E_INVALIDARG;
        return guarded([&]() -> HRESULT {
            ComPtr<ISpatialReference> reference;
            BString name;
            // A dataset without a spatial reference is no error: the item is skipped and the
            // extent is still written.
            if (dataset->get_SpatialReference(&reference) >= 0 && reference && reference->get_Name(&name) >= 0)
                RETURN_IF_FAILED(writeItem(document.get(), L"SpatialReference", Variant(static_cast<const wchar_t*>(name))));
            ComPtr<IEnvelope> extent;
            WKSEnvelope box;
            // An unavailable or empty extent also counts as success, and no side is written.
            if (dataset->get_Extent(&extent) < 0 || !extent || extent->QueryWKSEnvelope(&box) < 0 || box.IsEmpty()) return S_OK;
            for (const auto& [side, value] :
                 {std::pair(L"Extent/XMin", box.xmin), {L"Extent/YMin", box.ymin}, {L"Extent/XMax", box.xmax}, {L"Extent/YMax", box.ymax}})
                RETURN_IF_FAILED(writeItem(document.get(), side, Variant(value)));
            return S_OK;
        });
    }
    HRESULT WriteBandTable(ITable* table, int32_t band, IPropertySet* metadata) override {
        const auto document = query<IXmlPropertySet>(metadata);
        if (!table || !document || band < 0) return E_INVALIDARG;
        return guarded([&]() -> HRESULT {
            ComPtr<IFields> fields;
            int32_t count = 0;
            RETURN_IF_FAILED(table->get_Fields(&fields));
            RETURN_IF_FAILED(fields->get_FieldCount(&count));
            for (int32_t i = 0; i < count; ++i) {
                ComPtr<IField> field;
                BString name;
                RETURN_IF_FAILED(fields->get_Field(i, &field));
                RETURN_IF_FAILED(field->get_Name(&name));
                // Both indices count from 0: the second field of band 2 goes to
                // BandTable[2]/Field[1]. XmlPropertySet also creates BandTable elements 0 and 1 if
                // they are missing, because an index is a position among siblings.
                RETURN_IF_FAILED(writeItem(document.get(), String().Format(L"BandTable[%d]/Field[%d]", band, i),
                                           Variant(static_cast<const wchar_t*>(name))));
            }
            return S_OK;
        });
    }
    HRESULT WriteDataset(IDataset* dataset, IPropertySet* metadata) override {
        const auto document = query<IXmlPropertySet>(metadata);
        if (!dataset || !document) return E_INVALIDARG;
        return guarded([&] {
            BString category;
            // If the category cannot be read, nothing is written and the call succeeds. A null
            // name is written as empty text.
            return dataset->get_Category(&category) >= 0
                       ? writeItem(document.get(), L"Kind", Variant(category.IsNull() ? L"" : static_cast<const wchar_t*>(category)))
                       : S_OK;
        });
    }
};

class MetadataPropertyWriter final : public ComObject<MetadataPropertyWriter, IMetadataPropertyWriter, IMetadataWriterMode> {
public:
    HRESULT Write(IXmlPropertySet* metadata, BSTR item, VARIANT value) override {
        // Without an item name the path would end in a slash and name no element.
        if (!metadata || !item || !*item) return E_INVALIDARG;
        return guarded([&] { return writeItem(metadata, item, value); });
    }
    HRESULT put_Action(norvMetadataSyncAction) override { return S_OK; }   // every action writes the same
};

const RegisterClass<MetadataSynchronizer> synchronizer{CLSID_MetadataSynchronizer, L"MetadataSynchronizer"};
const RegisterClass<MetadataPropertyWriter> writer{CLSID_MetadataPropertyWriter, L"MetadataPropertyWriter"};

}

}
