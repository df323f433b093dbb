// The entry points of the call interface, in table order:
//
//   X(group, result, name, (arguments))
//
// A client library offers a group from its release on: Base from 8.0, V81, V90 and
// V100 from the release they are named after; Objects come with Base. Texts are
// UTF-8, or UTF-16 in an environment made with ModeUtf16; their sizes are in bytes.
#pragma once

#include <cstddef>
#include <cstdint>

#define LUMARIS_OCI_ENTRIES(X) \
    X(Base, int32_t, OCIAttrGet1, (void* target, uint32_t targetType, void* value, uint32_t* size, \
        uint32_t attribute, void* err)) \
    X(Base, int32_t, OCIAttrGet2, (void* target, uint32_t targetType, int32_t* value, uint32_t* size, \
        uint32_t attribute, void* err)) \
    X(Base, int32_t, OCIAttrSet1, (void* target, uint32_t targetType, void* value, uint32_t size, \
        uint32_t attribute, void* err)) \
    X(Base, int32_t, OCIAttrSet2, (void* target, uint32_t targetType, int32_t* value, uint32_t size, \
        uint32_t attribute, void* err)) \
    X(Base, int32_t, OCIBindArrayOfStruct, (void* bind, void* err, uint32_t valueSkip, uint32_t \
        indicatorSkip, uint32_t lengthSkip, uint32_t codeSkip)) \
    X(Base, int32_t, OCIBindByName, (void* stmt, void** bind, void* err, const void* name, int32_t \
        nameSize, void* value, int32_t valueSize, uint16_t type, void* indicators, uint16_t* lengths, \
        uint16_t* codes, uint32_t maxArray, uint32_t* currentArray, uint32_t mode)) \
    X(Base, int32_t, OCIBindByPos, (void* stmt, void** bind, void* err, uint32_t position, void* value, \
        int32_t valueSize, uint16_t type, void* indicators, uint16_t* lengths, uint16_t* codes, uint32_t \
        maxArray, uint32_t* currentArray, uint32_t mode)) \
    X(Base, int32_t, OCIBindDynamic, (void* bind, void* err, void* inContext, void* inCallback, void* \
        outContext, void* outCallback)) \
    X(Base, int32_t, OCIBindObject, (void* bind, void* err, const void* type, void** instance, uint32_t* \
        instanceSize, void** indicator, uint32_t* indicatorSize)) \
    X(Base, int32_t, OCIBreak, (void* svc, void* err)) \
    X(Base, int32_t, OCIDefineArrayOfStruct, (void* define, void* err, uint32_t valueSkip, uint32_t \
        indicatorSkip, uint32_t lengthSkip, uint32_t codeSkip)) \
    X(Base, int32_t, OCIDefineByPos, (void* stmt, void** define, void* err, uint32_t position, void* \
        value, int32_t valueSize, uint16_t type, void* indicators, uint16_t* lengths, uint16_t* codes, \
        uint32_t mode)) \
    X(Base, int32_t, OCIDefineDynamic, (void* define, void* err, void* context, void* callback)) \
    X(Base, int32_t, OCIDefineObject, (void* define, void* err, const void* type, void** instance, \
        uint32_t* instanceSize, void** indicator, uint32_t* indicatorSize)) \
    X(Base, int32_t, OCIDescribeAny, (void* svc, void* err, void* object, uint32_t objectSize, uint8_t \
        objectKind, uint8_t level, uint8_t paramType, void* describe)) \
    X(Base, int32_t, OCIDescriptorAlloc, (const void* parent, void** descriptor, uint32_t type, size_t \
        extra, void** extraMemory)) \
    X(Base, int32_t, OCIDescriptorFree, (void* descriptor, uint32_t type)) \
    X(Base, int32_t, OCIEnvInit, (void** env, uint32_t mode, size_t extra, void** extraMemory)) \
    X(Base, int32_t, OCIErrorGet, (void* handle, uint32_t record, void* sqlState, int32_t* code, void* \
        buffer, uint32_t bufferSize, uint32_t type)) \
    X(Base, int32_t, OCIHandleAlloc, (const void* parent, void** handle, uint32_t type, size_t extra, \
        void** extraMemory)) \
    X(Base, int32_t, OCIHandleFree, (void* handle, uint32_t type)) \
    X(Base, int32_t, OCIInitialize, (uint32_t mode, const void* context, void* allocate, void* \
        reallocate, void* release)) \
    X(Base, int32_t, OCILdaToSvcCtx, (void** svc, void* err, void* lda)) \
    X(Base, int32_t, OCIParamGet, (const void* handle, uint32_t type, void* err, void** param, uint32_t \
        position)) \
    X(Base, int32_t, OCIPasswordChange, (void* svc, void* err, const void* user, uint32_t userSize, const \
        void* oldPassword, uint32_t oldSize, const void* newPassword, uint32_t newSize, uint32_t mode)) \
    X(Base, int32_t, OCIReset, (void* handle, void* err)) \
    X(Base, int32_t, OCIServerAttach, (void* server, void* err, const void* name, int32_t nameSize, \
        uint32_t mode)) \
    X(Base, int32_t, OCIServerDetach, (void* server, void* err, uint32_t mode)) \
    X(Base, int32_t, OCIServerVersion, (void* handle, void* err, void* buffer, uint32_t bufferSize, \
        uint8_t type)) \
    X(Base, int32_t, OCISessionBegin, (void* svc, void* err, void* session, uint32_t credentials, \
        uint32_t mode)) \
    X(Base, int32_t, OCISessionEnd, (void* svc, void* err, void* session, uint32_t mode)) \
    X(Base, int32_t, OCISessionGet, (void* env, void* err, void** svc, void* authInfo, void* name, \
        uint32_t nameSize, const void* tag, uint32_t tagSize, void** returnTag, uint32_t* returnTagSize, \
        int32_t* found, uint32_t mode)) \
    X(Base, int32_t, OCISessionRelease, (void* svc, void* err, void* tag, uint32_t tagSize, uint32_t \
        mode)) \
    X(Base, int32_t, OCISessionPoolCreate, (void* env, void* err, void* pool, void** poolName, uint32_t* \
        poolNameSize, const void* server, uint32_t serverSize, uint32_t minimum, uint32_t maximum, \
        uint32_t increment, void* user, uint32_t userSize, void* password, uint32_t passwordSize, \
        uint32_t mode)) \
    X(Base, int32_t, OCISessionPoolDestroy, (void* pool, void* err, uint32_t mode)) \
    X(Base, int32_t, OCITransStart, (void* svc, void* err, uint32_t timeout, uint32_t flags)) \
    X(Base, int32_t, OCITransRollback, (void* svc, void* err, uint32_t flags)) \
    X(Base, int32_t, OCITransCommit, (void* svc, void* err, uint32_t flags)) \
    X(Base, int32_t, OCITransDetach, (void* svc, void* err, uint32_t flags)) \
    X(Base, int32_t, OCITransPrepare, (void* svc, void* err, uint32_t flags)) \
    X(Base, int32_t, OCITransForget, (void* svc, void* err, uint32_t flags)) \
    X(Base, int32_t, OCIStmtExecute, (void* svc, void* stmt, void* err, uint32_t iterations, uint32_t \
        rowOffset, const void* snapIn, void* snapOut, uint32_t mode)) \
    X(Base, int32_t, OCIStmtFetch, (void* stmt, void* err, uint32_t rows, uint16_t orientation, uint32_t \
        mode)) \
    X(Base, int32_t, OCIStmtFetch2, (void* stmt, void* err, uint32_t rows, uint16_t orientation, int32_t \
        offset, uint32_t mode)) \
    X(Base, int32_t, OCIStmtGetPieceInfo, (const void* stmt, void* err, void** handle, uint32_t* type, \
        uint8_t* direction, uint32_t* iteration, uint32_t* index, uint8_t* piece)) \
    X(Base, int32_t, OCIStmtPrepare, (void* stmt, void* err, const void* text, uint32_t textSize, \
        uint32_t language, uint32_t mode)) \
    X(V90, int32_t, OCIStmtPrepare2, (void* svc, void** stmt, void* err, const void* text, uint32_t \
        textSize, const void* key, uint32_t keySize, uint32_t language, uint32_t mode)) \
    X(V90, int32_t, OCIStmtPrepare3, (void* svc, void* stmt, void* err, const void* text, uint32_t \
        textSize, uint32_t language, uint32_t mode)) \
    X(V90, int32_t, OCIStmtRelease, (void* stmt, void* err, const void* key, uint32_t keySize, uint32_t \
        mode)) \
    X(V90, int32_t, OCIStmtGetNextResult, (void* stmt, void* err, void** result, uint32_t* resultType, \
        uint32_t mode)) \
    X(Base, int32_t, OCIStmtSetPieceInfo, (void* handle, uint32_t type, void* err, const void* buffer, \
        uint32_t* size, uint8_t piece, const void* indicator, uint16_t* code)) \
    X(Base, int32_t, OCISvcCtxToLda, (void* svc, void* err, void* lda)) \
    X(Base, int32_t, OCILobAppend, (void* svc, void* err, void* target, void* source)) \
    X(Base, int32_t, OCILobAssign, (void* env, void* err, const void* source, void** target)) \
    X(Base, int32_t, OCILobCharSetForm, (void* env, void* err, const void* locator, uint8_t* form)) \
    X(Base, int32_t, OCILobCharSetId, (void* env, void* err, const void* locator, uint16_t* charset)) \
    X(Base, int32_t, OCILobCopy, (void* svc, void* err, void* target, void* source, uint32_t amount, \
        uint32_t targetOffset, uint32_t sourceOffset)) \
    X(Base, int32_t, OCILobOpen, (void* svc, void* err, void* locator, uint8_t mode)) \
    X(Base, int32_t, OCILobClose, (void* svc, void* err, void* locator)) \
    X(Base, int32_t, OCILobIsOpen, (void* svc, void* err, void* locator, int32_t* flag)) \
    X(Base, int32_t, OCILobCreateTemporary, (void* svc, void* err, void* locator, uint16_t charset, \
        uint8_t form, uint8_t lobType, int32_t cache, uint16_t duration)) \
    X(Base, int32_t, OCILobFreeTemporary, (void* svc, void* err, void* locator)) \
    X(Base, int32_t, OCILobIsTemporary, (void* env, void* err, void* locator, int32_t* flag)) \
    X(Base, int32_t, OCILobDisableBuffering, (void* svc, void* err, void* locator)) \
    X(Base, int32_t, OCILobEnableBuffering, (void* svc, void* err, void* locator)) \
    X(Base, int32_t, OCILobErase, (void* svc, void* err, void* locator, uint32_t* amount, uint32_t \
        offset)) \
    X(Base, int32_t, OCILobFileClose, (void* svc, void* err, void* locator)) \
    X(Base, int32_t, OCILobFileExists, (void* svc, void* err, void* locator, int32_t* flag)) \
    X(Base, int32_t, OCILobFileGetName, (void* env, void* err, const void* locator, void* directory, \
        uint16_t* directorySize, void* file, uint16_t* fileSize)) \
    X(Base, int32_t, OCILobFileIsOpen, (void* svc, void* err, void* locator, int32_t* flag)) \
    X(Base, int32_t, OCILobFileOpen, (void* svc, void* err, void* locator, uint8_t mode)) \
    X(Base, int32_t, OCILobFileSetName, (void* env, void* err, void** locator, const void* directory, \
        uint16_t directorySize, const void* file, uint16_t fileSize)) \
    X(Base, int32_t, OCILobFlushBuffer, (void* svc, void* err, void* locator, uint32_t flag)) \
    X(Base, int32_t, OCILobGetLength, (void* svc, void* err, void* locator, uint32_t* length)) \
    X(V100, int32_t, OCILobGetLength2, (void* svc, void* err, void* locator, uint64_t* length)) \
    X(Base, int32_t, OCILobIsEqual, (void* env, const void* a, const void* b, int32_t* equal)) \
    X(Base, int32_t, OCILobLoadFromFile, (void* svc, void* err, void* target, void* source, uint32_t \
        amount, uint32_t targetOffset, uint32_t sourceOffset)) \
    X(Base, int32_t, OCILobLocatorIsInit, (void* env, void* err, const void* locator, int32_t* flag)) \
    X(Base, int32_t, OCILobRead, (void* svc, void* err, void* locator, uint32_t* amount, uint32_t offset, \
        void* buffer, uint32_t bufferSize, void* context, void* callback, uint16_t charset, uint8_t \
        form)) \
    X(V100, int32_t, OCILobRead2, (void* svc, void* err, void* locator, uint64_t* byteAmount, uint64_t* \
        charAmount, uint64_t offset, void* buffer, uint64_t bufferSize, uint8_t piece, void* context, \
        void* callback, uint16_t charset, uint8_t form)) \
    X(Base, int32_t, OCILobTrim, (void* svc, void* err, void* locator, uint32_t length)) \
    X(Base, int32_t, OCILobWrite, (void* svc, void* err, void* locator, uint32_t* amount, uint32_t \
        offset, void* buffer, uint32_t bufferSize, uint8_t piece, void* context, void* callback, uint16_t \
        charset, uint8_t form)) \
    X(Objects, int32_t, OCICacheFlush, (void* env, void* err, const void* svc, void* context, void* \
        callback, void** ref)) \
    X(Objects, int32_t, OCICacheFree, (void* env, void* err, const void* svc)) \
    X(Objects, int32_t, OCICacheRefresh, (void* env, void* err, const void* svc, uint32_t option, void* \
        context, void* callback, void** ref)) \
    X(Objects, int32_t, OCICacheUnmark, (void* env, void* err, const void* svc)) \
    X(Objects, int32_t, OCICacheUnpin, (void* env, void* err, const void* svc)) \
    X(Objects, int32_t, OCIObjectCopy, (void* env, void* err, const void* svc, void* source, void* \
        sourceIndicator, void* target, void* targetIndicator, void* type, uint16_t duration, uint8_t \
        option)) \
    X(Objects, int32_t, OCIObjectExists, (void* env, void* err, void* instance, int32_t* exists)) \
    X(Objects, int32_t, OCIObjectFlush, (void* env, void* err, void* instance)) \
    X(Objects, int32_t, OCIObjectFree, (void* env, void* err, void* instance, uint16_t flags)) \
    X(Objects, void*, OCIObjectPtr, (void* env, void* err, void* instance)) \
    X(Objects, int32_t, OCIObjectGetAttr, (void* env, void* err, void* instance, void* indicator, void* \
        type, const void** names, const uint32_t* nameSizes, uint32_t nameCount, const uint32_t* indexes, \
        uint32_t indexCount, int16_t* attrNull, void** attrIndicator, void** attrValue, void** attrType)) \
    X(Objects, int32_t, OCIObjectGetInd, (void* env, void* err, void* instance, void** indicator)) \
    X(Objects, int32_t, OCIObjectGetObjectRef, (void* env, void* err, void* instance, void* ref)) \
    X(Objects, int32_t, OCIObjectGetProperty, (void* env, void* err, const void* instance, uint32_t \
        property, void* value, uint32_t* size)) \
    X(Objects, int32_t, OCIObjectGetTypeRef, (void* env, void* err, void* instance, void* ref)) \
    X(Objects, int32_t, OCIObjectIsDirty, (void* env, void* err, void* instance, int32_t* dirty)) \
    X(Objects, int32_t, OCIObjectIsLocked, (void* env, void* err, void* instance, int32_t* locked)) \
    X(Objects, int32_t, OCIObjectLock, (void* env, void* err, void* instance)) \
    X(Objects, int32_t, OCIObjectMarkDelete, (void* env, void* err, void* instance)) \
    X(Objects, int32_t, OCIObjectMarkDeleteByRef, (void* env, void* err, void* ref)) \
    X(Objects, int32_t, OCIObjectMarkUpdate, (void* env, void* err, void* instance)) \
    X(Objects, int32_t, OCIObjectNew, (void* env, void* err, const void* svc, uint16_t typeCode, void* \
        type, void* table, uint16_t duration, int32_t value, void** instance)) \
    X(Objects, int32_t, OCIObjectPin, (void* env, void* err, void* ref, void* complex, int32_t pinOption, \
        uint16_t duration, int32_t lockOption, void** object)) \
    X(Objects, int32_t, OCIObjectPin2, (void* env, const void* svc, void* err, void* ref, void* complex, \
        int32_t pinOption, uint16_t duration, int32_t lockOption, void** object)) \
    X(Objects, int32_t, OCIObjectPinCountReset, (void* env, void* err, void* instance)) \
    X(Objects, int32_t, OCIObjectPinTable, (void* env, void* err, const void* svc, const void* schema, \
        uint32_t schemaSize, const void* name, uint32_t nameSize, const void* ref, uint16_t duration, \
        void** object)) \
    X(Objects, int32_t, OCIObjectRefresh, (void* env, void* err, void* instance)) \
    X(Objects, int32_t, OCIObjectSetAttr, (void* env, void* err, void* instance, void* indicator, void* \
        type, const void** names, const uint32_t* nameSizes, uint32_t nameCount, const uint32_t* indexes, \
        uint32_t indexCount, int16_t attrNull, const void* attrIndicator, const void* attrValue)) \
    X(Objects, int32_t, OCIObjectUnmark, (void* env, void* err, void* instance)) \
    X(Objects, int32_t, OCIObjectUnmarkByRef, (void* env, void* err, void* ref)) \
    X(Objects, int32_t, OCIObjectUnpin, (void* env, void* err, void* instance)) \
    X(Objects, int32_t, OCITypeByName, (void* env, void* err, const void* svc, const void* schema, \
        uint32_t schemaSize, const void* name, uint32_t nameSize, const void* version, uint32_t \
        versionSize, uint16_t duration, int32_t option, void** type)) \
    X(Objects, int32_t, OCITypeByRef, (void* env, void* err, const void* ref, uint16_t duration, int32_t \
        option, void** type)) \
    X(Objects, int32_t, OCICollAppend, (void* env, void* err, const void* element, const void* indicator, \
        void* collection)) \
    X(Objects, int32_t, OCICollAssign, (void* env, void* err, const void* source, void* target)) \
    X(Objects, int32_t, OCICollAssignElem, (void* env, void* err, int32_t index, const void* element, \
        const void* indicator, void* collection)) \
    X(Objects, int32_t, OCICollGetElem, (void* env, void* err, const void* collection, int32_t index, \
        int32_t* exists, void** element, void** indicator)) \
    X(Objects, int32_t, OCICollMax, (void* env, const void* collection)) \
    X(Objects, int32_t, OCICollSize, (void* env, void* err, const void* collection, int32_t* size)) \
    X(Objects, int32_t, OCICollTrim, (void* env, void* err, int32_t count, void* collection)) \
    X(Objects, int32_t, OCIDateAssign, (void* err, const void* source, void* target)) \
    X(Objects, int32_t, OCIDateFromText, (void* err, const void* text, uint32_t textSize, const void* \
        format, uint8_t formatSize, const void* language, uint32_t languageSize, void* date)) \
    X(Objects, void, OCIDateGetDate, (const void* date, int16_t* year, uint8_t* month, uint8_t* day)) \
    X(Objects, void, OCIDateGetTime, (const void* date, uint8_t* hour, uint8_t* minute, uint8_t* second)) \
    X(Objects, void, OCIDateSetDate, (void* date, int16_t year, uint8_t month, uint8_t day)) \
    X(Objects, void, OCIDateSetTime, (void* date, uint8_t hour, uint8_t minute, uint8_t second)) \
    X(Objects, int32_t, OCIDateToText, (void* err, const void* date, const void* format, uint8_t \
        formatSize, const void* language, uint32_t languageSize, uint32_t* bufferSize, void* buffer)) \
    X(Objects, int32_t, OCINumberAssign, (void* err, const void* source, void* target)) \
    X(Objects, int32_t, OCINumberCmp, (void* err, const void* a, const void* b, int32_t* result)) \
    X(Objects, int32_t, OCINumberFromInt, (void* err, const void* value, uint32_t size, uint32_t sign, \
        void* number)) \
    X(Objects, int32_t, OCINumberFromReal, (void* err, const void* value, uint32_t size, void* number)) \
    X(Objects, int32_t, OCINumberFromText, (void* err, const void* text, uint32_t textSize, const void* \
        format, uint32_t formatSize, const void* nls, uint32_t nlsSize, void* number)) \
    X(Objects, int32_t, OCINumberToInt, (void* err, const void* number, uint32_t size, uint32_t sign, \
        void* value)) \
    X(Objects, int32_t, OCINumberToReal, (void* err, const void* number, uint32_t size, void* value)) \
    X(Objects, int32_t, OCINumberToText, (void* err, const void* number, const void* format, uint32_t \
        formatSize, const void* nls, uint32_t nlsSize, uint32_t* bufferSize, void* buffer)) \
    X(Objects, int32_t, OCIRefAssign, (void* env, void* err, const void* source, void** target)) \
    X(Objects, void, OCIRefClear, (void* env, void* ref)) \
    X(Objects, int32_t, OCIRefIsEqual, (void* env, const void* a, const void* b)) \
    X(Objects, int32_t, OCIRefIsNull, (void* env, const void* ref)) \
    X(Objects, int32_t, OCIRefToHex, (void* env, void* err, const void* ref, void* hex, uint32_t* \
        hexSize)) \
    X(Objects, int32_t, OCIStringAllocSize, (void* env, void* err, const void* string, uint32_t* size)) \
    X(Objects, int32_t, OCIStringAssign, (void* env, void* err, const void* source, void** target)) \
    X(Objects, int32_t, OCIStringAssignText, (void* env, void* err, const void* text, uint32_t textSize, \
        void** target)) \
    X(Objects, void*, OCIStringPtr, (void* env, const void* string)) \
    X(Objects, int32_t, OCIStringResize, (void* env, void* err, uint32_t size, void** string)) \
    X(Objects, uint32_t, OCIStringSize, (void* env, const void* string)) \
    X(Objects, int32_t, OCITableDelete, (void* env, void* err, int32_t index, void* table)) \
    X(Objects, int32_t, OCITableExists, (void* env, void* err, const void* table, int32_t index, int32_t* \
        exists)) \
    X(Objects, int32_t, OCITableFirst, (void* env, void* err, const void* table, int32_t* index)) \
    X(Objects, int32_t, OCITableLast, (void* env, void* err, const void* table, int32_t* index)) \
    X(Objects, int32_t, OCITableNext, (void* env, void* err, int32_t index, const void* table, int32_t* \
        next, int32_t* exists)) \
    X(Objects, int32_t, OCITablePrev, (void* env, void* err, int32_t index, const void* table, int32_t* \
        previous, int32_t* exists)) \
    X(Objects, int32_t, OCITableSize, (void* env, void* err, const void* table, int32_t* size)) \
    X(V81, int32_t, OCIEnvCreate, (void** env, uint32_t mode, const void* context, void* allocate, void* \
        reallocate, void* release, size_t extra, void** extraMemory)) \
    X(V90, int32_t, OCIEnvNlsCreate, (void** env, uint32_t mode, void* context, void* allocate, void* \
        reallocate, void* release, size_t extra, void** extraMemory, uint16_t charset, uint16_t \
        nationalCharset)) \
    X(V81, int32_t, OCIDirPathAbort, (void* context, void* err)) \
    X(V81, int32_t, OCIDirPathColArrayEntryGet, (void* columnArray, void* err, uint32_t row, uint16_t \
        column, uint8_t** data, uint32_t* size, uint8_t* flag)) \
    X(V81, int32_t, OCIDirPathColArrayEntrySet, (void* columnArray, void* err, uint32_t row, uint16_t \
        column, uint8_t* data, uint32_t size, uint8_t flag)) \
    X(V81, int32_t, OCIDirPathColArrayRowGet, (void* columnArray, void* err, uint32_t row, uint8_t*** \
        data, uint32_t** sizes, uint8_t** flags)) \
    X(V81, int32_t, OCIDirPathColArrayReset, (void* columnArray, void* err)) \
    X(V81, int32_t, OCIDirPathColArrayToStream, (void* columnArray, const void* context, void* stream, \
        void* err, uint32_t rowCount, uint32_t rowOffset)) \
    X(V81, int32_t, OCIDirPathFinish, (void* context, void* err)) \
    X(V81, int32_t, OCIDirPathLoadStream, (void* context, void* stream, void* err)) \
    X(V81, int32_t, OCIDirPathPrepare, (void* context, void* svc, void* err)) \
    X(V81, int32_t, OCIDirPathStreamReset, (void* stream, void* err)) \
    X(V90, int32_t, OCIDateTimeConstruct, (void* env, void* err, void* dateTime, int16_t year, uint8_t \
        month, uint8_t day, uint8_t hour, uint8_t minute, uint8_t second, uint32_t fraction, const void* \
        zone, size_t zoneSize)) \
    X(V90, int32_t, OCIDateTimeCheck, (void* env, void* err, const void* dateTime, uint32_t* valid)) \
    X(V90, int32_t, OCIDateTimeFromText, (void* env, void* err, const void* text, size_t textSize, const \
        void* format, uint8_t formatSize, const void* language, size_t languageSize, void* dateTime)) \
    X(V90, int32_t, OCIDateTimeToText, (void* env, void* err, const void* dateTime, const void* format, \
        uint8_t formatSize, uint8_t precision, const void* language, size_t languageSize, uint32_t* \
        bufferSize, void* buffer)) \
    X(V90, int32_t, OCIDateTimeGetDate, (void* env, void* err, const void* dateTime, int16_t* year, \
        uint8_t* month, uint8_t* day)) \
    X(V90, int32_t, OCIDateTimeGetTime, (void* env, void* err, void* dateTime, uint8_t* hour, uint8_t* \
        minute, uint8_t* second, uint32_t* fraction)) \
    X(V90, int32_t, OCIDateTimeGetTimeZoneOffset, (void* env, void* err, const void* dateTime, int8_t* \
        hour, int8_t* minute)) \
    X(V90, int32_t, OCIDateTimeGetTimeZoneName, (void* env, void* err, const void* dateTime, uint8_t* \
        buffer, uint32_t* bufferSize)) \
    X(V90, int32_t, OCIDateTimeAssign, (void* env, void* err, const void* source, void* target)) \
    X(V90, int32_t, OCIDateTimeCompare, (void* env, void* err, const void* a, const void* b, int32_t* \
        result)) \
    X(V90, int32_t, OCIIntervalFromText, (void* env, void* err, const void* text, size_t textSize, void* \
        interval)) \
    X(V90, int32_t, OCIIntervalToText, (void* env, void* err, const void* interval, uint8_t \
        leadingPrecision, uint8_t fractionPrecision, void* buffer, size_t bufferSize, size_t* \
        resultSize)) \
    X(V90, int32_t, OCIIntervalCheck, (void* env, void* err, const void* interval, uint32_t* valid)) \
    X(V90, int32_t, OCIIntervalAssign, (void* env, void* err, const void* source, void* target)) \
    X(V90, int32_t, OCIIntervalCompare, (void* env, void* err, const void* a, const void* b, int32_t* \
        result)) \
    X(V90, int32_t, OCIIntervalSetYearMonth, (void* env, void* err, int32_t year, int32_t month, void* \
        interval)) \
    X(V90, int32_t, OCIIntervalGetYearMonth, (void* env, void* err, int32_t* year, int32_t* month, const \
        void* interval)) \
    X(V90, int32_t, OCIIntervalSetDaySecond, (void* env, void* err, int32_t day, int32_t hour, int32_t \
        minute, int32_t second, int32_t fraction, void* interval)) \
    X(V90, int32_t, OCIIntervalGetDaySecond, (void* env, void* err, int32_t* day, int32_t* hour, int32_t* \
        minute, int32_t* second, int32_t* fraction, const void* interval)) \
    X(V90, int32_t, OCIIntervalFromNumber, (void* env, void* err, void* interval, void* number)) \
    X(V90, int32_t, OCIPing, (void* svc, void* err, uint32_t mode)) \
    X(V90, int32_t, OCIXMLTypeNew, (void* svc, void* err, uint16_t duration, void* elementName, uint32_t \
        elementNameSize, void* schemaUrl, uint32_t schemaUrlSize, void** instance)) \
    X(V90, int32_t, OCIXMLTypeCreateFromSrc, (void* svc, void* err, uint16_t duration, uint8_t \
        sourceKind, void* source, int32_t indicator, void** instance)) \
    X(V90, int32_t, OCIXMLTypeExtract, (void* err, void* document, uint16_t duration, void* xpath, \
        uint32_t xpathSize, void* namespaces, uint32_t namespacesSize, void** instance)) \
    X(V90, int32_t, OCIXMLTypeTransform, (void* err, uint16_t duration, void* document, void* stylesheet, \
        void** instance)) \
    X(V90, int32_t, OCIXMLTypeExists, (void* err, void* document, void* xpath, uint32_t xpathSize, void* \
        namespaces, uint32_t namespacesSize, uint32_t* exists)) \
    X(V90, int32_t, OCIXMLTypeIsSchemaBased, (void* err, void* document, uint32_t* result)) \
    X(V90, int32_t, OCIXMLTypeGetSchema, (void* err, void* document, void** schema, void** url, uint32_t* \
        urlSize, void** rootElement, uint32_t* rootElementSize)) \
    X(V90, int32_t, OCIXMLTypeValidate, (void* err, void* document, void* schemaUrl, uint32_t \
        schemaUrlSize, uint32_t* valid)) \
    X(V90, int32_t, OCIXMLTypeGetDOM, (void* err, void* document, uint16_t duration, void** dom)) \
    X(V90, int32_t, OCIXMLTypeGetFromDOM, (void* err, void* dom, void** instance)) \
    X(V90, int32_t, OCIDOMFree, (void* err, void* dom)) \
    X(V90, int32_t, OCIAnyDataAccess, (void* svc, void* err, void* anyData, uint16_t typeCode, void* \
        type, void* indicator, void* value, uint32_t* size)) \
    X(V90, int32_t, OCIAnyDataConvert, (void* svc, void* err, uint16_t typeCode, void* type, uint16_t \
        duration, const void* indicator, const void* value, uint32_t size, void** anyData)) \
    X(V90, int32_t, OCIAnyDataGetType, (void* svc, void* err, void* anyData, uint16_t* typeCode, void** \
        type)) \
    X(V90, int32_t, OCIPStreamFromXMLType, (void* err, void* stream, void* instance, int32_t reserved)) \
    X(V90, int32_t, OCIPStreamRead, (void* err, void* stream, void* buffer, int64_t* size, int32_t \
        reserved)) \
    X(V90, int32_t, OCIPStreamClose, (void* err, void* stream)) \
    X(V90, int32_t, OCIRowidToChar, (void* rowId, void* buffer, uint16_t* size, void* err)) \
    X(Base, int32_t, OCIExtProcGetEnv, (void* context, void** env, void** svc, void** err)) \
    X(Base, void*, OCIExtProcAllocCallMemory, (void* context, uint32_t size)) \
    X(Base, int32_t, OCIExtProcRaiseExcpWithMsg, (void* context, int32_t code, void* message, uint32_t \
        messageSize)) \
    X(Base, int32_t, OCISubscriptionRegister, (void* svc, void** subscriptions, uint16_t count, void* \
        err, uint32_t mode)) \
    X(Base, int32_t, OCISubscriptionUnRegister, (void* svc, void* subscription, void* err, uint32_t \
        mode)) \
    X(Base, int32_t, OCISubscriptionEnable, (void* subscription, void* err, uint32_t mode)) \
    X(Base, int32_t, OCISubscriptionDisable, (void* subscription, void* err, uint32_t mode))
