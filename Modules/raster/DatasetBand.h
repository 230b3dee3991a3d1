#pragma once
#include <set>
#include <string>
#include "raster/BasicRasterBand.h"

inline namespace tessarin {

// The name of a dataset's next band: "Band_" and its number if none is given, otherwise the given name, followed by the number if another
// band already has that name.
String uniqueBandName(const String& requestedName, int32_t index, std::set<std::wstring>& usedNames);

// A band that belongs to a dataset, which provides its format and complete name. It can be copied by itself, but not deleted or renamed.
class DatasetBand : public Implements<BasicRasterBand, IRasterBandEdit> {
public:
    // IDataset
    HRESULT get_FullName(IName** fullName) override;  // null
    HRESULT get_Category(BSTR* category) override;
    HRESULT CanCopy(VARIANT_BOOL* can) override;
    HRESULT Copy(BSTR copyName, IWorkspace* workspace, IDataset** copy) override;  // in the dataset's format
    HRESULT CanDelete(VARIANT_BOOL* can) override;
    HRESULT Delete() override;
    HRESULT CanRename(VARIANT_BOOL* can) override;
    HRESULT Rename(BSTR newName) override;

    // IRasterDataset
    HRESULT get_Format(BSTR* format) override;
    HRESULT get_SensorType(BSTR* type) override;
    HRESULT get_CompressionType(BSTR* type) override;
    HRESULT OpenFromFile(BSTR source) override;
    HRESULT get_CompleteName(BSTR* completeName) override;

protected:
    HRESULT copyAs(BSTR format, BSTR copyName, IWorkspace* workspace, IDataset** copy);
};

}
