/*
 * Gives each thread its own silent PROJ context, created on first use and destroyed when the
 * thread ends.
 */
#include "objects/spatialref/ProjObjects.h"

inline namespace tessarin {

namespace {

struct ThreadContext {
    PJ_CONTEXT* context = nullptr;
    ~ThreadContext() { proj_context_destroy(context); }
};

}

PJ_CONTEXT* projContext() {
    thread_local ThreadContext threadContext;
    if (!threadContext.context) {
        threadContext.context = proj_context_create();
        proj_log_level(threadContext.context, PJ_LOG_NONE);
    }
    return threadContext.context;
}

}
