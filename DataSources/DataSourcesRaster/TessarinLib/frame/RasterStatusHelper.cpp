/*
 * Passes progress to a status object and cancellation back from it. After FireStart has been
 * accepted, FireSteps and FirePosition report positions; without an accepted start they only ask
 * whether to go on. Reset or the destructor stops what was started. The status object or its other
 * interfaces may be absent, so most methods have an answer for that case.
 */
#include "frame/RasterStatusHelper.h"

inline namespace tessarin {

RasterStatusHelper::RasterStatusHelper(const wchar_t* message) : message(message) {
    HxCreateInstance(CLSID_RasterStatus, status);
    cancel = query<IRasterStatusCancel>(status);
    options = query<IRasterStatusOptions>(status);
}

RasterStatusHelper::~RasterStatusHelper() {
    // Stops only an accepted start; after Reset there is nothing left to stop.
    if (started) status->Stop();
}

HRESULT RasterStatusHelper::get_RasterStatus(IRasterStatus** object) { return status.copyTo(object); }

HRESULT RasterStatusHelper::get_Message(BSTR* text) { return answer(message, text); }

HRESULT RasterStatusHelper::put_Message(const wchar_t* text) {
    message = text;
    return S_OK;
}

HRESULT RasterStatusHelper::get_Position(int32_t* out) { return answer(position, out); }

void RasterStatusHelper::setScale(int32_t high) {
    // A high of 250 gives 2.5 steps per percent.
    if (high > 100) scale = high / 100.0;
}

HRESULT RasterStatusHelper::FireStart(int32_t low, int32_t high) {
    // A refused start still returns S_OK; only started records the difference.
    started = status && status->Start(low, high) == S_OK;
    startFired = true;
    setScale(high);
    return S_OK;
}

HRESULT RasterStatusHelper::FireStart(ITable* table, IQueryFilter* filter) {
    if (!table) return E_INVALIDARG;
    if (!options) return E_FAIL;
    VARIANT_BOOL countsRows = VARIANT_FALSE;
    options->get_CountRows(&countsRows);
    if (!countsRows) {
        // Without counting there is no range, so later steps merely poll for cancellation.
        started = false;
        startFired = true;
        return S_OK;
    }
    ComPtr<IQueryFilter> countFilter;  // a copy of the filter that reads one field, for counting
    if (const auto original = query<IClone>(filter)) {
        ComPtr<IClone> copy;
        if (SUCCEEDED(original->Clone(&copy))) countFilter = query<IQueryFilter>(copy);
    }
    // Changes the copy only; the caller's filter keeps its fields.
    if (countFilter) countFilter->put_SubFields(L"objectid"_bstr);
    int64_t rows = 0;
    if (FAILED(table->RowCount(countFilter ? countFilter.get() : filter, &rows))) return S_FALSE;
    if (rows > INT32_MAX) LogCountConversionError(rows);
    if (rows > INT32_MAX || rows < 1) return S_FALSE;
    return FireStart(0, int32_t(rows));
}

HRESULT RasterStatusHelper::pollCancel() {
    if (!cancel) return S_OK;
    VARIANT_BOOL goOn = VARIANT_FALSE;
    return cancel->Continue(&goOn) == S_OK && goOn ? S_OK : S_FALSE;
}

HRESULT RasterStatusHelper::FirePosition(int32_t newPosition) {
    if (newPosition == position) return S_OK;
    if (!started) return pollCancel();
    // Sets the step total too, so that FireSteps continues from this position.
    stepTotal = position = newPosition;
    return status->Position(position);
}

HRESULT RasterStatusHelper::FireSteps(int32_t steps) {
    if (!started) return pollCancel();
    constexpr int32_t wrap = 100'000'000;
    // Added as unsigned, because signed overflow is undefined.
    stepTotal = int32_t(uint32_t(stepTotal) + uint32_t(steps));
    // With a scale of 2.5, 126 steps are 50 percent and give position 125. Past 100 percent the
    // count starts again: 253 steps are 101 percent, which becomes 0.
    const int32_t percent = saturated<int32_t>(stepTotal % wrap / scale) % 101;
    position = saturated<int32_t>(percent * scale);
    return status->Position(position);
}

HRESULT RasterStatusHelper::FireMessage(const wchar_t* text) {
    // Messages pass before any start, but not after a start that was refused, skipped or reset.
    if (!cancel || (startFired && !started)) return S_OK;
    return cancel->Message(const_cast<BSTR>(text));
}

HRESULT RasterStatusHelper::FireContinue(VARIANT_BOOL* answer) {
    if (cancel) return cancel->Continue(answer);
    if (answer) *answer = VARIANT_TRUE;
    return S_OK;
}

HRESULT RasterStatusHelper::Reset() {
    if (!started) return S_FALSE;
    stepTotal = 0;
    // startFired stays set, so FiredStart still returns S_OK after a reset.
    started = false;
    position = -1;
    return status->Stop();
}

HRESULT RasterStatusHelper::FiredStart() { return startFired ? S_OK : S_FALSE; }

bool RasterStatusHelper::IsCancelled() {
    VARIANT_BOOL goOn = VARIANT_FALSE;
    if (!cancel) return false;
    // If the call fails and leaves goOn unset, the operation counts as cancelled.
    cancel->Continue(&goOn);
    return !goOn;
}

bool RasterStatusHelper::AllowCancel() {
    VARIANT_BOOL allow = VARIANT_FALSE;
    if (options) options->get_AllowCancel(&allow);
    return allow == VARIANT_TRUE;
}

}
