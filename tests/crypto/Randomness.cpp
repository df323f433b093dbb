#include <sys/wait.h>
#include <unistd.h>

#include "Support.h"
#include "crypto/Random.h"

using namespace lumaris;

// Servers fork after they have loaded the module.
TEST(Random, AForkedProcessDrawsOtherBytes) {
    TBytes first(16), second(16);
    for (TBytes* bytes : {&first, &second}) {
        DefaultRandom.Randomize(TBytes{1});
        DefaultRandom.Random(*bytes);
    }
    EXPECT_NE(first, second);
    int ends[2];
    ASSERT_EQ(::pipe(ends), 0);
    pid_t child = ::fork();
    if (child == 0) {
        TBytes bytes = RandomBytes(16);
        ::_exit(::write(ends[1], bytes.data(), bytes.size()) == 16 ? 0 : 1);
    }
    TBytes fromChild(16), own = RandomBytes(16);
    EXPECT_EQ(::read(ends[0], fromChild.data(), 16), 16);
    ::waitpid(child, nullptr, 0);
    ::close(ends[0]);
    ::close(ends[1]);
    EXPECT_NE(fromChild, own);
    EXPECT_NE(fromChild, TBytes(16));
}
