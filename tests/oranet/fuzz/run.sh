#!/bin/sh
# Fuzzes the reply readers for some seconds (default 60). Needs clang++.
set -e
cd "$(dirname "$0")/../../.."
out=build/fuzz
mkdir -p $out/corpus
# All but nonnull-attribute: an empty value may have no address.
checks=address,alignment,bool,bounds,enum,integer-divide-by-zero,null,object-size,return,shift,signed-integer-overflow,vptr
cmake -S . -B $out -G Ninja -DCMAKE_CXX_COMPILER=clang++ -DCMAKE_C_COMPILER=clang -DCMAKE_BUILD_TYPE=RelWithDebInfo \
    -DLUMARIS_SANITIZE=fuzzer-no-link,$checks >/dev/null
cmake --build $out -j2 --target oranet
libs="$out/liboranet.a $out/liboravalues.a $out/liboci.a $out/libtransport.a $out/libcrypto.a $out/libbase.a"
clang++ -std=c++20 -O1 -g -fsanitize=fuzzer,$checks -fno-sanitize-recover=all -DSOURCE_ROOT='"."' -Isrc \
    tests/oranet/fuzz/Replies.cpp -Wl,--start-group $libs -Wl,--end-group -o $out/replies -pthread
for level in 11 12 18 25; do
    mkfifo $out/hold
    (python3 tests/server/server.py --level $level --verifier 6949 --port 47$level <$out/hold >/dev/null) &
    exec 3>$out/hold
    rm $out/hold
    sleep 1
    SEED_SERVER=127.0.0.1:47$level/orcl SEED_FILE=$out/corpus/level$level $out/replies
    exec 3>&-
done
$out/replies -max_total_time="${1:-60}" -timeout=20 -rss_limit_mb=2000 -max_len=60000 -artifact_prefix=$out/ \
    -verbosity=0 $out/corpus
