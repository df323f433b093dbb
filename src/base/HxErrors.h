// The failures of the secure rooms, from crypto/ to web/: one code and one text each. Programs
// know the numbers, which count the lines of the list: one that nobody raises here stays, and
// a new one goes to the end.
//
//   throw EHxError(heInvalidInputArgs);
//   throw HxError(heObjectAlreadyExists, name);   fills the text's placeholders
#pragma once

#include <string_view>

#include "base/Errors.h"
#include "base/Text.h"

// clang-format off
#define LUMARIS_HX_ERRORS(X) \
    /* 0 */ \
    X(heSuccess, "") \
    X(heInternalError, "Internal Error") \
    X(heInvalidInputArgs, "Invalid input arguments") \
    X(heInvalidInputArg, "Invalid input argument: %s") \
    X(heNotOverriddenMethod, "Method must be overridden in the inherited class") \
    X(heInvalidObjectClass, "Invalid object class: %s expected instead of %s") \
    X(heAssignError, "Cannot assign a %s to a %s") \
    X(heInvalidEncData, "Encrypted data is corrupt") \
    X(heClientOpened, "Changing an option is not allowed when the client is open") \
    X(heServerOpened, "Changing an option is not allowed when the server is open") \
    /* 10 */ \
    X(heClientClosed, "Changing an option is not allowed when the client is closed") \
    X(heServerClosed, "Changing an option is not allowed when the server is closed") \
    X(heInvalidCipherAlgorithm, "Invalid cipher algorithm") \
    X(heInvalidHashAlgorithm, "Invalid hash algorithm") \
    X(heInvalidCompressionAlgorithm, "Invalid compression algorithm") \
    X(heInvalidPublicKeyAlgorithm, "Invalid public key algorithm") \
    X(heInvalidKeyExchangeAlgorithm, "Invalid key exchange algorithm") \
    X(heInvalidSignatureAlgorithm, "Invalid signature algorithm") \
    X(heUnknownHashAlgorithm, "Unknown hash algorithm") \
    X(heUnknownSignatureAlgorithm, "Unknown signature algorithm") \
    /* 20 */ \
    X(heCompressionNotSupported, "Compression not supported") \
    X(heCompressorNotAssigned, "Compressor not assigned") \
    X(heAcceptTimedOut, "Accept timed out") \
    X(heConnectionNotSecure, "Connection is not secure") \
    X(heSourceConnectionNotSecure, "Source connection is not secure") \
    X(heInvalidReplyCode, "Invalid reply code") \
    X(heEventHandlerNotDefined, "The %s event handler is not defined") \
    X(heConnectionNotDefined, "Connection is not defined") \
    X(heChannelNotDefined, "Channel not defined") \
    X(heConnectionTimeout, "Connection timeout expired") \
    /* 30 */ \
    X(heCannotSendData, "Cannot send data to server") \
    X(heCannotSendClientData, "Cannot send client data") \
    X(heCannotListenPF, "Cannot listen forwarded port") \
    X(heHostKeysNotFound, "Host keys not found") \
    X(heHostKeyNotVerifed, "Host key not verified") \
    X(heUnexpectedEOP, "Unexpected end of data packet") \
    X(heNoPacketReceived, "Cannot authenticate - no packet received") \
    X(heAuthenticationFailed, "Authentication failed ") \
    X(heTimeoutSession, "Timeout expired, session has not responded") \
    X(heVerifyKeyExAlgFailed, "The negotiation of key exchange algorithm is failed") \
    /* 40 */ \
    X(heVerifyHostKeyFailed, "The negotiation of host key algorithm is failed") \
    X(heVerifyEncAlgFailed, "The negotiation of encryption algorithm is failed") \
    X(heVerifyCompressAlgFailed, "The negotiation of compression algorithm is failed") \
    X(heVerifyMacAlgFailed, "The negotiation of mac algorithm is failed") \
    X(heInvalidServerVersion, "Format of server version is invalid (%s)") \
    X(heNotCompatibleServerVersion, "The protocol version of server is not compatible for SSH%d") \
    X(heInvalidPacketSize, "Packet size %d is invalid") \
    X(heInvalidPaddingSize, "Received padding length exceeds packet size") \
    X(heEmptyUsername, "User name is not set") \
    X(heClientNotDefined, "Client not defined") \
    /* 50 */ \
    X(heOpenChannelError, "Error opening channel") \
    X(heBadKeyAlgorithm, "Algorithm of key %s is not %s") \
    X(heNotDirectChannel, "Direct mode must be set") \
    X(hePrivateKeyNotFound, "Private key not found") \
    X(heNotEnoughData, "There is no enough data to read") \
    X(heUnsupportedSessionType, "Unsupported session type: %s") \
    X(heUnsupportedRequestType, "Unsupported request type: %s") \
    X(heServerNotSupportShell, "Server does not support shell") \
    X(heClientE_OutOfRange, "Client kex \"e\" is out of range") \
    X(heServerF_OutOfRange, "Server kex \"f\" is out of range") \
    /* 60 */ \
    X(heRemoteAndDirectSet, "Remote must be False when Direct is set") \
    X(heDynamicAndDirectSet, "Dynamic must be False when Direct is set") \
    X(heRemoteAndDynamicSet, "Remote must be False when Dynamic is set") \
    X(heChannelFailedAdministrativelyProhibited, "Opening channel is administratively prohibited") \
    X(hePasswdNotSupported, "SSH server does not support passwd command") \
    X(heUnknownReplyExtensionType, "Unknown reply extension type") \
    X(heUnknownFileType, "Unknown file type") \
    X(heUnknownTextHintValue, "Unknown text hint value") \
    X(heUnsupportedAttribute, "Unsupported attribute") \
    X(heUnsupportedBlockMode, "Unsupported block mode") \
    /* 70 */ \
    X(heUnsupportedExtensionName, "Unsupported extension name") \
    X(heUnsupportedFileAttrData, "Unsupported file attribute data") \
    X(heServerNotSupportSFTP, "Server does not support SFTP") \
    X(heUnsupportedSFTPOperation, "Unsupported SFTP operation") \
    X(heUnknownSFTPClientVersion, "Unknown SFTP client version") \
    X(heUnknownSFTPServerVersion, "Unknown SFTP server version") \
    X(heSFTPClientActive, "SFTP client active") \
    X(heInvalidFileHandle, "Invalid file handle") \
    X(heStreamReadError, "Stream read error") \
    X(heSFTPServerError, "SFTP server error") \
    /* 80 */ \
    X(hePathNotAllowed, "Path not allowed") \
    X(heImpersonationLogonUserFail, "Impersonation logon user failed") \
    X(heImpersonateUserFail, "Impersonate user failed") \
    X(heSFTPInitializationFail, "SFTP initialization failed") \
    X(heOperationNotAllowedWhenNonBlocking, "Operation not allowed when non blocking") \
    X(heFileDownloadInterrupted, "File download interrupted") \
    X(heFileUploadInterrupted, "File upload interrupted") \
    X(heUnexpectedPacketType, "Protocol error: unexpected packet type") \
    X(heUnknownMessageType, "Protocol error: unknown message type") \
    X(heUnexpectedPacket, "Unexpected packet") \
    /* 90 */ \
    X(heInvalidMessage, "Protocol error: message is invalid") \
    X(heInvalidMessageLength, "Protocol error: message length is invalid") \
    X(heCorruptMessage, "Protocol error: message is corrupt") \
    X(heSocketClosed, "Socket closed. Cannot receive data") \
    X(heConnectionClosed, "Connection is closed") \
    X(heConnectionClosedWithMessage, "Connection was closed by the other side with message: \r\n%s") \
    X(heWrongHostname, "Wrong host name") \
    X(heWrongPort, "Wrong port number") \
    X(heHashVerificationNotCorrespond, "The computed hash verification does not correspond to the recieved") \
    X(heCannotWriteSocketData, "Cannot write data to socket") \
    /* 100 */ \
    X(heSocketNotConnected, "Socket not connected") \
    X(heInvalidEllipticCurveName, "Invalid Elliptic Curve name") \
    X(heUnknownProtocolVersion, "Unknown protocol version") \
    X(heIllegalRandomParameter, "Illegal random parameter was received in the ServerHello message") \
    X(heIllegalSessionIDParameter, "Illegal session ID parameter was received in the ServerHello message") \
    X(heIllegalKeyShareParameters, "Illegal Key Share parameters were received in the ServerHello message") \
    X(heErrorServerKeyExchangeNonExportable, "The ServerKeyExchange message should not be sent for non-exportable ciphers") \
    X(heErrorServerKeyExchangePublicKey, "Error server key exchange public key") \
    X(hePeerCertificateNotReceived, "The peer certificate for authentication was not received from the other side") \
    X(heServerCertificateNotReceived, "The server certificate for authentication was not received from server") \
    /* 110 */ \
    X(heECurveDomainTypeNotSupported, "Elliptic Curve domain type is not supported") \
    X(heErrorHandshakeProcedure, "Error in the handshake procedure") \
    X(heErrorPublicKeyLength, "The pulic key length should be at least 1024 bits") \
    X(heErrorDiffieHelmanKeyLength, "The Diffie-Helman key length should be at least 1024 bits") \
    X(heFailureAlert, "The other side has sent a failure alert: [%d]") \
    X(heNotAgreeOnProtocol, "The client and server could not agree on the protocol version to use") \
    X(heMissingExtension, "Required extension is missing") \
    X(heNormalConnectionIsNotSupported, "Only changing from a normal connection to a secure connection is supported") \
    X(heServerCertificateNotSpecified, "The server certificate is not specified") \
    X(heCertificateMustBePrivate, "If a certificate is specified, it must have a private key") \
    /* 120 */ \
    X(heSsl3PseudoRandomError, "The SSL3 pseudo random function can only output 416 bytes") \
    X(heInvalidOperation, "Invalid operation") \
    X(heWrongExtensionData, "Wrong extension data") \
    X(heInvalidRenegotiationInfo, "Invalid renegotiation info") \
    X(heRenegotiationDenied, "Renegotiation is denied") \
    X(heUnknownExtensionClass, "Unknown extension class type: %s") \
    X(heUnsupportedExtension, "Unsupported extension: %s") \
    X(heReceivedExtensionDuplicated, "Received extension duplicated") \
    X(heDataSentAfterShutdown, "Invalid SSL server behaviour - data was sent after the shutdown alert") \
    X(heSessionTicketDenied, "Session Ticket extension is denied") \
    /* 130 */ \
    X(heSourceSessionTicketAbsent, "Source client does not have Session ticket") \
    X(heExtensionClassDuplicated, "Extension class is duplicated: %s") \
    X(heCertificateNotCorrespondToCertificateRequest, "The certificate does not correspond to the received Certificate Request") \
    X(heCertificateNotCorrespondToRequiredSignatureAlgorithms, "The certificate does not correspond to the required signature algorithms") \
    X(heInvalidSignatureSchemeAlgorithm, "Invalid Signature Scheme algorithm") \
    X(heCookiesInInitialClientHello, "Client must not use cookies in its initial ClientHello") \
    X(heSSLNegotiationCommandFailed, "SSL negotiation command is failed") \
    X(heExtendedMasterSecretModeRequired, "The Extended Master Secret mode is required") \
    X(heDuplicateKExNamedGroup, "KEx named group is duplicated") \
    X(heSesionTicketTimeExpired, "Sesion ticket time expired") \
    /* 140 */ \
    X(heCryptoAPIStorageNotSupportUsers, "Crypto API storage does not support users") \
    X(heCryptoAPIStorageNotSupportCRLs, "Crypto API storage does not support CRLs") \
    X(heObjNotReady, "%s is not ready") \
    X(heKeyNotReady, "Key is not ready") \
    X(heBrokenKey, "Broken key") \
    X(heStorageNoSet, "Storage is no set") \
    X(heIPCorruptData, "IP corrupt data") \
    X(heHashChangedAfterWrite, "Hash changed after write") \
    X(hePositiveOverflow, "Value positive overflow") \
    X(heNegativeUnderflow, "Value negative underflow") \
    /* 150 */ \
    X(heValueHasNoInverse, "The BigInteger value has no inverse") \
    X(heInvalidBigIntegerRadix, "Radix must be in following range: [2..36]") \
    X(heBitCountMultiple, "Bit count multiple") \
    X(heUseGenerateECMethod, "Use generate EC method") \
    X(heNotPositiveExponents, "Only positive exponent is allowed") \
    X(heCSPError, "CSP error") \
    X(heNotCompatibleFormatWithPublicKeyOnly, "Not compatible format with public key only") \
    X(heNotCompatibleFormatWithECKey, "Not compatible format with EC key") \
    X(heNotCompatibleFormatWithPassphrase, "Not compatible format with passphrase") \
    X(heNotCompatibleFormatWithComment, "Not compatible format with comment") \
    /* 160 */ \
    X(heNullName, "Null name") \
    X(heCannotSignData, "The data can not be signed by a non private key") \
    X(heCannotDecryptData, "Cannot decrypt data") \
    X(heDSACannotEncrypt, "DSA cannot encrypt") \
    X(heECCannotEncrypt, "EC cannot encrypt") \
    X(heCipherNotSupported, "This cipher algorithm is not supported") \
    X(heKeyAuthNotSupported, "Key authentication not supported") \
    X(heWrongDataFormat, "Wrong data format") \
    X(heObjectNotFound, "Object not found") \
    X(heKeyPathNotFound, "Key path not found") \
    /* 170 */ \
    X(heObjectAlreadyExists, "An object named %s already exists") \
    X(heKeyNotPrivate, "The key is not private") \
    X(heObjNameMissing, "Object name missing") \
    X(heDuplicateObjName, "Duplicate object name") \
    X(heUserNameMissing, "User name missing") \
    X(heDuplicateUserName, "Duplicate user name") \
    X(heCertificateNameMissing, "Certificate name missing") \
    X(heDuplicateCertificateName, "Duplicate certificate name") \
    X(heCertificateNotExists, "Certificate not exists") \
    X(heCertificateNotReady, "Certificate not ready") \
    /* 180 */ \
    X(heCRLNotReady, "CRL not ready") \
    X(heLargeExpLength, "Large exponent length") \
    X(heCertificateNotValid, "The certificate is not valid") \
    X(heCertNotValidityPeriod, "The certificate is not within its validity period") \
    X(heCertCANotValid, "The basic constraints of the certificate are not valid, or they are missing") \
    X(heCertKeyUsageNotValid, "The certificate key usage extension is not valid") \
    X(heIssuerNotEqualSubject, "The certificate issuer is not equal to the parent certificate subject") \
    X(heInvalidSubjectName, "The certificate subject name is not complies the server DNS name") \
    X(heCertNotTrusted, "The certificate is not trusted by the trust provider") \
    X(heCertSignatureNotValid, "The certificate signature is not valid") \
    /* 190 */ \
    X(heInsecureSignature, "The certificate has insecure signature") \
    X(heForbiddenSignature, "The certificate has forbidden signature") \
    X(heInvalidPolicies, "The certificate policies extension is not valid") \
    X(heUnknownCriticalExtension, "The certificate contains unknown critical extension") \
    X(heCRLNotFound, "The CRL is not found") \
    X(heCRLIsNotValid, "The CRL is not valid") \
    X(heCertificateIsRevoked, "The certificate is revoked") \
    X(heNonCertificate, "Not a certificate") \
    X(heEmptyStorageName, "Empty storage name") \
    X(heErrorRequestingIssuer, "Error requesting issuer") \
    /* 200 */ \
    X(heErrorRequestingSubject, "Error requesting subject") \
    X(heCannotFindCertificate, "Cannot find certificate") \
    X(heBadKeyData, "Bad key data") \
    X(heErrorSigningData, "Error signing data") \
    X(heErrorVerifyingData, "Error verifying data") \
    X(heErrorEncryptingData, "Error encrypting data") \
    X(heUnableFindCertChain, "Unable to find certificate chain") \
    X(heUnableVerifyCert, "Unable to verify cert") \
    X(heDistinguishedNameNotFound, "Distinguished name %s not found") \
    X(heCertStorageCannotBeChanged, "Certificate storage cannot be changed") \
    /* 210 */ \
    X(heWrongCertContext, "Wrong certificate context") \
    X(heWrongCRLContext, "Wrong CRL context") \
    X(heCertKeyCannotBeChanged, "Certificate key cannot be changed") \
    X(heCannotOpenRegistry, "Cannot open registry") \
    X(heCannotFindProviderName, "Cannot find provider name") \
    X(heChangingReadOnlyStorage, "Changing read only storage") \
    X(heUnknownAlgorithm, "Unknown algorithm %s") \
    X(heUnknownMGFId, "Unknown MGF id") \
    X(heImproperPaddingMode, "Improper padding mode") \
    X(heChangingReadOnlyObject, "Changing read only object") \
    /* 220 */ \
    X(hewNAFError, "Error on Non-Adjacent Form comptuting") \
    X(hePointInfinitive, "Point is Infinitive") \
    X(heUnknownECParametersFormat, "Unknown EC parameters format") \
    X(heUnsupportedECParameters, "Unsupported EC parameters") \
    X(heUnknownEllipticCurveId, "Unknown Elliptic Curve identifier") \
    X(heECCryptographyNotInitialized, "ECCryptography is not initialized") \
    X(heWrongECPointFormat, "Wrong Elliptic Curve point format") \
    X(heWrongEllipticCurvesParameters, "Wrong Elliptic Curves parameters") \
    X(hePreHashTypeNotSupported, "This PreHash type is not supported") \
    X(heWrongPKCS12Context, "Wrong PKCS #12 format") \
    /* 230 */ \
    X(hePKCS12DataBroken, "PKCS #12 data broken") \
    X(heCertificateSignNotSet, "Certificate signature not set") \
    X(heCertificateEncNotSet, "Certificate encryption not set") \
    X(hePasswordNotSpecified, "Password not specified") \
    X(heUnsupportedKeyEncryption, "Unsupported key encryption") \
    X(heUnsupportedBCryptParameters, "Unsupported BCrypt parameters") \
    X(heUnexpectedEndStorageContent, "Unexpected end of storage content") \
    X(heEmptyFileExtension, "Empty file extension") \
    X(heCannotConvert, "Cannot convert") \
    X(heChoiceLexemNotDefined, "Choice lexem not defined") \
    /* 240 */ \
    X(heDataTypeIsSet, "Data type is set") \
    X(heLexemNotFound, "Lexem '%s' not found") \
    X(heCertificateNotCorrespondToRecipient, "Certificate does not correspond to recipient") \
    X(heNullSubjectKeyIdentifier, "Null subject key identifier") \
    X(heStorageAndCertNoSet, "Storage and certificate are not set") \
    X(heCertificateNotDefined, "Certificate not defined") \
    X(heUnknownCertFormat, "Unknown certificate format") \
    X(heContentDataNotFound, "Content data not found") \
    X(heSignatureNotFound, "Signature not found") \
    X(heInvalidIdentifierType, "Invalid identifier type") \
    /* 250 */ \
    X(heInvalidRecipientInfo, "Invalid recipient info") \
    X(heRecipientInfoNotSupported, "Recipient info not supported") \
    X(heEncryptionAlgorithmReadOnly, "Encryption algorithm read only") \
    X(heDataNotEncrypted, "Data not encrypted") \
    X(heDataNotSigned, "Data not signed") \
    X(heSmallCertificateKeyLength, "Small certificate key length") \
    X(heRecipientInfoNotFound, "Recipient info not found") \
    X(heInvalidSignature, "The signature is corrupt or invalid") \
    X(heMessageDigestNotExists, "Message digest does not exist") \
    X(heInvalidMessageDigest, "Invalid message digest") \
    /* 260 */ \
    X(heAttributeCannotBeIncluded, "Attribute cannot be included") \
    X(heNotSignedData, "The data is not signed") \
    X(heNotEnvelopedData, "The data is not enveloped") \
    X(heFTPClientActive, "FTP client active") \
    X(heFTPClientNotConnected, "FTP client not connected") \
    X(heFTPServerError, "FTP server error") \
    X(heFTPInvalidPortFormat, "FTP invalid port format") \
    X(heFTPOperationCancelled, "FTP operation cancelled") \
    X(heFTPSetNoPassiveModeWithUseNATFastConnection, "Cannot set no passive mode with use NAT fast connection") \
    X(heFTPSetUseExtendedDataAddressWithIPv6, "Cannot set use extended data address with IPv6") \
    /* 270 */ \
    X(heFTPSetUseExtendedDataAddressWithUseNATFastConnection, "Cannot set use extended data address with use NAT fast connection") \
    X(heFTPSetUseClearingControlChannelWithNoTLS, "Cannot set use clearing control channel with no TLS") \
    X(heFTPSetEncryptDataChannelWithNoTLS, "Cannot set encrypt data channel with no TLS") \
    X(heFTPSetEncryptDataChannelAfterCCC, "Cannot set encrypt data channel after CCC") \
    X(heFTPEncryptionNoCompatibility, "FTP encryption no compatibility") \
    X(heFTPSiteToSiteWhenNATFastConnection, "FTP site to site when NAT fast connection") \
    X(heFTPIPVersionsDifferent, "FTP IP versions different") \
    X(heFTPTransferModesDifferent, "FTP transfer modes different") \
    X(heFTPDataProtectionDifferent, "FTP data protection different") \
    X(heFTPSSCNNotSupported, "FTP SSCN not supported") \
    /* 280 */ \
    X(heStartPositionMoreSize, "Start position is more than size") \
    X(heStartPositionMoreEnd, "Start position is more than end") \
    X(heStartPositionMorePosition, "Start position is more than position") \
    X(hePositionMoreSize, "Position can not be more than Size") \
    X(heConsumedPositionLessPosition, "Consumed position is less than position") \
    X(heExaminedPositionLessConsumed, "Examined position is less than consumed") \
    X(hePositionChanged, "Position changed") \
    X(heSizeCanNotBeChanged, "Size can not be changed") \
    X(heSMTPServerError, "SMTP server error") \
    X(heSMTPClientActive, "SMTP client active") \
    /* 290 */ \
    X(heSMTPClientNotConnected, "SMTP client not connected") \
    X(heAttachCannotBeEncodedWhenTransferEncodingSet, "Attachment cannot be encoded when transfer encoding set") \
    X(heSASLNotReady, "SASL not ready") \
    X(heSASLNotSupported, "SASL not supported") \
    X(heSASLMechanismRequired, "SASL mechanism required") \
    X(heUnknownOTPMethod, "Unknown OTP method") \
    X(heClientIdNotDefined, "Client id not defined") \
    X(heClientSecretNotDefined, "Client secret not defined") \
    X(heMalformedAuthResponse, "Malformed authorization response") \
    X(heOAUTH2AuthorizationError, "OAuth 2 authorization error") \
    /* 300 */ \
    X(heTimeoutWithoutReceivingMessage, "Timeout without receiving message") \
    X(hePropertyNotDefined, "The %s property is not defined")
// clang-format on

namespace lumaris {

enum class THxErrorCode : int {
#define LUMARIS_NAME(name, text) name,
    LUMARIS_HX_ERRORS(LUMARIS_NAME)
#undef LUMARIS_NAME
};
using enum THxErrorCode;

// The code's text, placeholders and all.
std::string_view HxErrorText(THxErrorCode code);

template <class... Args>
EHxError HxError(THxErrorCode code, const Args&... args) {
    return EHxError(code, Format(HxErrorText(code), args...));
}

}  // namespace lumaris
