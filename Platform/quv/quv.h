// The storage engine for rasters in geodatabases: records of rasters and bands, a tile codec, pyramids, statistics, ring buffers.
// Failures are thrown as int32_t engine codes (negative) unless a comment says otherwise.
// Pixel types: 8 = 1 bit, 32 = 4 bit, 64 / 65 = unsigned / signed 8, 128 / 129 = 16, 256 / 257 = 32, 258 = 32-bit float, 512 = 64-bit
// float; code >> 3 is the number of bits. Packed pixels: pixel k of a plane begins at bit k * bits; the first bit of a byte is its highest.
// Rows end without padding. Validity masks are 1-bit planes in the same order; a set bit marks a valid pixel.
#pragma once
#include <condition_variable>
#include <cstddef>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>
#include "com/types.h"

inline namespace tessarin {

namespace quv {
struct Connection; struct ClientRecord;  // of an enterprise workspace

enum QV_COMPRESSION_TYPE : int32_t {
    QV_COMPRESSION_NONE = 0, QV_COMPRESSION_LZ77 = 1, QV_COMPRESSION_JPEG = 2, QV_COMPRESSION_JPEG2000 = 3
};
enum QV_INTERPOLATION_TYPE : int32_t {
    QV_INTERPOLATION_NONE = 0, QV_INTERPOLATION_NEAREST = 1, QV_INTERPOLATION_BILINEAR = 2, QV_INTERPOLATION_CUBIC = 3
};
enum QV_BIN_FUNCTION_TYPE  : int32_t {
    QV_BIN_NONE = 0,
    QV_BIN_AUTO = 1,        // computed later, on pyramid level -binCount (binCount is 0 or negative)
    QV_BIN_UNIQUE = 2,      // one bin for every integer value from the minimum up
    QV_BIN_EQUAL = 3,       // a fixed number of equal bins between minimum and maximum
    QV_BIN_TABLE = 5        // bin table of upper limits
};
enum QV_BAND_FLAG : uint32_t {  // flags, stored in the records of bands
    QV_BAND_INTERPOLATION = 0x7,                            // QV_INTERPOLATION_TYPE of the levels
    QV_BAND_AUTO_LEVELS = 0x200,                            // if the raster grows, its new size determines the number of levels
    QV_BAND_ORIGIN = 0x800,                                 // the origin of the tile grid was set
    QV_BAND_TRANSFORM = 0x1000,
    QV_BAND_COLORMAP = 0x2000,
    QV_BAND_SKIPS_LEVEL1 = 0x4000,                          // pyramid level 1 is not stored
    QV_BAND_STATISTICS = 0x8000,
    QV_BAND_LEVELS = 0xFF0000,                              // see QvRasterBand::maximumLevel
    QV_BAND_KEY_PROPERTIES = 0x4000000
};
enum QV_BAND_CHANGE : uint32_t {  // flags: the properties of a band that are to be stored
    QV_CHANGED_STATISTICS = 1, QV_CHANGED_COLORMAP = 2, QV_CHANGED_TRANSFORM = 8, QV_CHANGED_KEY_PROPERTIES = 128
};

// The extent of a raster in map coordinates. In corner form it reaches to the outer corners of its cells, in centre form to the centres of
// the outer cells. All stored extents are in centre form.
struct QvEnvelope {
    double minX, minY, maxX, maxY;
    bool isEmpty() const;  // a minimum above its maximum
    void getCellSizeCenter(int32_t width, int32_t height, double& cx, double& cy) const;  // (max - min) / (n - 1); undivided for n = 1
    void getCellSizeCorner(int32_t width, int32_t height, double& cx, double& cy) const;  // (max - min) / n
    void toCellCorner(int32_t width, int32_t height);  // in place: half a cell outwards on each side
    void toCellCenter(int32_t width, int32_t height);  // in place: half a cell inwards on each side
    QvEnvelope getByCenter(int32_t width, int32_t height) const;  // a copy: stored extents are already in centre form
};

// Tile range, both ends included; empty: minimum above maximum (1, 1, 0, 0).
// Tiles left of and above the first one have negative numbers. Numbers are halved by an arithmetic shift, never by "/ 2", so that a level's
// tile -1 covers the tiles -2 and -1 below it. Thus -1 and 0 have no common tile on any level: a range that holds both is split at column 0
// and at row 0, and each part has a quadtree of its own.
struct IntEnvelope {
    int32_t minColumn, minRow, maxColumn, maxRow;
    bool isEmpty() const;
    IntEnvelope getByLevel(int32_t levels) const;  // each number shifted right arithmetically
    std::vector<IntEnvelope> split() const;  // 1 to 4 parts, each on one side of column 0 and of row 0; none if empty
    IntEnvelope square() const;  // enlarged to the smallest aligned square of 2^n tiles; unchanged if its columns or rows include -1 and 0
    bool intersects(const IntEnvelope& other) const;
    bool contains(int32_t column, int32_t row) const;
};

// True if the cell sizes differ by at most 1e-6 of their value, plus the rounding error of `coordinate`.
struct RasterMisc { static bool cellSizeEqual(double a, double b, double coordinate); };
struct Utility { static int32_t getProcessorCount(); };  // at least 1

class QvStatistics; class RasterColormap; class QvPixelBlock;

struct QvRasterBand {  // the record of a stored band
    int32_t  engineWord;                                    // internal to the engine
    int32_t  bandId, sequenceNumber;                        // the number is 1-based
    int32_t  creationTime, modificationTime;                // seconds since 1970-01-01
    uint32_t bandFlags;                                     // QV_BAND_FLAG
    uint32_t bandTypes;     // pixel type << 16 | compression << 10 | band layout << 8 (layout 1: all bands interleaved in one plane)
    int32_t  width, height, tileWidth, tileHeight;
    double   blockOriginX, blockOriginY;                    // centre of the upper-left cell of the tile grid
    int32_t  rasterId, reserved1;
    QvEnvelope extent;                                      // centre form
    QvStatistics* statistics;                               // not owned, nor is the colormap
    RasterColormap* colormap;
    uint32_t updateMask;                                    // QV_BAND_CHANGE
    int32_t  reserved2;
    void clearObjects();  // sets both pointers to null, frees nothing; called on every copy
    int32_t maximumLevel() const { return int32_t((bandFlags & QV_BAND_LEVELS) >> 16); }  // 0: no levels
};

struct QvRasterTile {  // a tile, encoded or decoded, with its position
    char     tag[4];                                        // "TiE", or "eIt" after its owner was destroyed
    int32_t  bandId;
    uint32_t bandTypes;
    int32_t  row, column, level;
    uint8_t* data;
    int32_t  length, pixelCount, pixelBytes;                // length 0: no tile; pixelBytes: size of the decoded pixels without mask
};
using _QV_RasterTileRecord = QvRasterTile;

// A decoded tile. length: 0 if there is no tile; the bytes of the pixels if all are valid, otherwise of pixels and mask. The mask directly
// follows the pixels.
struct RasterTileData {
    uint8_t* pixels;
    uint8_t* mask;
    int32_t  length;
};

// Copies source pixels and their validity, from pixel (x, y) on, into the block at (columnOffset, rowOffset). band: index, -1 for all. The
// block was cleared before, and is unchanged where it extends beyond the source. Returns a negative number on failure.
using QvPixelReader = int32_t (*)(void* context, int32_t x, int32_t y, int32_t columnOffset, int32_t rowOffset, int32_t band,
                                  QvPixelBlock& block);

struct _QV_RasterAttrRecord {  // describes a raster to be written
    int32_t  tileWidth, tileHeight, width, height, bandCount;
    int32_t  pixelType;                                     // engine code
    int32_t  compression;                                   // QV_COMPRESSION_TYPE; only the low 16 bits are used
    int16_t  compressionQuality;                            // JPEG 1 to 100, 0 = 75; JPEG 2000 1 to 255, 0 = lossless
    int32_t  maxLevel;                                      // pyramid levels; -1 automatic
    int32_t  pyramidInterpolation;                          // QV_INTERPOLATION_TYPE
    uint32_t options;                                       // bit 0 skip the first level; bits 3-4 source, 5-6 band layout (1 interleaved)
    int32_t  mergeMode;                                     // 0 normal; 2: missing pixels erase stored ones
    QvEnvelope extent;                                      // centre form
    double   blockOriginX, blockOriginY;
    bool     originSet;                                     // by clntRasterAttr::setBlockOrigin
    int32_t  explicitOrigin;                                // not 0: the origin above applies even without setBlockOrigin
    RasterColormap* colormap;                               // null: none. Owned and allocated with new, as is the pixel block
    QvPixelBlock* pixelBlock;
    int32_t  updateIndicator;                               // 0: a new raster
    QvPixelReader reader; void* readerContext; void* source;    // all three or none
    ClientRecord* client; int32_t rasterId;                 // rasters of an engine workspace only
    QvRasterBand** bandList; QvRasterBand* bandArray;       // rasters of an engine workspace only
};

class clntRasterAttr { public:
    static _QV_RasterAttrRecord* handleCreate2();  // all zero except for maxLevel -1
    static void handleFree(_QV_RasterAttrRecord* record, bool withObjects);
    static bool isOriginSet(const _QV_RasterAttrRecord* record);
    static void setImageSize(_QV_RasterAttrRecord* record, int32_t width, int32_t height, int32_t bands);
    static void setTileSize(_QV_RasterAttrRecord* record, int32_t width, int32_t height);
    static void setBlockOrigin(_QV_RasterAttrRecord* record, double x, double y);
    static void setExtent(_QV_RasterAttrRecord* record, const QvEnvelope& extent);
};
class clntRasterBand { public:
    static void handleInit(QvRasterBand* band);  // all zero
    static QvEnvelope getExtent(const QvRasterBand* band);  // centre form
    static int32_t getPixelType(const QvRasterBand* band);  // band types >> 16
    static bool hasStats(const QvRasterBand* band);
    static const wchar_t* getCompressionName(const QvRasterBand* band);  // "Uncompressed", "LZ77", "JPEG", "JPEG2000"
    // Copies into the colormap attached to the band, sets its flag and marks it as changed.
    static void setColormap(QvRasterBand* band, const RasterColormap* colormap, bool = false);
    // If type, entries or data is 0, detaches the colormap and clears its flag, and also marks it as changed.
    static void setColormap(QvRasterBand* band, int32_t type, int32_t dataType, int32_t entries, const void* data, bool);
    // Marks the statistics as changed. If they have a bin function, also sets their flag, without which they are not stored.
    static void setUpdateMask(QvRasterBand* band);
    // Copies all bands without statistics and colormaps, and sets their raster ID; list[i] points to array[i].
    static void duplicateList(int32_t count, const QvRasterBand* bands, QvRasterBand**& list, QvRasterBand*& array, int32_t rasterId,
                              ClientRecord* client);
};

class MemBuffer {  // a reusable buffer
public:
    uint8_t* allocate(size_t bytes);  // reuses the memory if it is large enough; the content is undefined
    uint8_t* data() const { return memory.get(); }
    size_t size() const { return used; }
    void free();
private:
    std::unique_ptr<uint8_t[]> memory;
    size_t used = 0, capacity = 0;
};

class SerializedObject {  // the bytes of a stored pixel block
public:
    explicit SerializedObject(uint64_t length) : bytes(length) {}
    uint64_t getObjectLength() const { return bytes.size(); }
    uint8_t* getObject() const { return const_cast<uint8_t*>(bytes.data()); }
private:
    std::vector<uint8_t> bytes;
};

class QvPixelBlock {  // planes of packed pixels, each with a mask
public:
    QvPixelBlock() = default;
    QvPixelBlock(const QvPixelBlock& other);  // without the serialized form
    QvPixelBlock& operator=(const QvPixelBlock&) = delete;
    // Interleaved bands in one plane: the pixel type is total bits << 3 (three bytes: 192). The content is undefined until it is cleared.
    void create(int32_t planes, int32_t width, int32_t height, int32_t pixelType);
    void clear(uint8_t fill);  // pixels and masks: 0 makes all invalid, 255 all valid
    int32_t planes() const { return planeCount; }
    int32_t width() const { return columns; }
    int32_t height() const { return rows; }
    int32_t pixelType() const { return type; }
    uint8_t* pixels(int32_t plane) { return memory.data() + plane * planeBytes; }
    uint8_t* mask(int32_t plane) { return pixels(plane) + maskAt; }
    SerializedObject* serialized() { return object.get(); }  // the form last created or read; null if there is none
    SerializedObject* serialize();
    SerializedObject* allocSerializedObject(uint64_t length);  // to be filled before deserialize()
    void deserialize();  // length 0 gives an empty block; throws on invalid data
private:
    int32_t planeCount = 0, columns = 0, rows = 0, type = 0;
    size_t maskAt = 0, planeBytes = 0;
    MemBuffer memory;
    std::unique_ptr<SerializedObject> object;
};

class RasterBitmap {  // a view of one mask
public:
    void setBuffer(uint8_t* bytes, int32_t size);
    void setSize(int32_t width, int32_t height);
    // Marks the pixels of a rectangle as valid. Both ends are included; the rectangle is clipped to the size.
    void setRectangle(int32_t minColumn, int32_t minRow, int32_t maxColumn, int32_t maxRow);
    void clearRectangle(int32_t minColumn, int32_t minRow, int32_t maxColumn, int32_t maxRow);  // marks them as invalid
    bool allValid() const;
    bool anyValid() const;
private:
    void fill(IntEnvelope rectangle, bool valid);
    int64_t pixelCount() const;  // no more than the buffer holds
    uint8_t* bits = nullptr;
    int32_t byteCount = 0, columns = 0, rows = 0;
};

class PixelUtil {  // copies packed pixels; base of the raster writer
public:
    int32_t planesPerBlock = 1;
    void initCopyPixels(int32_t bitsPerPixel, int32_t bands);  // sets the pixel size for copyPixels; 24 bits: three interleaved bytes
    void copyPixels(uint8_t* to, int64_t toPixel, const uint8_t* from, int64_t fromPixel, int32_t count) const;  // at any bit position
    static void copyPixels_1bit(uint8_t* to, int64_t toBit, const uint8_t* from, int64_t fromBit, int32_t count);  // for masks
private:
    int32_t bits = 8;
};

class RasterColormap {  // the engine's colormap; the COM object of that name is in objects/pixels
public:
    int32_t type = 0;                                       // values per entry: 0 none, 3 red, green, blue, 4 also opacity
    int32_t dataType = 0;                                   // 0: bytes, 1: 16 bits
    int32_t entries = 0;                                    // entry i is the colour of value i
    std::vector<uint8_t> data;
    int32_t serialize(const uint8_t*& bytes, int32_t& length);  // 0 = success; the bytes are valid until the next call
    void deserialize(const uint8_t* bytes, int32_t length);  // throws on invalid data; checks every length
private:
    std::vector<uint8_t> stored;
};

class QvStatistics {  // statistics and histogram of a band, and their stored form
public:
    int64_t pixelCount = 0;                                 // 0: no statistics
    double minimum = 0, maximum = 0, mean = 0, standardDeviation = 0;
    std::vector<double> ignoreValues;
    QV_BIN_FUNCTION_TYPE binFunction = QV_BIN_NONE;
    int32_t binCount = 0;
    // With unique bins, bin 0 counts the minimum. Pixels of at most 8 bits are counted before the minimum is known: their bin 0 counts the
    // smallest value of the type. A single bin that contains -1 means "no histogram".
    std::vector<double> binTable, histogram;
    void set(const QvStatistics& other); void reset();
    void add(const QvStatistics& other);  // merges count, minimum, maximum, mean, standard deviation; not the histogram
    void addHistogram(const double* counts);  // one count per bin of the histogram
    void addIgnoreValue(double value);
    bool histogramAlloc(int32_t bins);  // zeroed; sets the bin count; false if out of memory
    int32_t serialize(const uint8_t*& bytes, int32_t& length);  // as in RasterColormap
    void deserialize(const uint8_t* bytes, int32_t length);
private:
    std::vector<uint8_t> stored;
};

class RasterBand {  // geometry of a band; extents are in centre form unless a name contains "Corner"
public:
    explicit RasterBand(const QvRasterBand& band) { rebind(band); }  // copies the record
    void rebind(const QvRasterBand& band);
    const QvRasterBand& record() const { return copy; }
    IntEnvelope getBlockExtentByLevel(int32_t level) const;  // in stored tile numbers; a higher level is level 0 shifted right
    IntEnvelope getBlockExtentByLevel(const QvEnvelope& region, int32_t level) const;
    void getFirstPixel(int32_t& column, int32_t& row) const;  // of the band, in pixels from the tile grid's origin
    int32_t columnOffset() const { return 0; }  // always 0; added to the envelope of a search, subtracted from tiles of level 0
    int32_t rowOffset() const { return 0; }
    void GetTileOrigin(double& x, double& y) const;  // centre of the upper-left cell of the first tile, for bands without QV_BAND_ORIGIN
    QvEnvelope unionsCorner(const QvEnvelope& regionCorner) const;  // union in corner form
    bool isOriginMovedCorner(const QvEnvelope& regionCorner) const;  // the region starts left of or above the current origin
    bool isOriginMoved(const QvEnvelope& region) const;
    bool equals(const QvEnvelope& region) const;  // extents equal within the cell-size tolerance
    static IntEnvelope GetBlockExtent(const QvEnvelope& extentCorner, double originX, double originY, double cellX, double cellY,
                                      int32_t tileWidth, int32_t tileHeight);
    // pixel = distance / cell, rounded to nearest; tile = floor(pixel / tile size), negative allowed
    static void GetBlockOffsetXY(double xDistance, double yDistance, int32_t tileWidth, int32_t tileHeight, double cellX, double cellY,
                                 int32_t& pixelColumn, int32_t& pixelRow, int32_t& tileColumn, int32_t& tileRow);
private:
    QvRasterBand copy;
};

class TileCodec;

class RasterTile {  // encodes, decodes and merges the tiles of a band, and computes their statistics; one per thread
public:
    explicit RasterTile(const RasterBand& band);
    ~RasterTile();
    void setMergeMode(int32_t mode);
    // Returns the encoded length. Uses the band's compression, or a lossless form if that is unsuitable for the pixels.
    int32_t encode(const uint8_t* data, int32_t length, int32_t quality);
    uint8_t* outputBuffer();  // the encoded bytes begin 4 bytes after its start
    // Writes the pixels, then the mask if there is one. Returns the decoded length, at most pixelAndMaskBytes; 0: missing or damaged.
    int32_t decode(const uint8_t* encoded, int32_t length, uint8_t* buffer);
    // Computes the tile above four children in the order (0,0) (1,0) (0,1) (1,1), with the band's interpolation; with a colormap always by
    // nearest pixel. Missing children are treated as invalid pixels. The mask of `out` directly follows its pixels.
    void interpolate(const RasterTileData children[4], RasterTileData& out);
    void setDecodedData(const uint8_t* data, int32_t length);  // copies the new tile for merge
    // Stored pixels fill the new tile where it is invalid. Merge mode 2: stored pixels are kept where the new tile is valid, and erased
    // elsewhere. storedMask null: all valid. length: in, that of the new tile; out, that of the merged one, 0 if nothing is valid.
    void merge(const uint8_t* storedPixels, const uint8_t* storedMask, int32_t& length);
    uint8_t* decodedData();  // the merged tile
    // Ignores invalid pixels and the ignore values. count: 1, or 3 for 24-bit tiles. histograms: count times 256 bins, or null.
    void calculateStats(const uint8_t* data, int32_t length, QvStatistics* const* statistics, int32_t count, double* histograms) const;
    // Adds the pixels to up to 256 bins, according to the bin function of `bins`.
    void getHistogram(const uint8_t* data, int32_t length, const QvStatistics& bins, double* histogram) const;
    int32_t pixelBytes() const;  // (w * h * bits + 7) / 8
    int32_t maskBytes() const;  // (w * h + 7) / 8
    int32_t pixelAndMaskBytes() const;
    int32_t maximumBytes() const;  // safeZipBufSize(pixelAndMaskBytes) + 8: room for the tile, encoded or decoded
    int32_t bitsPerPixel() const;  // 24 for three interleaved 8-bit bands
private:
    uint32_t bandTypes, bandFlags;
    int32_t tileWidth, tileHeight, mergeMode = 0;
    MemBuffer output, decoded, mosaic;
    std::unique_ptr<TileCodec> codec;
};

class RasterCodec {  // decodes tiles without the record of their band
public:
    RasterCodec();
    ~RasterCodec();
    // length: in, encoded; out, decoded. Writes the pixels to `buffer`, followed by the mask, which is also copied to `mask` (may be null).
    // Throws on undecodable data, and writes no more than the pixels and mask of a tile of pixelCount.
    void decode(const uint8_t* encoded, uint8_t* buffer, int32_t& length, int32_t pixelCount, uint32_t bandTypes, uint8_t* mask,
                int32_t maskCapacity);
    static int32_t safeZipBufSize(int32_t bytes);  // maximum encoded size
private:
    std::unique_ptr<TileCodec> codec;
};

class SystemMutex {  // works with std::lock_guard
public:
    void lock() { mutex.lock(); }
    void unlock() { mutex.unlock(); }
private:
    friend class SystemCondition;
    std::mutex mutex;
};
class SystemCondition {  // condition variable for use with a SystemMutex
public:
    void signal() { condition.notify_one(); }
    void broadcast() { condition.notify_all(); }
    void wait(SystemMutex& mutex);
private:
    std::condition_variable condition;
};
class SystemThread {  // joined when the object is destroyed
public:
    ~SystemThread() { join(); }
    void create(void* (*function)(void*), void* argument);
    void join();  // without a thread it does nothing
private:
    std::thread thread;
};

class BufferAccessThreaded {  // its members are read and written with the mutex held
public:
    SystemMutex mutex;
    SystemCondition dataCondition, spaceCondition;
    int32_t tileCount = 0;
    bool done = false;                                      // end of input
    int32_t errorCode = 0;
    void waitToAddData();  // with the mutex held: returns when there is room, and always when done or errorCode is set
    void waitToRemoveData();  // returns when there is a tile, and always when done or errorCode is set
protected:
    int32_t slotCount = 0;
};
class RasterTileBuffer : public BufferAccessThreaded {  // ring, first in first out
public:
    void initialize(int32_t slotBytes, int32_t slots);  // empties the ring, clears done and errorCode
    void putTile(const QvRasterTile& tile);  // copies record and bytes; on a full ring (only after an error) the tile is dropped
    const QvRasterTile& getTile();  // the oldest; its bytes are valid until the slot is reused
private:
    struct Slot { QvRasterTile tile{}; MemBuffer bytes; };
    std::vector<Slot> slots;
    int32_t slotBytes = 0, first = 0;
};
class RasterCodecThreaded {  // one per encoder thread
public:
    SystemThread thread;
    static RasterCodecThreaded* createArray(int32_t count);
    static void freeArray(RasterCodecThreaded* encoders);
    void initialize(int32_t slotBytes);
    void putTile(const QvRasterTile& tile, int32_t tileWidth, int32_t tileHeight, int32_t quality);  // copies the tile
    bool hasTile() const { return full; }
    void encode();
    const QvRasterTile& encodedTile() const { return tile; }  // the record, with data and length of the encoded bytes
    void readyForNext() { full = false; }
private:
    QvRasterTile tile{};
    QvRasterBand shape{};                                   // the kind of tile that the codec was created for
    std::unique_ptr<RasterTile> codec;
    MemBuffer bytes;
    int32_t quality = 0;
    bool full = false;
};

// Builds the levels of a band, each tile from four of the level below. A derived class fetches and stores the tiles.
class Pyramid {
public:
    explicit Pyramid(const QvRasterBand& band);
    virtual ~Pyramid() = default;
    Pyramid(const Pyramid&) = delete;
    virtual void build(int32_t level);  // every level above `level`, up to the band's maximum, over the whole band
    // Builds the levels above the top tile of the part that was built last, one tile each; nothing if stopLevel <= topLevel.
    virtual void build(int32_t topLevel, int32_t stopLevel);
    // Builds one aligned square of tiles, depth first; `out` is its tile at the target level, of length 0 if it is empty.
    virtual void build(const IntEnvelope& tiles, int32_t sourceLevel, int32_t targetLevel, RasterTileData& out);
    virtual int32_t tileExists(const IntEnvelope& tiles, int32_t level) = 0;  // 0, or -4 if no tile is stored there
    virtual void storeTile(const RasterTileData& data, const RasterBand& band, int32_t row, int32_t column, int32_t level) = 0;
    virtual RasterTileData* getTileArray(const IntEnvelope& tiles, int32_t level) = 0;  // the four children, or null
    void rebind(const QvRasterBand& band);
    // The number of halvings until the longer side is at most 128 pixels; a result of 1 becomes 0 if the first level is skipped.
    static int32_t getMaxLevel(int32_t width, int32_t height, bool skipFirst);
    static int32_t getMaxLevel(const IntEnvelope& tiles);  // halvings until one tile of each part is left: 2 x 2 tiles give 1, one tile 0
protected:
    void buildParts(int32_t sourceLevel);  // the quadtree of each part of the band, from the tiles of that level up to stopLevel
    int32_t maximumLevel() const { return band.record().maximumLevel(); }
    bool skipsLevel1() const { return band.record().bandFlags & QV_BAND_SKIPS_LEVEL1; }
    struct Level { RasterTileData tiles[4]; IntEnvelope scratch; IntEnvelope extent; };     // extent: the band's tiles at this level
    RasterBand band; RasterTile tile;
    RasterTileData fetchBuffer[4];
    std::vector<Level> levels;                              // by level, at least up to topLevel and maximumLevel(); all buffers allocated
    int32_t topLevel;                                       // getMaxLevel of the band's level-0 tiles
    int32_t fetchLevel;                                     // the level whose tiles come from the store
    int32_t stopLevel;                                      // nothing is built above it
    int32_t lowerLevelBound;                                // 0: nothing is built at or below it
private:
    void allocate(RasterTileData& data);
    std::vector<MemBuffer> memory;
    IntEnvelope topTile;                                    // of the part that was built last
};

// Enterprise databases need an engine that is not part of this system: except for QV_error_get_stringW, everything below fails.
struct QV_EXT_ERROR { int32_t code; int32_t value; wchar_t message1[512]; wchar_t message2[4096]; };
struct QV_DBTUNE_KEYWORDINFO; struct QV_DBTUNE_PARAMETERINFO;

int32_t QV_connection_get_ext_errorW(Connection* connection, QV_EXT_ERROR* error);  // leaves the record unchanged
const wchar_t* QV_error_get_stringW(int32_t engineCode);  // never null or empty: "Engine error -51" at least
bool QV_rdbms_dc_driver_is_installed(const char* driver);
int32_t QV_dbtune_get_listW(Connection* connection, const wchar_t* keyword, const wchar_t* parameter, QV_DBTUNE_KEYWORDINFO*** list,
                            int32_t* count);
int32_t QV_dbtunekeywordinfo_get_parameters(QV_DBTUNE_KEYWORDINFO* keyword, QV_DBTUNE_PARAMETERINFO*** parameters, int32_t* count);
int32_t QV_dbtuneparameterinfo_get_valueW(QV_DBTUNE_PARAMETERINFO* parameter, wchar_t value[2048]);
void QV_dbtune_free_list(QV_DBTUNE_KEYWORDINFO** list, int32_t count);

class clntStream {  // updates one column of an enterprise table; throws engine codes
public:
    explicit clntStream(Connection* connection);
    void update(const wchar_t* table, const wchar_t* column, int32_t columns, const wchar_t* where);
    void bind(int32_t parameter, double* value);
    void execute();
};
}

}
