/*
 * Exposes a single LAS file to COM clients, who either write a new cloud or mark the ground in an
 * existing one. Mode 0 of Open leads to DetectGround, which changes the classes stored in the
 * file; mode 1 leads to Write and then Close, which completes the new file only on request.
 * Arguments are checked before the shared file is touched.
 */
#include <cmath>
#include <opencv2/core.hpp>
#include "Modules/pointcloud/groundDetection.h"
#include "objects/property/ValueObject.h"

inline namespace tessarin {

namespace {

class PointCloud final : public ComObject<PointCloud, IPointCloud, IGroundDetection> {
public:
    HRESULT Open(BSTR path, int32_t mode, IPropertySet* options) override {
        if (!path || !*path || mode < 0 || mode > 1) return E_INVALIDARG;
        return guarded([&]() -> HRESULT {
            if (mode == 0) return file.Open(path, true);
            const auto option = [&](BSTR name) {
                Variant value;
                if (options) options->GetProperty(name, value.Out());
                return value;
            };
            const Variant overwrite = option(L"Overwrite"_bstr);
            // An existing file is replaced only if Overwrite is a true VT_BOOL; a number such as 1
            // does not count.
            if (FileExists(path) && (overwrite.vt != VT_BOOL || !overwrite.boolVal)) return STG_E_ACCESSDENIED;
            return file.Create(path, option(L"Srs"_bstr).Text(), double(option(L"XOffset"_bstr)), double(option(L"YOffset"_bstr)));
        });
    }

    HRESULT Write(int32_t count, const double* xyz, void*, void*, void*) override {
        if (count < 0 || (count > 0 && !xyz)) return E_INVALIDARG;
        // Each point takes three doubles in the order of WKSPointZ, so a count of 2 reads six.
        return guarded([&] { return file.Append({reinterpret_cast<const WKSPointZ*>(xyz), size_t(count)}); });
    }

    // Without `finish`, deletes a file that is being written.
    HRESULT Close(VARIANT_BOOL finish) override {
        return guarded([&] {
            if (finish && file.IsCreating()) return file.Finish();
            file.Close();
            return S_OK;
        });
    }

    HRESULT DetectGround(IUnknown*, IUnknown*, double, int32_t method, VARIANT_BOOL, double distance, VARIANT_BOOL,
                         ITrackCancel* tracker) override {
        if (method < 0 || method > 2 || !std::isfinite(distance) || distance <= 0) return E_INVALIDARG;
        return guarded([&] {
            // OpenCV reports errors by exceptions: lack of memory keeps its own code, everything
            // else becomes E_FAIL.
            try { return classifyGround(file, GroundMethod(method), distance, tracker); }
            catch (const cv::Exception& error) { return error.code == cv::Error::StsNoMem ? E_OUTOFMEMORY : E_FAIL; }
        });
    }

private:
    LasFile file;
};

const RegisterClass<PointCloud> registration{CLSID_PointCloud, L"PointCloud"};

}

}
