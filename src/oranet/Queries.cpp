/*
 * Runs a query from Prepare to the last Fetch on a statement of its own and returns the rows as
 * strings. One block of memory for 100 rows is defined once and overwritten by each Fetch, so the
 * rows are copied out before the next. Failures leave as exceptions through CheckNetStatus, which
 * lets every status but Error pass.
 */
#include "oranet/Queries.h"

#include "oranet/Statement.h"

namespace lumaris {

using namespace oci;

void CheckNetStatus(int32_t status, TNetErrorHandle* error) {
    if (status == Error) throw EDBError(error ? error->ErrorCode : 0, error ? error->ErrorText : "");
}

std::vector<std::vector<std::string>> QueryTexts(TNetSvcCtx& svc, TNetErrorHandle* error, std::string sql,
                                                 const std::vector<TNetBuffers>& binds, size_t columns) {
    constexpr uint32_t rows = 100;
    constexpr size_t width = 129;
    TNetStmt statement(svc.Env());
    statement.SvcCtx = &svc;
    CheckNetStatus(statement.Prepare(error, std::move(sql)), error);
    for (size_t i = 0; i < binds.size(); ++i)
        CheckNetStatus(statement.BindByPos(error, uint32_t(i + 1), binds[i]), error);
    uint32_t prefetch = rows + 1;
    statement.SetAttribute(&prefetch, 0, AttrPrefetchRows, error);
    // Runs with 0 rows, as the defines are made only afterwards; the rows come through Fetch.
    CheckNetStatus(statement.Execute(error, 0), error);

    // Cells lie row by row: with 3 columns, row 2 of column 1 is cell 2 * 3 + 1 = 7, its text at
    // byte 7 * 129 = 903. The defines keep these addresses, so the vectors must not be resized.
    TBytes texts(columns * rows * width);
    std::vector<uint16_t> lengths(columns * rows);
    std::vector<int16_t> indicators(columns * rows);
    for (size_t i = 0; i < columns; ++i) {
        TNetBuffers buffers{.DataType = TypeChar,
                            .Value = &texts[i * width],
                            .ValueSize = int32_t(width),
                            .Indicators = reinterpret_cast<uint8_t*>(&indicators[i]),
                            .Lengths = reinterpret_cast<uint8_t*>(&lengths[i])};
        buffers.ValueSkip = uint32_t(columns * width);
        buffers.IndicatorSkip = buffers.LengthSkip = uint32_t(2 * columns);
        CheckNetStatus(statement.DefineByPos(error, uint32_t(i + 1), buffers), error);
    }
    std::vector<std::vector<std::string>> result;
    // The status is tested only after the copying, so rows that come with another status than
    // Success still count.
    for (int32_t status = Success; status == Success;) {
        const size_t before = result.size();
        status = statement.Fetch(error, rows);
        CheckNetStatus(status, error);
        uint32_t total = 0;
        statement.GetAttribute(&total, nullptr, AttrRowCount, error);
        // The row count runs over all fetches: at 130 after the second, with 100 rows in result,
        // the first 30 of the batch are new.
        for (size_t row = 0; result.size() < total && row < rows; ++row) {
            auto& texts_ = result.emplace_back(columns);
            for (size_t i = 0; i < columns; ++i) {
                size_t at = row * columns + i;
                if (indicators[at] != -1) texts_[i] = AsText({&texts[at * width], lengths[at]});
            }
        }
        if (result.size() == before) break;  // whatever the server says, nothing more comes
    }
    return result;
}

}  // namespace lumaris
