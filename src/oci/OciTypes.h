// The words of the call interface that the Oracle layer speaks: statuses, handle
// types, attributes and modes.
#pragma once

#include <cstdint>

namespace lumaris::oci {

// clang-format off

// Every entry point answers one of these.
enum TStatus : int32_t {
    Success = 0,
    SuccessWithInfo = 1,
    NeedData = 99,
    NoData = 100,
    Error = -1,
    InvalidHandle = -2,
};

// Errors of the server that callers tell from others.
enum TErrorCode : int32_t {
    ErrorBroken = 1013,
    ErrorNoSavepoint = 1086,
    ErrorNoDataFound = 1403,
    ErrorObjectNotFound = 4043,
    ErrorInvalidBlock = 6550,  // PL/SQL that doesn't compile, or names what the user may not use
};

enum THandleType : uint32_t {
    HandleEnv = 1, HandleError = 2, HandleSvcCtx = 3, HandleStmt = 4, HandleBind = 5, HandleDefine = 6,
    HandleDescribe = 7, HandleServer = 8, HandleSession = 9, HandleTransaction = 10,
    HandleDirPathContext = 14, HandleDirPathColArray = 15, HandleDirPathStream = 16,
};

enum TDescriptorType : uint32_t {
    DescriptorLob = 50, DescriptorParam = 53, DescriptorRowId = 54, DescriptorFile = 56,
    DescriptorIntervalYM = 62, DescriptorIntervalDS = 63,
    DescriptorTimeStamp = 68, DescriptorTimeStampTZ = 69, DescriptorTimeStampLTZ = 70,
    DescriptorXmlStream = 74,
};

// What the value buffer of a bind or define holds. Lengths and indicators are 16-bit.
enum TExternalType : uint16_t {
    TypeChar = 1,         // text, its length counted in the length array
    TypeNumber = 2,       // NUMBER bytes; also what a NUMBER column is described as
    TypeInteger = 3,      // signed, of 1, 2, 4 or 8 bytes as the value size says, both ways
    TypeFloat = 4,        // an 8-byte double
    TypeString = 5,       // text that ends with a zero character
    TypeVarNum = 6,       // a length byte and NUMBER bytes, 22 in all
    TypeLong = 8,
    TypeVarchar = 9,
    TypeOldRowId = 11,
    TypeDate = 12,        // the 7-byte DATE
    TypeBinaryFloat = 21,
    TypeBinaryDouble = 22,
    TypeRaw = 23,
    TypeLongRaw = 24,
    TypeUndefined = 25,
    TypeUnsigned = 68,    // like TypeInteger, unsigned
    TypeFixedChar = 96,
    TypeFixedString = 97, // like TypeFixedChar, ended by a zero character
    // Columns are described as these three; buffers have TypeBinaryFloat, TypeBinaryDouble, TypeCursor.
    TypeFloatColumn = 100, TypeDoubleColumn = 101, TypeCursorColumn = 102,
    TypeRowId = 104,
    TypeLabel = 106,
    TypeObject = 108,
    TypeRef = 110,
    TypeClob = 112,
    TypeBlob = 113,
    TypeBFile = 114,
    TypeCFile = 115,
    TypeCursor = 116,     // a statement handle
    // The next four stand for the types below them, with the value's own bytes in the
    // buffer in place of a descriptor: 7 to 11 (counted in the length array), 13, 5 and 11.
    // Zones are applied as for a descriptor: a define of TypeTimeStampBytes takes every
    // kind of TIMESTAMP column and gives its wall time.
    TypeTimeStampBytes = 180, TypeTimeStampTZBytes = 181, TypeIntervalYMBytes = 182, TypeIntervalDSBytes = 183,
    TypeTimeStamp = 187,  // a date-time descriptor
    TypeTimeStampTZ = 188,
    TypeIntervalYM = 189, // an interval descriptor
    TypeIntervalDS = 190,
    TypeTimeStampLTZ = 232,
    TypeBoolean = 252,
};

// Types that the server, and descriptions of release 7, give other numbers.
enum TServerType : uint16_t {
    ServerObject = 109, ServerRef = 111,
    ServerTimeStamp = 180, ServerTimeStampTZ = 181, ServerIntervalYM = 182, ServerIntervalDS = 183,
    ServerURowId = 208, ServerTimeStampLTZ = 231,
};

// Numbers of OCIAttrGet and OCIAttrSet.
enum TAttribute : uint32_t {
    AttrDataSize = 1, AttrDataType = 2, AttrName = 4, AttrPrecision = 5, AttrScale = 6, AttrIsNull = 7,
    AttrTypeName = 8, AttrSchemaName = 9, AttrFractionPrecision = 16, AttrCharsetId = 31,
    AttrCharsetForm = 32, AttrCharSize = 286,
    // Statements. AttrPrefetchRows is set before the execution: so many rows of a query
    // come with its reply, before there are defines, and later fetches take them first.
    // Defines that only the server can serve, such as text of a NUMBER, then make the first
    // fetch run the query again: the binds must still be there.
    AttrRowCount = 9, AttrSqlFunction = 10, AttrPrefetchRows = 11, AttrPrefetchMemory = 13,
    AttrParamCount = 18, AttrRowId = 19, AttrStmtType = 24, AttrParseErrorOffset = 129,
    AttrStmtState = 182, AttrCurrentPosition = 164, AttrRowsFetched = 197, AttrLobPrefetchSize = 439, AttrLobPrefetchLength = 440,
    AttrImplicitResultCount = 463,
    // Of direct statements: a number for the columns as they were described last. No other
    // description has the same, of any statement.
    AttrDescriptionNumber = 10011,
    // Descriptions of objects: of the handle that OCIDescribeAny fills, and of lists.
    AttrDescribePublic = 250, AttrParam = 124, AttrParamType = 123, AttrNumParams = 121, AttrListType = 128,
    AttrNumCols = 102, AttrListColumns = 103, AttrListArguments = 108, AttrListSubprograms = 109, AttrListTypeMethods = 231,
    // Types, their attributes and elements.
    AttrTypeCode = 216, AttrCollectionTypeCode = 217, AttrCollectionElement = 227, AttrNumTypeAttrs = 228,
    AttrListTypeAttrs = 229, AttrNumElems = 234, AttrSupertypeSchema = 259, AttrSupertypeName = 260,
    AttrIsFinalType = 279,
    AttrTypeDescriptor = 10013,  // of an attribute or element with a structure, in direct sessions
    AttrCacheOptSize = 34, AttrCacheMaxSize = 35,  // of an environment
    AttrLinkName = 111, AttrHasDefault = 212, AttrIoMode = 213,
    // Of client libraries only.
    AttrEnvUtf16 = 209,
    AttrTransaction = 8, AttrInternalName = 25, AttrXid = 27, AttrTransactionName = 29, AttrMaxDataSize = 33,
    AttrFailoverCallback = 43, AttrProxyCredentials = 99, AttrMaxCharSize = 163, AttrStmtCacheSize = 176,
    AttrNotificationPort = 390,
    // Of the direct path.
    AttrDateFormat = 75, AttrBufferSize = 77, AttrNumRows = 81, AttrColCount = 82,
    AttrLogonArea = 10010,  // of a session in the style of release 7
    // Service context, server and session.
    AttrEnv = 5, AttrServer = 6, AttrSession = 7, AttrUserName = 22, AttrPassword = 23, AttrClientId = 278,
    AttrUnauthorizedBanner = 307, AttrAuditBanner = 308,
    // Of a direct service context only, set before OCISessionBegin. The first two are
    // int32; the rest are addresses of the option objects of transport/, with size 0.
    // AttrCharsetId and AttrCharsetName choose the client's character set.
    AttrCharsetName = 20, AttrConnectTimeout = 10001, AttrIPVersion = 10002, AttrIOHandler = 10004,
    AttrSSLOptions = 10005, AttrSSHOptions = 10006, AttrHttpOptions = 10007, AttrProxyOptions = 10008,
    // Of a logged-on direct service context. To be read: the database's character set. To be
    // set: how long the calls from now on wait for the server in all, int32 milliseconds.
    AttrDatabaseCharsetId = 10009, AttrWaitLimit = 10011,  // negative: no limit
    AttrAbandonServer = 10012,  // set by any thread, without a value: the call that runs fails
};

// What a statement is, by its first word, as AttrStmtType tells.
enum TStmtType : uint16_t {
    StmtUnknown = 0, StmtSelect = 1, StmtUpdate = 2, StmtDelete = 3, StmtInsert = 4, StmtCreate = 5, StmtDrop = 6,
    StmtAlter = 7, StmtBegin = 8, StmtDeclare = 9, StmtExplain = 10, StmtMerge = 16,
    StmtUnbound14 = 14, StmtUnbound15 = 15,  // of client libraries: run without their parameters
};

// What OCIDescribeAny has found, as AttrParamType tells.
enum TParamKind : uint8_t {
    KindPlaceholder = 0, KindTable = 1, KindView = 2, KindProcedure = 3, KindFunction = 4, KindPackage = 5,
    KindType = 6, KindSynonym = 7, KindSequence = 8, KindColumn = 9, KindArgument = 10, KindList = 11,
};

// The character set of a text in the database: that of CHAR and CLOB, or that of NCHAR and NCLOB.
enum TCharsetForm : uint8_t { FormImplicit = 1, FormNational = 2 };

// What callbacks of dynamic binds and defines say of a piece, and answer.
enum TPiece : uint8_t { PieceOne = 0, PieceFirst = 1, PieceNext = 2, PieceLast = 3 };
constexpr int32_t ContinueCode = -24200;

// Modes of OCIStmtExecute (a bit set) and of OCIEnvCreate.
enum TMode : uint32_t {
    ModeDefault = 0,
    ModeDynamic = 2,  // of a bind or define: callbacks exchange the values
    ModeScrollable = 8,
    ModeDescribeOnly = 0x10,
    ModeCommitOnSuccess = 0x20,
    ModeUtf16 = 0x4000,
};

// Modes of OCISessionBegin: as whom the user logs on, and one flag.
enum TSessionMode : uint32_t {
    SessionSysDba = 2, SessionSysOper = 4, SessionSysAsm = 0x8000, SessionSysBackup = 0x20000, SessionSysDg = 0x40000,
    SessionSysKm = 0x80000,
    SessionCachesStatements = 0x40,
};

// clang-format on

}  // namespace lumaris::oci
