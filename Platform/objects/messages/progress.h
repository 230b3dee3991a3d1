#pragma once
#include <atomic>
#include <mutex>
#include <vector>
#include "com/unknown.h"
#include "halvex/String.h"

inline namespace tessarin {

struct ITrackCancel : IUnknown {  // cancels long operations; may be null wherever it is passed. Must be thread-safe
    static constexpr GUID iid = "{6C00000C-83D4-4E0B-9C57-2D6A1E94B7F0}"_guid;
    virtual HRESULT Continue(VARIANT_BOOL* goOn) = 0;  // VARIANT_FALSE: stop
    virtual HRESULT get_Progressor(IUnknown** progressor) = 0;  // null when there is none
    virtual HRESULT put_Progressor(IUnknown* progressor) = 0;  // null allowed
};
inline bool isCancelled(ITrackCancel* tracker) {
    VARIANT_BOOL goesOn = VARIANT_TRUE;
    if (tracker) tracker->Continue(&goesOn);
    return !goesOn;
}
struct ICancelTracker : IUnknown {  // the opposite of ITrackCancel::Continue: VARIANT_TRUE = cancelled
    static constexpr GUID iid = "{6C00000D-83D4-4E0B-9C57-2D6A1E94B7F0}"_guid;
    virtual HRESULT get_IsCancelled(VARIANT_BOOL* cancelled) = 0;
};
// Cancels a command. Not implemented in this library: BasicCommand (frame/CommandBases.h) only stores and returns it.
struct IDCTrackCancel : IUnknown { static constexpr GUID iid = "{6C00000E-83D4-4E0B-9C57-2D6A1E94B7F0}"_guid; };

struct IStepProgressor : IUnknown {  // a progress bar that moves in steps
    static constexpr GUID iid = "{CCDAD2C7-8EBC-11D1-8732-0000F8751720}"_guid;
    virtual HRESULT put_Message(BSTR text) = 0;
    virtual HRESULT put_MinRange(int32_t value) = 0;
    virtual HRESULT put_MaxRange(int32_t value) = 0;
    virtual HRESULT put_StepValue(int32_t value) = 0;
    virtual HRESULT put_Position(int32_t value) = 0;
    virtual HRESULT Show() = 0;
    virtual HRESULT Hide() = 0;
};
class StepProgressor final : public ComObject<StepProgressor, IStepProgressor> {  // stores the values that are set
public:
    String message; std::atomic<int32_t> minimum, maximum, step, position; std::atomic<bool> shown; std::vector<int32_t> positions;
    HRESULT put_Message(BSTR text) override;  HRESULT put_MinRange(int32_t value) override;  HRESULT put_MaxRange(int32_t value) override;
    HRESULT put_StepValue(int32_t value) override;
    HRESULT put_Position(int32_t value) override;
    HRESULT Show() override;
    HRESULT Hide() override;
private:
    std::mutex mutex;  // for message and positions
};
class TrackCancel final : public ComObject<TrackCancel, ITrackCancel, ICancelTracker> {  // an atomic flag
public:
    void Cancel();  void Reset();
    HRESULT Continue(VARIANT_BOOL* goOn) override;  HRESULT get_IsCancelled(VARIANT_BOOL* cancelled) override;
    HRESULT get_Progressor(IUnknown** progressor) override;  HRESULT put_Progressor(IUnknown* progressor) override;
private:
    std::atomic<bool> cancelled = false;
    std::mutex mutex;
    ComPtr<IUnknown> currentProgressor;
};

struct IRasterStatus : IUnknown {  // shows the progress of an operation
    static constexpr GUID iid = "{6C58CB80-5834-11D4-8D9B-00C04F5B87B2}"_guid;
    // S_FALSE: no progress is shown, and positions are not needed.
    virtual HRESULT Start(int32_t low, int32_t high) = 0;
    virtual HRESULT Position(int32_t position) = 0;  // S_FALSE: cancelled
    virtual HRESULT Stop() = 0;
};
struct IRasterStatusCancel : IUnknown {  // shows a message, and returns whether the operation may continue
    static constexpr GUID iid = "{B3B4BCDD-B999-4DBE-8FEC-7BCEDCE6DAF3}"_guid;
    virtual HRESULT Message(BSTR text) = 0;
    virtual HRESULT Continue(VARIANT_BOOL* goOn) = 0;  // VARIANT_FALSE: cancelled
};
struct IRasterStatusOptions : IUnknown {  // what an IRasterStatus expects of the operation that it shows
    static constexpr GUID iid = "{51C81935-7511-4038-8B20-0C6651F58482}"_guid;
    virtual HRESULT get_CountRows(VARIANT_BOOL* count) = 0;  // whether an operation on a table first counts its rows
    virtual HRESULT get_AllowCancel(VARIANT_BOOL* allow) = 0;
};
// Implements IRasterStatus, IRasterStatusCancel and IRasterStatusOptions, for the ScopedOperation (yorb/yorb.h) of the creating thread.
inline constexpr GUID CLSID_RasterStatus = "{83220700-5844-11D4-8D9B-00C04F5B87B2}"_guid;

// A command with a name, a number and one argument. BasicCommand (frame/CommandBases.h) is the base of commands.
struct IRasterCommand : IUnknown {
    static constexpr GUID iid = "{6C00000F-83D4-4E0B-9C57-2D6A1E94B7F0}"_guid;
    virtual HRESULT get_Name(BSTR* name) = 0;
    virtual HRESULT get_ID(int32_t* id) = 0;
    virtual HRESULT get_Argument(VARIANT* argument) = 0;
    virtual HRESULT Init(BSTR name, int32_t id, VARIANT argument) = 0;
};
// Executes the command, and can store the name of a machine for it.
struct IRasterCommand2 : IRasterCommand {
    static constexpr GUID iid = "{6C000010-83D4-4E0B-9C57-2D6A1E94B7F0}"_guid;
    using Extends = IRasterCommand;
    virtual HRESULT get_MachineName(BSTR* name) = 0;
    virtual HRESULT put_MachineName(BSTR name) = 0;
    virtual HRESULT CanExecute(VARIANT_BOOL* can) = 0;
    virtual HRESULT Execute(VARIANT* result) = 0;
};
// Holds the object that can cancel the command.
struct IRasterCommand3 : IRasterCommand2 {
    static constexpr GUID iid = "{6C000011-83D4-4E0B-9C57-2D6A1E94B7F0}"_guid;
    using Extends = IRasterCommand2;
    virtual HRESULT get_TrackCancel(IDCTrackCancel** tracker) = 0;
    virtual HRESULT putref_TrackCancel(IDCTrackCancel* tracker) = 0;
};
struct IMultithreadedCommander : IUnknown {  // runs commands on several threads; not implemented in this library
    static constexpr GUID iid = "{30F361A3-8E96-4D0E-8E07-65D283B48BBD}"_guid;
    virtual HRESULT Add(IRasterCommand* command) = 0;
    virtual HRESULT Run() = 0;
};

}
