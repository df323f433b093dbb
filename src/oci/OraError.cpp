/*
 * Turns the status of a call into an error code and text, and into an exception where the call
 * failed. CheckOraStatus lets Success through at once and hands other statuses to GetOraError.
 * That reads the error handle through the same table the call went through, or names the status
 * itself where the handle isn't consulted.
 */
#include "oci/OraError.h"

#include <array>
#include <cstdlib>

#include "base/Text.h"

namespace lumaris {

namespace {

constexpr size_t TextRoom = 1024;  // characters

std::string ReadText(const std::array<char16_t, TextRoom>& buffer, bool unicode) {
    if (unicode) {
        size_t length = 0;
        while (length < TextRoom && buffer[length]) ++length;
        return Utf16ToUtf8({buffer.data(), length});
    }
    // The single-byte text lies in the same buffer, so its 1024 bytes fill only the first half.
    auto text = reinterpret_cast<const char*>(buffer.data());
    size_t length = 0;
    while (length < TextRoom && text[length]) ++length;
    return {text, length};
}

}  // namespace

int GetOraError(const TErrorSource& source, int32_t status, std::string& text) {
    // Starts as the status, so a status that never reaches OCIErrorGet keeps its own number:
    // NeedData gives 99, InvalidHandle gives 2 once the sign is dropped below.
    int32_t code = status;
    switch (status) {
        case oci::Success: return 0;
        case oci::SuccessWithInfo:
        case oci::NoData:
        case oci::Error: {
            std::array<char16_t, TextRoom> buffer{};
            uint32_t size = source.Unicode ? 2 * TextRoom : TextRoom;
            int32_t result =
                source.Table.OCIErrorGet(source.ErrorHandle, 1, nullptr, &code, buffer.data(), size, oci::HandleError);
            text = ReadText(buffer, source.Unicode);
            int64_t number;
            // When OCIErrorGet itself answers Error, the number is taken from the text:
            // "ORA-01403: ..." has "01403" at offset 4, which gives 1403.
            if (result == oci::Error && text.starts_with("ORA-") && TryToInt64(text.substr(4, 5), number))
                code = int32_t(number);
            else if (result == oci::Success && text.empty()) text = Format("ORA-%d", code);
            else if (result == oci::SuccessWithInfo) text = "OCI_SUCCESS_WITH_INFO";
            else if (result == oci::NoData) text = "OCI_NO_DATA";
            break;
        }
        case oci::NeedData: text = "OCI_NEED_DATA"; break;
        case oci::InvalidHandle: text = "OCI_INVALID_HANDLE"; break;
        default: text = Format("Unknown error: ORA-%d", status);
    }
    // -1 stands for a failure of the client itself: the server's error 1 is a duplicate key.
    return status == oci::Error ? code : std::abs(code);
}

void CheckOraStatus(const TErrorSource& source, int32_t status) {
    if (status == oci::Success) return;
    std::string text;
    int code = GetOraError(source, status, text);
    // SuccessWithInfo has its text read and dropped. The text loses its closing line break here,
    // since GetOraError keeps it.
    if (status != oci::SuccessWithInfo) throw EOraError(code, std::string(TrimRight(text)));
}

}  // namespace lumaris
