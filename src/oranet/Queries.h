// Questions that the direct protocol itself asks a server.
#pragma once

#include <string>
#include <vector>

#include "oranet/Params.h"

namespace lumaris {

class TNetSvcCtx;

// Raises EDBError for a failed status, with code and text of the handle.
void CheckNetStatus(int32_t status, TNetErrorHandle* error);

// All rows of a query; NULL is "". No text may be longer than the longest identifier.
std::vector<std::vector<std::string>> QueryTexts(TNetSvcCtx& svc, TNetErrorHandle* error, std::string sql,
                                                 const std::vector<TNetBuffers>& binds, size_t columns);

}  // namespace lumaris
