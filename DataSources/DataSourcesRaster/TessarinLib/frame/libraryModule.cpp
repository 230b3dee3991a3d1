#include "frame/libraryModule.h"
#include <vector>
#include "frame/RasterRegistry.h"
#include "frame/stringResources.h"

inline namespace tessarin {

HMODULE libraryModule() {
    static const HMODULE own = ModuleOf(reinterpret_cast<const void*>(&libraryModule));
    return own;
}

HMODULE resourceModule() {
    static const HMODULE localized = NORVLocale::LoadLocalizedRes(libraryModule());
    return localized ? localized : libraryModule();
}

namespace {

[[gnu::constructor]] void attach() {
    static const auto& texts = *[] {  // never destroyed: errors are still reported while the process ends
        auto* all = new std::vector<StringResource>(otherStrings().begin(), otherStrings().end());
        for (const ErrorMessage& error : errorMessages()) all->push_back(error.text);
        return all;
    }();
    RegisterStringResources(libraryModule(), texts);
}

[[gnu::destructor]] void detach() {
    try { UpdateRegistry(); }
    catch (...) {}  // settings that cannot be written must not stop the end of the process
}

}

}
