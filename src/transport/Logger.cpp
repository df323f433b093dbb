#include "transport/Logger.h"

#include "base/BufferedFile.h"
#include "base/Text.h"
#include "base/TimeStamp.h"

#include <ctime>

namespace lumaris {

THxLogger& THxLogger::Instance() {
    static THxLogger& logger = *new THxLogger;  // threads may outlive the end of main
    return logger;
}

void THxLogger::LogException(std::string_view text, std::exception_ptr error) {
    std::string line(text);
    try {
        if (error) std::rethrow_exception(error);
    } catch (const std::exception& failure) { line += Format("\r\n%s", failure.what()); } catch (...) {
        line += "\r\nUnknown error";
    }
    Call(OnLogException, line, error);
}

// A file that is opened for appending takes each line whole, whoever else writes to it.
void WriteToLogFile(std::string_view text) {
    time_t now = time(nullptr);
    tm local{};
    localtime_r(&now, &local);
    std::string line = Format("%04d-%02d-%02d %02d:%02d:%02d\t%s\r\n", local.tm_year + 1900, local.tm_mon + 1,
                              local.tm_mday, local.tm_hour, local.tm_min, local.tm_sec, text);
    TBufferedFileStream file("./log.log", "ab", line.size());
    file.Write(AsBytes(line));
    file.Flush();
}

}  // namespace lumaris
