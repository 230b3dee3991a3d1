/*
 * Keeps the properties of a raster in memory and hands them out through several COM interfaces.
 * Most accessors are one-liners over a public field, so the builder may assign the field directly
 * and readers get the same value through the interface. Columns and rows differ: they are private
 * and go through shared helpers that take the extent and cell size into account. The spatial
 * reference is tied to the extent as well, which makes those setters depend on one another, while
 * the inline ones just store their argument and return S_OK.
 */
#pragma once
#include <vector>
#include "objects/pixels/rasterInfoParts.h"
#include "objects/property/ValueObject.h"
#include "objects/raster/rasterInfo.h"
#include "platform.h"

inline namespace tessarin {

// The description of a raster. Members are public for the builder, which fills them; all others use the interfaces.
class RasterInfo final : public PersistentObject<RasterInfo, IRasterInfo, IRasterInfoBands, IRasterInfoStorage, IJSONRasterSerialize> {
public:
    static constexpr GUID classId = CLSID_RasterInfo;
    RasterInfo() = default;
    // Declaring this suppresses the implicit default and move members, hence the defaulted ones
    // around it. Copy assignment is deleted because moves are declared: to replace an object by a
    // copy, construct the copy and move it in.
    RasterInfo(const RasterInfo& other);  // deep
    RasterInfo(RasterInfo&&) = default;
    RasterInfo& operator=(RasterInfo&&) = default;

    // IRasterInfo
    HRESULT get_SpatialReference(ISpatialReference** result) override;
    HRESULT put_SpatialReference(ISpatialReference* value) override;
    HRESULT get_Extent(IEnvelope** result) override { return extent.copyTo(result); }
    // Not a plain assignment like put_NativeExtent, because the spatial reference belongs to the
    // extent once there is one; `reference` only stands in before that.
    HRESULT put_Extent(IEnvelope* value) override;
    HRESULT get_CellSize(IPnt** result) override { return cellSize.copyTo(result); }
    HRESULT put_CellSize(IPnt* value) override { cellSize = value; return S_OK; }
    HRESULT get_Origin(IPoint** result) override;
    HRESULT get_NativeExtent(IEnvelope** result) override { return nativeExtent.copyTo(result); }
    HRESULT put_NativeExtent(IEnvelope* value) override { nativeExtent = value; return S_OK; }
    HRESULT get_NativeSpatialReference(ISpatialReference** result) override { return nativeReference.copyTo(result); }
    HRESULT put_NativeSpatialReference(ISpatialReference* value) override { nativeReference = value; return S_OK; }
    HRESULT get_GeodataXform(IGeodataXform** result) override { return xform.copyTo(result); }
    HRESULT put_GeodataXform(IGeodataXform* value) override { xform = value; return S_OK; }
    HRESULT get_BandCount(int32_t* value) override { return answer(bandCount, value); }
    // Stores the number only. `statistics` and `histograms` keep their sizes, so code that indexes
    // them must check the vector itself and not rely on bandCount.
    HRESULT put_BandCount(int32_t value) override { bandCount = value; return S_OK; }
    HRESULT get_PixelType(rstPixelType* value) override { return answer(pixelType, value); }
    HRESULT put_PixelType(rstPixelType value) override { pixelType = value; return S_OK; }
    HRESULT get_NoData(VARIANT* value) override;
    HRESULT put_NoData(VARIANT value) override;
    // The flag picks the axis: true for columns, false for rows. It must match the Count passed
    // with it, here and in the three calls that follow.
    HRESULT get_Columns(int32_t* value) override { return count(columns, true, value); }
    HRESULT put_Columns(int32_t value) override { return putCount(columns, true, value); }
    HRESULT get_Rows(int32_t* value) override { return count(rows, false, value); }
    HRESULT put_Rows(int32_t value) override { return putCount(rows, false, value); }
    HRESULT get_BlockWidth(int32_t* value) override { return answer(blockWidth, value); }
    HRESULT put_BlockWidth(int32_t value) override { blockWidth = value; return S_OK; }
    HRESULT get_BlockHeight(int32_t* value) override { return answer(blockHeight, value); }
    HRESULT put_BlockHeight(int32_t value) override { blockHeight = value; return S_OK; }
    HRESULT get_FirstPyramidLevel(int32_t* value) override { return answer(firstPyramidLevel, value); }
    // Not compared with the maximum level, so the two can be set in either order.
    HRESULT put_FirstPyramidLevel(int32_t value) override { firstPyramidLevel = value; return S_OK; }
    HRESULT get_MaximumPyramidLevel(int32_t* value) override { return answer(maximumPyramidLevel, value); }
    HRESULT put_MaximumPyramidLevel(int32_t value) override { maximumPyramidLevel = value; return S_OK; }
    HRESULT get_Statistics(int32_t band, IRasterStatistics** result) override;
    // Has no setter here: the builder assigns the field, which is false until then.
    HRESULT get_ResamplesItself(VARIANT_BOOL* value) override { return answer(resamplesItself, value); }
    HRESULT put_Format(BSTR value) override { format = value; return S_OK; }

    // IRasterInfoBands
    HRESULT ClearStatsHistograms() override;
    HRESULT put_Statistics(int32_t band, IRasterStatistics* value) override;
    HRESULT get_Histogram(int32_t band, IRasterHistogram** result) override;
    HRESULT put_Histogram(int32_t band, IRasterHistogram* value) override;
    HRESULT get_Colormap(IRasterColormap** result) override { return colormap.copyTo(result); }
    HRESULT put_Colormap(IRasterColormap* value) override { colormap = value; return S_OK; }
    // Typed as IUnknown, so callers must query for the table interface they need.
    HRESULT get_AttributeTable(IUnknown** result) override { return attributeTable.copyTo(result); }
    HRESULT put_AttributeTable(IUnknown* value) override { attributeTable = value; return S_OK; }
    HRESULT Initialize(IRaster* raster) override;

    // IRasterInfoStorage
    HRESULT get_MultidimensionalInfo(IMultidimensionalInfo** result) override { return multidimensionalInfo.copyTo(result); }
    HRESULT put_MultidimensionalInfo(IMultidimensionalInfo* value) override { multidimensionalInfo = value; return S_OK; }
    HRESULT get_Format(BSTR* value) override;
    HRESULT get_PacketSize(int32_t* value) override { return answer(packetSize, value); }
    HRESULT put_PacketSize(int32_t value) override { packetSize = value; return S_OK; }
    HRESULT get_PyramidLevels(int32_t* value) override { return answer(pyramidLevels, value); }
    HRESULT put_PyramidLevels(int32_t value) override { pyramidLevels = value; return S_OK; }

    // IJSONRasterSerialize
    HRESULT SerializeJSONObject(IPropertySet* options, IJSONObjectEx* json) override;
    HRESULT DeserializeJSONObject(IPropertySet* options, IJSONObjectEx* json) override;
    HRESULT get_TypeName(BSTR* name) override;

    // The base receives this class as its first template argument, so it can reach load, save,
    // equals and classId without virtual calls.
    HRESULT load(IStream* stream);
    HRESULT save(IStream* stream) const;
    bool equals(const RasterInfo& other) const;

    ComPtr<IEnvelope> extent, nativeExtent;
    ComPtr<ISpatialReference> reference, nativeReference;  // reference: used while there is no extent to hold it
    ComPtr<IPnt> cellSize;
    ComPtr<IGeodataXform> xform;
    int32_t bandCount = 0;
    rstPixelType pixelType = rstPixelUnknown;
    Variant noData;
    int32_t blockWidth = 0, blockHeight = 0, firstPyramidLevel = 0, maximumPyramidLevel = 0, packetSize = 0, pyramidLevels = 0;
    std::vector<ComPtr<IRasterStatistics>> statistics;
    std::vector<ComPtr<IRasterHistogram>> histograms;
    ComPtr<IRasterColormap> colormap;
    ComPtr<IUnknown> attributeTable;
    ComPtr<IMultidimensionalInfo> multidimensionalInfo;
    String format;
    bool resamplesItself = false;

private:
    struct Count {  // columns or rows that were set, and the extent and cell size at that time
        int32_t value = 0;
        // NAN compares unequal to everything, itself included, so a count that was never set
        // cannot match a measured length or cell size by ==.
        double length = NAN, cell = NAN;
    };
    // The return type is deduced, so calls compile only after the definition. It is also not
    // const: save and equals cannot call it directly on their const objects.
    auto state();
    // Returns both results through references of the same type; swapped arguments would still
    // compile.
    void measure(bool across, double& length, double& cell) const;
    // Takes the stored count as const, so reading never updates it; only putCount can.
    HRESULT count(const Count& storedCount, bool across, int32_t* value) const;
    HRESULT putCount(Count& storedCount, bool across, int32_t value);
    // Private, unlike the other data, so that even the builder has to use put_Columns and
    // put_Rows, which record the measurements along with the number. An extent or cell size
    // assigned directly afterwards leaves these records as they were.
    Count columns, rows;
};

}
