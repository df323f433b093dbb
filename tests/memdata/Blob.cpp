/*
 * Puts blobs through writes, cuts, loads, undo and changes of text form, and compares the results
 * with plain strings and arrays. A test of undo calls EnableRollback before the change, because
 * Cancel returns to the contents held before it. The tests of text forms run each case with UTF-8
 * and with UTF-16 storage. WriteBlob, ReadBlob and TruncateBlob count offsets in bytes of the form
 * that the caller names, not of the form stored.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <sstream>

#include "Records.h"
#include "memdata/BlobText.h"

using namespace lumaris;

namespace {

TBytes Contents(TBlob& blob) { return blob.GetAsBytes(); }

// Any edits against a plain array, with the old contents kept beside.
TEST(Blob, BehavesAsAnArrayWithOneUndo) {
    std::mt19937 random(2);
    auto blob = MakeRef<TBlob>();
    blob->EnableRollback();
    TBytes now, old;
    bool changed = false;
    for (int step = 0; step < 5000; ++step) {
        // Reaches up to two places behind the end: with 10 bytes held, position runs from 0 to 12.
        const size_t position = random() % (now.size() + 3);
        // Copies the model before the first change since the last Commit or Cancel. Later changes
        // must not replace that copy, as one Cancel undoes them together.
        const auto keepOld = [&] {
            if (!std::exchange(changed, true)) old = now;
        };
        switch (random() % 8) {
            case 0:
            case 1:
            case 2: {
                const TBytes bytes(random() % 50, uint8_t(step));
                keepOld();
                // A write behind the end is appended without a gap: with 10 bytes held, position
                // 12 becomes 10.
                const size_t start = std::min(position, now.size());
                now.resize(std::max(now.size(), start + bytes.size()));
                std::copy(bytes.begin(), bytes.end(), now.begin() + long(start));
                blob->Write(position, bytes);
                break;
            }
            case 3:
                keepOld();
                now.resize(std::min(position, now.size()));
                blob->Truncate(position);
                break;
            case 4:
                // From here a Cancel has nothing to take back, and the next change copies the
                // model anew.
                blob->Commit();
                changed = false;
                break;
            case 5:
                blob->Cancel();
                if (std::exchange(changed, false)) now = old;
                break;
            case 6: {  // a clone goes its own way
                const TRef<TBlob> clone = blob->Clone();
                EXPECT_EQ(Contents(*clone), now);
                // If the clone shared its bytes, this write would show in the check after the
                // switch.
                clone->Write(0, AsBytes("clone"));
                break;
            }
            default: {
                // The old contents show only until this scope ends; the check after the switch
                // expects the new ones again.
                const TOldContents shown(*blob, true);
                EXPECT_EQ(Contents(*blob), changed ? old : now);
            }
        }
        ASSERT_EQ(Contents(*blob), now);
    }
}

TEST(Blob, NullAndEmptyDiffer) {
    TRef<TBlob> blob = MakeRef<TBlob>();
    EXPECT_TRUE(blob->IsNull());
    EXPECT_THROW(blob->SaveToRollback(), EError);
    // Even a write of no bytes ends the null state.
    blob->Write(0, {});
    EXPECT_FALSE(blob->IsNull());
    EXPECT_TRUE(blob->IsEmpty());
    blob->SetAsString("a\nb\r\nc");
    // Only the line feed that stands alone gets a carriage return; the pair before c stays as it
    // is.
    blob->AddCR();
    EXPECT_EQ(blob->Utf8(), "a\r\nb\r\nc");
    blob->SetAsString(blob->Utf8().substr(1, 3));  // its own text
    EXPECT_EQ(blob->Utf8(), "\r\nb");
    blob->Clear();
    EXPECT_TRUE(blob->IsNull());
}

TEST(Blob, ALoadedStreamCanBeCancelled) {
    auto blob = MakeRef<TBlob>();
    blob->EnableRollback();
    const std::string text(200'000, 'x');
    std::stringstream stream(text), copy;
    blob->LoadFromStream(stream);
    EXPECT_EQ(blob->Utf8(), text);
    blob->SaveToStream(copy);
    EXPECT_EQ(copy.str(), text);
    // The blob was null before the load, so the undo must end at null and not at an empty text.
    blob->Cancel();
    EXPECT_TRUE(blob->IsNull());
}

// Old contents keep the form that they had.
TEST(Blob, NewContentsMayHaveAnotherForm) {
    for (const bool wide : {false, true}) {
        const auto source = MakeRef<TBlob>(!wide);
        source->SetAsString("new €");
        const std::function<void(TBlob&)> changes[] = {
            [&](TBlob& blob) { blob.Assign(*source); },
            [&](TBlob& blob) { blob.SetIsUnicode(!wide); },
            [&](TBlob& blob) {
                // The form changes here while the blob is null, yet the old text must still come
                // back in its old form.
                blob.Clear();
                blob.SetIsUnicode(!wide);
                blob.SetAsString("new €");
            },
        };
        for (const auto& change : changes) {
            const auto blob = MakeRef<TBlob>(wide);
            blob->SetAsString("old €");
            blob->EnableRollback();
            change(*blob);
            EXPECT_EQ(blob->IsUnicode(), !wide);
            // Clone(true) takes the contents from before the change, while the blob itself already
            // holds the new ones.
            EXPECT_EQ(blob->Clone(true)->GetAsString(), "old €");
            blob->Cancel();
            EXPECT_EQ(blob->GetAsString(), "old €");
            EXPECT_EQ(blob->IsUnicode(), wide);
        }
    }
}

// Pieces may end anywhere, also in a character.
TEST(Blob, TextWrittenInPieces) {
    const std::u16string wide = u"aé€😀z";
    const std::string text = Utf16ToUtf8(wide);
    const TByteView wideBytes(reinterpret_cast<const uint8_t*>(wide.data()), wide.size() * 2);
    for (const bool asUnicode : {false, true}) {
        const TByteView bytes = asUnicode ? wideBytes : AsBytes(text);
        for (size_t size = 1; size <= 5; ++size) {
            // The blob holds the other form than the pieces, so the writes need converting. With
            // size 1 even a UTF-16 unit arrives in halves.
            auto blob = MakeRef<TBlob>(!asUnicode);
            for (int pass = 0; pass < 2; ++pass)  // the second one overwrites
                for (size_t i = 0; i < bytes.size(); i += size)
                    WriteBlob(*blob, i, bytes.subspan(i, std::min(size, bytes.size() - i)), asUnicode);
            EXPECT_EQ(blob->Utf8(), text) << asUnicode << size;

            // Three emoji take 12 bytes in UTF-8 and in UTF-16 alike, so 12 bytes of digits
            // replace exactly them.
            blob->SetAsString("😀😀😀 and more");  // over characters of another size
            const std::u16string digits = u"012345";
            const TByteView part =
                asUnicode ? TByteView(reinterpret_cast<const uint8_t*>(digits.data()), 12) : AsBytes("0123456789ab");
            for (size_t i = 0; i < part.size(); i += 2 * size)
                WriteBlob(*blob, i, part.subspan(i, std::min(2 * size, part.size() - i)), asUnicode);
            EXPECT_EQ(blob->Utf8(), (asUnicode ? "012345" : "0123456789ab") + std::string(" and more"));
        }
    }
}

// Whichever form holds the text, callers see the same one, cut at whole characters.
TEST(Blob, TextInEitherForm) {
    TTestData data({{"T", fdtMemo}, {"W", fdtWideMemo}});
    const std::string text = "aé€😀z";  // 1, 2, 3, 4 and 1 bytes
    const std::u16string wide = u"aé€😀z";
    for (size_t field : {0, 1}) {
        data.Add({text, text});
        uint8_t* record = data.CurrentRecord();
        TBlob& blob = data.GetBlob(data.Field(field), record);
        EXPECT_EQ(GetBlobSize(blob, false, false), text.size());
        EXPECT_EQ(GetBlobSize(blob, false, true), wide.size() * 2);

        std::string read;
        // "aé€" needs six bytes and does not fit, so the calls return 3, 3 and 5 bytes, then 0,
        // which ends the loop.
        char part[5];
        while (const uint64_t count = ReadBlob(blob, read.size(), {reinterpret_cast<uint8_t*>(part), 5}, false, false))
            read.append(part, count);
        EXPECT_EQ(read, text);
        std::u16string readWide;
        char16_t units[3];
        while (const uint64_t count =
                   ReadBlob(blob, readWide.size() * 2, {reinterpret_cast<uint8_t*>(units), 6}, false, true))
            readWide.append(units, count / 2);
        EXPECT_EQ(readWide, wide);

        // Offset 6 is 1 + 2 + 3 bytes of UTF-8, also for the field that holds UTF-16.
        WriteBlob(data, data.Field(field), record, 6, AsBytes("wxyz"), false);  // over the emoji
        EXPECT_EQ(blob.Utf8(), "aé€wxyzz");
        // This offset counts UTF-16 bytes: 4 bytes are two units, which leaves "aé".
        TruncateBlob(data, data.Field(field), record, 4, true);
        EXPECT_EQ(blob.Utf8(), "aé");
        // A cut to nothing makes the field null, not empty, and a later write fills it again.
        TruncateBlob(data, data.Field(field), record, 0, true);
        EXPECT_TRUE(data.Value(field).IsNull());
        WriteBlob(data, data.Field(field), record, 0, AsBytes("back"), false);
        EXPECT_EQ(data.Value(field).AsText(), "back");
    }
}

}  // namespace
