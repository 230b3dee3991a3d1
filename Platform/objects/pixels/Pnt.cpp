/*
 * Keeps two doubles, x and y, as a creatable object that can be compared, copied through a stream
 * and passed for block sizes, pixel corners or cell sizes.
 */
#include "objects/pixels/pixelBlock.h"
#include "objects/property/ValueObject.h"

inline namespace tessarin {

namespace {

class Pnt final : public PersistentObject<Pnt, IPnt> {
public:
    static constexpr GUID classId = CLSID_Pnt;
    bool equals(const Pnt& other) const { return sameField(x, other.x) && sameField(y, other.y); }
    // load reads the numbers in this same order; if only one of the two methods changed, the
    // coordinates would be swapped or misread.
    HRESULT save(IStream* stream) const {
        RETURN_IF_FAILED(HxStreamWrite(stream, x));
        return HxStreamWrite(stream, y);
    }
    HRESULT load(IStream* stream) {
        RETURN_IF_FAILED(HxStreamRead(stream, x));
        return HxStreamRead(stream, y);
    }

    HRESULT get_X(double* value) override { return answer(x, value); }
    HRESULT put_X(double value) override { x = value; return S_OK; }
    HRESULT get_Y(double* value) override { return answer(y, value); }
    HRESULT put_Y(double value) override { y = value; return S_OK; }
    HRESULT PutCoords(double newX, double newY) override { x = newX; y = newY; return S_OK; }
    HRESULT QueryCoords(double* first, double* second) override {
        // Both pointers are checked before either is written, so a failing call leaves both
        // variables as they were.
        if (!first || !second) return E_POINTER;
        *first = x;
        *second = y;
        return S_OK;
    }

private:
    double x = 0, y = 0;
};

const RegisterClass<Pnt> registration{CLSID_Pnt, L"Pnt"};

}

}
