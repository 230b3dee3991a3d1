#pragma once
#include <functional>
#include <mutex>
#include <vector>
#include "com/unknown.h"
#include "halvex/String.h"

inline namespace tessarin {

struct ILog : IUnknown {  // receives the messages of long operations; may be null wherever it is passed
    static constexpr GUID iid = "{6C00000A-83D4-4E0B-9C57-2D6A1E94B7F0}"_guid;
    virtual HRESULT Write(int32_t level, int32_t code, BSTR text) = 0;  // block-wise operations: level 100, codes 300000, 300004 to 300007
};
// Queried before each message. A log without this interface receives all messages.
struct ILogFilter : IUnknown {
    static constexpr GUID iid = "{44F1FE1D-CCC4-4A5F-977A-233C25A45625}"_guid;
    virtual HRESULT WillLog(int32_t level, VARIANT_BOOL* willLog) = 0;  // any value except VARIANT_TRUE suppresses the message
};
struct ILogCode : IUnknown {  // a log that implements this receives the log code of each chained error
    static constexpr GUID iid = "{4A4669F7-DF36-4718-8BAC-76A89F39E54A}"_guid;
    virtual HRESULT PutCode(int32_t code) = 0;
};
struct ILogError : IUnknown {  // a log that implements this receives the HRESULT of each chained error
    static constexpr GUID iid = "{5C8ACA9B-5FB3-4DBB-B63D-4CFF0C77B1D9}"_guid;
    virtual HRESULT PutError(HRESULT code, int32_t flags) = 0;  // flags: always 0x8000
};
class Log final : public ComObject<Log, ILog, ILogFilter, ILogCode, ILogError> {  // keeps everything in memory, for tools and tests
public:
    struct Entry { int32_t level, code; String text; };
    int32_t lowestLevel = 0;  // WillLog returns false for lower levels
    std::vector<Entry> entries;  std::vector<int32_t> codes;  std::vector<HRESULT> errors;
    HRESULT Write(int32_t level, int32_t code, BSTR text) override;  HRESULT WillLog(int32_t level, VARIANT_BOOL* willLog) override;
    HRESULT PutCode(int32_t code) override;  HRESULT PutError(HRESULT code, int32_t flags) override;
private:
    std::mutex mutex;
};

struct IGPMessages : IUnknown {  // receives the messages of a running tool
    static constexpr GUID iid = "{6C00000B-83D4-4E0B-9C57-2D6A1E94B7F0}"_guid;
    virtual HRESULT AddWarning(BSTR text) = 0;
    virtual HRESULT AddError(int32_t code, BSTR text) = 0;
    virtual HRESULT AddMessage(BSTR text) = 0;
};
class GPMessages final : public ComObject<GPMessages, IGPMessages> {  // keeps them in memory, for tools and tests
public:
    struct Entry { int32_t severity; String text; };  // 1 error, 2 warning, 0 message
    std::vector<Entry> entries;
    HRESULT AddWarning(BSTR text) override;  HRESULT AddError(int32_t code, BSTR text) override;  HRESULT AddMessage(BSTR text) override;
private:
    HRESULT Add(int32_t severity, BSTR text);
    std::mutex mutex;
};
using MessageCallback = std::function<void(const wchar_t* text)>;  // may be empty; the text is valid only during the call

}
