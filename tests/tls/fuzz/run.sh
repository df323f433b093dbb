#!/bin/sh
# Fuzzes the readers of certificates, keys, wallets, hellos and records for some seconds
# (default 60) under the address sanitizer. Needs clang++ and openssl.
set -e
cd "$(dirname "$0")/../../.."
out=build/fuzz-tls
mkdir -p $out/corpus
cmake -S . -B $out -G Ninja -DCMAKE_CXX_COMPILER=clang++ -DCMAKE_C_COMPILER=clang -DCMAKE_BUILD_TYPE=RelWithDebInfo \
    -DLUMARIS_SANITIZE=fuzzer-no-link,address >/dev/null
cmake --build $out --target tls
libs="$out/libtls.a $out/libpki.a $out/libhttp.a $out/libtransport.a $out/libcrypto.a $out/libbase.a"
clang++ -std=c++20 -O1 -g -fsanitize=fuzzer,address -Isrc tests/tls/fuzz/Parsers.cpp \
    -Wl,--start-group $libs -Wl,--end-group -o $out/parsers -pthread
openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -subj /O=Firm/CN=db \
    -addext subjectAltName=DNS:db,IP:127.0.0.1 -keyout $out/key -out $out/certificate 2>/dev/null
(printf '\0'; openssl x509 -in $out/certificate -outform der) >$out/corpus/certificate
(printf '\1'; openssl pkey -in $out/key -outform der) >$out/corpus/key
(printf '\2'; openssl pkcs12 -export -in $out/certificate -inkey $out/key -passout pass: -iter 1 -nomaciter) \
    >$out/corpus/wallet
$out/parsers -max_total_time="${1:-60}" -timeout=20 -rss_limit_mb=2000 -max_len=20000 -artifact_prefix=$out/ \
    -verbosity=0 $out/corpus
