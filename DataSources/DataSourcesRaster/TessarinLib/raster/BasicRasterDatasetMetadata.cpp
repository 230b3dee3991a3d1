// The metadata document of a dataset, and updating it with the dataset's properties.
#include <iterator>
#include "pixelops/noData.h"
#include "raster/BasicRasterDataset.h"
#include "raster/BasicRasterHelpers.h"
#include "util/Addresses.h"

// Serves the metadata document of a dataset and brings it up to date with the dataset's
// properties. Reading prefers the stored clone and falls back on the dataset's full name, while
// writing goes to both. The short Synchronize fetches the document, lets the longer overload fill
// it and puts it back. Filling runs between Begin and End of the synchronizer, and its writes go
// through a DocumentWriter, which skips the remaining steps after a failure. Derived classes add
// their own elements in PopulateProperties, just before End.
inline namespace tessarin {

using namespace rasterobject;

namespace {

// These are macros so that the compiler can join them with the literal that follows: GEORECT
// L"numDims" is the single literal L"spatRepInfo/Georect/numDims". A constant could not be joined
// this way.
#define GEORECT L"spatRepInfo/Georect/"
#define GENERAL L"Norv/DataProperties/RasterProperties/General/"

template <class... Args> String text(const wchar_t* format, const Args&... args) { return String().Format(format, args...); }

// Writes until the first failure, which stays the status.
struct DocumentWriter {
    IXmlPropertySet* document;
    // Starting with an error for a null document keeps every later step from running, so the
    // methods below can use the pointer without a test.
    HRESULT status = document ? S_OK : E_INVALIDARG;

    // S_FALSE counts as success: later steps still run, and their result replaces it. The status
    // is thus the first failure or else the result of the last step.
    template <class Step> void run(Step&& step) {
        if (SUCCEEDED(status)) status = step();
    }
    void put(const String& path, const String& value) {
        run([&] { return document->SetText(BString(path), Variant(value), 0, 0, VARIANT_TRUE); });
    }
    void setAttribute(const String& path, const wchar_t* name, const wchar_t* value, int32_t mode = 0) {
        run([&] { return document->SetAttribute(BString(path), BString(name), Variant(value), mode); });
    }
    // Coded elements carry their value in an attribute instead of text. The code 002, for example,
    // leaves Sync="TRUE" and value="002" on the element.
    void setCode(const String& path, const wchar_t* code) {
        setAttribute(path, L"Sync", L"TRUE");
        setAttribute(path, L"value", code);
    }
};

const wchar_t* booleanText(bool value) { return value ? L"TRUE" : L"FALSE"; }

// The shift needs the types from rstPixelU1 to rstPixelU4 to have the values 0, 1 and 2, giving 1,
// 2 and 4 bits. Other types are counted in whole bytes, so an element of two bytes gives 16.
int32_t bitsPerValue(rstPixelType type) {
    return type >= rstPixelU1 && type <= rstPixelU4 ? 1 << type : 8 * bytesPerPixel(elementType(type));
}
}

// The document belongs to the dataset's name

template <class I> ComPtr<I> BasicRasterDataset::fullNameAs() {
    ComPtr<IName> fullName;
    get_FullName(&fullName);
    return query<I>(fullName);
}

HRESULT BasicRasterDataset::get_NativeType(INativeType** type) {
    RETURN_IF_FAILED(answer(nullptr, type));
    const auto fullName = fullNameAs<INativeTypeInfo>();
    return fullName ? fullName->get_NativeType(type) : E_FAIL;
}

HRESULT BasicRasterDataset::get_Metadata(IPropertySet** document) {
    RETURN_IF_FAILED(answer(nullptr, document));
    // The caller gets a clone, so changing it doesn't affect the stored document until it is
    // passed to put_Metadata.
    if (const auto storedDocument = lock.copy(metadata)) return CloneAs(storedDocument.get(), document);
    const auto fullName = fullNameAs<IMetadata>();
    return fullName ? fullName->get_Metadata(document) : E_FAIL;
}

// A null document just drops the stored clone, and the next get_Metadata asks the full name again.
// The same happens to the clone if there is no full name to write to, but then the result is
// E_FAIL.
HRESULT BasicRasterDataset::put_Metadata(IPropertySet* document) {
    const auto fullName = document ? fullNameAs<IMetadata>() : nullptr;
    ComPtr<IPropertySet> copy;
    if (fullName) CloneAs(document, &copy);
    lock.replace(metadata, copy);
    return !document ? S_OK : fullName ? fullName->put_Metadata(document) : E_FAIL;
}

HRESULT BasicRasterDataset::get_CanEditMetadata(VARIANT_BOOL* can) {
    const auto fullName = fullNameAs<IMetadataEdit>();
    return fullName ? fullName->get_CanEditMetadata(can) : E_FAIL;
}

HRESULT BasicRasterDataset::get_ItemDescription(IPropertySet** description) {
    if (!description) return E_POINTER;
    if (const auto existingDescription = lock.copy(itemDescription)) return answer(existingDescription, description);
    ComPtr<IPropertySet> document;
    RETURN_IF_FAILED(get_Metadata(&document));
    // The result is ignored on purpose of this method: a document that isn't due, or can't be
    // updated completely, still serves as the description.
    Synchronize(document.get(), norvMetadataSyncDefault, 1200);
    // The lock is not held during the slow work above, so two threads may both build a document.
    // The second test keeps the one stored first, and both callers receive that one.
    const std::lock_guard guard(lock);
    if (!itemDescription) itemDescription = document;
    return answer(itemDescription, description);
}

// Synchronisation

HRESULT BasicRasterDataset::Synchronize(norvMetadataSyncAction action, int32_t interval) {
    ComPtr<IPropertySet> document;
    RETURN_IF_FAILED(get_Metadata(&document));
    RETURN_IF_FAILED(Synchronize(document.get(), action, interval));
    return put_Metadata(document.get());
}

namespace {

BString catalogPathOf(IFunctionRasterDataset* dataset) {  // location of a computed dataset in a catalogue; null for others
    ComPtr<IPropertySet> properties;
    if (dataset) dataset->get_Properties(&properties);
    Variant path;
    const bool isKnown = properties && SUCCEEDED(properties->GetProperty(L"CatalogPath"_bstr, path.Out())) && path.IsText();
    return isKnown ? BString(path.Text()) : BString();
}

// Accepts a null band, and returns null for a band without a table, so that the caller can loop
// over the bands without further tests.
ComPtr<ITable> attributeTableOf(IRasterBand* band) {
    VARIANT_BOOL hasTable = VARIANT_FALSE;
    ComPtr<ITable> table;
    if (band && SUCCEEDED(band->HasTable(&hasTable)) && hasTable) band->get_AttributeTable(&table);
    return table;
}

}

HRESULT BasicRasterDataset::PopulateProperties(IXmlPropertySet*) { return S_OK; }

// Fills the given document without storing it. The result is S_FALSE if no update is due, in which
// case nothing is written, and E_NOINTERFACE if the document is null or not XML.
HRESULT BasicRasterDataset::Synchronize(IPropertySet* document, norvMetadataSyncAction action, int32_t interval) {
    const auto xml = query<IXmlPropertySet>(document);
    if (!xml) return E_NOINTERFACE;
    ComPtr<IMetadataSynchronizer> synchronizer;
    if (FAILED(HxCreateInstance(CLSID_MetadataSynchronizer, synchronizer))) return E_FAIL;
    VARIANT_BOOL due = VARIANT_FALSE;
    RETURN_IF_FAILED(synchronizer->IsDue(document, action, interval, &due));
    if (due != VARIANT_TRUE) return S_FALSE;
    ComPtr<IMetadataPropertyWriter> items;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_MetadataPropertyWriter, items));
    if (const auto mode = query<IMetadataWriterMode>(items)) mode->put_Action(action);
    RETURN_IF_FAILED(synchronizer->Begin(document));

    BString displayName = name, location = completeName, format, compression;
    // A computed dataset in a catalogue is described by its catalogue path and browse name instead
    // of its own name and location.
    if (const BString catalogPath = catalogPathOf(query<IFunctionRasterDataset>(this).get())) {
        location = catalogPath;
        displayName = browseName;
    }
    // Results are not checked from here to the pyramids: a property that can't be read keeps its
    // initial value and doesn't stop the update.
    get_Format(&format);
    get_CompressionType(&compression);
    ComPtr<INativeType> nativeType;
    get_NativeType(&nativeType);
    VARIANT_BOOL hasColormap = VARIANT_FALSE, hasPyramids = VARIANT_FALSE;
    if (const auto band = bandAt(0)) band->HasColormap(&hasColormap);
    get_Present(&hasPyramids);
    const int32_t depth = bitsPerValue(pixelType);
    const String unit = GetUOMSymbol();
    const WKSEnvelope box = cornersOf(lock.copy(extent).get());
    // Cell size in map units: 3000 units across 100 columns give 30. An empty extent or a size of
    // zero gives 0, which avoids dividing by zero.
    const auto resolution = [&](double length, int32_t cells) { return box.IsEmpty() || cells < 1 ? 0.0 : length / cells; };

    DocumentWriter writer{xml.get()};
    const auto item = [&](BSTR itemName, const wchar_t* value) {
        writer.run([&] { return items->Write(xml.get(), itemName, Variant(value)); });
    };
    // Name and location are passed through WithoutSecrets first, because the document is stored
    // and also handed to copies of the dataset by CopyMetadata.
    item(L"DatasetName"_bstr, WithoutSecrets(String(displayName)));
    item(L"DatasetLocation"_bstr, WithoutSecrets(String(location)));
    item(L"GeoForm"_bstr, L"raster digital data");
    if (nativeType) {
        BString form;
        nativeType->get_Name(&form);
        item(L"NativeForm"_bstr, form);
    }
    writer.run([&] { return synchronizer->WriteSpatial(this, document); });
    item(L"GeometryType"_bstr, L"Raster");
    writer.setCode(GEORECT L"cellGeo/CellGeoCd", L"002");
    writer.put(GEORECT L"numDims", L"2");
    writer.put(GEORECT L"tranParaAv", L"1");
    writer.put(GEORECT L"chkPtAv", L"0");
    // An empty extent makes this step return S_FALSE, which doesn't stop the steps after it.
    writer.run([&] { return UpdateBBoxInfo(xml.get()); });
    writer.run([&] { return UpdateAxisDimension(xml.get(), L"002", width, resolution(box.xmax - box.xmin, width), unit); });
    writer.run([&] { return UpdateAxisDimension(xml.get(), L"001", height, resolution(box.ymax - box.ymin, height), unit); });
    writer.put(GENERAL L"PixelDepth", text(L"%d", depth));
    writer.setCode(GEORECT L"ptInPixel/PixOrientCd", L"001");
    writer.put(GENERAL L"HasColormap", booleanText(hasColormap == VARIANT_TRUE));
    writer.put(GENERAL L"CompressionType", compression);
    writer.put(GENERAL L"NumBands", text(L"%d", bandCount));

    for (int32_t i = 0; i < bandCount; ++i)
        if (const auto table = attributeTableOf(bandAt(i).get()))
            writer.run([&] { return synchronizer->WriteBandTable(table.get(), i, document); });
    rstRepresentationType representation = rstRepresentationContinuous;
    // The last band decides for the whole dataset. Without bands the index is -1, bandAt returns
    // null and the representation stays continuous.
    if (const auto lastBand = bandAt(bandCount - 1)) lastBand->get_RepresentationType(&representation);
    // Four characters are compared, regardless of case, so longer format names that begin with
    // GRID count too.
    const bool isGrid = CompareNoCase(String(format).Left(4), L"GRID") == 0;
    // Thematic is tested first, so a thematic grid gets 002 and not 003.
    writer.setCode(L"contInfo/ImgDesc/contentTyp/ContentTypCd", representation == rstRepresentationThematic ? L"002"
                                                                : isGrid                                    ? L"003"
                                                                                                            : L"001");
    writer.run([&] { return UpdateBandProps(xml.get(), depth, unit); });
    writer.put(GENERAL L"Format", format);
    writer.put(GENERAL L"HasPyramids", booleanText(hasPyramids == VARIANT_TRUE));
    writer.put(GENERAL L"SourceType", GetSourceTypeString(representation));
    writer.put(GENERAL L"PixelType", PixelTypeToString(pixelType));
    writer.put(GENERAL L"NoDataValue", GetNoDataValueString());
    writer.run([&] { return synchronizer->WriteDataset(this, document); });
    // Runs after the general elements, so a derived class can replace values written above, and
    // before End, so its changes belong to the same update.
    writer.run([&] { return PopulateProperties(xml.get()); });
    writer.run([&] { return synchronizer->End(document); });
    // A step may have left S_FALSE as the status. It is turned into S_OK because S_FALSE tells
    // callers that no update was due.
    return FAILED(writer.status) ? writer.status : S_OK;
}

// The corners run clockwise from the lower left. A box from 0, 0 to 100, 50 has its centre written
// as 50.000000 25.000000. S_FALSE means that the extent is empty and nothing was written, but a
// null document is still reported as an error.
HRESULT BasicRasterDataset::UpdateBBoxInfo(IXmlPropertySet* document) {
    DocumentWriter writer{document};
    const WKSEnvelope box = cornersOf(lock.copy(extent).get());
    if (box.IsEmpty()) return FAILED(writer.status) ? writer.status : S_FALSE;
    const auto position = [&](const wchar_t* element, double x, double y) {
        writer.put(text(GEORECT L"%s/pos", element), text(L"%f %f", x, y));
    };
    position(L"cornerPts[0]", box.xmin, box.ymin);
    position(L"cornerPts[1]", box.xmin, box.ymax);
    position(L"cornerPts[2]", box.xmax, box.ymax);
    position(L"cornerPts[3]", box.xmax, box.ymin);
    position(L"centerPt", (box.xmin + box.xmax) / 2, (box.ymin + box.ymax) / 2);
    return writer.status;
}

HRESULT BasicRasterDataset::UpdateAxisDimension(IXmlPropertySet* document, const wchar_t* axis, int32_t size, double resolution,
                                                const wchar_t* unit) {
    DocumentWriter writer{document};
    const String path = text(GEORECT L"axisDimension[@type='%s']", axis);
    int32_t count = 0;
    writer.run([&] { return document->CountElements(BString(path), &count); });
    // The paths below select the axis by its type attribute, so an element with that attribute
    // must exist before they are used. Counting first means that a repeated update changes the
    // existing element and doesn't add a second one.
    if (count < 1) writer.setAttribute(GEORECT L"axisDimension", L"type", axis, 3);
    writer.put(path + L"/dimSize", text(L"%d", size));
    writer.put(path + L"/dimResol/value", text(L"%f", resolution));
    if (unit && *unit) writer.setAttribute(path + L"/dimResol/value", L"uom", unit);
    return writer.status;
}

// The same bit depth is written for all bands, because it comes from the pixel type of the
// dataset. A band that can't be obtained ends the method with E_FAIL.
HRESULT BasicRasterDataset::UpdateBandProps(IXmlPropertySet* document, int32_t bits, String unit) {
    DocumentWriter writer{document};
    unit.Trim(L" ");
    for (int32_t i = 0; i < bandCount && SUCCEEDED(writer.status); ++i) {
        const auto band = bandAt(i);
        if (!band) return E_FAIL;
        const String path = text(L"contInfo/ImgDesc/covDim/Band[%d]/", i);
        BString bandName;
        band->get_Bandname(&bandName);
        writer.put(path + L"dimDescrp", bandName);
        VARIANT_BOOL has = VARIANT_FALSE;
        ComPtr<IRasterStatistics> statistics;
        // HasStatistics is asked first, and a band without statistics gets no minimum and maximum
        // here. Values already in the document then stay as they are.
        if (SUCCEEDED(band->HasStatistics(&has)) && has && SUCCEEDED(band->get_Statistics(&statistics)) && statistics) {
            double minimum = 0, maximum = 0;
            statistics->get_Minimum(&minimum);
            statistics->get_Maximum(&maximum);
            writer.put(path + L"maxVal", text(L"%f", maximum));
            writer.put(path + L"minVal", text(L"%f", minimum));
        }
        writer.put(path + L"bitsPerVal", text(L"%d", bits));
        if (!unit.IsEmpty()) writer.setAttribute(path + L"valUnit/UOM", L"type", L"length");
    }
    return writer.status;
}

// The stored values are cleared and computed again before reading. If the result is an array, its
// first element stands for the dataset. A value of -9999 gives the text -9999, and a value that
// isn't numeric gives an empty text.
String BasicRasterDataset::GetNoDataValueString() {
    Variant value, firstValue;
    noDataValues.Clear();  // those of the bands may have changed
    ComputeNoDataValue();
    GetNoDataValue(value.Out());
    if (value.IsArray() && SUCCEEDED(GetSafeArrayElement(value, 0, firstValue))) value = firstValue;
    return value.IsNumeric() ? text(L"%.8g", double(value)) : L"";
}

// Everything that is not continuous, and not just thematic data, is called discrete.
String BasicRasterDataset::GetSourceTypeString(rstRepresentationType type) const {
    return type == rstRepresentationContinuous ? L"continuous" : L"discrete";
}

String BasicRasterDataset::PixelTypeToString(rstPixelType type) const {
    // Indexed by the value of rstPixelType, so the order must follow that enumeration: the value 9
    // gives floating point.
    static constexpr const wchar_t* names[] = {L"unsigned integer", L"unsigned integer", L"unsigned integer", L"unsigned integer",
                                               L"signed integer",   L"unsigned integer", L"signed integer",   L"unsigned integer",
                                               L"signed integer",   L"floating point",   L"double precision", L"complex",
                                               L"double complex",   L"integer complex",  L"integer complex"};
    // Negative values have to be caught before indexing. Values from 15 on, past the end of the
    // table, give raw.
    return type < 0 ? L"unknown" : type < int32_t(std::size(names)) ? names[type] : L"raw";
}

// Takes the unit of a projected system or else of a geographic one. With neither, the text is
// empty and UpdateAxisDimension writes no uom attribute.
String BasicRasterDataset::GetUOMSymbol() const {
    ComPtr<IUnit> unit;
    if (const auto projected = query<IProjectedCoordinateSystem>(spatialReference)) projected->get_CoordinateUnit(&unit);
    else if (const auto geographic = query<IGeographicCoordinateSystem>(spatialReference)) geographic->get_CoordinateUnit(&unit);
    BString symbol;
    if (unit) unit->get_Abbreviation(&symbol);
    // A unit without an abbreviation is given by its name.
    if (unit && symbol.IsEmpty()) unit->get_Name(&symbol);
    return symbol.IsNull() ? L"" : String(symbol);
}

}
