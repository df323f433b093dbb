#include "python/System.h"


#include "oracle/Connection.h"
#include "oracle/OraConverters.h"
#include "oranet/DirectApi.h"

namespace lumaris {

namespace {
// Never destroyed: connections of other modules' objects may outlive everything here.
std::unique_ptr<TQVConnectionPoolManager>& Pools() {
    static auto& pools = *new std::unique_ptr<TQVConnectionPoolManager>;
    return pools;
}
}  // namespace

void OpenSystem() {
    SetDirectTable(&DirectTable());
    TOraConverterManager::Instance();  // names the database types
}

void CloseSystem() {
    Pools().reset();
    DisconnectAll();
}

TQVConnectionPoolManager& PoolManager() {
    if (!Pools()) Pools() = std::make_unique<TQVConnectionPoolManager>();
    return *Pools();
}

}  // namespace lumaris
