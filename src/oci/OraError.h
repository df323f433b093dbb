// Turns the status of a call through the table into an exception.
#pragma once

#include <string>

#include "oci/OciTable.h"

namespace lumaris {

// Where to read the error of a call: the table it went through, the error handle it
// was given, and whether the environment speaks UTF-16.
struct TErrorSource {
    const TOciTable& Table;
    void* ErrorHandle;
    bool Unicode = false;
};

// The code of `status` (0 for Success, negative where no server has given the failure a number)
// and its text as the server wrote it, line break included.
int GetOraError(const TErrorSource& source, int32_t status, std::string& text);

// Raises EOraError unless the status is Success or SuccessWithInfo.
void CheckOraStatus(const TErrorSource& source, int32_t status);

}  // namespace lumaris
