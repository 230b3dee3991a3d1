#include "frame/libraryModule.h"
#include <vector>
#include "frame/RasterRegistry.h"
#include "frame/stringResources.h"

inline namespace tessarin {

HMODULE libraryModule() {
    static const HMODULE handle = ModuleOf(reinterpret_cast<const void*>(&libraryModule));
    return handle;
}

HMODULE resourceModule() {
    static const HMODULE localizedModule = NORVLocale::LoadLocalizedRes(libraryModule());
    return localizedModule ? localizedModule : libraryModule();
}

namespace {

[[gnu::constructor]] void attach() {
    static const auto& texts = *[] {  // never destroyed: errors are still reported while the process ends
        auto* strings = new std::vector<StringResource>(otherStrings().begin(), otherStrings().end());
        for (const ErrorMessage& error : errorMessages()) strings->push_back(error.text);
        return strings;
    }();
    RegisterStringResources(libraryModule(), texts);
}

[[gnu::destructor]] void detach() {
    try { UpdateRegistry(); }
    catch (...) {}  // settings that cannot be written must not stop the end of the process
}

}

}
