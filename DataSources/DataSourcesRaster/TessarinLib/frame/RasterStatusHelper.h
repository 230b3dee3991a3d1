#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Reports the progress of a long operation to the caller's status object and asks it whether to go on. FireSteps, FirePosition and FireStep
// answer S_FALSE when the user has cancelled. One thread at a time.
class TESSARIN_API RasterStatusHelper {
public:
    explicit RasterStatusHelper(const wchar_t* message = L"");
    virtual ~RasterStatusHelper();
    RasterStatusHelper(const RasterStatusHelper&) = delete;
    RasterStatusHelper& operator=(const RasterStatusHelper&) = delete;

    HRESULT get_RasterStatus(IRasterStatus** status);
    HRESULT get_Message(BSTR* text);
    HRESULT put_Message(const wchar_t* text);  // kept, never sent
    HRESULT get_Position(int32_t* position);  // -1 before any

    HRESULT FireStart(int32_t low, int32_t high);
    HRESULT FireStart(ITable* table, IQueryFilter* filter);  // over the rows that the filter selects; S_FALSE: none, or an unknown number
    HRESULT FireSteps(int32_t steps);  // adds to the steps so far and reports the position reached
    HRESULT FirePosition(int32_t position);
    HRESULT FireStep(int32_t position) { return FirePosition(position); }
    HRESULT FireMessage(const wchar_t* text);
    HRESULT FireContinue(VARIANT_BOOL* answer);  // VARIANT_FALSE: cancelled
    HRESULT Reset();
    HRESULT FiredStart();  // S_OK or S_FALSE
    bool IsCancelled();
    bool AllowCancel();

private:
    void setScale(int32_t high);
    HRESULT pollCancel();

    ComPtr<IRasterStatus> status;
    ComPtr<IRasterStatusCancel> cancel;
    ComPtr<IRasterStatusOptions> options;
    String message;
    bool started = false, startFired = false;  // the status object took the start; it was asked to
    int32_t position = -1, stepTotal = 0;
    double scale = 1.0;  // steps in a hundredth of the range
};

}
