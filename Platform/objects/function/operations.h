#pragma once
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

// A computation that a host runs block by block, in passes: see functions/operations/BasicOperation.h. Errors are chained with the
// identifier of this interface.
struct IBellmanOperation : IUnknown {
    static constexpr GUID iid = "{FC2F662A-E252-4A29-8C55-7F378BFC3A0A}"_guid;
    virtual HRESULT get_Name(BSTR* name) = 0;
    virtual HRESULT put_Name(BSTR name) = 0;
    virtual HRESULT Bind(IPropertySet* arguments) = 0;
    virtual HRESULT Operate(IPropertySet* pass, int32_t parameter, VARIANT* result) = 0;
    virtual HRESULT get_OperationType(norvBellmanOperationType* type) = 0;
    virtual HRESULT get_RasterInfo(IRasterInfo** info) = 0;            // E_PENDING until the output is defined
    virtual HRESULT get_InputDatasets(IArray** datasets) = 0;
    virtual HRESULT get_Datasets(IArray** datasets) = 0;
    virtual HRESULT get_Arguments(IPropertySet** arguments) = 0;
};

// A rectangle of output cells with its border. All positions and sizes are in cells of the output raster.
struct IBellmanBlock : IUnknown {
    static constexpr GUID iid = "{D4EB7775-C816-4F48-94B0-6FBEB142D04E}"_guid;
    virtual HRESULT Initialize(int32_t column, int32_t row, int32_t width, int32_t height, int32_t value, rstPixelType type) = 0;
    // Border included; column and row may be negative.
    virtual HRESULT GetExtent(int32_t* column, int32_t* row, int32_t* width, int32_t* height) = 0;
    virtual HRESULT get_Pixels(IPixelBlock** pixels) = 0;              // the live pixels
    // Returns a copy of the given rectangle, including its validity. direction: the neighbour that receives the strip: 0 left, 1 upper, 2
    // right, 3 lower, 4 to 7 the corners clockwise from the upper left.
    virtual HRESULT GetEdgeStrip(int32_t column, int32_t row, int32_t width, int32_t height, int32_t direction, IBellmanBlock** strip) = 0;
    virtual HRESULT get_Direction(int32_t* direction) = 0;             // of a strip; -1 for any other block
};

// Implements IBellmanBlock, IClone and IPersistStream, which stores pixels, validity, extent and direction. Initialize creates one plane,
// with every cell valid and equal to value (0 for complex and raw types), and a validity mask of its own; a width or height below 1
// gives E_INVALIDARG.
inline constexpr GUID CLSID_BellmanBlock = "{770E2A22-B480-4F21-9960-441F69F08B8D}"_guid;

struct IOperationHelper : IUnknown {  // how operations divide their output into blocks
    static constexpr GUID iid = "{0D509846-C6D0-489B-A440-AAB19343ED7E}"_guid;
    virtual HRESULT get_DefaultBlockSize(int32_t* cells) = 0;          // width and height of output tiles, in cells: 512
    // blockSize: width and height of a tile. tiles: the number of tiles along each side of a block, which takes at most 64 MB, unless a
    // single tile is larger.
    virtual HRESULT ComputePacketSize(rstPixelType type, int32_t bands, int32_t columns, int32_t rows, int32_t blockSize,
                                      int32_t* tiles) = 0;
    virtual HRESULT get_TemporaryFolder(BSTR* folder) = 0;             // used if the pass specifies no session folder
};
inline constexpr GUID CLSID_OperationHelper = "{60E78F43-CBD3-4F46-8AD3-408A2D270080}"_guid;

}
