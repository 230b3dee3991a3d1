#pragma once
#include <optional>
#include <string>
#include <utility>
#include <vector>
#include <gdal_priv.h>
#include "Modules/raster/PropertyChanges.h"

inline namespace tessarin {

constexpr const char* ownDomain = "NORV";  // metadata items of our own
constexpr const char* noneItem = "none";  // says that there is none, also over one inside the file: empty texts are not read back
inline bool isNone(const char* item) { return !*item || EQUAL(item, noneItem); }
// Whether what is taken away from a dataset is gone when the file is opened again. IMAGINE files and the headers of some others keep it,
// and a side-car hides nothing of its file: there an item must say that there is none.
bool forgetsItems(GDALDataset& dataset);
constexpr const char* pyramidMethodItem = "PyramidMethod";  // of a dataset: how its levels were made
constexpr const char* photoNoDataItem = "PhotoNoData";  // of a band that is a photo: what its missing pixels were stored as

// Persistable objects as texts for metadata items.
std::string saveToText(IUnknown* object);  // empty when it cannot be saved
ComPtr<IUnknown> loadFromText(const char* text);

// The single items that a file, or its side-car, keeps beside the pixels. Where GDAL's own tools know one, it is written as they do.
// Empty: there is none.
ComPtr<IRasterStatistics> readStatistics(GDALRasterBand* band);
ComPtr<IRasterHistogram> readHistogram(GDALRasterBand* band);
ComPtr<IRasterColormap> readColormap(GDALRasterBand* band);
std::optional<double> readNoData(GDALRasterBand* band);
std::optional<double> hidingValue(GDALRasterBand* band);  // not the band's own, but other programs take it for missing pixels
CPLErr overrideFileNoData(GDALDataset& beside);  // in these programs too: puts a value beside the file that no pixel has
// Climate variables may have further values for missing pixels: those that they list, and the format's own where they name no fill value.
// known: the one that GDAL tells, in place of which others may be put.
std::vector<double> readOtherNoData(GDALRasterBand* band);
std::vector<double> otherNoData(const CPLStringList& listed, GDALDataType type, bool hasFillValue, std::optional<double> known);
double withFullPrecision(double noData);  // a header may name the largest number with a few digits only, while pixels hold all of them
// Removes the NoData value that lies beside the file, and answers it. It is there where bands have different ones, and GDAL takes it first.
std::optional<double> takeNoDataBeside(GDALRasterBand* band);

// Other programs mask with alpha, draw with red, green and blue, and show units. A file that is written learns these last: a TIFF takes
// colours only after a flush, and in JPEG that spoils pixels that follow.
void writeInterpretation(GDALDataset& dataset);
bool isPrimary(GDALColorInterp color);  // red, green or blue

// What a file with room for one value tells other programs: the value of all bands, else the one on which those with a value of their own
// agree. The others have none, or one that no pixel can have, or the one that a stack gives them in place of none.
std::optional<double> sharedNoData(const std::vector<std::optional<double>>& values, rstPixelType type);

struct BandChanges {
    uint32_t flags = 0;  // of StoredRasterBand::Change: which of the following were put
    String name;
    ComPtr<IRasterStatistics> statistics;
    ComPtr<IRasterHistogram> histogram;
    ComPtr<IRasterColormap> colormap;
    rstRepresentationType representation = rstRepresentationContinuous;
    std::optional<double> noData;
    std::optional<std::pair<double, double>> packing;  // scale and offset, when these properties were put
    bool isOutdated = false;  // statistics and histogram count other pixels than those that are stored
};

// Where a change is stored. If this process has created the file and kept it open since, changes that other programs read go into the file
// itself, at any time: it may be passed on without its side-car. All other changes go into the side-car, once the file is complete: each
// change inside a TIFF moves its directory, and meanwhile nobody can open the file.
enum class ItemStorage {
    Beside,
    Inside,
    InPicture  // like Inside; a file of a format that only copies may be written again for it
};

// What was put into a dataset since it was last stored.
struct DatasetChanges {
    rstPixelType type = rstPixelUnknown;
    std::vector<BandChanges> bands;
    PropertyChanges propertyNames;
    ComPtr<IPropertySet> properties;  // holds their values
    std::optional<String> supportData;  // an empty text: there is none any more

    uint32_t Flags() const;  // those of all bands
    ItemStorage Storage() const;
    bool IsMeasurement() const;  // statistics and histograms alone: nothing that was put
    bool IsEmpty() const { return !Flags() && propertyNames.IsEmpty() && !supportData; }
    // Finds what is outdated. True when a NoData value is put that is not stored yet.
    bool Compare(const std::vector<Variant>& storedNoData, bool hasOtherPixels);
    CPLErr Write(GDALDataset& dataset) const;  // one that is open for update, or a side-car

private:
    CPLErr writeNoData(GDALDataset& dataset) const;
    CPLErr writeProperties(GDALDataset& dataset) const;
};

}
