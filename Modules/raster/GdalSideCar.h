#pragma once
#include <string>
#include "platform.h"

inline namespace tessarin {

// GDAL cuts a raster's .aux.xml to nothing before it writes it anew. So it works on a copy, in a folder beside the raster that also holds
// links to its files; the new one then takes the old one's place whole. Other processes that measure rasters in this folder wait meanwhile.
class GdalSideCar {
public:
    explicit GdalSideCar(const std::string& file);  // a local file
    ~GdalSideCar();
    GdalSideCar(const GdalSideCar&) = delete;
    GdalSideCar& operator=(const GdalSideCar&) = delete;
    const std::string& Name() const { return link; }  // what GDAL is to open; empty when nothing can be written there
    HRESULT Store();  // once GDAL has closed it
private:
    std::string target, folder, link;
    bool existed = false;
    struct Lock { int descriptor = -1; ~Lock(); } lock;  // let go of even when the constructor fails
};

}
