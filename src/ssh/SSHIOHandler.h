// Database connections through an SSH server, which opens the last part of the way itself:
// it also resolves the database's host name.
//
// A server is trusted when its key is in the file SSH.ServerKey. Without that file it must be
// the one kept in the folder SSH.Path, where a server's first key is put. With neither of them
// no server is trusted. Nothing is sent to one that isn't but the exchange of keys.
#pragma once

#include "transport/VioHandler.h"

namespace lumaris {

class TSSHIOHandler : public TQVIOHandler {
public:
    std::string GetHandlerType() const override { return "ssh"; }
    std::unique_ptr<TIOConnection> Connect(const TIOTarget& target, THxCancellationToken& token) override;
};

}  // namespace lumaris
