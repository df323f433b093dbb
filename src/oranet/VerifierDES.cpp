#include "oranet/NetErrors.h"
#include "oranet/Verifiers.h"

namespace lumaris {

TBytes DESHash(std::string_view, std::string_view) { RaiseNotSupported(); }

std::string EncryptPasswordDES(const std::string&, std::string_view, std::string_view, std::string_view) {
    RaiseNotSupported();
}

}  // namespace lumaris
