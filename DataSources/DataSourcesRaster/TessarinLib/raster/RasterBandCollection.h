// An ordered list of bands, with the size, pixel type and NoData values of the raster or dataset that they form.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Base of rasters and datasets. It gives access to the bands; changing the list fails unless a derived class supports it.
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
    HRESULT GetNoDataValue(VARIANT* value);  // an array with one element per band, or VT_EMPTY
    HRESULT PutNoDataValue(VARIANT value);  // one value for all bands or an array; also sets it on the bands
    HRESULT ComputeNoDataValue();  // appends the values of the bands that noDataValues does not include yet
    HRESULT ReleaseBands();
    bool IsEditing();  // whether any band has pending edits

    BaseArray<ComPtr<IRasterBand>> bands;
    int32_t width = 0, height = 0;
    rstPixelType pixelType = rstPixelUnknown;
    BaseArray<Variant> noDataValues;  // one per band; empty: there is no NoData value
};

}
