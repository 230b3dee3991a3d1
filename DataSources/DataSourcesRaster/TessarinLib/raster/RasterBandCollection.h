// An ordered list of bands with the size, pixel type and NoData values of what they make up.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Base of rasters and datasets. It answers about its bands and refuses to change them, unless a derived class can.
class TESSARIN_API RasterBandCollection : public Implements<IRasterBandCollection, ISaveAsImpl, ISaveAs2> {
public:
    RasterBandCollection();
    virtual ~RasterBandCollection();
    RasterBandCollection(const RasterBandCollection&) = delete;
    RasterBandCollection& operator=(const RasterBandCollection&) = delete;

    // IRasterBandCollection, and SaveAs of ISaveAs
    HRESULT Add(IRasterBand* band, int32_t index) override;
    HRESULT get_Count(int32_t* count) override;
    HRESULT Clear() override;
    HRESULT Remove(int32_t index) override;
    HRESULT get_BandIndex(BSTR name, int32_t* index) override;
    HRESULT get_BandByName(BSTR name, IRasterBand** band) override;
    HRESULT get_Bands(IEnumRasterBand** bands) override;
    HRESULT Item(int32_t index, IRasterBand** band) override;
    HRESULT SaveAs(BSTR name, IWorkspace* workspace, BSTR format, IDataset** dataset) override;
    HRESULT AppendBand(IRasterBand* band) override;
    HRESULT AppendBands(IRasterBandCollection* other) override;

protected:
    HRESULT GetNoDataValue(VARIANT* value);  // an array with an element a band, or VT_EMPTY
    HRESULT PutNoDataValue(VARIANT value);  // one for all or an array; reaches the bands
    HRESULT ComputeNoDataValue();  // asks the bands that have no value in the list yet
    HRESULT ReleaseBands();
    bool IsEditing();  // some band holds pending edits

    BaseArray<ComPtr<IRasterBand>> bands;
    int32_t width = 0, height = 0;
    rstPixelType pixelType = rstPixelUnknown;
    BaseArray<Variant> noDataValues;  // by band; empty: there is no NoData value
};

}
