#pragma once
#include <span>
#include <string>
#include <string_view>
#include <vector>
#include "com/unknown.h"
#include "halvex/String.h"
#include "objects/forward.h"

inline namespace tessarin {

enum class RadarMission : int32_t { None, Sentinel1, RCM, ICEYE, Capella };

// One image of a product: all polarisations of one swath.
struct RadarImage {
    RadarMission mission = RadarMission::None;
    // A VRT document that GDAL opens instead of the product: it combines the image files, with one band per polarisation, named after it.
    // It has the georeferencing of the files; if they have none, the tie points are its ground control points.
    String source;
    String swath, productType, unit;            // key properties; empty: the property is missing
    ComPtr<IRadarSupportData> supportData;
    std::vector<String> files{};                // all files that were read, and the images; the opened file is the first
};

// Called by FileRasterDataset::Open before GDAL. S_FALSE: not a radar product, usually determined from the name and the first bytes.
HRESULT ReadRadarProduct(const String& name, RadarImage& image);

// One function per mission, each in its own file.
HRESULT ReadSentinel1Product(const String& name, RadarImage& image);
HRESULT ReadRCMProduct(const String& name, RadarImage& image);
HRESULT ReadICEYEProduct(const String& name, RadarImage& image);
HRESULT ReadCapellaProduct(const String& name, RadarImage& image);

// Builds the JSON text of list and record properties. Members keep their order.
class RadarRecord {
public:
    RadarRecord& Text(const char* name, std::string_view value);                     // white space becomes single spaces
    RadarRecord& Integer(const char* name, int64_t value);
    RadarRecord& Number(const char* name, double value);                             // 17 digits, always with a point or an exponent
    RadarRecord& Numbers(const char* name, std::span<const double> values);          // a JSON array of such numbers
    RadarRecord& Record(const char* name, const RadarRecord& value);
    RadarRecord& List(const char* name, const std::vector<RadarRecord>& values);
    String JSON() const;
    static String JSON(const std::vector<RadarRecord>& list);
private:
    std::string& member(const char* name);
    std::string members;  // JSON without the braces
};

}
