/*
 * Runs 60,000 random steps against the string heap and keeps a map of what each live buffer should
 * hold and how many holders it has. An overlap or an early release would show as changed bytes
 * when a buffer is compared. A second test covers the empty request, the trimmed text and pointers
 * used after their last release.
 */
#include <gtest/gtest.h>

#include <map>
#include <random>

#include "base/Errors.h"
#include "memdata/StringHeap.h"

using namespace lumaris;

namespace {

TEST(StringHeap, KeepsWhatItsHoldersWrote) {
    struct TBuffer {
        std::string Contents;
        int Holders;
    };
    TStringHeap heap;
    std::mt19937 random(1);
    for (int round = 0; round < 3; ++round) {
        std::map<char*, TBuffer> buffers;
        for (int step = 0; step < 20000; ++step) {
            const unsigned choice = random() % 8;
            if (choice < 4 || buffers.empty()) {
                static constexpr size_t sizes[] = {1, 7, 8, 9, 40, 1999, 2000, 2001, 16000, 70000};
                // Two lengths in three are 1 to 60; the others come from the list, with values on
                // both sides of 8 and of 2000.
                std::string contents(random() % 3 ? random() % 60 + 1 : sizes[random() % std::size(sizes)], char(step));
                char* buffer = heap.NewBuf(contents.size());
                contents.copy(buffer, contents.size());
                // An address that still has holders must not be handed out again, so the insertion
                // has to succeed.
                ASSERT_TRUE(buffers.emplace(buffer, TBuffer{std::move(contents), 1}).second);
                continue;
            }
            // The map's iterators move one entry at a time, so the choice is kept to the first 50
            // addresses.
            auto entry = std::next(buffers.begin(), long(random() % std::min<size_t>(buffers.size(), 50)));
            if (choice == 4) {
                heap.AddRefStr(entry->first);
                ++entry->second.Holders;
            } else {
                ASSERT_EQ(std::string_view(entry->first, entry->second.Contents.size()), entry->second.Contents);
                heap.DisposeBuf(entry->first);
                if (--entry->second.Holders == 0) buffers.erase(entry);
            }
        }
        for (auto& [buffer, info] : buffers) {
            ASSERT_EQ(std::string_view(buffer, info.Contents.size()), info.Contents);
            // Longer buffers are given back here, once per holder; the shorter ones are left to
            // Clear, after which the heap must be empty either way.
            if (info.Contents.size() > 2000)
                while (info.Holders--) heap.DisposeBuf(buffer);
        }
        heap.Clear();
        EXPECT_TRUE(heap.Empty());
    }
}

TEST(StringHeap, Texts) {
    TStringHeap heap;
    EXPECT_EQ(heap.NewBuf(0), nullptr);
    uint16_t length;
    // The five characters end in blank, zero, blank; all three are trimmed.
    EXPECT_STREQ(heap.AllocTrimmedStr({"ab \0 ", 5}, length), "ab");
    EXPECT_EQ(length, 2);
    char* text = heap.AllocStr("x");
    heap.DisposeBuf(text);
    EXPECT_THROW(heap.DisposeBuf(text), EAssertionFailed);
    EXPECT_THROW(heap.AddRefStr(text), EAssertionFailed);
    EXPECT_FALSE(heap.HasLargeBuffers());
}

}  // namespace
