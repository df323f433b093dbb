// HTTP's status codes, and the exception that carries one.
#pragma once

#include <bitset>
#include <string>

#include "base/Errors.h"

namespace lumaris {

// Some codes have two names: 302, 303 and 307. The first one stands for the code.
// clang-format off
enum THxHttpStatusCode {
    scAccepted, scAlreadyReported, scBadGateway, scBadRequest, scConflict, scContinue, scCreated, scEarlyHints,
    scExpectationFailed, scFailedDependency, scForbidden, scFound, scGatewayTimeout, scGone, scHttpVersionNotSupported,
    scIMUsed, scInsufficientStorage, scInternalServerError, scLengthRequired, scLocked, scLoopDetected,
    scMethodNotAllowed, scMisdirectedRequest, scMovedPermanently, scMultipleChoices, scMultiStatus,
    scNetworkAuthenticationRequired, scNoContent, scNonAuthoritativeInformation, scNotAcceptable, scNotExtended,
    scNotFound, scNotImplemented, scNotModified, scOK, scPartialContent, scPaymentRequired, scPermanentRedirect,
    scPreconditionFailed, scPreconditionRequired, scProcessing, scProxyAuthenticationRequired, scRedirect,
    scRedirectKeepVerb, scRedirectMethod, scRequestedRangeNotSatisfiable, scRequestEntityTooLarge,
    scRequestHeaderFieldsTooLarge, scRequestTimeout, scRequestUriTooLong, scResetContent, scSeeOther,
    scServiceUnavailable, scSwitchingProtocols, scTemporaryRedirect, scTooManyRequests, scUnauthorized,
    scUnavailableForLegalReasons, scUnprocessableEntity, scUnsupportedMediaType, scUnused, scUpgradeRequired,
    scUseProxy, scVariantAlsoNegotiates,
    scUnknown  // every other code
};
// clang-format on

using THxHttpStatusCodes = std::bitset<scUnknown + 1>;

THxHttpStatusCode ToHttpStatusCode(int code);
int ToInt(THxHttpStatusCode code);  // 0 for scUnknown

class HttpException : public EError {
public:
    explicit HttpException(const std::string& message) : EError(message) {}
    HttpException(int statusCode, const std::string& message, std::string serverMessage = {})
        : EError(message), statusCode_(statusCode), serverMessage_(std::move(serverMessage)) {}

    int StatusCode() const { return statusCode_; }  // 0: the failure is no HTTP status
    THxHttpStatusCode GetStatusCode() const { return ToHttpStatusCode(statusCode_); }
    // The text that the server sent with the status.
    const std::string& ServerMessage() const { return serverMessage_; }

private:
    int statusCode_ = 0;
    std::string serverMessage_;
};

}  // namespace lumaris
