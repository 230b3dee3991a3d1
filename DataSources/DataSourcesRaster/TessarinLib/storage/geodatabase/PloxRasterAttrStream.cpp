// A small raster inside another object's stream: its bands, then the pixel block as the engine stores it.
#include "storage/geodatabase/PloxRasterAttr.h"
#include "storage/geodatabase/tableRows.h"

// Writes a small raster into a stream and reads it back: a version, the spatial reference and band
// count, the band records, then the length and bytes of the serialized pixel block. Saving first
// rebuilds the bands as inline ones, and loading replaces the bands and then the record's pixel
// block. forFields sets the order of the band fields for both directions, so reader and writer
// can't drift apart. For an engine workspace the loaded bands are also copied into the raster
// record.
inline namespace tessarin {

using namespace rasterRows;

namespace {

// bytesPerBand is the stored size of the fields that forFields visits and has to change along with
// them. readQvBandArray uses both limits to reject a count that the stream can't hold.
constexpr int32_t maxBands = 65536, bytesPerBand = 104;
constexpr int32_t placeholderId = 99999999;  // of a raster that the engine has not stored yet

// The stored fields of a band, in their order.
template <class Band, class Visit> HRESULT forFields(Band& band, Visit&& visit) {
    // The order of the visits is the stream format, so moving or adding a field makes existing
    // streams unreadable. The first failure ends the visit.
    for (auto* field : {&band.bandId, &band.sequenceNumber, &band.creationTime, &band.modificationTime}) RETURN_IF_FAILED(visit(*field));
    RETURN_IF_FAILED(visit(band.bandFlags));
    RETURN_IF_FAILED(visit(band.bandTypes));
    for (auto* field : {&band.width, &band.height, &band.tileWidth, &band.tileHeight}) RETURN_IF_FAILED(visit(*field));
    RETURN_IF_FAILED(visit(band.blockOriginX));
    RETURN_IF_FAILED(visit(band.blockOriginY));
    RETURN_IF_FAILED(visit(band.rasterId));
    RETURN_IF_FAILED(visit(band.reserved1));
    for (auto* field : {&band.extent.minX, &band.extent.minY, &band.extent.maxX, &band.extent.maxY}) RETURN_IF_FAILED(visit(*field));
    RETURN_IF_FAILED(visit(band.updateMask));
    return visit(band.reserved2);
}

}

// The pixel block is fetched before anything is changed, so a raster without one fails with its
// bands intact. After that the existing bands are replaced, even if writing fails later.
HRESULT PloxRasterAttr::SaveInlineRaster(IStream* stream, int32_t id) {
    if (!stream) return E_INVALIDARG;
    if (!GetPixelBlock()) return E_FAIL;
    return statusOf([&] {
        createBands(true, id);
        check(HxStreamWrite(stream, int16_t(0)));  // version
        check(writeQvBandArray(stream));
        // A serialized form that the block already has is reused, and only a block without one is
        // serialized here.
        SerializedObject* block = record->pixelBlock->serialized();
        if (!block) block = record->pixelBlock->serialize();
        // The stream holds the length in 32 bits, so a longer block is refused rather than cut.
        if (block->getObjectLength() > UINT32_MAX) throw ComError(E_INVALIDARG);
        const uint32_t length = uint32_t(block->getObjectLength());
        // The length is written even when it's 0, because the reader expects it in any case.
        check(HxStreamWrite(stream, length));
        if (length) check(HxStreamWrite(stream, block->getObject(), length));
    });
}

HRESULT PloxRasterAttr::writeQvBandArray(IStream* stream) {
    if (bandCount < 1 || bandArray.empty()) return E_FAIL;
    RETURN_IF_FAILED(HxStreamWrite(stream, srid));
    RETURN_IF_FAILED(HxStreamWrite(stream, bandCount));
    for (const QvRasterBand& band : bandArray) RETURN_IF_FAILED(writeQvBand(stream, band));
    return S_OK;
}

HRESULT PloxRasterAttr::writeQvBand(IStream* stream, const QvRasterBand& band) {
    return forFields(band, [&](const auto& field) { return HxStreamWrite(stream, field); });
}

// The version is read to move past it and doesn't affect the rest. The bands are replaced before
// the pixels are read, so a failure in the pixel part leaves the new bands beside the old pixel
// block.
HRESULT PloxRasterAttr::LoadInlineRaster(IStream* stream, bool engineWorkspace) {
    if (!stream || !record) return E_INVALIDARG;
    return statusOf([&] {
        int16_t version;
        check(HxStreamRead(stream, version));
        check(engineWorkspace ? readQvBandArrayQUV(stream) : readQvBandArray(stream));
        uint32_t length = 0;
        check(HxStreamRead(stream, length));
        // A damaged length is caught here, before it decides the size of an allocation.
        if (length > HxStreamLeft(stream)) throw ComError(E_FAIL);
        auto block = std::make_unique<QvPixelBlock>();
        uint8_t* bytes = block->allocSerializedObject(length)->getObject();
        uint32_t bytesRead = 0;
        if (length) check(HxStreamRead(stream, bytes, length, &bytesRead));
        if (bytesRead != length) throw ComError(E_FAIL);
        block->deserialize();
        // The old block is deleted only once the new one has been read and deserialized. The
        // record then owns the new block.
        delete record->pixelBlock;
        record->pixelBlock = block.release();
    });
}

HRESULT PloxRasterAttr::readQvBandArray(IStream* stream) {
    int32_t newSrid, count;
    RETURN_IF_FAILED(HxStreamRead(stream, newSrid));
    RETURN_IF_FAILED(HxStreamRead(stream, count));
    // The count is checked before the old bands are deleted and the array is sized by it. Three
    // bands, for example, need 3 * 104 = 312 bytes left in the stream.
    if (count < 1 || count > maxBands || uint64_t(count) * bytesPerBand > HxStreamLeft(stream)) return E_FAIL;
    deleteBands();
    srid = newSrid;
    bandCount = count;
    bandArray.resize(count);
    for (QvRasterBand& band : bandArray) {
        // Initialised first because the stream fills only the fields that forFields visits.
        clntRasterBand::handleInit(&band);
        RETURN_IF_FAILED(readQvBand(stream, band));
    }
    return S_OK;
}

HRESULT PloxRasterAttr::readQvBand(IStream* stream, QvRasterBand& band) {
    return forFields(band, [&](auto& field) { return HxStreamRead(stream, field); });
}

// Reads the same format, then gives the record the client, sizes, origin and extent of the first
// band. It fails without an engine connection, by which time the bands have already been replaced.
HRESULT PloxRasterAttr::readQvBandArrayQUV(IStream* stream) {
    RETURN_IF_FAILED(readQvBandArray(stream));
    const auto connection = query<IEngineConnection>(workspace);
    quv::ClientRecord* client = nullptr;
    if (!connection || FAILED(connection->get_Client(&client)) || !client) return E_FAIL;
    const QvRasterBand& firstBand = bandArray[0];
    record->client = client;
    record->rasterId = placeholderId;
    clntRasterAttr::setImageSize(record, firstBand.width, firstBand.height, bandCount);
    clntRasterAttr::setTileSize(record, firstBand.tileWidth, firstBand.tileHeight);
    clntRasterAttr::setBlockOrigin(record, firstBand.blockOriginX, firstBand.blockOriginY);
    clntRasterAttr::setExtent(record, firstBand.extent);
    // The record owns both arrays, so the old ones are freed before duplicateList gets the two
    // members to fill.
    delete[] record->bandList;
    delete[] record->bandArray;
    clntRasterBand::duplicateList(bandCount, bandArray.data(), record->bandList, record->bandArray, placeholderId, client);
    return S_OK;
}

}
