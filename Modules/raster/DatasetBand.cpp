/*
 * Lets a band be handled as a dataset although it exists only inside one. Format, sensor type,
 * compression type and complete name are forwarded to rasterDataset, while deleting, renaming and
 * opening from a file are refused. Copying looks up the parent's format, then saves a temporary
 * raster that is set up from this band, and finally carries the band's geodata transform over to
 * the saved dataset.
 */
#include "Modules/raster/DatasetBand.h"
#include "raster/DatasetSupport.h"
#include "util/CellSizes.h"

inline namespace tessarin {

// The index counts from 0 and the chosen name is added to usedNames, so bands are named one after
// another with the same set. With index 2, an empty name gives "Band_3", and "Red" gives "Red_3"
// if "Red" is already in the set.
String uniqueBandName(const String& requestedName, int32_t index, std::set<std::wstring>& usedNames) {
    const String number = String().Format(L"%d", index + 1);
    String name = requestedName;
    if (requestedName.IsEmpty()) name = L"Band_" + number;
    else if (usedNames.contains(static_cast<const wchar_t*>(requestedName))) name = requestedName + L"_" + number;
    usedNames.insert(static_cast<const wchar_t*>(name));
    return name;
}

HRESULT DatasetBand::get_FullName(IName** fullName) { return answer(nullptr, fullName); }
HRESULT DatasetBand::get_Category(BSTR* category) { return answer(L"Raster Band", category); }
HRESULT DatasetBand::CanCopy(VARIANT_BOOL* can) { return answer(VARIANT_TRUE, can); }
HRESULT DatasetBand::CanDelete(VARIANT_BOOL* can) { return answer(VARIANT_FALSE, can); }
HRESULT DatasetBand::Delete() { return E_NOTIMPL; }
HRESULT DatasetBand::CanRename(VARIANT_BOOL* can) { return answer(VARIANT_FALSE, can); }
HRESULT DatasetBand::Rename(BSTR) { return E_NOTIMPL; }

HRESULT DatasetBand::Copy(BSTR copyName, IWorkspace* workspace, IDataset** copy) {
    BString format;
    get_Format(&format);
    return copyAs(format, copyName, workspace, copy);
}

HRESULT DatasetBand::copyAs(BSTR format, BSTR copyName, IWorkspace* workspace, IDataset** copy) {
    RETURN_IF_FAILED(answer(nullptr, copy));
    ComPtr<IRaster> raster;
    ComPtr<IDataset> savedDataset;
    RETURN_IF_FAILED(CreateDefaultRaster(&raster));
    RETURN_IF_FAILED(ShowStoredPixels(this, raster.get()));
    const auto saver = query<ISaveAs>(raster);
    RETURN_IF_FAILED(saver ? saver->SaveAs(copyName, workspace, format, &savedDataset) : E_UNEXPECTED);
    // This needs the saved dataset, so if it fails, the caller gets an error although the copy has
    // already been written.
    RETURN_IF_FAILED(rasterobject::copyXform(lock.copy(geodataXform).get(), savedDataset.get()));
    return answer(savedDataset, copy);
}

HRESULT DatasetBand::get_Format(BSTR* format) { return rasterDataset->get_Format(format); }
HRESULT DatasetBand::get_SensorType(BSTR* type) { return rasterDataset->get_SensorType(type); }
HRESULT DatasetBand::get_CompressionType(BSTR* type) { return rasterDataset->get_CompressionType(type); }
HRESULT DatasetBand::OpenFromFile(BSTR) { return E_FAIL; }
HRESULT DatasetBand::get_CompleteName(BSTR* completeName) { return rasterDataset->get_CompleteName(completeName); }

}
