#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Reports the progress of a long operation to the ScopedOperation of the thread that creates this object, and checks whether the user has
// cancelled: FireSteps, FirePosition and FireStep then return S_FALSE. Not thread-safe.
class TESSARIN_API RasterStatusHelper {
public:
    explicit RasterStatusHelper(const wchar_t* message = L"");
    virtual ~RasterStatusHelper();
    RasterStatusHelper(const RasterStatusHelper&) = delete;
    RasterStatusHelper& operator=(const RasterStatusHelper&) = delete;

    HRESULT get_RasterStatus(IRasterStatus** status);
    HRESULT get_Message(BSTR* text);
    HRESULT put_Message(const wchar_t* text);  // stored, but never reported
    HRESULT get_Position(int32_t* position);  // -1 until one is reported

    HRESULT FireStart(int32_t low, int32_t high);
    HRESULT FireStart(ITable* table, IQueryFilter* filter);  // one step per selected row; S_FALSE: no rows, or an unknown number
    HRESULT FireSteps(int32_t steps);  // adds to the steps so far and reports the position reached
    HRESULT FirePosition(int32_t position);
    HRESULT FireStep(int32_t position) { return FirePosition(position); }
    HRESULT FireMessage(const wchar_t* text);
    HRESULT FireContinue(VARIANT_BOOL* answer);  // VARIANT_FALSE: cancelled
    HRESULT Reset();
    HRESULT FiredStart();  // S_OK once FireStart has returned S_OK, otherwise S_FALSE
    bool IsCancelled();
    bool AllowCancel();

private:
    void setScale(int32_t high);
    HRESULT pollCancel();

    ComPtr<IRasterStatus> status;
    ComPtr<IRasterStatusCancel> cancel;
    ComPtr<IRasterStatusOptions> options;
    String message;
    bool started = false, startFired = false;  // started: the status object accepted the start. startFired: FireStart succeeded
    int32_t position = -1, stepTotal = 0;
    double scale = 1.0;  // steps per percent of the range
};

}
