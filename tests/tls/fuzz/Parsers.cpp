// Whatever a peer or a file may bring to TLS, as the fuzzer likes it: the first byte chooses the reader.
#include "../../transport/BytesVio.h"
#include "pki/Certificate.h"
#include "pki/KeyFiles.h"
#include "pki/Wallet.h"
#include "tls/HelloExtensions.h"
#include "tls/Records.h"

using namespace lumaris;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* bytes, size_t size) {
    if (size == 0) return 0;
    TByteView data(bytes + 1, size - 1);
    try {
        switch (bytes[0] % 6) {
            case 0: THxCertificate::Decode(data); break;
            case 1: ImportKey(data, "secret"); break;
            case 2: ReadPkcs12(data, ""); break;
            case 3:
            case 4: {
                TByteReader message(data);
                TTLSHelloExtensions().Read(message, bytes[0] % 6 == 3 ? ceClient : ceServer);
                break;
            }
            case 5: {
                TBytesVio peer;
                peer.Data.assign(data.begin(), data.end());
                TRecordLayer records(peer);
                while (records.Read()) {}
            }
        }
    } catch (const EError&) {}  // nothing else may come out
    return 0;
}
