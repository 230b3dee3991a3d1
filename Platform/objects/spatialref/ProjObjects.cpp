#include "objects/spatialref/ProjObjects.h"

inline namespace tessarin {

namespace {

struct ThreadContext {
    PJ_CONTEXT* context = nullptr;
    ~ThreadContext() { proj_context_destroy(context); }
};

}

PJ_CONTEXT* projContext() {
    thread_local ThreadContext own;
    if (!own.context) {
        own.context = proj_context_create();
        proj_log_level(own.context, PJ_LOG_NONE);
    }
    return own.context;
}

}
