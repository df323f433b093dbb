// What help() says of functions and methods: what one does, how it is called, what it takes,
// gives and surprises with.
#pragma once

#include <cstddef>

namespace lumaris {

// A text whose lines end in a carriage return and a line feed.
template <size_t Size>
struct TDocText {
    // Holds the help texts as constants that are converted while compiling. The compiler deduces
    // Size from each literal, the constructor copies the text with new line ends, and the
    // conversion operator hands it out as a plain C string. The buffer has twice the size of the
    // source because in the worst case each character is a line feed and becomes two. AddTypeCast
    // is worded for connections and cursors alike; the clearing of conversions has a text for
    // each.
    char Text[2 * Size] = {};

    // The line feed behind R"( doesn't count.
    constexpr TDocText(const char (&source)[Size]) {
        size_t length = 0;
        // Starts at 1 to skip the first line feed, so a text begun right behind the opening
        // parenthesis would lose its first letter. The terminating zero is part of Size and is
        // copied too: a line feed, "ab", a line feed and "cd" make Size 7, and the result is "ab",
        // CR, LF, "cd" and the zero.
        for (size_t i = 1; i < Size; ++i) {
            if (source[i] == '\n') Text[length++] = '\r';
            Text[length++] = source[i];
        }
    }
    // The pointer leads into the object itself, so it is valid only as long as the object. The
    // constants below last for the whole program, so their pointers can be kept.
    constexpr operator const char*() const { return Text; }
};

namespace doc {

// --- Module

inline constexpr TDocText Date = R"(
Makes the date of a calendar day.

SYNTAX
    Date(year, month, day)

RETURN VALUE
    A `datetime.date`.)";

inline constexpr TDocText Time = R"(
Makes a time of day.

SYNTAX
    Time(hour, minute, second[, tzinfo])

ARGUMENTS
    second    may have a fraction

RETURN VALUE
    A `datetime.time`.)";

// The nested brackets mean that an argument needs those before it: the call takes 3, 5, 6 or 7
// arguments, not 4, as hour and minute come together.
inline constexpr TDocText Timestamp = R"(
Makes a date with a time of day.

SYNTAX
    Timestamp(year, month, day[, hour, minute[, second[, tzinfo]]])

ARGUMENTS
    second    may have a fraction

RETURN VALUE
    A `datetime.datetime`.)";

// The ticks count from a moment in UTC, but the day is local: 0 gives 1970-01-01 in London and
// 1969-12-31 in New York.
inline constexpr TDocText DateFromTicks = R"(
Makes the local date of a moment.

SYNTAX
    DateFromTicks(ticks)

ARGUMENTS
    ticks    seconds since 1970-01-01 UTC, as `time.time()` gives them

RETURN VALUE
    A `datetime.date`.)";

inline constexpr TDocText TimeFromTicks = R"(
Makes the local time of day of a moment.

SYNTAX
    TimeFromTicks(ticks)

ARGUMENTS
    ticks    seconds since 1970-01-01 UTC, as `time.time()` gives them

RETURN VALUE
    A `datetime.time`.)";

inline constexpr TDocText TimestampFromTicks = R"(
Makes the local date and time of a moment.

SYNTAX
    TimestampFromTicks(ticks)

ARGUMENTS
    ticks    seconds since 1970-01-01 UTC, as `time.time()` gives them

RETURN VALUE
    A `datetime.datetime`.)";

inline constexpr TDocText Binary = R"(
Makes a value for a RAW or BLOB column.

SYNTAX
    Binary(value)

RETURN VALUE
    A `binary` object with a copy of the bytes.

REMARKS
    `bytes` can be passed as they are.)";

inline constexpr TDocText Point = R"(
Makes a pair of coordinates.

SYNTAX
    Point(x, y)

RETURN VALUE
    A `point` object.)";

// --- Connections and cursors

inline constexpr TDocText AddTypeCast = R"(
Has fetched columns converted to a Python type.

SYNTAX
    addtypecast(target[, type])

ARGUMENTS
    target    a database type code, a column name, an item of `cursor.description`, a tuple or
              list of these, a type object such as `oracle.NUMBER`, or a dict {name or code: type}
    type      int, float, bool, str, bytes, `oracle.binary`, `datetime.date`, `datetime.time` or
              `datetime.datetime`; or a number: text of at most so many bytes in UTF-8

REMARKS
    Counts for the queries to come: of a cursor, or of all cursors of a connection, where a cursor's
    own conversions come first. Columns that can't become the type stay as they are. Values that
    don't fit are cut without an error.)";

// --- Connections

inline constexpr TDocText ConnectionClose = R"(
Closes the connection and its cursors.

SYNTAX
    close()

REMARKS
    What was not committed is rolled back. A connection from a pool goes back to it.)";

inline constexpr TDocText ConnectionCursor = R"(
Makes a cursor, which runs statements and fetches their rows.

SYNTAX
    cursor([name])

ARGUMENTS
    name    a cursor with a name can be executed only once

RETURN VALUE
    A cursor object.)";

inline constexpr TDocText Commit = R"(
Makes the changes since the last commit permanent.

SYNTAX
    commit()

REMARKS
    While `autocommit` is True, every statement is committed by itself.)";

// Callers must know of the failure case: after an error from rollback() the connection is closed,
// so trying again takes a new one.
inline constexpr TDocText Rollback = R"(
Takes back the changes since the last commit.

SYNTAX
    rollback()

REMARKS
    While `autocommit` is True, there is nothing to take back.
    When it fails, the connection is closed, and the server takes the changes back by itself.)";

// The literal ends at a closing parenthesis followed by a quote, so of the two parentheses at the
// end the first still belongs to the text. The same pair inside a text would cut it short.
inline constexpr TDocText ConnectionClearTypeCast = R"(
Drops the conversions that `addtypecast` added to the connection.

SYNTAX
    cleartypecast())";

// --- Cursors

inline constexpr TDocText CallProc = R"(
Calls a stored procedure or function.

SYNTAX
    callproc(name[, parameters])

ARGUMENTS
    name          with its package and schema, if needed
    parameters    a value for every parameter; a function's result is the first one

RETURN VALUE
    A tuple with the values of all parameters after the call.

REMARKS
    The rows of a REF CURSOR are then fetched from this cursor.)";

// The call goes before the execution it is meant for. For example, setinputsizes(20, None, int)
// announces text of up to 20, leaves the second parameter to its value and makes the third an
// integer.
inline constexpr TDocText SetInputSizes = R"(
Says the types of the parameters of the statements to come.

SYNTAX
    setinputsizes(size, ...)

ARGUMENTS
    size    an int is the longest text expected, a Python type the kind of value; None leaves it
            to the values

REMARKS
    Without arguments, what was said is forgotten.)";

// The last form of the parameters means that execute(operation, 1, 2) and execute(operation, (1,
// 2)) pass the same two values.
inline constexpr TDocText Execute = R"(
Runs a statement.

SYNTAX
    execute(operation[, parameters])

ARGUMENTS
    operation     the statement, with parameters written `:name` or `?`
    parameters    their values: a sequence, a mapping by names, or one value after the other

RETURN VALUE
    The cursor itself.

REMARKS
    A query's rows are all read at once; `rowcount` tells how many there are.)";

inline constexpr TDocText ExecuteMany = R"(
Runs a statement once for each row of parameters, in one call.

SYNTAX
    executemany(operation, rows)

ARGUMENTS
    operation    the statement, with parameters written `:name` or `?`
    rows         the parameters of each run, as `execute` takes them

RETURN VALUE
    The cursor itself.)";

inline constexpr TDocText CursorClose = R"(
Closes the cursor.

SYNTAX
    close())";

inline constexpr TDocText FetchOne = R"(
Fetches the next row.

SYNTAX
    fetchone()

RETURN VALUE
    The row, or None when there are no more.)";

// The empty list is the sign to stop: with 5 rows and a size of 2, the calls give 2, 2, 1 and then
// 0 rows.
inline constexpr TDocText FetchMany = R"(
Fetches some rows.

SYNTAX
    fetchmany([size])

ARGUMENTS
    size    how many at most; without it, `arraysize` of them

RETURN VALUE
    A list of rows; empty when there are no more.)";

inline constexpr TDocText FetchAll = R"(
Fetches all remaining rows.

SYNTAX
    fetchall()

RETURN VALUE
    A list of rows.)";

// Differs from fetchone() at the end, where that gives None: the iterator protocol needs
// StopIteration to finish a loop.
inline constexpr TDocText Next = R"(
Fetches the next row, as a loop over the cursor does.

SYNTAX
    next()

RETURN VALUE
    The row. Behind the last one StopIteration is raised.)";

// Absolute numbers start at 0, as in TPythonCursor::Scroll: with 5 rows, 0 to 4 are accepted, and
// 5 raises IndexError.
inline constexpr TDocText Scroll = R"(
Moves to another row of the result.

SYNTAX
    scroll(value[, mode])

ARGUMENTS
    value    how many rows forward, or backward if negative
    mode     "relative" (default), or "absolute": then `value` is the number of the row, from 0

RETURN VALUE
    The cursor itself.

REMARKS
    IndexError is raised where there is no row.)";

// The DB-API asks for this method but lets a module leave it without effect, so portable programs
// can still call it.
inline constexpr TDocText SetOutputSize = R"(
Does nothing: values are never cut.

SYNTAX
    setoutputsize(size[, column]))";

// Kept apart from the connection's text because the scope differs: conversions added to the
// connection still count after the cursor's own are dropped.
inline constexpr TDocText CursorClearTypeCast = R"(
Drops the conversions that `addtypecast` added to the cursor.

SYNTAX
    cleartypecast())";

}  // namespace doc

}  // namespace lumaris
