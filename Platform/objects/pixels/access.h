#pragma once
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

// The pixels of a band at native size, without resampling.
struct IRawPixels : IUnknown {
    static constexpr GUID iid = "{5A2D94AE-190A-479C-93B9-D6645BB121E6}"_guid;
    virtual HRESULT CreatePixelBlock(IPnt* size, IPixelBlock** block) = 0;     // one plane of the band's type
    // topLeft is in whole pixels. A block that extends beyond the edge keeps its size; the pixels outside are invalid.
    virtual HRESULT Read(IPnt* topLeft, IPixelBlock* block) = 0;
    virtual HRESULT Write(IPnt* topLeft, IPixelBlock* block) = 0;
    virtual HRESULT AcquireCache(IUnknown** cache) = 0;                        // returns the band itself, and counts the reference
    // cache: as returned by AcquireCache, otherwise E_FAIL. count: references not yet returned
    virtual HRESULT ReturnCache(IUnknown* cache, int32_t* count) = 0;
    virtual HRESULT get_NumCacheRefs(int32_t* count) = 0;
};

// The pixels of bands, datasets and rasters in their storage blocks. Level 0 is full size, level 1 half. Only level 0 can be written.
// Rasters have only level 0.
struct IRawBlocks : IUnknown {
    static constexpr GUID iid = "{F20FF8FF-643A-4669-A465-E14A5095E7DD}"_guid;
    virtual HRESULT get_RasterInfo(IRasterInfo** info) = 0;                    // for computed datasets the live object: change a clone
    virtual HRESULT CreatePixelBlock(IPixelBlock** block) = 0;                 // as large as a storage block
    virtual HRESULT ReadBlock(int32_t blockColumn, int32_t blockRow, int32_t level, IPixelBlock* block) = 0;
    virtual HRESULT WriteBlock(int32_t blockColumn, int32_t blockRow, int32_t level, IPixelBlock* block) = 0;
    virtual HRESULT Flush() = 0;
};

// Reads a raster in blocks, left to right, then top to bottom. Initialize and Next read the block that they move to.
struct IRasterCursor : IUnknown {
    static constexpr GUID iid = "{40835607-2446-4EB0-A93B-3491405F9AF9}"_guid;
    // the live point, moved by Next
    virtual HRESULT get_TopLeft(IPnt** topLeft) = 0;
    // filtered and masked; edge blocks are clipped to the raster
    virtual HRESULT get_PixelBlock(IPixelBlock** block) = 0;
    // S_FALSE after the last block; fails if the block cannot be read
    virtual HRESULT Next(int32_t reserved) = 0;
};
// Sets the raster and the block size of a cursor.
struct IRasterCursorInit : IUnknown {
    static constexpr GUID iid = "{CE153902-9176-4F39-BB16-93D54A0C1DA3}"_guid;
    // blockSize: null for 2048 × 512. Reads the first block, and fails if that block cannot be read
    virtual HRESULT Initialize(IRaster* raster, IPnt* blockSize) = 0;
    // a, b, c and d are ignored
    virtual HRESULT InitializeEx(IRaster* raster, IPnt* blockSize, int32_t a, int32_t b, int32_t c, int32_t d) = 0;
};
// Implements IRasterCursor and IRasterCursorInit.
inline constexpr GUID CLSID_RasterCursor = "{EAA33731-7805-4D28-A56A-E5A9B9DE9A37}"_guid;

// The preferred block size of a raster; 256 × 256 for rasters without this interface. Not implemented in this library.
struct IPreferredBlock : IUnknown {
    static constexpr GUID iid = "{D9D2B9ED-B68B-4213-8820-711D4DA4407A}"_guid;
    virtual HRESULT get_BlockWalk(int16_t* walking) = 0;
    virtual HRESULT put_BlockWalk(int16_t walking) = 0;                        // -1 while PixelBlockCursorImpl reads, then the old value
    virtual HRESULT GetPreferredBlock(int32_t* width, int32_t* height) = 0;
};

// A raster that reads and writes the raw pixels of its bands. Initially without bands: add them with IRasterBandCollection::AppendBands.
// Used for rasters whose dataset lacks IRasterDataset3.
inline constexpr GUID CLSID_GeneralRaster = "{C0A039BA-5329-11D2-AAAD-00C04FA375FB}"_guid;

// The pending edits of a band. Everything written between Start and End is one step, which can be undone until Commit.
struct IRasterTransaction : IUnknown {
    static constexpr GUID iid = "{3BE922F3-6934-40A5-A82E-C368CB13995B}"_guid;
    // 0: edits are written immediately, and pending ones are discarded. E_INVALIDARG below 0.
    virtual HRESULT put_UndoLevels(int32_t levels) = 0;
    virtual HRESULT Commit() = 0;                                              // writes the pending edits
    virtual HRESULT Start() = 0;
    virtual HRESULT End() = 0;
    // steps: negative to redo. done: the number of steps undone or redone; if `steps` is 0, the number of pending steps
    virtual HRESULT Undo(int32_t steps, int32_t* done) = 0;
    virtual HRESULT get_UndoLevels(int32_t* levels) = 0;
};

// Pyramids of a band or dataset: smaller copies of its pixels, each level half as wide as the one before.
struct IRasterPyramid : IUnknown {
    static constexpr GUID iid = "{81BD0A10-6FB6-11D3-A407-0004AC1B1D86}"_guid;
    virtual HRESULT get_Present(VARIANT_BOOL* present) = 0;
    virtual HRESULT put_MinimumSize(IPnt* size) = 0;
    // smallest size at which pyramids are worthwhile; the live point
    virtual HRESULT get_MinimumSize(IPnt** size) = 0;
    // Builds all levels. Bilinear and cubic resampling become nearest neighbour unless every band is continuous.
    virtual HRESULT Create() = 0;
};
// The number of levels of a pyramid, and their resampling method.
struct IRasterPyramid2 : IRasterPyramid {
    static constexpr GUID iid = "{B46F02B6-4EE5-4DD9-8762-FCAEBDFA7ADA}"_guid;
    using Extends = IRasterPyramid;
    virtual HRESULT get_PyramidLevel(int32_t* level) = 0;
    virtual HRESULT get_PyramidResamplingMethod(rstResamplingTypes* method) = 0;
};
// Builds a given number of levels.
struct IRasterPyramid3 : IRasterPyramid2 {
    static constexpr GUID iid = "{BBC6E5D4-8E8C-4A38-9BC3-D9BE366A511E}"_guid;
    using Extends = IRasterPyramid2;
    // level: the number of levels; TIFF and IMAGINE files may keep more inside. -1: as many as needed, 0: deletes all
    virtual HRESULT BuildPyramid(int32_t level, rstResamplingTypes method) = 0;
};
// Builds all levels, or deletes them.
struct IRasterPyramid4 : IRasterPyramid3 {
    static constexpr GUID iid = "{4EC12891-0FA4-4C34-ABCF-BF63FBF18CB4}"_guid;
    using Extends = IRasterPyramid3;
    using IRasterPyramid3::BuildPyramid;
    virtual HRESULT BuildPyramid(IPropertySet* options) = 0;                   // all levels; options are ignored
    virtual HRESULT DeletePyramid() = 0;
};

// Builds the pyramids of a saved dataset. Implemented by raster datasets on files.
struct IPyramidBuilder : IUnknown {
    static constexpr GUID iid = "{C310A20F-BA40-4DD6-9DCB-95E969A9B73A}"_guid;
    // level: -1 for all. The quality applies to the JPEG types of norvRasterCompressionType; with all others the levels are lossless.
    virtual HRESULT Build(int32_t level, rstResamplingTypes method, int32_t compressionType, int32_t compressionQuality,
                          VARIANT_BOOL reserved, int32_t reserved2) = 0;
};
// Builds pyramids with the helper that has filled the dataset. Not implemented in this library.
struct IHelperPyramidBuilder : IUnknown {
    static constexpr GUID iid = "{D878D64E-8536-4ED6-81AC-C2F55977B472}"_guid;
    virtual HRESULT BuildFrom(IGenerateRasterHelper* helper) = 0;
};

// Which pyramid level is read for a raster whose cell size is between those of two levels.
struct IRasterResamplingControl : IUnknown {
    static constexpr GUID iid = "{FD82D310-EC7D-495D-91A0-F166D3D4B985}"_guid;
    virtual HRESULT get_ResamplingHint(norvRasterResamplingHint* hint) = 0;
    virtual HRESULT put_ResamplingHint(norvRasterResamplingHint hint) = 0;
};

// A marker interface for a conversion of pixels; datasets only store it.
struct IPixelConverter : IUnknown {
    static constexpr GUID iid = "{9D35B11F-E248-4CFE-8E2C-E31232D547E3}"_guid;
};
// The IPixelConverter that is stored with a dataset.
struct IPixelConversion : IUnknown {
    static constexpr GUID iid = "{25850177-06BF-4563-8BDD-60AC79D1E241}"_guid;
    virtual HRESULT get_PixelConverter(IPixelConverter** converter) = 0;
    virtual HRESULT putref_PixelConverter(IPixelConverter* converter) = 0;
};

// The datasets from which a raster is composed, each an IRasterSourceItem that also holds the dataset's name (INameHolder).
struct IRasterSources : IUnknown {
    static constexpr GUID iid = "{6917D0FC-9228-4F9E-AB2D-20A9D406FB82}"_guid;
    virtual HRESULT get_Sources(IArray** sources) = 0;
    // To replace datasets, change names in the list from get_Sources and set it again: the bands are then taken from the new datasets, on
    // the raster's present grid. S_FALSE if no name was changed; E_INVALIDARG if a new dataset has fewer bands.
    virtual HRESULT put_Sources(IArray* sources) = 0;
};

// A marker interface of new datasets that compute their own statistics: copying does not transfer those of the source. Not implemented in
// this library.
struct IOwnStatistics : IUnknown {
    static constexpr GUID iid = "{9D8ABE45-A7B7-49FF-AB7A-11C6768E3B08}"_guid;
};

// The grid to which the tiles of a VRK dataset are aligned. Not implemented in this library.
struct IDatasetTiling : IUnknown {
    static constexpr GUID iid = "{D78C131E-D274-4EDE-A4AF-43B7E58650AB}"_guid;
    // in map units; tiles extend to the right and down from here
    virtual HRESULT GetTilingOrigin(double* x, double* y) = 0;
};

// Optional interface of third-party mosaic operators besides IMosaicOperator (raster/mosaic.h), to access whole blocks.
struct IMosaicOperatorBlocks : IUnknown {
    static constexpr GUID iid = "{E7BBD4A0-6A05-4F77-88DC-9B54992DF938}"_guid;
    // x, y: position of the source's upper left corner in the target
    virtual HRESULT PutBlocks(int32_t x, int32_t y, IPixelBlock* source, IPixelBlock* target) = 0;
};

}
