// The words of the call interface that the Oracle layer speaks: statuses, handle
// types, attributes and modes.
#pragma once

#include <cstdint>

namespace lumaris::oci {

// Every entry point answers one of these.
enum TStatus : int32_t {
    Success = 0,
    SuccessWithInfo = 1,
    NeedData = 99,
    NoData = 100,
    Error = -1,
    InvalidHandle = -2,
};

enum THandleType : uint32_t {
    HandleEnv = 1, HandleError = 2, HandleSvcCtx = 3, HandleStmt = 4, HandleBind = 5, HandleDefine = 6,
    HandleDescribe = 7, HandleServer = 8, HandleSession = 9,
};

enum TDescriptorType : uint32_t {
    DescriptorLob = 50, DescriptorParam = 53, DescriptorRowId = 54, DescriptorFile = 56,
    DescriptorIntervalYM = 62, DescriptorIntervalDS = 63,
    DescriptorTimeStamp = 68, DescriptorTimeStampTZ = 69, DescriptorTimeStampLTZ = 70,
    DescriptorXmlStream = 74,
};

// Modes of OCIStmtExecute (a bit set) and of OCIEnvCreate.
enum TMode : uint32_t {
    ModeDefault = 0,
    ModeDescribeOnly = 0x10,
    ModeCommitOnSuccess = 0x20,
    ModeParseOnly = 0x100,
    ModeUtf16 = 0x4000,
};

}  // namespace lumaris::oci
