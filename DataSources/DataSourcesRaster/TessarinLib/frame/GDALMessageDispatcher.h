#pragma once
#include <vector>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace Tessarin {

// Receives GDAL's messages while it is registered with the GDALMessageDispatcher.
class TESSARIN_API GDALMessageReceiver {
public:
    virtual ~GDALMessageReceiver() = default;
    virtual void HandleMessage(const String& text, int severity) = 0;  // 1 error, 2 warning
};

// Passes the messages that GDAL reports while the library works with files to all registered receivers, in the order of registration.
// Thread-safe. Receivers must not register others from HandleMessage.
class TESSARIN_API GDALMessageDispatcher {
public:
    static GDALMessageDispatcher& GetInstance();
    void Register(GDALMessageReceiver* receiver);  // not owned
    void Unregister(GDALMessageReceiver* receiver);
    void Dispatch(const String& text, int severity);

private:
    std::recursive_mutex mutex;  // a receiver may itself cause GDAL messages
    std::vector<GDALMessageReceiver*> receivers;
};

// Adds GDAL's messages to those of a geoprocessing tool.
class TESSARIN_API GPGDALMessageReceiver : public GDALMessageReceiver {
public:
    explicit GPGDALMessageReceiver(IGPMessages* messages) : messages(messages) {}
    void HandleMessage(const String& text, int severity) override;
private:
    ComPtr<IGPMessages> messages;
};

// Adds GDAL's messages to those of a geoprocessing tool until the end of the scope.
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
