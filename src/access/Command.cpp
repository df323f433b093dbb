#include "access/Command.h"

#include "access/Connection.h"
#include "access/Messages.h"
#include "base/SqlParser.h"

namespace lumaris {

const TSQLInfo& TQVCommand::GetSQLInfo() const {
    static const TSQLInfo info;
    return info;
}

void TQVCommand::SetSQL(std::string_view text) {
    ParsedSQLType = qtUnparsed;
    BatchIters = 1;
    BatchOffset = 0;
    userSQL_ = text;
    sql_ = UseSQLAsIs ? userSQL_ : ParseSQL(userSQL_, &params_);
}

std::string TQVCommand::ParseSQL(std::string_view text, TParamDescs* params, std::string_view renamePrefix) {
    paramsInfo_.clear();
    if (ScanParams && params) params->Clear();
    if (text.find_first_of(":?") == std::string_view::npos) return std::string(text);

    ParsedSQLType = qtUnknown;
    auto parser = CreateParser(text);
    parser->OmitBlank = false;
    parser->OmitComment = true;
    parser->QuotedString = true;

    std::string result;
    result.reserve(text.size() + text.size() / 2);
    int64_t copied = 0;  // how much of the text stands in the result
    int markerCount = 0;
    bool withSeen = false;
    std::string_view lexem;
    while (int code = parser->GetNext(lexem)) {
        if (code != scColon && code != scQuestion) {
            if (ParsedSQLType == qtUnknown) {
                if (code == kwSelect || (code == kwAs && withSeen)) ParsedSQLType = qtSelect;
                else if (code == kwWith) withSeen = true;
                else if (code == kwDelete) ParsedSQLType = qtDelete;
                else if (code == kwInsert) ParsedSQLType = qtInsert;
                else if (code == kwUpdate) ParsedSQLType = qtUpdate;
            }
            continue;
        }
        int64_t marker = parser->GetCurrPos() - 1;
        int index = markerCount++;

        code = parser->GetNextWithoutKeywords(lexem);
        std::string name;
        if (code == scAt) {
            name = "@";
            code = parser->GetNextWithoutKeywords(lexem);
        }
        if (code == lcIdent || code == lcNumber) {
            name += lexem;
            if (code == lcNumber) {  // a name such as 1abc
                if (parser->GetNextWithoutKeywords(lexem) == lcIdent) name += lexem;
                else parser->Back();
            }
        } else if (code == scComma || code == scCloseBracket || code == lcBlank || code == lcEnd) {
            name = "p" + std::to_string(index);
            parser->Back();
        } else {  // no parameter: ":=", "::"
            continue;
        }
        name = TSQLInfo::UnQuote(name);

        result += text.substr(copied, marker - copied);
        copied = parser->GetCurrPos();
        if (!params) {
            (result += renamePrefix) += name;
            continue;
        }
        TParamDesc* param = nullptr;
        if (ScanParams) {
            param = params->Add(CreateParamDesc());
            param->SetName(name);
        } else if (paramsInfo_.size() < params->Count()) {
            param = &(*params)[paramsInfo_.size()];
        }
        result += '?';
        paramsInfo_.push_back({name, param, int32_t(result.size()), int32_t(result.size() + 1)});
    }
    return result += text.substr(copied);
}

void TQVCommand::ParseSQLType() {
    ParsedSQLType = qtUnknown;
    auto parser = CreateParser(sql_);
    parser->OmitComment = true;
    switch (parser->GetNextCode()) {
        case kwDelete: ParsedSQLType = qtDelete; break;
        case kwInsert: ParsedSQLType = qtInsert; break;
        case kwUpdate: ParsedSQLType = qtUpdate; break;
        case kwWith: ParsedSQLType = qtSelect; break;
        case kwSelect: {
            ParsedSQLType = qtSelect;
            int code = parser->ToAnyLexem({kwFrom, kwInto});
            if (code == lcEnd) ParsedSQLType = qtSelectProc;
            else if (code == kwInto || parser->ToLexem(kwInto, true) == kwInto) ParsedSQLType = qtSelectInto;
            break;
        }
    }
}

bool TQVCommand::IsBatchStatement() {
    if (ParsedSQLType == qtUnparsed) ParseSQLType();
    return ParsedSQLType == qtInsert || ParsedSQLType == qtUpdate || ParsedSQLType == qtDelete ||
           ParsedSQLType == qtInsertReturning || ParsedSQLType == qtUpdateReturning;
}

void TQVCommand::ExecuteBatch(int32_t iters, int32_t offset) {
    if (!IsBatchStatement()) throw EError("The SQL statement is not allowable for a bulk operation");
    for (const auto& param : params_)
        if (int64_t(offset) + iters > param->GetArraySize()) throw EError("Invalid batch parameters count");

    if (!connection_) return Execute();  // raises what is missing
    TQVTransaction& transaction = connection_->GetInternalTransaction();
    // Nobody else may end an open transaction in the middle of the batch.
    std::unique_lock<std::recursive_mutex> lock;
    std::string savepoint;
    if (transaction.GetInTransaction()) {
        lock = std::unique_lock(transaction.Lock());
        if (AutoCommit) {
            savepoint = Format("SAVEPOINT_BU_%016X", reinterpret_cast<uintptr_t>(this));
            transaction.Savepoint(savepoint);
        }
    }
    try {
        BatchIters = iters;
        BatchOffset = offset;
        RowsProcessed = 0;
        Execute();
    } catch (...) {
        if (!savepoint.empty()) {
            try {
                transaction.RollbackToSavepoint(savepoint);
            } catch (...) {  // the first error is the one to tell
            }
        }
        if (AfterExecute) AfterExecute(false);
        throw;
    }
    if (AfterExecute) AfterExecute(true);
}

void TQVCommand::SetProp(int code, const TVariant& value) {
    switch (code) {
        case PropAutoCommit: AutoCommit = value.AsBool(); break;
        case PropScanParams:
            if (bool scan = value.AsBool(); scan != ScanParams) {
                ScanParams = scan;
                if (scan && !userSQL_.empty()) sql_ = ParseSQL(userSQL_, &params_);
            }
            break;
        case PropUseSQLAsIs: UseSQLAsIs = value.AsBool(); break;
        case PropQuoteNames: QuoteNames = value.AsBool(); break;
        case PropNumbersAsBCD: NumbersAsBCD = value.AsBool(); break;
        case PropNumbersAsFMTBCD: NumbersAsFMTBCD = value.AsBool(); break;
        case PropOption31: Option31 = value.AsBool(); break;
        case PropOption29:
        case PropOption49:
        case PropRowsProcessed:
        case PropCallTimeout:
        case PropOption95: break;
        case PropBatchIters: BatchIters = value.AsInt32(); break;
        case PropBatchOffset: BatchOffset = value.AsInt32(); break;
        default: RaiseInvalidProp("TQVCommand.SetProp", code);
    }
}

TVariant TQVCommand::GetProp(int code) {
    switch (code) {
        case PropScanParams: return ScanParams;
        case PropUseSQLAsIs: return UseSQLAsIs;
        case PropQuoteNames: return QuoteNames;
        case PropOption29: return true;
        case PropOption31: return Option31;
        case PropOption32:
        case PropOption40:
        case PropOption95: return false;
        case PropOption49: return int32_t(2);
        case PropRowsProcessed: return RowsProcessed;
        case PropCallTimeout: return int32_t(0);
        default: RaiseInvalidProp("TQVCommand.GetProp", code);
    }
}

}  // namespace lumaris
