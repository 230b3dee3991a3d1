#pragma once
#include <optional>
#include <string>
#include <utility>
#include <vector>
#include <gdal_priv.h>
#include "Modules/raster/PropertyChanges.h"

inline namespace tessarin {

constexpr const char* ownDomain = "NORV";  // domain of this library's own metadata items
constexpr const char* noneItem = "none";  // the item is not set, and the file's own item is hidden: empty strings are not read back
inline bool isNone(const char* item) { return !*item || EQUAL(item, noneItem); }
// Whether items deleted from a dataset are still deleted when the file is opened again. IMAGINE files and the headers of some other formats
// restore them, and a side-car cannot hide items of its file: there, items are set to noneItem instead of being deleted.
bool keepsDeletions(GDALDataset& dataset);
constexpr const char* pyramidMethodItem = "PyramidMethod";  // of a dataset: how its pyramid was resampled
constexpr const char* photoNoDataItem = "PhotoNoData";  // of a band: the value of its missing pixels before compression changed them

// Persistable objects as strings for metadata items.
std::string saveToText(IUnknown* object);  // empty if it cannot be saved
ComPtr<IUnknown> loadFromText(const char* text);

// The single items that a file or its side-car stores in addition to the pixels. Items that GDAL's own tools know are written in their
// form. Empty: the band has no such item.
ComPtr<IRasterStatistics> readStatistics(GDALRasterBand* band);
ComPtr<IRasterHistogram> readHistogram(GDALRasterBand* band);
ComPtr<IRasterColormap> readColormap(GDALRasterBand* band);
std::optional<double> readNoData(GDALRasterBand* band);
std::optional<double> foreignNoData(GDALRasterBand* band);  // the value that other programs treat as NoData, if it is not the band's own
CPLErr overrideFileNoData(GDALDataset& target);  // for other programs: overrides foreignNoData in the side-car by a value that no pixel has
// Variables of climate data may have further values for missing pixels: those that they list, and the format's default if they specify no
// fill value. gdalValue: the value that GDAL reports. It is not returned, since another one may be set instead.
std::vector<double> readOtherNoData(GDALRasterBand* band);
std::vector<double> otherNoData(const CPLStringList& listedValues, GDALDataType type, bool hasFillValue, std::optional<double> gdalValue);
double withFullPrecision(double noData);  // returns ±FLT_MAX or ±DBL_MAX for values close to them: headers may contain only some digits
// Removes the band's NoData value from the side-car and returns it. Values are stored there if bands have different ones, and GDAL reads
// them first.
std::optional<double> removeSideCarNoData(GDALRasterBand* band);

// Writes units, and which bands are alpha, red, green and blue, for other programs. This is the last step of writing a file: a TIFF accepts
// colour interpretations only after a flush, which with JPEG compression damages pixels that are written later.
void writeInterpretation(GDALDataset& dataset);
bool isPrimary(GDALColorInterp color);  // red, green or blue

// The NoData value that other programs see in a file that can only store one: the value of all bands, otherwise the one on which all bands
// agree except those without a value, those with a value that no pixel can have, and those with the default that bands without a value get
// when bands are stacked. Empty if there is no such value.
std::optional<double> sharedNoData(const std::vector<std::optional<double>>& values, rstPixelType type);

struct BandChanges {
    uint32_t flags = 0;  // of StoredRasterBand::Change: which of the following were set
    String name;
    ComPtr<IRasterStatistics> statistics;
    ComPtr<IRasterHistogram> histogram;
    ComPtr<IRasterColormap> colormap;
    rstRepresentationType representation = rstRepresentationContinuous;
    std::optional<double> noData;
    std::optional<std::pair<double, double>> packing;  // scale and offset, if these properties were set
    bool isOutdated = false;  // statistics and histogram were computed from other pixels than those stored
};

// Where a change is stored. If this process has created the file and kept it open since, changes that other programs read go into the file
// itself, at any time: it may be passed on without its side-car. All other changes go into the side-car, once the file is complete: each
// change inside a TIFF moves its directory, and meanwhile nobody can open the file.
enum class ItemStorage {
    Beside,
    Inside,
    InPicture  // like Inside; a file of a format that only copies may be written again to store the change
};

// Changes to a dataset since it was last stored.
struct DatasetChanges {
    rstPixelType type = rstPixelUnknown;
    std::vector<BandChanges> bands;
    PropertyChanges propertyNames;
    ComPtr<IPropertySet> properties;  // contains their values
    std::optional<String> supportData;  // an empty string: deleted

    uint32_t Flags() const;  // those of all bands
    ItemStorage Storage() const;
    bool HasOnlyStatistics() const;  // only statistics and histograms: nothing that was set
    bool IsEmpty() const { return !Flags() && propertyNames.IsEmpty() && !supportData; }
    // Sets isOutdated. Returns whether a NoData value is set that is not stored yet.
    bool Compare(const std::vector<Variant>& storedNoData, bool hasOtherPixels);
    CPLErr Write(GDALDataset& dataset) const;  // a dataset that is open for update, or a side-car

private:
    CPLErr writeNoData(GDALDataset& dataset) const;
    CPLErr writeProperties(GDALDataset& dataset) const;
};

}
