#include "frame/GDALMessageDispatcher.h"
#include <algorithm>

inline namespace tessarin {

namespace Tessarin {

GDALMessageDispatcher& GDALMessageDispatcher::GetInstance() {
    static GDALMessageDispatcher& forever = *new GDALMessageDispatcher;
    return forever;
}

void GDALMessageDispatcher::Register(GDALMessageReceiver* receiver) {
    const std::lock_guard lock(mutex);
    if (receiver && std::find(receivers.begin(), receivers.end(), receiver) == receivers.end()) receivers.push_back(receiver);
}

void GDALMessageDispatcher::Unregister(GDALMessageReceiver* receiver) {
    const std::lock_guard lock(mutex);
    std::erase(receivers, receiver);
}

void GDALMessageDispatcher::Dispatch(const String& text, int severity) {
    const std::lock_guard lock(mutex);
    const std::vector<GDALMessageReceiver*> copy = receivers;  // they may unregister themselves and others
    for (GDALMessageReceiver* receiver : copy)
        if (std::find(receivers.begin(), receivers.end(), receiver) != receivers.end()) receiver->HandleMessage(text, severity);
}

void GPGDALMessageReceiver::HandleMessage(const String& text, int severity) {
    if (!messages) return;
    const BString message(text);
    if (severity == 1) messages->AddError(1, message);
    else if (severity == 2) messages->AddWarning(message);
    else messages->AddMessage(message);
}

}

}
