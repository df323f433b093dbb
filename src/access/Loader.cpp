/*
 * Turns values that are put one at a time into rows of a table. The base loader checks the order
 * of rows and keeps the counters; the simple loader binds the values to one prepared INSERT and
 * executes it when the first value of the next row arrives. Columns have to be declared before
 * Prepare, which builds the statement from them. FlushPending has to follow the last row, because
 * no later value pushes that row out and Finish drops it.
 */
#include "access/Loader.h"

#include "access/Connection.h"
#include "access/Messages.h"
#include "memdata/ValueHelpers.h"

namespace lumaris {

namespace {

// What a record keeps in its string heap is an ordinary value elsewhere.
uint16_t TypeOutsideOfRecords(uint16_t type) {
    switch (type) {
        case fdtExtString: return fdtString;
        case fdtExtWideString: return fdtWideString;
        case fdtExtBytes:
        case fdtExtVarBytes: return fdtVarBytes;
        default: return type;
    }
}

}  // namespace

void TQVLoader::SetProp(int code, const TVariant& value) {
    switch (code) {
        case PropQuoteNames: QuoteNames = value.AsBool(); break;
        case PropClearValuesAfterRow: ClearValuesAfterRow = value.AsBool(); break;
        default: RaiseInvalidProp("TQVLoader.SetProp", code);
    }
}

TVariant TQVLoader::GetProp(int code) {
    switch (code) {
        case PropQuoteNames: return QuoteNames;
        case PropClearValuesAfterRow: return ClearValuesAfterRow;
        default: RaiseInvalidProp("TQVLoader.GetProp", code);
    }
}

// The reference stays valid while further columns are added, since the vector holds pointers and
// not the columns themselves.
TQVLoaderColumn& TQVLoader::AddColumn(std::string name, uint16_t dataType, int32_t size) {
    TQVLoaderColumn& column = *columns_.emplace_back(CreateColumn());
    column.Name = std::move(name);
    column.SetDataType(TypeOutsideOfRecords(dataType));
    column.Size = size;
    return column;
}

void TQVLoader::AddColumns(const TFieldDescs& fields) {
    for (const auto& field : fields) {
        if (field->FieldDescKind != fdkData || field->HasParent() || (field->ReadOnly && SkipReadOnlyColumns)) continue;
        FillColumn(AddColumn(TSQLInfo::Quote(field->Name), field->DataType), *field);
    }
}

void TQVLoader::FillColumn(TQVLoaderColumn& column, const TFieldDesc& field) const {
    column.ActualFieldNo = field.ActualFieldNo;
    column.SubDataType = field.SubDataType;
    // Both ranges depend on the order of the type codes. For a number the field's Length is its
    // precision, so Size keeps what AddColumn gave it.
    bool isNumber = (field.DataType >= fdtInt8 && field.DataType <= fdtFloat) ||
                    (field.DataType >= fdtCurrency && field.DataType <= fdtFMTBCD);
    if (isNumber) {
        column.Precision = field.Length;
        column.Scale = field.Scale;
    } else {
        column.Size = field.Length;
        column.DataSize = field.Size;
    }
}

void TQVLoader::Prepare() {
    if (Trim(TableName).empty()) throw EError("TableName must be defined");
    Reset();
    InternalPrepare();
}

void TQVLoader::PutColumnData(int32_t column, int32_t row, const TVariant& value) {
    if (column < 0 || size_t(column) >= columns_.size()) throw EError("Invalid column number");
    // Rows count from 1 but lastRow_ from 0, so the two values allowed are the current row and the
    // next. With lastRow_ at 4 these are 5 and 6; at the start, with -1, only row 1 passes.
    if (row < 1 || (row != lastRow_ + 1 && row != lastRow_ + 2)) throw EError("Invalid row number");
    if (!CanPutColumnData()) throw EError("The PutColumnData method must be called from the OnPutData event only");
    lastRow_ = row - 1;
    DoPutColumnData(column, row, value);
}

void TQVLoader::SetParamItem(TParamDesc& param, int32_t item, const TQVLoaderColumn& column, const TVariant& value) {
    try {
        param.SetItemValue(item, value);
    } catch (const EConvertError&) {
        // A date, or more digits than a decimal holds: the float that the column is shown as.
        if (column.DataType != fdtFloat) throw;
        param.SetItemValue(item, value.AsDouble());
    }
}

void TQVLoader::Reset() {
    lastRow_ = -1;
    loadedRows_ = 0;
}

void TQVSimpleLoader::InternalPrepare() {
    if (!GetConnection()) throw EError("Connection must be defined");
    command_ = GetConnection()->CreateCommand();
    command_->SetConnection(GetConnection());
    const TSQLInfo& info = command_->GetSQLInfo();
    std::string names, markers;
    for (const auto& column : Columns()) {
        names += (names.empty() ? "" : ",") + info.NormalizeName(column->Name, QuoteNames);
        markers += markers.empty() ? "?" : ",?";
    }
    // The driver writes the markers as its server wants them.
    command_->SetSQL("INSERT INTO " + info.NormalizeName(TableName) + "(" + names + ") VALUES (" + markers + ")");
    // The markers were written in column order, so parameter i belongs to column i;
    // DoPutColumnData relies on the same index.
    for (size_t i = 0; i < Columns().size(); ++i) {
        TParamDesc& param = command_->Params()[i];
        param.SetColumnType(Columns()[i]->DataType, Columns()[i]->SubDataType);
        param.SetSize(Columns()[i]->Size);
        param.SetParamType(pdInput);
    }
    command_->Prepare();
}

void TQVSimpleLoader::PutColumnData(int32_t column, int32_t row, const TVariant& value) {
    // A value for the next row means that the current one is complete, and it must be sent before
    // its parameters are overwritten. With lastRow_ 0 and row 2, row 1 is executed and loadedRows_
    // becomes 1. After FlushPending the last test fails, so a row isn't sent twice.
    if (lastRow_ != -1 && row == lastRow_ + 2 && lastRow_ >= loadedRows_) Flush();
    TQVLoader::PutColumnData(column, row, value);
}

void TQVSimpleLoader::DoPutColumnData(int32_t index, int32_t, const TVariant& value) {
    const TQVLoaderColumn& column = *Columns()[size_t(index)];
    // Bytes that are shown as text have the form of hex digits.
    const bool isDigits = value.Is<TBytes>() && column.SubDataType == fdtVarBytes && IsTextType(column.DataType);
    SetParamItem(command_->Params()[size_t(index)], 0, column, isDigits ? TVariant(HexDigitsOf(value)) : value);
}

void TQVSimpleLoader::Flush() {
    command_->Execute();
    // Counted only once Execute has returned: if it throws, the row is still pending.
    loadedRows_ = lastRow_ + 1;
    if (!ClearValuesAfterRow) return;
    for (auto& param : command_->Params()) param->SetNull(true);
}

void TQVSimpleLoader::FlushPending() {
    if (lastRow_ >= loadedRows_) Flush();
}

// Sends nothing, and the reset sets LoadedRows back to 0, so read the count before this call.
void TQVSimpleLoader::Finish() {
    if (command_) command_->Unprepare();
    Reset();
}

// Prepare comes through here too. Without a command CanPutColumnData is false, so values are
// refused until InternalPrepare has made a new one; the columns are kept.
void TQVSimpleLoader::Reset() {
    TQVLoader::Reset();
    command_.reset();
}

}  // namespace lumaris
