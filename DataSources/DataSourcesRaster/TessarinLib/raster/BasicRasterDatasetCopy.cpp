// Saving a dataset, or copying it to another dataset or a folder, with the data that belong to its pixels. Also deletes datasets.
#include <chrono>
#include "paths/paths.h"
#include "pixelops/attributeTables.h"
#include "pixelops/saving.h"
#include "raster/BasicRasterDataset.h"
#include "raster/DatasetSupport.h"
#include "util/util.h"

// Writes a dataset's pixels to another place and then gives the copy what belongs to them:
// transform, statistics, attribute table and metadata. Saving to a new dataset and copying into an
// existing one both take their raster from createNativeRaster and apply the transform after the
// pixels are written. Copying to a folder first settles a file name and format, then goes through
// Copy or SaveAs. A failure with pixels or transform is returned, whereas the accompanying data
// are copied as far as possible. The remaining methods find unused names, prepare the attribute
// table and pass deletion on to the workspace.
inline namespace tessarin {

using namespace rasterobject;

namespace {

// Turns a whole path or other long name into a single file name. Dots are replaced as well, so the
// extension that the caller appends is the sole one: C:\data\a.b becomes C__data_a_b.
String asFileName(const wchar_t* name) {
    String result = name;
    for (const wchar_t* forbidden = L".\\/:*?\"'<>|"; *forbidden; ++forbidden) result.Replace(*forbidden, L'_');
    for (wchar_t control = 1; control < L' '; ++control) result.Replace(control, L'_');
    return result;
}

}

// A dataset with a transform is written in native space, and its copy then gets the transform, so that it is warped like this one.
HRESULT BasicRasterDataset::createNativeRaster(IRaster** raster) {
    ComPtr<IRaster> newRaster;
    RETURN_IF_FAILED(CreateFullRaster(&newRaster));
    // With an identity transform the full raster can be used as it is. Otherwise its pixels would
    // be warped while being read, and the transform given to the copy would warp them a second
    // time.
    if (!isIdentity(lock.copy(geodataXform).get())) {
        ComPtr<IGeodataXform> identity;
        ComPtr<ISpatialReference> reference;
        const auto raster2 = query<IRaster2>(newRaster);
        const auto properties = query<IRasterProps>(newRaster);
        if (!raster2 || !properties) return E_NOINTERFACE;
        // Transform, spatial reference and extent must change together. If the raster kept its map
        // extent after getting the identity transform, native pixels would be written at map
        // positions.
        RETURN_IF_FAILED(HxCreateInstance(CLSID_IdentityXform, identity));
        RETURN_IF_FAILED(get_NativeSpatialReference(&reference));
        RETURN_IF_FAILED(identity->putref_SpatialReference(reference.get()));
        RETURN_IF_FAILED(raster2->put_GeodataXform(identity.get()));
        RETURN_IF_FAILED(properties->put_Extent(lock.copy(nativeExtent).get()));
    }
    return answer(newRaster, raster);
}

// ISaveAs2, ISaveAsImpl

HRESULT BasicRasterDataset::CanSaveAs(BSTR format, VARIANT_BOOL* can) {
    return formatCatalogue ? formatCatalogue->CanSaveAs(format, can) : E_FAIL;
}

HRESULT BasicRasterDataset::SaveAsRasterDataset(BSTR newName, IWorkspace* target, BSTR format, IRasterStorageDef* definition,
                                                IRasterDataset** dataset) {
    return SaveAsRasterDatasetEx(newName, target, format, definition, nullptr, dataset);
}

HRESULT BasicRasterDataset::SaveAsRasterDatasetEx(BSTR newName, IWorkspace* target, BSTR format, IRasterStorageDef* definition,
                                                  IPropertySet* options, IRasterDataset** dataset) {
    // The result is cleared before anything can fail, so callers don't see a stale pointer after
    // an error.
    RETURN_IF_FAILED(answer(nullptr, dataset));
    if (!format) return E_INVALIDARG;
    ComPtr<IRaster> raster;
    ComPtr<IRasterDataset> savedDataset;
    RETURN_IF_FAILED(createNativeRaster(&raster));
    // ISaveAsImpl is preferred because it accepts the options. ISaveAs2 has no parameter for them,
    // so on that route they have no effect.
    if (const auto writer = query<ISaveAsImpl>(raster)) {
        RETURN_IF_FAILED(writer->SaveAsRasterDatasetEx(newName, target, format, definition, options, &savedDataset));
    } else {
        const auto plainWriter = query<ISaveAs2>(raster);
        if (!plainWriter) return E_NOINTERFACE;
        RETURN_IF_FAILED(plainWriter->SaveAsRasterDataset(newName, target, format, definition, &savedDataset));
    }
    if (!savedDataset) return E_FAIL;
    // Statistics are left out while this dataset is being edited, and for a target that offers
    // IOwnStatistics.
    if (!IsEditing() && !query<IOwnStatistics>(savedDataset)) CopyStatsHistogram(this, savedDataset.get());
    // The transform decides where the pixels lie, so failing to copy it fails the save, although
    // the new dataset has been written by then. The result of copying the metadata is not looked
    // at.
    RETURN_IF_FAILED(copyXform(lock.copy(geodataXform).get(), savedDataset.get()));
    CopyMetadata(savedDataset.get());
    return answer(savedDataset, dataset);
}

// IDataset, IRasterDatasetImpl

HRESULT BasicRasterDataset::Copy(BSTR copyName, IWorkspace* target, IDataset** copy) {
    BString format;
    RETURN_IF_FAILED(get_Format(&format));
    RETURN_IF_FAILED(SaveAs(copyName, target, format, copy));
    return CopyEstimatedStatsHistograms(query<IRasterDataset>(*copy).get());
}

// The target must exist already and support IRasterDatasetEdit. A dataset of at most one by one
// cell counts as empty and leaves the target untouched with S_OK, but one of 1 by 500 is copied.
HRESULT BasicRasterDataset::CopyRasterDataset(IRasterDataset* target) {
    if (!target) return E_INVALIDARG;
    if (IsEmpty()) return S_OK;
    const auto writer = query<IRasterDatasetEdit>(target);
    if (!writer) return E_NOINTERFACE;
    ComPtr<IRaster> raster;
    ComPtr<ISpatialReference> reference, targetReference;
    RETURN_IF_FAILED(createNativeRaster(&raster));
    RETURN_IF_FAILED(get_NativeSpatialReference(&reference));

    // The target needs the native reference before it receives native pixels. If the two
    // references can't be compared, same stays false and the target's reference is altered anyway.
    if (const auto geoDataset = query<IGeoDataset>(target)) geoDataset->get_SpatialReference(&targetReference);
    VARIANT_BOOL same = VARIANT_FALSE;
    if (const auto comparable = query<IClone>(reference)) comparable->IsEqual(query<IClone>(targetReference).get(), &same);
    if (const auto edit = query<IGeoDatasetSchemaEdit>(target); edit && !same) edit->AlterSpatialReference(reference.get());

    // Pixels and transform must succeed, in this order. What follows is optional, and a target
    // that can't take packing, table, metadata or statistics still gives S_OK.
    RETURN_IF_FAILED(writer->WriteRaster(raster.get(), 0.0));
    RETURN_IF_FAILED(copyXform(lock.copy(geodataXform).get(), target));
    CopyPacking(query<IRasterKeyProperties>(raster).get(), query<IRasterKeyProperties>(target).get(), bandCount);
    CopyVAT(target);
    CopyMetadata(target);
    CopyStatistics(target);
    return S_OK;
}

// Returns the dataset in the folder, wrapped in a function dataset if asFunction is not zero and a
// new copy was made.
HRESULT BasicRasterDataset::CopyTo(BSTR folder, int16_t asFunction, IDataset** dataset) {
    RETURN_IF_FAILED(answer(nullptr, dataset));
    BString format;
    RETURN_IF_FAILED(get_Format(&format));
    String fileName = FileSystemPath(RasterUtil::ExtractDatasetName(format, completeName)).GetFile();
    // Without a file name of its own, the dataset is saved as TIFF under its complete name.
    // Extension and format are set together because they must agree.
    if (fileName.IsEmpty()) {
        BString fullName;
        RETURN_IF_FAILED(get_CompleteName(&fullName));
        fileName = asFileName(fullName) + L".tif";
        format = L"TIFF";
    }

    if (!FileSystemPath(folder).IsDirectory()) CreateDirectoryW(folder);
    ComPtr<IWorkspace> target;
    ComPtr<IDataset> copy;
    RETURN_IF_FAILED(RasterUtil::OpenRasterWorkspace(folder, &target));
    ComPtr<IRasterDataset> existingDataset;
    // A dataset that can be opened under this name is returned as it is, before the copying and
    // wrapping below. Calling again with the same folder therefore doesn't write the pixels again.
    if (const auto opener = query<IRasterWorkspace>(target);
        opener && SUCCEEDED(opener->OpenRasterDataset(BString(fileName), &existingDataset)) && existingDataset)
        return answer(query<IDataset>(existingDataset), dataset);

    // Copy is used just for datasets that offer IGdalDataset and say they can be copied. For
    // others canCopy stays false and SaveAs writes them.
    VARIANT_BOOL canCopy = VARIANT_FALSE;
    if (query<IGdalDataset>(this)) CanCopy(&canCopy);
    RETURN_IF_FAILED(canCopy ? Copy(BString(fileName), target.get(), &copy) : SaveAs(BString(fileName), target.get(), format, &copy));

    // The identity function takes the copy as its input, and the function dataset replaces the
    // copy as the result.
    if (asFunction) {
        ComPtr<IFunctionRasterDataset> functionDataset;
        ComPtr<IRasterFunction> function;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_FunctionRasterDataset, functionDataset));
        RETURN_IF_FAILED(HxCreateInstance(CLSID_IdentityFunction, function));
        RETURN_IF_FAILED(functionDataset->Init(function.get(), copy.get()));
        copy = query<IDataset>(functionDataset);
    }
    return answer(copy, dataset);
}

// Passes 0 for the function flag, so the result is not wrapped, and the URI has no effect.
HRESULT BasicRasterDataset::CopyToWithURI(BSTR folder, int16_t, VARIANT, IDataset** dataset) { return CopyTo(folder, 0, dataset); }
// With false, the base Delete returns S_OK without touching anything, so an effect depends on a
// derived class overriding Delete.
HRESULT BasicRasterDataset::DeleteSelf() { return Delete(false); }

// The workspace does the deleting. S_OK is also returned when really is false or the workspace
// doesn't offer IDatasetDeletion, so it is no proof that something was deleted.
HRESULT BasicRasterDataset::Delete(bool really) {
    const auto deletion = really ? query<IDatasetDeletion>(workspace) : nullptr;
    return deletion ? deletion->Delete(this) : S_OK;
}

String BasicRasterDataset::GetDirectory(const FileSystemPath& path) const { return path.GetDirectoryOnly().TrimLeft(L"\\/"); }

// The name is z, a hexadecimal number from the clock and the last eight characters of the base
// name. For elevation2020 at tick 1000, 1000 % 255 is 235, which gives zebtion2020, and the next
// attempt is zection2020. Nothing is created here, so the caller has to create the file.
String BasicRasterDataset::MakeDatasetName() const {
    FileSystemPath path(completeName);
    const String tail = path.GetBaseName().Right(8);
    const auto now = std::chrono::steady_clock::now().time_since_epoch();
    uint32_t tick = uint32_t(std::chrono::duration_cast<std::chrono::milliseconds>(now).count());
    for (int attempt = 0; attempt < 255; ++attempt, ++tick) {
        path.SetBaseName(String().Format(L"z%x%s", tick % 255, tail));
        if (!path.Exists()) return path.GetFile();
    }
    return L"";
}

// Attribute table

HRESULT BasicRasterDataset::GetVAT(ITable** table) {
    // A missing table gives S_FALSE, which passes a test for failure, so callers must check the
    // pointer too.
    RETURN_IF_FAILED(answer(lock.copy(attributeTable), table));
    return *table ? S_OK : S_FALSE;
}

HRESULT BasicRasterDataset::get_AttributeTable(ITable** table) { return GetVAT(table); }

// The name is both input and output. A path that is passed in is split into folder and file; with
// an empty name, a dataset D:\r\dem.tif gets the table dem.tif.vat in D:\r. On return the name
// holds the file part, to be used within the returned workspace.
HRESULT BasicRasterDataset::CreateAttributeTableName(BSTR* tableName, IWorkspace** tableWorkspace) {
    if (!tableName) return E_POINTER;
    RETURN_IF_FAILED(answer(nullptr, tableWorkspace));
    const String path = *tableName && **tableName ? String(*tableName) : completeName + L".vat";
    String folder, file;
    SplitPath(path, folder, file);
    BString format;
    RETURN_IF_FAILED(get_Format(&format));
    RETURN_IF_FAILED(OpenVATWorkspace(FileSystemPath(folder), format, tableWorkspace));
    return answer(file, tableName);  // does not free the caller's string
}

// Marks Count and Value as not editable, skipping a field that isn't found, and then registers the
// table with the geodataset of the first band. Without a table there is nothing to do.
HRESULT BasicRasterDataset::SetupVAT() {
    if (!attributeTable) return S_OK;
    ComPtr<IFields> fields;
    attributeTable->get_Fields(&fields);
    for (const BSTR fieldName : {L"Count"_bstr, L"Value"_bstr}) {
        int32_t index = -1;
        ComPtr<IField> field;
        if (!fields || FAILED(fields->FindField(fieldName, &index)) || index < 0 || FAILED(fields->get_Field(index, &field))) continue;
        if (const auto edit = query<IFieldEdit>(field)) edit->put_Editable(VARIANT_FALSE);
    }
    if (tableRegistry) tableRegistry->Register(attributeTable.get(), query<IGeoDataset>(bandAt(0)).get());
    return S_OK;
}

// Data copied with the pixels

HRESULT BasicRasterDataset::CopyVAT(IRasterDataset* target) {
    ComPtr<ITable> table;
    GetVAT(&table);
    if (const auto edit = query<IRasterDatasetEdit>(target); edit && table) edit->AlterAttributeTable(table.get());
    return S_OK;
}

// A document that is empty or asks to be kept to itself is not copied, and the result is still
// S_OK. The second test needs an XML document; other kinds are taken as free to copy.
HRESULT BasicRasterDataset::CopyMetadata(IRasterDataset* target) {
    ComPtr<IPropertySet> document;
    RETURN_IF_FAILED(get_Metadata(&document));
    VARIANT_BOOL keepsToItself = VARIANT_FALSE;
    if (const auto xml = query<IXmlPropertySet>(document)) RETURN_IF_FAILED(xml->get_KeepsToItself(&keepsToItself));
    int32_t items = 0;
    if (document && document->get_Count(&items) == S_OK && items == 0) return S_OK;  // nothing to copy
    const auto receiver = query<IMetadata>(target);
    return document && !keepsToItself && receiver ? receiver->put_Metadata(document.get()) : S_OK;
}

// Bands are paired by index. A source band without statistics is skipped, including its histogram,
// and so is a target band that is missing or can't be edited.
HRESULT BasicRasterDataset::CopyStatistics(IRasterDataset* target) {
    const auto targetBands = query<IRasterBandCollection>(target);
    for (int32_t i = 0; targetBands && i < bandCount; ++i) {
        ComPtr<IRasterStatistics> statistics;
        ComPtr<IRasterHistogram> histogram;
        ComPtr<IRasterBand> targetBand;
        const auto band = bandAt(i);
        if (!band || FAILED(band->get_Statistics(&statistics)) || !statistics) continue;
        band->get_Histogram(&histogram);
        targetBands->Item(i, &targetBand);
        const auto edit = query<IRasterBandEdit>(targetBand);
        if (!edit) continue;
        edit->AlterStatistics(statistics.get());
        if (histogram) edit->AlterHistogram(histogram.get());
    }
    return S_OK;
}

// Works like CopyStatistics, but for the object that a band holds as its StatsHistogram. A null
// target ends the loop at once, which Copy relies on when its result is not a raster dataset.
HRESULT BasicRasterDataset::CopyEstimatedStatsHistograms(IRasterDataset* target) {
    const auto targetBands = query<IRasterBandCollection>(target);
    for (int32_t i = 0; targetBands && i < bandCount; ++i) {
        ComPtr<IStatsHistogram> estimate;
        ComPtr<IRasterBand> targetBand;
        if (const auto band = query<IRasterBandImpl>(bandAt(i))) band->get_StatsHistogram(&estimate);
        if (!estimate) continue;
        targetBands->Item(i, &targetBand);
        if (const auto receiver = query<IRasterBandImpl>(targetBand)) receiver->putref_StatsHistogram(estimate.get());
    }
    return S_OK;
}

// The blocks are refreshed after the new value is in place, and not at all if it was refused.
HRESULT BasicRasterDataset::AlterNoDataValue(VARIANT value) {
    RETURN_IF_FAILED(PutNoDataValue(value));
    return RefreshRasterBlocks();
}

}
