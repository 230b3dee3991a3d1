#pragma once
#include <vector>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace Tessarin {

// Is told what GDAL reports, once it is registered with the GDALMessageDispatcher.
class TESSARIN_API GDALMessageReceiver {
public:
    virtual ~GDALMessageReceiver() = default;
    virtual void HandleMessage(const String& text, int severity) = 0;  // 1 error, 2 warning
};

// Hands what GDAL reports of the library's work with files to everybody registered, in the order of registration. Any thread; receivers
// register no others from HandleMessage.
class TESSARIN_API GDALMessageDispatcher {
public:
    static GDALMessageDispatcher& GetInstance();
    void Register(GDALMessageReceiver* receiver);  // not owned
    void Unregister(GDALMessageReceiver* receiver);
    void Dispatch(const String& text, int severity);

private:
    std::recursive_mutex mutex;  // a receiver may itself call what makes GDAL report
    std::vector<GDALMessageReceiver*> receivers;
};

// Writes into the messages of a tool run.
class TESSARIN_API GPGDALMessageReceiver : public GDALMessageReceiver {
public:
    explicit GPGDALMessageReceiver(IGPMessages* messages) : messages(messages) {}
    void HandleMessage(const String& text, int severity) override;
private:
    ComPtr<IGPMessages> messages;
};

// Adds what GDAL reports to the messages of a tool run until the end of the scope.
class TESSARIN_API GPGDALHookHelper {
public:
    explicit GPGDALHookHelper(IGPMessages* messages) : receiver(messages) { GDALMessageDispatcher::GetInstance().Register(&receiver); }
    ~GPGDALHookHelper() { GDALMessageDispatcher::GetInstance().Unregister(&receiver); }
    GPGDALHookHelper(const GPGDALHookHelper&) = delete;
    GPGDALHookHelper& operator=(const GPGDALHookHelper&) = delete;
private:
    GPGDALMessageReceiver receiver;
};

}

}
