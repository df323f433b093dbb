// The call interface of release 7, which client libraries still offer: functions that work on
// a logon area and on one cursor area for each statement.
#pragma once

#include <cstddef>
#include <cstdint>

#include "oci/OciTable.h"

// Names each function of the release 7 interface once, with its parameter list, and leaves it to
// the macro passed as X what to make of an entry. TOci7Table below expands the list into one
// function pointer type and one field per entry, so calls such as odessp and oerhms in the
// describing code go through the table and not through symbols linked directly. Each parameter
// list stands in its own parentheses, which lets its commas pass through X as a single argument.
// Every line but the last needs its backslash, or the list ends there.
#define LUMARIS_OCI7_ENTRIES(X) \
    X(obindps, (void* cursor, uint8_t opcode, void* name, int32_t nameSize, void* value, int32_t size, \
        int32_t type, int32_t scale, int16_t* indicators, uint16_t* lengths, uint16_t* codes, int32_t valueSkip, \
        int32_t indicatorSkip, int32_t lengthSkip, int32_t codeSkip, uint32_t maxArray, uint32_t* currentArray, \
        void* format, int32_t formatSize, int32_t formatType)) \
    X(obndra, (void* cursor, void* name, int32_t nameSize, void* value, int32_t size, int32_t type, int32_t scale, \
        int16_t* indicators, uint16_t* lengths, uint16_t* codes, uint32_t maxArray, uint32_t* currentArray, \
        void* format, int32_t formatSize, int32_t formatType)) \
    X(obndrn, (void* cursor, int32_t number, void* value, int32_t size, int32_t type, int32_t scale, \
        int16_t* indicator, void* format, int32_t formatSize, int32_t formatType)) \
    X(obndrv, (void* cursor, void* name, int32_t nameSize, void* value, int32_t size, int32_t type, int32_t scale, \
        int16_t* indicator, void* format, int32_t formatSize, int32_t formatType)) \
    X(obreak, (void* logon)) \
    X(ocan, (void* cursor)) \
    X(oclose, (void* cursor)) \
    X(ocof, (void* logon)) \
    X(ocom, (void* logon)) \
    X(ocon, (void* logon)) \
    X(odefin, (void* cursor, int32_t position, void* value, int32_t size, int32_t type, int32_t scale, \
        int16_t* indicator, void* format, int32_t formatSize, int32_t formatType, uint16_t* length, uint16_t* code)) \
    X(odefinps, (void* cursor, uint8_t opcode, int32_t position, void* value, int32_t size, int32_t type, \
        int32_t scale, int16_t* indicator, void* format, int32_t formatSize, int32_t formatType, uint16_t* lengths, \
        uint16_t* codes, int32_t valueSkip, int32_t indicatorSkip, int32_t lengthSkip, int32_t codeSkip)) \
    X(odescr, (void* cursor, int32_t position, int32_t* size, int16_t* type, void* name, int32_t* nameSize, \
        int32_t* displaySize, int16_t* precision, int16_t* scale, int16_t* nullable)) \
    X(odessp, (void* logon, void* name, size_t nameSize, void* reserved1, size_t reservedSize1, void* reserved2, \
        size_t reservedSize2, uint16_t* overload, uint16_t* position, uint16_t* level, void* argument, \
        uint16_t* argumentSize, uint16_t* dataType, uint8_t* hasDefault, uint8_t* mode, uint32_t* dataSize, \
        int16_t* precision, int16_t* scale, uint8_t* radix, uint32_t* spare, uint32_t* count)) \
    X(oerhms, (void* logon, int16_t code, void* buffer, int32_t bufferSize)) \
    X(oermsg, (int16_t code, void* buffer)) \
    X(oexec, (void* cursor)) \
    X(oexfet, (void* cursor, uint32_t rows, int32_t cancel, int32_t exact)) \
    X(oexn, (void* cursor, int32_t iterations, int32_t rowOffset)) \
    X(ofen, (void* cursor, int32_t rows)) \
    X(ofetch, (void* cursor)) \
    X(oflng, (void* cursor, int32_t position, void* buffer, int32_t bufferSize, int32_t type, uint32_t* length, \
        int32_t offset)) \
    X(ognfd, (void* cursor, void* descriptor)) \
    X(olog, (void* logon, void* host, void* user, int32_t userSize, void* password, int32_t passwordSize, \
        void* server, int32_t serverSize, uint32_t mode)) \
    X(ologof, (void* logon)) \
    X(onbclr, (void* logon)) \
    X(onbset, (void* logon)) \
    X(onbtst, (void* logon)) \
    X(oopt, (void* cursor, int32_t rollback, int32_t wait)) \
    X(oopen, (void* cursor, void* logon, void* database, int32_t databaseSize, int32_t areaSize, void* user, \
        int32_t userSize)) \
    X(oparse, (void* cursor, void* text, int32_t textSize, int32_t deferred, uint32_t language)) \
    X(opinit, (uint32_t mode)) \
    X(orol, (void* logon)) \
    X(ogetpi, (void* cursor, uint8_t* piece, void** context, uint32_t* iteration, uint32_t* index)) \
    X(osetpi, (void* cursor, uint8_t piece, void* buffer, uint32_t* length)) \
    X(sqllda, (void* logon)) \
    X(sqlld2, (void* logon, void* name, int32_t* nameSize))

namespace lumaris {

// A table of pointers that can be called from the moment it is constructed: each field starts at a
// TNotLinked function of its own signature, not at null. Comparing a field with null therefore
// doesn't tell whether a real function has been put there. The signatures are what the compiler
// checks calls against, so they have to agree with the client library exactly.
struct TOci7Table {
// The entry X(ocan, (void* cursor)) becomes the type Focan, int32_t(*)(void* cursor), and the
// field ocan of that type, set to &TNotLinked<Focan>::Call. The return type is fixed here as
// int32_t for the whole list, so an entry with another result can't be added without changing this
// macro.
#define LUMARIS_OCI7_FIELD(name, arguments) \
    using F##name = int32_t(*) arguments;    \
    F##name name = &TNotLinked<F##name>::Call;
    // Fields are laid out in the order of the list, so adding or moving an entry changes the
    // layout, and all code that uses the struct must be compiled again.
    LUMARIS_OCI7_ENTRIES(LUMARIS_OCI7_FIELD)
#undef LUMARIS_OCI7_FIELD
};

// The newer entry points, served by a library of release 7: the context of OCIEnvCreate is
// its TOci7Table.
const TOciTable& Oci7Adapter();

}  // namespace lumaris
