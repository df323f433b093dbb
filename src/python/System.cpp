#include "python/System.h"

#include <optional>

#include "base/Process.h"
#include "oracle/Connection.h"
#include "oracle/DatabaseTypes.h"
#include "oracle/objects/Object.h"
#include "oranet/DirectApi.h"
#include "python/PyRef.h"
#include "python/Transports.h"

namespace lumaris {

namespace {

// The process that opened the system. A forked child finds the sessions of its parent
// here, which it may neither use nor end.
std::optional<TProcessMark> systemOwner;

// Never destroyed: connections of other modules' objects may outlive everything here.
struct TPools {
    TProcessMark Owner;
    std::unique_ptr<TQVConnectionPoolManager> Manager;
};
TPools& Pools() {
    static auto& pools = *new TPools;
    if (!pools.Owner.IsCurrent()) {
        (void)pools.Manager.release();  // its thread didn't come along
        pools.Owner = {};
    }
    return pools;
}

}  // namespace

void OpenSystem() {
    systemOwner.emplace();
    SetDirectTable(&DirectTable());
    SetTransportMakers();
    OpenObjectRoom();
    TOraConverterManager::Instance();  // names the database types
}

TDeadline FarewellLimit() {
    if (!Py_IsFinalizing()) return TDeadline::After(MaxSilence);
    static const TDeadline last = TDeadline::After(MaxSilence);
    return last;
}

void CloseSystem() {
    const TDeadline limit = FarewellLimit();
    if (auto manager = std::move(Pools().Manager)) manager->Shutdown(limit);
    if (!systemOwner || !systemOwner->IsCurrent()) return;
    DisconnectAll(limit);
    TOracleHomes::Instance().ReleaseAll();
}

TQVConnectionPoolManager& PoolManager() {
    auto& manager = Pools().Manager;
    if (!manager) manager = std::make_unique<TQVConnectionPoolManager>();
    return *manager;
}

}  // namespace lumaris
