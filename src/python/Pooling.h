// `oracle.connection_pool`: the switch of connection pooling and its numbered settings.
#pragma once

#include <map>

#include "python/PyRef.h"

namespace lumaris {

// The settings that connections with the same PoolId share.
struct TPythonConnectionPool {
    int32_t MinSize = 0;
    int32_t MaxSize = 100;
    int32_t Lifetime = 0;  // milliseconds; 0: unlimited
    bool Validate = false;
};

bool PoolingEnabled();
// Made with the defaults when it is first asked for.
TPythonConnectionPool& FindOrCreatePool(int32_t id);

// The object itself, borrowed; made on the first call.
PyObject* ConnectionPooling();

}  // namespace lumaris
