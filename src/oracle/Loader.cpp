/*
 * Collects values into batches and sends them to an Oracle table, either through the OCI direct
 * path or with array INSERTs. InternalPrepare sets up one of the two ways and sizes the
 * bookkeeping for a batch. DoPutColumnData then stores a value in the row buffer or in a statement
 * parameter and marks it in filled_. FlushPending fills what was left out, sends the batch and
 * moves loadedRows_ on, from which places in the batch are counted. The direct path's column array
 * holds only addresses into rows_, longValues_ and kept_, so these must stay in place until the
 * batch is sent. Finish drops rows that still wait, so FlushPending has to come before it.
 */
#include "oracle/Loader.h"

#include <algorithm>
#include <charconv>

#include "access/Messages.h"
#include "base/Text.h"
#include "memdata/Blob.h"
#include "memdata/ValueHelpers.h"
#include "oracle/Lob.h"
#include "oracle/OraSQLInfo.h"
#include "oravalues/CharsetIds.h"
#include "oravalues/DateTime.h"
#include "oravalues/OCIDateTime.h"

namespace lumaris {

namespace {

constexpr int32_t InsertRowCount = 200;
// Also the least room that FormOf gives to a column sent as decimal text, so a number that
// NumberText leaves as it stands fits its slot.
constexpr size_t LongestNumber = 80;  // as text

// Counts on all type codes from fdtDate to fdtSQLTimeStamp being dates or times; a new code put
// between them would count as one too.
bool IsTimeColumn(uint16_t type) { return (type >= fdtDate && type <= fdtSQLTimeStamp) || IsTimeStampType(type); }
// LONG columns are handled like LOBs: their values have no fixed size and stay out of the row
// buffer.
bool IsLargeColumn(uint16_t type) { return IsLongType(type) || IsLobType(type); }
// Of the column itself, whatever it is shown as.
bool HoldsNumbers(const TQVLoaderColumn& column) {
    // A boolean doesn't count as a number here, even where IsNumberType accepts it.
    auto isNumber = [](uint16_t type) { return (IsNumberType(type) && type != fdtBoolean) || IsNumericColumn(type); };
    return isNumber(column.DataType) || isNumber(column.SubDataType);
}
bool IsRawColumn(const TQVLoaderColumn& column) {
    return column.DataType == fdtBytes || column.DataType == fdtVarBytes || column.SubDataType == fdtVarBytes;
}
bool IsTextColumn(const TQVLoaderColumn& column) {
    // The sub type decides alone where there is one; DataType counts only when it is 0.
    const uint16_t type = column.SubDataType ? column.SubDataType : column.DataType;
    return IsTextType(type) || type == fdtFixedChar || type == fdtFixedWideChar ||
           (type >= fdtFixedNChar && type <= fdtWideNString);
}

// Bytes are taken as they are, anything else is read as hex digits: the text 0AFF gives the two
// bytes 0A and FF.
TBytes RawOf(const TVariant& value) {
    auto* bytes = value.Get<TBytes>();
    return bytes ? *bytes : HexToBytes(HexDigitsOf(value));
}

// Of a column that is shown as a float, with the digits that this would lose.
std::string NumberText(const TVariant& value) {
    const double real = value.AsDouble();  // refuses what is no number
    // These kinds have exact digits, which a double of about 17 digits would round. A text longer
    // than LongestNumber would not fit the slot, so it falls through to the double.
    if (value.IsText() || value.IsInteger() || value.Is<TBcd>() || value.Is<TCurrency>()) {
        std::string text = value.AsText();
        if (text.size() <= LongestNumber) return text;
    }
    // to_chars writes the shortest text that reads back as the same double, at most 24 characters
    // and with a point in every locale. It adds no final zero, hence the string is built from its
    // end pointer.
    char text[32];
    return {text, std::to_chars(text, text + sizeof text, real).ptr};
}

// Cuts UTF-8 text after count characters and never inside one, as bytes of the form 10xxxxxx only
// continue a character. With count 2, the bytes 61 C3 A9 62 are cut before 62, where the third
// character begins.
std::string_view FirstCharacters(std::string_view text, size_t count) {
    for (size_t i = 0; i < text.size(); ++i)
        if ((text[i] & 0xC0) != 0x80 && count-- == 0) return text.substr(0, i);
    return text;
}

// What a column's values are handed over as, and the bytes of one.
struct TExternalForm {
    uint16_t Type;
    size_t Size;
};
// DescribeColumn lays out the row buffer by this answer and StoreBytes checks lengths against it,
// so a column must keep its types and size from the preparation to the last value.
TExternalForm FormOf(const TQVLoaderColumn& column) {
    switch (column.DataType) {
        case fdtInt8:
        case fdtInt16:
        case fdtInt32: return {oci::TypeInteger, 4};
        case fdtUInt8:
        case fdtUInt16:
        case fdtUInt32: return {oci::TypeUnsigned, 4};
        case fdtFloat:
            // A float over a NUMBER column leaves the switch and goes as decimal text, which keeps
            // digits that a double would lose.
            if (IsNumberColumn(column.SubDataType)) break;
            return {oci::TypeFloat, 8};
        case fdtDate:
        case fdtTime:
        case fdtDateTime: return {oci::TypeDate, OraDateSize};
        case fdtSQLTimeStamp:
        case fdtTimeStamp:
        case fdtTimeStampTZ:
        case fdtTimeStampLTZ: {
            // fdtSQLTimeStamp doesn't tell whether there is a time zone; the sub type does.
            uint16_t kind = column.DataType == fdtSQLTimeStamp ? column.SubDataType : column.DataType;
            return {kind == fdtTimeStampTZ || kind == fdtTimeStampLTZ ? oci::TypeTimeStampTZ : oci::TypeTimeStamp, 80};
        }
        default: break;
    }
    const size_t size = size_t(std::max(column.Size, 0));
    // The slot stays unused: the entry points at a copy in longValues_, whatever its length.
    if (IsLargeColumn(column.DataType)) return {oci::TypeChar, 4};
    if (IsRawColumn(column)) return {oci::TypeRaw, size ? size : 2000};
    // Four bytes are enough for a character in UTF-8 as well as in UTF-16. A size of 10 gives 40
    // bytes; an unknown size gives 80, which is room for 20 characters.
    if (IsTextColumn(column)) return {oci::TypeChar, size ? 4 * size : 80};
    // Other numbers go as decimal text, for a float would lose digits; intervals and the like too.
    return {oci::TypeChar, std::max(4 * size, LongestNumber)};
}

bool IsTimeStamp(uint16_t externalType) {
    return externalType == oci::TypeTimeStamp || externalType == oci::TypeTimeStampTZ;
}
// Of the texts that dates and times are handed over as.
std::string FormatModel(const TOCILoaderColumn& column) {
    if (!column.DateFormat.empty()) return column.DateFormat;
    return IsTimeStamp(FormOf(column).Type) ? "dd.mm.yyyy hh24:mi:ss.ff6" : "dd.mm.yyyy hh24:mi:ss";
}

}  // namespace

// Only a change from one time type to another is ignored. A time column can still become text, and
// a text column a time.
void TOCILoaderColumn::SetDataType(uint16_t dataType) {
    if (!IsTimeColumn(dataType) || !IsTimeColumn(DataType)) TQVLoaderColumn::SetDataType(dataType);
}

TOCILoader::~TOCILoader() { FreeDirectPath(); }

void TOCILoader::SetConnection(TQVConnection* connection) {
    TQVLoader::SetConnection(connection);
    // A connection of another kind gives null here, which InternalPrepare refuses.
    oraConnection_ = dynamic_cast<TOCIConnection*>(connection);
}

void TOCILoader::SetProp(int code, const TVariant& value) {
    if (code == PropDirectPath) DirectPath = value.AsBool();
    else TQVLoader::SetProp(code, value);
}

TVariant TOCILoader::GetProp(int code) {
    return code == PropDirectPath ? TVariant(DirectPath) : TQVLoader::GetProp(code);
}

void TOCILoader::FillColumn(TQVLoaderColumn& base, const TFieldDesc& field) const {
    TQVLoader::FillColumn(base, field);
    // The cast relies on CreateColumn, which makes columns of this class only.
    auto& column = static_cast<TOCILoaderColumn&>(base);
    column.National = IsNationalType(field.SubDataType);
    auto* described = dynamic_cast<const TQVFieldDesc*>(&field);
    if (described && described->DBLength > 0 && (IsRawColumn(column) || IsTextColumn(column)))
        column.Size = described->DBLength;  // the field may be longer: for digits, or characters of many bytes
    // The length of a NUMBER field counts digits, so it becomes the precision. With size 0 the
    // column's text gets LongestNumber bytes.
    if (field.DataType == fdtNumber) {
        column.Size = 0;
        column.Precision = field.Length;
        column.Scale = field.Scale;
    }
}

const TOCISvcCtx& TOCILoader::SvcCtx() {
    if (svcCtx_ && svcCtx_->Handle()) return *svcCtx_;
    FreeDirectPath();
    throw EError("Connection must be defined");
}

void TOCILoader::InternalPrepare() {
    if (!oraConnection_ || !oraConnection_->SvcCtx()) throw EError("Connection must be defined");
    if (DirectPath) PrepareDirectPath();
    else PrepareInsert();
    // batchRows_ is known only once one of the two ways has been prepared. The entries of filled_
    // and cells_ are numbered by row, then column: with 3 columns, column 1 of item 2 is entry 7.
    filled_.assign(size_t(batchRows_) * Columns().size(), false);
    cells_.assign(DirectPath ? filled_.size() : 0, {});
    // Nothing is kept yet, so on the direct path a gap in the first row of a load becomes NULL.
    kept_.assign(Columns().size(), {});
}

// --- INSERT statements ---

void TOCILoader::PrepareInsert() {
    const TSQLInfo& info = insert_.GetSQLInfo();
    std::string names, markers;
    // Markers are numbered from 1 in the order of the columns, so two columns get :1, :2 and
    // parameter i belongs to column i. The later calls find parameters by that index.
    for (size_t i = 0; i < Columns().size(); ++i) {
        names += (i > 0 ? ", " : "") + info.NormalizeName(Columns()[i]->Name, QuoteNames);
        markers += Format(i > 0 ? ", :%d" : ":%d", i + 1);
    }
    insert_.SetConnection(oraConnection_);
    insert_.AutoCommit = true;
    insert_.TemporaryLobs = true;
    insert_.SetSQL("INSERT INTO " + info.NormalizeName(TableName, QuoteNames) + "(" + names + ") VALUES (" + markers +
                   ")");
    batchRows_ = InsertRowCount;
    for (size_t i = 0; i < Columns().size(); ++i) {
        TParamDesc& param = insert_.Params()[i];
        // Raw columns are bound as bytes even when they are shown as text; DoPutColumnData turns
        // the hex digits into bytes to match.
        param.SetColumnType(IsRawColumn(Column(i)) ? uint16_t(fdtVarBytes) : Columns()[i]->DataType,
                            Columns()[i]->SubDataType);
        param.SetParamType(pdInput);
        param.SetSize(IsLargeColumn(Columns()[i]->DataType) ? 0 : Columns()[i]->Size);
        param.SetNational(Column(i).National);
        param.SetArraySize(InsertRowCount);
        // One such column brings the whole load down to one row for each statement.
        if (IsStructuredType(param.GetDataType())) batchRows_ = 1;  // of which a statement takes one
    }
    insert_.Prepare();
}

void TOCILoader::InsertRows(int32_t count) {
    insert_.BatchIters = count;
    insert_.BatchOffset = 0;
    insert_.Execute();
    if (ClearValuesAfterRow) return;
    // Item 0 takes over the last row sent, item 199 of a full batch. FillGaps leaves item 0 alone
    // when nothing is put there, and so the first row of the next batch repeats that value.
    for (auto& param : insert_.Params()) static_cast<TOraParamDesc&>(*param).CopyItem(count - 1, 0);
}

// --- Direct path ---

bool TOCILoader::IsWide(const TOCILoaderColumn& column) const {
    // Whether text goes as UTF-16 instead of UTF-8. DescribeColumn declares the character set by
    // this answer and StoreText converts by it, so both have to ask here.
    constexpr uint16_t firstWithWideColumns = 11000;
    bool isText = column.DataType == fdtString || column.DataType == fdtWideString || column.DataType == fdtFixedChar ||
                  column.DataType == fdtFixedWideChar || column.DataType == fdtOraClob ||
                  column.DataType == fdtWideOraClob || column.DataType == fdtNClob;
    return oraConnection_->UseUnicode && isText && svcCtx_->Home.Version() >= firstWithWideColumns;
}

// The order matters to OCI: the attributes of the context and its columns are set first, then
// OCIDirPathPrepare is called, and only a prepared context can give the column array and the
// stream.
void TOCILoader::PrepareDirectPath() {
    FreeDirectPath();
    svcCtx_ = oraConnection_->SvcCtx();
    const TOCISvcCtx& svc = SvcCtx();
    if (svc.Home.IsDirect()) throw EError("Direct path loading is not supported in Direct mode");
    if (svc.Home.Version() < 8100) throw EError("Need Oracle 8i Call Interface");
    if (svc.Environment->OldStyle) throw EError("Need Oracle 8 Call Interface");

    context_ = svc.Environment->AllocHandle(oci::HandleDirPathContext);
    const TSQLInfo& info = insert_.GetSQLInfo();
    // The name is normalized before it is split and unquoted, because the attributes take schema
    // and table without quotes, just as the dictionary spells them.
    TSQLObjectInfo table = info.SplitObjectName(info.NormalizeName(TableName, QuoteNames));
    std::string schema = table.Schema.empty() ? oraConnection_->GetCachedSchema() : TSQLInfo::UnQuote(table.Schema);
    svc.SetTextAttr(context_.Get(), oci::HandleDirPathContext, oci::AttrSchemaName, schema);
    svc.SetTextAttr(context_.Get(), oci::HandleDirPathContext, oci::AttrName, TSQLInfo::UnQuote(table.Name));
    svc.SetAttr(context_.Get(), oci::HandleDirPathContext, oci::AttrNumCols, uint32_t(Columns().size()));
    void* columnList = svc.GetHandleAttr(context_.Get(), oci::HandleDirPathContext, oci::AttrListColumns);
    rowSize_ = 0;
    for (size_t i = 0; i < Columns().size(); ++i) DescribeColumn(columnList, i);

    constexpr uint32_t streamSize = 131072;
    svc.SetAttr(context_.Get(), oci::HandleDirPathContext, oci::AttrBufferSize, streamSize);
    try {
        svc.Check(svc.API.OCIDirPathPrepare(context_.Get(), svc.Handle(), svc.ErrorHandle()));
    } catch (...) {
        // A context that isn't prepared must not stay, for Finish would call OCIDirPathFinish on
        // it.
        context_.Free();
        throw;
    }
    // These two are made on the context, not on the environment.
    auto alloc = [&](oci::THandleType type) {
        void* handle = nullptr;
        svc.Check(svc.API.OCIHandleAlloc(context_.Get(), &handle, type, 0, nullptr));
        return TOCIHandle(svc.API, handle, type);
    };
    columnArray_ = alloc(oci::HandleDirPathColArray);
    stream_ = alloc(oci::HandleDirPathStream);
    // The client library decides how many rows the column array holds, and this becomes the size
    // of a batch.
    batchRows_ = int32_t(svc.GetAttr(columnArray_.Get(), oci::HandleDirPathColArray, oci::AttrNumRows));
    // Sized once for a whole batch: the column array keeps addresses into this buffer, so it must
    // not grow while rows wait.
    rows_.assign(size_t(batchRows_) * rowSize_, 0);
}

void TOCILoader::DescribeColumn(void* columnList, size_t index) {
    const TOCISvcCtx& svc = SvcCtx();
    TOCILoaderColumn& column = Column(index);
    // OCI counts the columns from 1. param is only borrowed from item, which therefore has to live
    // until the last attribute is set.
    const auto item = svc.GetItem(columnList, oci::DescriptorParam, uint32_t(index + 1));
    void* const param = item.get();

    TExternalForm form = FormOf(column);
    column.externalType_ = form.Type;
    column.isLob_ = IsLargeColumn(column.DataType);
    // Slots follow each other without gaps. Forms of 4, 8 and 80 bytes get the offsets 0, 4 and 12
    // and make a row of 92 bytes, so the second value of the third row begins at 2 * 92 + 4 = 188.
    column.offset_ = rowSize_;
    rowSize_ += form.Size;
    auto set = [&](oci::TAttribute attribute, auto value) {
        svc.SetAttr(param, oci::DescriptorParam, attribute, value);
    };
    std::string name = TSQLInfo::UnQuote(insert_.GetSQLInfo().NormalizeName(column.Name, QuoteNames));
    svc.SetTextAttr(param, oci::DescriptorParam, oci::AttrName, name);
    set(oci::AttrDataType, form.Type);
    set(oci::AttrDataSize, uint32_t(form.Size));
    if (IsWide(column)) set(oci::AttrCharsetId, uint16_t(CharsetUtf16));
    else if (form.Type == oci::TypeChar) set(oci::AttrCharsetId, uint16_t(CharsetUtf8));
    if (column.Precision > 0) set(oci::AttrPrecision, uint8_t(column.Precision));
    if (column.Scale > 0) set(oci::AttrScale, int8_t(column.Scale));
    // Values that go as date text need the model they are written with. Store takes it from
    // FormatModel too, so both sides agree.
    if (IsTimeStamp(form.Type) || !column.DateFormat.empty())
        svc.SetTextAttr(param, oci::DescriptorParam, oci::AttrDateFormat, FormatModel(column));
}

// A text ends where its column does; anything else that is written as text must fit.
TOCILoader::TCell TOCILoader::StoreText(const TOCILoaderColumn& column, uint8_t* slot, std::string_view text) {
    // FormOf allowed four bytes for each character, so a quarter of its size is the limit in
    // characters: 40 bytes let 10 through. Cutting comes before the conversion, and the result
    // fits in either character set.
    if (!column.isLob_ && IsTextColumn(column)) text = FirstCharacters(text, FormOf(column).Size / 4);
    std::u16string wide;
    TByteView bytes = AsBytes(text);
    if (IsWide(column)) {
        wide = Utf8ToUtf16(text);
        // The view points into wide, which must live until StoreBytes has copied it.
        bytes = {reinterpret_cast<const uint8_t*>(wide.data()), 2 * wide.size()};
    }
    return StoreBytes(column, slot, bytes);
}

TOCILoader::TCell TOCILoader::StoreBytes(const TOCILoaderColumn& column, uint8_t* slot, TByteView bytes) {
    // The entry gets only an address, so the value is copied to longValues_ and stays there until
    // the batch has been sent.
    if (column.isLob_) {
        const TBytes& kept = longValues_.emplace_back(bytes.begin(), bytes.end());
        return {kept.data(), kept.size()};
    }
    // Anything too long is refused here and not cut. The message is empty because DoPutColumnData
    // replaces it with one that names the column.
    if (bytes.size() > FormOf(column).Size) throw EConvertError("");
    std::copy(bytes.begin(), bytes.end(), slot);
    return {slot, bytes.size()};
}

TOCILoader::TCell TOCILoader::Store(const TOCILoaderColumn& column, uint8_t* slot, const TVariant& value) {
    if (column.isLob_) {
        if (value.IsText()) return StoreText(column, slot, value.AsText());
        if (value.Type() != TVariantType::SharedObject) return StoreBytes(column, slot, value.AsBytes());
        TRef<TSharedObject> object = value.AsObject();
        auto* blob = dynamic_cast<TBlob*>(object.Get());
        if (!blob) throw EConvertError("");
        // Unicode contents pass through StoreText to get the column's character set; other
        // contents go byte for byte.
        if (blob->IsUnicode()) return StoreText(column, slot, blob->GetAsString());
        return StoreBytes(column, slot, blob->Contents());
    }
    auto* date = value.Get<TDateTime>();
    auto* stamp = value.Get<TSQLTimeStamp>();
    switch (column.externalType_) {
        case oci::TypeInteger: lumaris::Store<int32_t>(slot, value.AsInt32()); return {slot, 4};
        case oci::TypeUnsigned: {
            uint64_t number = value.AsUInt64();
            // 4294967295 is the last value that passes. The cast would turn 4294967296 into 0.
            if (number > UINT32_MAX) throw EConvertError("");
            lumaris::Store<uint32_t>(slot, uint32_t(number));
            return {slot, 4};
        }
        case oci::TypeFloat: lumaris::Store<double>(slot, value.AsDouble()); return {slot, 8};
        case oci::TypeDate:
            if (!date && !stamp) throw EConvertError("");
            DateTimeToOraDate(date ? *date : ToWholeMilliseconds(*stamp), slot);
            return {slot, OraDateSize};
        case oci::TypeTimeStamp:
        case oci::TypeTimeStampTZ:
            // Only dates and time stamps pass. They are written as text below, for these columns
            // are described with a format model.
            if (!date && !stamp) throw EConvertError("");
            break;
        case oci::TypeRaw: return StoreBytes(column, slot, RawOf(value));
        default: break;
    }
    // A float column comes this far only when its sub type is a NUMBER; the others have returned
    // as TypeFloat.
    const bool isNumber = column.DataType == fdtFloat || (column.DataType == fdtNumber && value.Is<double>());
    if ((date || stamp) && !isNumber) {
        TSQLTimeStamp t = date ? ToSQLTimeStamp(*date) : *stamp;
        TOCIDateTime time(dtTimeStamp);
        // OCI takes the fraction in nanoseconds, so 250000 microseconds become 250000000.
        time.Construct(t.Year, t.Month, t.Day, t.Hour, t.Minute, t.Second, t.Fractions * 1000);
        return StoreText(column, slot, time.ToText(FormatModel(column)));
    }
    std::string text = isNumber ? NumberText(value) : value.AsText();
    // Text for a column that holds no numbers keeps its points. Everything else follows the
    // session, whose first numeric character is the decimal one: with a comma there, 12.5 goes as
    // 12,5.
    if (!value.IsText() || HoldsNumbers(column)) {
        // The session reads numbers with its own decimal point.
        const std::string& characters = oraConnection_->GetNlsParam(nlsNumericCharacters);
        if (!characters.empty()) std::replace(text.begin(), text.end(), '.', characters[0]);
    }
    return StoreText(column, slot, text);
}

void TOCILoader::LoadRows(int32_t rows) {
    const TOCISvcCtx& svc = SvcCtx();
    void* error = svc.ErrorHandle();
    // Since this version the count of converted rows begins anew with each call.
    const bool countsFromStart = svc.Home.Version() > 8169;
    auto attr = [&](oci::TAttribute attribute) {
        return svc.GetAttr(columnArray_.Get(), oci::HandleDirPathColArray, attribute);
    };
    const uint32_t count = uint32_t(rows);
    bool goesOn = true;
    // Each round converts rows from offset on into the stream and loads that. sentRows_ is a
    // member, so a call after a failed one goes on where that one stopped.
    while (goesOn && sentRows_ < count) {
        const uint32_t offset = sentRows_;
        svc.Check(svc.API.OCIDirPathStreamReset(stream_.Get(), error));
        int32_t status =
            svc.API.OCIDirPathColArrayToStream(columnArray_.Get(), context_.Get(), stream_.Get(), error, count, offset);
        uint32_t converted = attr(oci::AttrRowCount);
        // With offset 50 and 30 more rows converted, a newer client reports 30 and an older one
        // 80; both give 80.
        uint32_t next = countsFromStart ? offset + converted : converted;
        if (status == oci::Error) {
            try {
                svc.Check(status);
            } catch (const EOraError& failure) {
                // next counts the rows before the failed one and so is its place from 0. With 100
                // rows loaded and 3 converted it passes 103, and the event hears of row 104.
                goesOn = HandleError(failure, loadedRows_ + int32_t(next));
                ++next;  // leaves the row out
            }
        } else if (status == oci::Success) {
            next = count;
        }
        // Of a large row the stream takes only a part at once.
        const bool mayBeEmpty = next == offset && status != oci::ContinueCode;
        // Set before the load: if that raises an error, the next FlushPending goes on behind these
        // rows and doesn't send them twice.
        sentRows_ = next;
        status = svc.API.OCIDirPathLoadStream(context_.Get(), stream_.Get(), error);
        if (status == oci::Error) {
            try {
                svc.Check(status);
            } catch (const EOraError& failure) {
                // HandleError stands before goesOn so that the event hears of this error even when
                // the one from the conversion has already ended the load.
                goesOn = HandleError(failure, loadedRows_ + int32_t(attr(oci::AttrRowCount))) && goesOn;
            }
        } else if (next == offset && (mayBeEmpty || status == oci::NoData)) {
            // Neither step has moved on, and the loop would never end.
            throw EAssertionFailed("The direct path takes no rows");
        }
    }
    svc.Check(svc.API.OCIDirPathStreamReset(stream_.Get(), error));
    svc.Check(svc.API.OCIDirPathColArrayReset(columnArray_.Get(), error));
    sentRows_ = 0;
    for (size_t i = 0; !ClearValuesAfterRow && i < kept_.size(); ++i) {
        // The last row may point into rows_, longValues_ or kept_ itself. So it is copied before
        // longValues_ is cleared and before the next batch overwrites the slots. count is at least
        // 1, as FlushPending returns early otherwise.
        const TCell& last = cells_[(count - 1) * kept_.size() + i];
        kept_[i] = last.Data ? TBytes(last.Data, last.Data + last.Size) : TBytes();
    }
    longValues_.clear();
    if (!goesOn) {
        // The exception skips the EndBatch of FlushPending, so the batch is closed here; its rows
        // no longer wait.
        EndBatch(rows);
        throw EAbort();
    }
}

// Whether the load goes on without the row.
bool TOCILoader::HandleError(const EError& error, int32_t row) {
    TLoadErrorAction action = dpFail;
    int32_t column = int32_t(SvcCtx().GetAttr(columnArray_.Get(), oci::HandleDirPathColArray, oci::AttrColCount));
    // The event may call Reset or Finish, which renew load_. The mark is then out of date, and the
    // loop in LoadRows must not go on with handles that may be gone.
    const TEpoch::TMark load = load_.Mark();
    if (OnLoadError) OnLoadError(error, column, row + 1, action);
    if (!load.IsCurrent()) throw EError("The load has ended");
    // Raises again the error that the caller is handling, so this method may be called only from a
    // catch block.
    if (action == dpFail) throw;
    SvcCtx();  // the session may have ended
    return action == dpIgnore;
}

void TOCILoader::FreeDirectPath() noexcept {
    // The stream and the column array were allocated on the context, so they go before it, and the
    // session goes after all three. Calling this with nothing prepared is fine; PrepareDirectPath
    // does so at its start.
    stream_.Free();
    columnArray_.Free();
    context_.Free();
    svcCtx_.reset();
    rows_ = TBytes();
    longValues_.clear();
}

// --- Both ways ---

void TOCILoader::PutColumnData(int32_t column, int32_t row, const TVariant& value) {
    // lastRow_ + 1 is the number of the last row put, so this is the first value of a new row that
    // no longer fits. With 200 rows in a batch, none loaded and lastRow_ at 199, row 201 sends the
    // first 200.
    if (row == lastRow_ + 2 && row > loadedRows_ + batchRows_) FlushPending();
    // Rows up to loadedRows_ have left the buffer and can't be changed any more.
    if (row <= loadedRows_) throw EError("Invalid row number");
    TQVLoader::PutColumnData(column, row, value);
}

void TOCILoader::DoPutColumnData(int32_t index, int32_t row, const TVariant& value) {
    // The place in the batch, from 0: after 200 loaded rows, row 201 is item 0.
    int32_t item = row - loadedRows_ - 1;
    TOCILoaderColumn& column = Column(size_t(index));
    if (!DirectPath) {
        const bool isDigits = IsRawColumn(column) && IsTextType(column.DataType) && value.HasValue();
        SetParamItem(insert_.Params()[size_t(index)], item, column, isDigits ? TVariant(RawOf(value)) : value);
        filled_[size_t(item) * Columns().size() + size_t(index)] = true;
        return;
    }

    // Raises an error for an ended session before rows_ is touched, which is empty by then.
    SvcCtx();
    TCell cell{nullptr, 0};
    if (value.HasValue()) {
        try {
            cell = Store(column, &rows_[size_t(item) * rowSize_ + column.offset_], value);
        } catch (const EError&) { throw EConvertError("Cannot convert data for " + column.Name + " column"); }
    }
    SetEntry(item, index, cell);
}

void TOCILoader::SetEntry(int32_t item, int32_t column, TCell cell) {
    constexpr uint8_t complete = 0, isNull = 1;
    const TOCISvcCtx& svc = SvcCtx();
    svc.Check(svc.API.OCIDirPathColArrayEntrySet(columnArray_.Get(), svc.ErrorHandle(), uint32_t(item),
                                                 uint16_t(column), const_cast<uint8_t*>(cell.Data), uint32_t(cell.Size),
                                                 cell.Data ? complete : isNull));
    // Reached only when OCI has taken the entry, so filled_ never marks one that was refused.
    const size_t entry = size_t(item) * Columns().size() + size_t(column);
    filled_[entry] = true;
    cells_[entry] = cell;
}

void TOCILoader::FillGaps(int32_t count) {
    const int32_t columns = int32_t(Columns().size());
    // Rows are filled from the first on, so a value carries over several gaps: put in item 0 only,
    // it reaches item 1 and from there item 2.
    for (int32_t item = 0; item < count; ++item) {
        for (int32_t i = 0; i < columns; ++i) {
            if (filled_[size_t(item * columns + i)]) continue;
            if (DirectPath) {
                TCell cell{nullptr, 0};
                // Only the address is passed on, so several rows may share one value in the
                // buffer.
                if (!ClearValuesAfterRow && item > 0) cell = cells_[size_t((item - 1) * columns + i)];
                else if (!ClearValuesAfterRow && !kept_[size_t(i)].empty())
                    cell = {kept_[size_t(i)].data(), kept_[size_t(i)].size()};
                SetEntry(item, i, cell);
                continue;
            }
            auto& param = static_cast<TOraParamDesc&>(insert_.Params()[size_t(i)]);
            if (ClearValuesAfterRow) param.SetItemNull(item, true);
            else if (item > 0) param.CopyItem(item - 1, item);  // the first one has its value from the last batch
        }
    }
}

void TOCILoader::EndBatch(int32_t count) {
    loadedRows_ += count;
    filled_.assign(filled_.size(), false);
}

void TOCILoader::FlushPending() {
    // lastRow_ counts from 0: with 200 rows loaded and lastRow_ at 249, 50 rows wait.
    int32_t count = lastRow_ + 1 - loadedRows_;
    if (count <= 0) return;
    if (DirectPath) SvcCtx();
    FillGaps(count);
    if (DirectPath) LoadRows(count);
    else InsertRows(count);
    // Not reached when sending fails, so those rows go on waiting and can be flushed again.
    EndBatch(count);
}

void TOCILoader::Reset() {
    TQVLoader::Reset();
    load_.Renew();
    longValues_.clear();
    sentRows_ = 0;
    filled_.assign(filled_.size(), false);
    // After the session has ended, the resets below could only raise an error, so the handles are
    // just freed.
    if (columnArray_ && !svcCtx_->Handle()) FreeDirectPath();
    if (!columnArray_) return;
    const TOCISvcCtx& svc = SvcCtx();
    svc.Check(svc.API.OCIDirPathColArrayReset(columnArray_.Get(), svc.ErrorHandle()));
    svc.Check(svc.API.OCIDirPathStreamReset(stream_.Get(), svc.ErrorHandle()));
}

void TOCILoader::Finish() {
    if (context_) SvcCtx();
    Reset();
    if (context_) {
        // FreeDirectPath lets go of svcCtx_, but the status must still be checked with that
        // session's error handle. Checking last frees the handles even when the finish fails.
        TSvcCtxRef svcCtx = svcCtx_;
        int32_t status = svcCtx->API.OCIDirPathFinish(context_.Get(), svcCtx->ErrorHandle());
        FreeDirectPath();
        svcCtx->Check(status);
    }
    if (DirectPath) return;
    insert_.Unprepare();
    for (auto& param : insert_.Params()) param->SetArraySize(1);
}

}  // namespace lumaris
