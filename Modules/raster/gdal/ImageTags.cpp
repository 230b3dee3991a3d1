/*
 * Gathers what is known about an image from GDAL's metadata domains and, where these are not
 * enough, from the bytes of the file. TiffDirectory walks the first directory of a TIFF: addTo
 * turns camera tags into text, and geoKeys joins the raw entries of the coordinate system into one
 * string. The walk first finds out the byte order and layout, on which number and valueOf depend.
 * For JPEG files, the thermal segments are joined before the table of their records is checked.
 * XMP packets are searched as XML.
 */
#include "Modules/raster/gdal/ImageTags.h"
#include <algorithm>
#include <cstring>
#include <memory>
#include <optional>
#include <vector>
#include "Modules/raster/gdal/BigEndianFile.h"
#include "Modules/raster/gdal/GdalFormats.h"

inline namespace tessarin {

namespace {

constexpr struct { uint16_t tag; const char* name; } cameraTags[]{
    {258, "EXIF_BitsPerSample"}, {271, "EXIF_Make"},                  {272, "EXIF_Model"},
    {274, "EXIF_Orientation"},   {50713, "EXIF_BlackLevelRepeatDim"}, {50714, "EXIF_BlackLevel"}};
constexpr uint64_t longestValue = 65536;  // bytes: one number per band, or a name
constexpr uint16_t firstGeoTag = 34735, lastGeoTag = 34737;  // the directory of keys, their numbers and their strings

enum TiffType : uint16_t { Byte = 1, Ascii = 2, Short = 3, Long = 4, Rational = 5 };

// Classic TIFF or BigTIFF, which has 8 bytes where the classic layout has 4.
class TiffDirectory {
public:
    // A shared_ptr calls its deleter for a null pointer, too, hence the test for a file that could
    // not be opened.
    explicit TiffDirectory(const char* path) : file(VSIFOpenL(path, "rb"), [](VSILFILE* opened) { if (opened) VSIFCloseL(opened); }) {}

    void addTo(CPLStringList& items) {
        visitEntries([&](const uint8_t* entry) { addEntry(entry, items); });
    }

    std::string geoKeys() {
        std::string keys;
        visitEntries([&](const uint8_t* entry) {
            const uint64_t tag = number(entry, 2);
            if (tag < firstGeoTag || tag > lastGeoTag) return;
            const auto bytes = valueOf(entry);
            // The last field is left out: it may be an offset, which differs between files with
            // the same keys. What it refers to is appended instead.
            keys.append(reinterpret_cast<const char*>(entry), isLarge ? 12 : 8);  // tag, type and count
            if (bytes) keys.append(bytes->begin(), bytes->end());
        });
        // Equal bytes mean different numbers in another byte order, so the order is part of the
        // result. Without keys, the string stays empty.
        return keys.empty() ? keys : keys + (isSwapped ? 'M' : 'I');
    }

private:
    // Visits all entries of the first directory in their stored order, or none if the header or
    // the directory is damaged or cut off.
    template <class Visit> void visitEntries(Visit&& visit) {
        uint8_t start[16]{};
        if (!file || VSIFReadL(start, 1, 16, file.get()) < 8) return;
        // Comes before the first call of number, which depends on it. True means that the file
        // stores the high byte first, whatever this machine does.
        isSwapped = start[0] == 'M';
        isLarge = number(start + 2, 2) == 43;
        if ((std::memcmp(start, "II", 2) != 0 && std::memcmp(start, "MM", 2) != 0) || (!isLarge && number(start + 2, 2) != 42)) return;
        const uint64_t directory = isLarge ? number(start + 8, 8) : number(start + 4, 4);
        // An entry consists of tag, type, count and value: 2 + 2 + 4 + 4 = 12 bytes, or 2 + 2 + 8
        // + 8 = 20 in a BigTIFF.
        const size_t countSize = isLarge ? 8 : 2, entrySize = isLarge ? 20 : 12;
        const auto head = read(directory, countSize);
        const uint64_t count = head ? number(head->data(), countSize) : 0;
        // BigTIFF has 8 bytes for this count. The limit keeps a damaged one from requesting more
        // than 65535 * 20 bytes, about 1.3 MB.
        if (count == 0 || count > UINT16_MAX) return;
        // The directory is read as a whole before the first visit, because valueOf may move the
        // position in the file.
        const auto entries = read(directory + countSize, count * entrySize);
        if (!entries) return;
        for (size_t i = 0; i < count; ++i) visit(entries->data() + i * entrySize);
    }

    // Puts the bytes together from the highest to the lowest. The bytes 1, 2 give 258 if isSwapped
    // is set, and 513 otherwise.
    uint64_t number(const uint8_t* bytes, size_t size) const {
        uint64_t value = 0;
        for (size_t i = 0; i < size; ++i) value = value << 8 | bytes[isSwapped ? i : size - 1 - i];
        return value;
    }

    // Returns all the bytes or nothing. The buffer is allocated before the file is read, so
    // callers have to limit the size.
    std::optional<std::vector<uint8_t>> read(uint64_t offset, size_t size) {
        std::vector<uint8_t> bytes(size);
        if (VSIFSeekL(file.get(), offset, SEEK_SET) != 0 || VSIFReadL(bytes.data(), 1, size, file.get()) != size) return {};
        return bytes;
    }

    void addEntry(const uint8_t* entry, CPLStringList& items) {
        const auto cameraTag = std::find_if(std::begin(cameraTags), std::end(cameraTags),
                                            [tag = number(entry, 2)](const auto& item) { return item.tag == tag; });
        // The first value of a name stays: items from GDAL take precedence over those in the file.
        if (cameraTag == std::end(cameraTags) || items.FetchNameValue(cameraTag->name)) return;
        const uint64_t type = number(entry + 2, 2);
        // text can write unsigned numbers and strings only. The higher types in sizes serve
        // geoKeys, which copies bytes without interpreting them. Type 0 gets past this line, but
        // has size 0, for which valueOf returns nothing.
        if (type > Rational) return;
        if (const auto bytes = valueOf(entry)) items.SetNameValue(cameraTag->name, text(*bytes, TiffType(type), sizes[type]).c_str());
    }

    std::optional<std::vector<uint8_t>> valueOf(const uint8_t* entry) {
        const uint64_t type = number(entry + 2, 2);
        const size_t fieldSize = isLarge ? 8 : 4, size = type < std::size(sizes) ? sizes[type] : 0;
        const uint64_t count = number(entry + 4, fieldSize);
        // Dividing the limit avoids an overflow of count * size: for values of 8 bytes, a count
        // above 8192 is refused.
        if (size == 0 || count == 0 || count > longestValue / size) return {};
        const uint8_t* field = entry + 4 + fieldSize;
        // A value that fits is stored in the field itself, otherwise the field holds its offset.
        // Two numbers of 2 bytes fit into the classic 4 bytes, while a rational of 8 bytes fits
        // only in a BigTIFF.
        return count * size <= fieldSize ? std::vector<uint8_t>(field, field + count * size) : read(number(field, fieldSize), count * size);
    }

    std::string text(const std::vector<uint8_t>& bytes, TiffType type, size_t size) const {
        if (type == Ascii) return {bytes.begin(), std::find(bytes.begin(), bytes.end(), 0)};
        std::string list;
        // valueOf returns whole values only, so the last step does not read past the end. The
        // rationals 4000/1 and 8001/2 become "4000 4000.5", and one with divisor 0 becomes "0".
        for (size_t at = 0; at < bytes.size(); at += size) {
            const uint8_t* value = bytes.data() + at;
            if (at > 0) list += ' ';
            if (type != Rational) list += std::to_string(number(value, size));
            else if (const uint64_t divisor = number(value + 4, 4)) list += CPLSPrintf("%.15g", double(number(value, 4)) / double(divisor));
            else list += "0";
        }
        return list;
    }

    static constexpr size_t sizes[]{0, 1, 1, 2, 4, 8, 1, 1, 2, 4, 8, 4, 8};  // of a value of each type
    const std::shared_ptr<VSILFILE> file;
    bool isSwapped = false, isLarge = false;
};

// GDAL 3.6 stores the window's transmission as its temperature, and the humidity in the default domain.
void repairThermalItems(GDALDataset& dataset, CPLStringList& items) {
    const char* transmission = items.FetchNameValue("IRWindowTemperature");
    // If both names are there, the temperature is a real one and stays.
    if (!transmission || items.FetchNameValue("IRWindowTransmission")) return;
    // The pointer refers to an item of the list that this call changes, so the text is copied
    // first.
    items.SetNameValue("IRWindowTransmission", std::string(transmission).c_str());
    items.SetNameValue("IRWindowTemperature", nullptr);
    if (const char* humidity = dataset.GetMetadataItem("RelativeHumidity"); humidity && !items.FetchNameValue("RelativeHumidity"))
        items.SetNameValue("RelativeHumidity", humidity);
}

// The thermal segments of an image, joined: a camera splits its record by the length that a segment may have.
std::vector<uint8_t> thermalSegments(const char* path) {
    constexpr size_t maxBytes = 11 << 20;  // GDAL ignores longer ones
    constexpr uint16_t startOfPixels = 0xFFDA, application = 0xFFE1;
    std::vector<uint8_t> bytes;
    BigEndianFile file(path);
    uint16_t marker = 0, length = 0;
    // A segment's length includes its own 2 bytes but not the marker: after one of length 100 at
    // 2, the next begins at 104. Even a length of 0 moves on by 2, so the loop ends. The limit is
    // tested between segments, and the last one may exceed it.
    for (uint64_t at = 2; file && bytes.size() < maxBytes && file.Seek(at) && file.Read(marker) && file.Read(length); at += 2 + length) {
        if (marker < 0xFF00 || marker == startOfPixels) break;
        uint8_t name[8];
        // The length covers itself and the 8 bytes read here, so below 10 the subtraction further
        // down would wrap around. The comparison includes the zero that ends the name.
        if (marker != application || length < 10 || !file.Read(name, sizeof name) || std::memcmp(name, "FLIR", 5) != 0) continue;
        const size_t size = bytes.size();
        bytes.resize(size + length - 10);
        if (!file.Read(bytes.data() + size, length - 10u)) break;
    }
    return bytes;
}

}

bool areThermalRecordsSafe(const char* path) {
    constexpr size_t headerSize = 64, entrySize = 32;
    const std::vector<uint8_t> bytes = thermalSegments(path);
    if (bytes.size() < headerSize) return true;
    bool isLittle = false;
    const auto number = [&](size_t at) {
        uint64_t value = 0;
        for (size_t i = 0; i < 4; ++i) value = value << 8 | bytes[at + (isLittle ? 3 - i : i)];
        return value;
    };
    // isLittle is still false here, so the version is read with its high byte first. A
    // little-endian 100 then appears as 1677721600, which is out of range and reveals the order.
    isLittle = number(20) < 100 || number(20) > 199;  // the version
    uint64_t entry = number(24);
    // Offsets and sums have 64 bits here and do not wrap. The loop ends at the last entry that
    // lies completely within the bytes, whatever count the header announces.
    for (uint64_t count = number(28); count > 0 && entry + entrySize <= bytes.size(); --count, entry += entrySize)
        if (number(entry + 12) + number(entry + 16) > UINT32_MAX) return false;  // where it begins, and how long it is
    return true;
}

std::string readGeoKeys(const char* path) { return TiffDirectory(path).geoKeys(); }

CPLStringList readImageTags(GDALDataset& dataset, const std::string& domain) {
    // The list belongs to the dataset, so a copy is changed and returned.
    CPLStringList items(CSLDuplicate(dataset.GetMetadata(domain.c_str())));
    if (domain == "FLIR") repairThermalItems(dataset, items);
    if (domain != "EXIF") return items;
    for (CSLConstList item = dataset.GetMetadata(); item && *item; ++item) {
        char* name = nullptr;
        const char* value = CPLParseNameValue(*item, &name);
        if (name && value && STARTS_WITH_CI(name, "EXIF_") && !items.FetchNameValue(name)) items.SetNameValue(name, value);
        // The name is allocated for each item, and is freed whether or not the item was added.
        CPLFree(name);
    }
    if (isOfDriver(dataset, "GTiff")) TiffDirectory(dataset.GetDescription()).addTo(items);
    return items;
}

// Descriptions are searched in their order, and the attributes of each before its children. If
// nothing is found, text keeps its value.
bool findPacketItem(const std::string& packet, const String& name, String& text) {
    XmlDocument document;
    if (!document.Load(String(packet.c_str()))) return false;
    for (const XmlNode& description : document.Select(L"/x:xmpmeta/rdf:RDF/rdf:Description")) {
        for (const auto& [attribute, content] : description.Attributes())
            if (attribute == name) { text = content; return true; }
        for (const XmlNode& child : description.Children())
            if (child.Name() == name) { text = child.Text(); return true; }
    }
    return false;
}

String readBandName(GDALDataset& dataset) {
    if (dataset.GetRasterCount() != 1 || !isOfDriver(dataset, "GTiff")) return {};
    const CSLConstList packet = dataset.GetMetadata("xml:XMP");
    String name;
    // The search for the plain name avoids parsing packets that do not contain it. If the item is
    // not found, name stays empty, so the result needs no check.
    if (packet && *packet && std::strstr(*packet, "Camera:BandName")) findPacketItem(*packet, L"Camera:BandName", name);
    return name;
}

}
