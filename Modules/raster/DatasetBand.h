#pragma once
#include <set>
#include <string>
#include "raster/BasicRasterBand.h"

inline namespace tessarin {

// What a dataset calls its next band: "Band_" with its number where no name is given, and the name with the number behind it where another
// band has taken that.
String uniqueBandName(const String& given, int32_t index, std::set<std::wstring>& taken);

// A band as a part of its dataset, which answers for its format and name. By itself it is copied, but neither deleted nor renamed.
class DatasetBand : public Implements<BasicRasterBand, IRasterBandEdit> {
public:
    // IDataset
    HRESULT get_FullName(IName** fullName) override;  // none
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
