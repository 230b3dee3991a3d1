// A raster function of your own: the vegetation index of two bands. Saved as pixels, and as a small file that computes them when read.
//     vegetationIndex [scene red near-infrared [offset]]     the two bands, numbered from 1; without a scene: a small generated one
//     offset: added to all pixels to get the reflectance, if the scene doesn't specify it: -1000 for Sentinel-2 since 2022,
//     -7273 for Landsat Collection 2
#include "functions/base/BasicFunction.h"
#include "sample.h"
#include "util/DatasetNames.h"

// Each function has its own identifier (uuidgen creates one), by which saved files find its class.
constexpr GUID CLSID_VegetationIndex = "{6F0B2D5E-3C1A-4E0B-9D53-0C9C6B1E7A24}"_guid;

class VegetationIndex final : public ComObject<VegetationIndex, BasicFunction> {
public:
    VegetationIndex() : ComObject(norvVeltisVersionOldest) { m_invalidKeyProperties.insert(L"BandName"); }  // not valid for the output
    HRESULT GetClassID(GUID* id) override { return answer(CLSID_VegetationIndex, id); }
    HRESULT Serialize(IXMLSerializeData* data) override { return BasicFunction::Serialize(data, L"VegetationIndex"_bstr); }

    // Opens the input and describes the output. Exceptions must not reach the library: guarded() converts them to an HRESULT.
    HRESULT Bind(IUnknown* arguments) override {
        return guarded([&] {
            ComPtr<IRaster> input;
            ComPtr<IRasterInfo> output;
            check(BasicFunction::Bind(arguments));
            check(Open(arguments, &input));
            for (int32_t band : {0, 1}) {
                Variant scale, offset;
                need<IRasterKeyProperties>(input)->GetBandProperty(L"Scale"_bstr, band, scale.Out());
                need<IRasterKeyProperties>(input)->GetBandProperty(L"Offset"_bstr, band, offset.Out());
                scales[band] = scale.IsEmpty() ? 1 : float(double(scale));
                offsets[band] = float(double(offset));
            }
            check(m_helper->BindInput(input.get()));
            check(get_RasterInfo(&output));  // still that of the input; its georeferencing stays unchanged
            check(output->put_BandCount(1));
            check(output->put_PixelType(rstPixelF32));
            check(RemoveColormapStatsHistograms(output.get()));  // those of the input; called last, since this depends on the pixel type
        });
    }

    // Called for each block. Its pixels are missing until they are set.
    HRESULT Read(IPnt* topLeft, IRaster* grid, IPixelBlock* block) override {
        return guarded([&] {
            const PixelPlane index = planeOf(block, 0);
            ComPtr<IPixelBlock> input;
            check(makeBlock(2, index.width, index.height, rstPixelF32, input));  // two bands, whatever the file's pixel type
            check(BasicFunction::Read(topLeft, grid, input.get()));
            const PixelPlane red = planeOf(input.get(), 0), nearInfrared = planeOf(input.get(), 1);
            for (size_t pixel = 0; pixel < index.count(); ++pixel) {
                const float r = std::max(0.0f, red.as<float>()[pixel] * scales[0] + offsets[0]);  // dark pixels may be slightly below 0
                const float n = std::max(0.0f, nearInfrared.as<float>()[pixel] * scales[1] + offsets[1]);
                index.setValid(pixel, red.isValid(pixel) && nearInfrared.isValid(pixel) && n + r > 0);
                index.as<float>()[pixel] = index.isValid(pixel) ? (n - r) / (n + r) : 0;
            }
        });
    }

private:
    float scales[2] = {}, offsets[2] = {};  // convert stored values to reflectance
};
const RegisterClass<VegetationIndex> registration{CLSID_VegetationIndex, L"VegetationIndex"};

// Blue, green, red and near-infrared: a wood on the left, fields, and a lake. The lower right corner is missing.
ComPtr<IRasterDataset> makeSampleScene(const fs::path& path) {
    constexpr double wood[] = {300, 500, 300, 3300}, field[] = {600, 900, 1000, 2500}, lake[] = {500, 400, 200, 100};
    return makeScene(path, {.bands = 4, .type = rstPixelU16}, [&](int32_t column, int32_t row, int32_t band) {
        if (column + row > 600) return double(NAN);
        return std::hypot(column - 250, row - 150) < 60 ? lake[band] : column < 150 ? wood[band] : field[band];
    });
}

int main(int count, char** arguments) {
    try {
        if (count == 2 || count == 3) throw std::runtime_error("which bands are red and near-infrared?");
        const ResultFolder results("vegetationIndex");
        const auto scene = count > 1 ? openRaster(arguments[1]) : makeSampleScene(results.path / "scene.tif");
        const auto bands = create<ILongArray>(CLSID_LongArray);
        const int32_t red = count > 3 ? int32_t(numberOf(arguments[2])) : 3, nearInfrared = count > 3 ? int32_t(numberOf(arguments[3])) : 4;
        if (std::max(red, nearInfrared) > bandCountOf(fullRaster(scene))) throw std::runtime_error("the scene has no such band");
        check(bands->Add(red - 1));
        check(bands->Add(nearInfrared - 1));
        const auto selectedBands = computed(CLSID_ExtractBandFunction, {{L"Raster", Variant(scene)}, {L"Bands", Variant(bands)}});
        for (int32_t band = 0; band < 2 && count > 4; ++band) {  // instead of scale and offset of the file
            check(need<IRasterKeyProperties>(selectedBands)->SetBandProperty(L"Scale"_bstr, band, Variant(1)));
            check(need<IRasterKeyProperties>(selectedBands)->SetBandProperty(L"Offset"_bstr, band, Variant(numberOf(arguments[4]))));
        }
        const auto index = computed(CLSID_VegetationIndex, {{L"Raster", Variant(selectedBands)}});
        save(index, results.path / "vegetation.tif", L"COG");

        // The file refers to the scene and the functions. Any program that registers the class can open it as a raster.
        check(need<IDataset>(index)->put_BrowseName(L"vegetation"_bstr));
        check(SaveProductAsWVFX(index.get(), String(results.path.c_str())));

        Variant value;
        const auto result = fullRaster(openRaster(results.path / "vegetation.wvfx"));
        const auto [columns, rows] = sizeOf(result);
        check(need<IRaster2>(result)->GetPixelValue(0, columns / 2, rows / 2, value.Out()));
        std::printf("vegetation.tif and vegetation.wvfx are in %s; the centre pixel is %s\n", results.path.c_str(),
                    value.IsEmpty() ? "missing" : value.Text().ToUtf8().c_str());
        return 0;
    } catch (const std::exception& error) {
        std::fprintf(stderr, "vegetationIndex: %s\n", error.what());
        return 1;
    }
}
