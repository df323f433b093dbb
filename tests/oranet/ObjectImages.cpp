// Images of structured values against known bytes, and what damaged ones do.
#include <gtest/gtest.h>

#include <random>

#include "oranet/Descriptors.h"
#include "oranet/NetErrors.h"
#include "oranet/NetString.h"
#include "oranet/ObjectInstances.h"
#include "oravalues/Number.h"

namespace lumaris {
namespace {

// Spaces may stand between bytes but not inside one. A single digit left at the end is ignored.
TBytes Hex(std::string_view text) {
    TBytes bytes;
    for (size_t i = 0; i + 1 < text.size(); i += text[i] == ' ' ? 1 : 2)
        if (text[i] != ' ') bytes.push_back(uint8_t(std::stoi(std::string(text.substr(i, 2)), nullptr, 16)));
    return bytes;
}

// Types made from descriptor segments, without a server.
struct ObjectImages : testing::Test {
    // Svc keeps to this environment and the types below use both, so the order of these members
    // matters: the types are destroyed first.
    TNetEnvHandle Env{0};
    TNetSvcCtx Svc{&Env};
    // Held by pointer, so the references Type returns stay valid when more types are added.
    std::vector<std::unique_ptr<TNetObjectType>> Types;

    // `isOpen`: there may be subtypes. Then images have no prefix.
    TNetObjectType& Type(std::string_view entries, bool isOpen = true, bool isOpaque = false) {
        TBytes body = Hex(entries), segment = Hex("00000000 00 03 0000 0000");
        segment.push_back(isOpaque ? 255 : 0);
        // The length is a single byte that holds the size of the entries plus 5, so entries of
        // more than 250 bytes would wrap it.
        segment.insert(segment.end(), {0, 0, 0, 0, 0, 0, uint8_t(body.size() + 5)});
        segment.insert(segment.end(), body.begin(), body.end());
        segment.insert(segment.end(), {uint8_t(isOpen), 1});
        auto& type = *Types.emplace_back(std::make_unique<TNetObjectType>(Svc.Types(), &Env));
        // The id is the running number of the type, repeated 16 times. A test's second type has 02
        // in every byte, as the image of the date below shows.
        type.Oid.assign(16, uint8_t(Types.size()));
        type.ParseShape(segment, 873);
        return type;
    }
    static TBytes Image(TNetObjectInstance& instance) {
        TBytes image;
        instance.AppendImage(image);
        return image;
    }
    template <class T = TNetADTInstance>
    static std::unique_ptr<T> New(TNetObjectType& type) {
        std::unique_ptr<T> instance(dynamic_cast<T*>(type.CreateInstance(10).release()));
        // The tests write to slots and indicators directly, so they get the instance already
        // unpacked.
        instance->Unpack();
        return instance;
    }
};

// Entries of a description: one NUMBER attribute, and the end of the attribute list. For a
// collection, the entry of its element comes after the end.
constexpr char Number[] = "06 00 00", End[] = "2A";

TEST_F(ObjectImages, AreWrittenAsTheServerReadsThem) {
    auto object = New(Type(std::string(Number) + End));
    *object->Indicator(0) = 0;
    Store<TOCINumberValue>(object->Slot(0), TOCINumber::FromInt(1));
    // FE announces a length of four bytes that counts the whole image: 3 + 4 + 3 = 10. The number
    // 1 is C1 02 behind its own length byte.
    EXPECT_EQ(Image(*object), Hex("84 01 FE 0000000A 02 C102"));
    *object->Indicator(0) = -1;
    // A NULL attribute is the single byte FF, so the image shrinks from 10 bytes to 8.
    EXPECT_EQ(Image(*object), Hex("84 01 FE 00000008 FF"));

    // 4712 BC, in an object that says what it is.
    auto date = New(Type(std::string("02") + End, false));
    *date->Indicator(0) = 0;
    Store<int16_t>(date->Slot(0), -4712);
    date->Slot(0)[2] = date->Slot(0)[3] = 1;
    TBytes image = Image(*date);
    // 11 is 17, the size of the prefix after it: 05 and the id. Century and year are each stored
    // plus 100, so -47 gives 53 (35) and -12 gives 88 (58). Hours, minutes and seconds are stored
    // plus one, so midnight is 01 01 01.
    EXPECT_EQ(image, Hex("80 01 FE 00000021 11 05 02020202020202020202020202020202 07 35 58 01 01 01 01 01"));
    date->SetImage(image);
    date->Unpack();
    EXPECT_EQ(Load<int16_t>(date->Slot(0)), -4712);

    auto numbers = New<TNetCollectionInstance>(Type(std::string("1C 00000000 00000003 03") + End + Number));
    for (int i = 0; i < 3; ++i) {
        ASSERT_TRUE(numbers->AppendElement());
        *numbers->Indicator(size_t(i)) = 0;
        Store<TOCINumberValue>(numbers->Slot(size_t(i)), TOCINumber::FromInt(1));
    }
    // The type allows three elements. The refused fourth must leave no trace, and the image below
    // still counts 03.
    EXPECT_FALSE(numbers->AppendElement());
    EXPECT_EQ(Image(*numbers), Hex("88 01 FE 00000014 01 01 00 03 02C102 02C102 02C102"));
}

TEST_F(ObjectImages, ANullInsideLeavesWhatFollowsItAlone) {
    // { a { x, b { y } }, z }: b is NULL, x and z are not.
    TNetObjectType& type = Type("27 06 00 00 27 06 00 00 28 28 06 00 00 2A");
    // 27 opens a nested object and 28 closes it, and the attributes are numbered in the order they
    // open: a, x, b, y, z. Only the three numbers take space, 22 bytes each, hence 66.
    ASSERT_EQ(type.Attributes.size(), 5u);
    EXPECT_EQ(type.DataSize, 66u);
    auto object = New(type);
    for (size_t i : {0, 1, 4}) *object->Indicator(i) = 0;
    for (size_t i : {1, 4}) Store<TOCINumberValue>(object->Slot(i), TOCINumber::FromInt(int64_t(i)));
    // FD stands for the whole of b. Its y is not written, so z follows at once.
    EXPECT_EQ(Image(*object), Hex("84 01 FE 0000000E 02C102 FD 02C105"));
}

TEST_F(ObjectImages, AnObjectThatBeginsWithANullOneIsReadAndNotWritten) {
    // { a { b { x }, y }, z }: b is NULL, y and z are not.
    TNetObjectType& type = Type("27 27 06 00 00 28 06 00 00 28 06 00 00 2A");
    TNetObjectType& inner = Type("27 06 00 00 28 06 00 00 2A");
    inner.Attributes[0]->Name = "B";
    type.Attributes[0]->ObjectType = &inner;
    auto object = New(type);
    object->SetImage(Hex("84 01 FE 00000010 FC 00 FD 02C104 02C105"));
    object->Unpack();
    // The first indicator belongs to the object itself, so the vector is one longer than the
    // attributes: object, a, b, x, y, z. A NULL b makes its x NULL too.
    EXPECT_EQ(object->Indicators, (std::vector<int16_t>{0, 0, -1, -1, 0, 0}));
    EXPECT_EQ(TOCINumber::ToInt(OCINumberBytes(object->Slot(3))), 3);
    EXPECT_EQ(TOCINumber::ToInt(OCINumberBytes(object->Slot(4))), 4);
    EXPECT_THROW(Image(*object), EDBError);
    *object->Indicator(0) = -1;  // a
    // With a itself NULL, nothing inside it has to be written, and the image can be made again.
    EXPECT_EQ(Image(*object), Hex("84 01 FE 0000000B FD 02C105"));
}

TEST_F(ObjectImages, DamagedOnesAreRefusedAndTakeNoMemory) {
    TNetObjectType& all =
        Type(std::string("07 0028 01 0369 02 25 2D 13 0010 15 06 17 06 18 07 02 00 18 0A 02 06 1D 1E") + Number + End);
    auto object = New(all);
    for (size_t i = 0; i < all.Attributes.size(); ++i) {
        uint8_t* slot = object->Slot(i);
        *object->Indicator(i) = 0;
        // Numbers lie in the slot itself and a string is stored there as a handle, while the slots
        // of locators, times and intervals already lead to a descriptor that only needs its value.
        if (all.Attributes[i]->Slot == TSlotKind::String) {
            auto* text = new TNetString(&Env);
            text->SetText("text");
            Store<void*>(slot, text->GetHandle());
        }
        if (all.Attributes[i]->Slot == TSlotKind::Number) Store<TOCINumberValue>(slot, TOCINumber::FromInt(5));
        if (all.Attributes[i]->Slot == TSlotKind::Lob)
            TNetSlots::Object<TNetLobLocator>(slot)->Locator = Hex("0001 02");
        if (all.Attributes[i]->Slot == TSlotKind::DateTime)
            TNetSlots::Object<TNetDateTimeDescriptor>(slot)->Value.Construct(2024, 2, 1, 0, 0, 0, 0, "+00:00");
        if (all.Attributes[i]->TypeCode == oci::TypeIntervalYM)
            TNetSlots::Object<TNetIntervalDescriptor>(slot)->Value.SetYearMonth(1, 2);
        if (all.Attributes[i]->TypeCode == oci::TypeIntervalDS)
            TNetSlots::Object<TNetIntervalDescriptor>(slot)->Value.SetDaySecond(1, 2, 3, 4, 5);
    }
    struct TCase {
        TNetObjectType& Type;
        TBytes Image;
    };
    const std::vector<TCase> cases = {
        {all, Image(*object)},
        {Type(std::string("1C 00000000 00000000 02") + End + Number), Hex("88 01 0C 01 01 00 02 02C102 02C102")},
        {Type("1B 00000000 3A 2A", false, true), Hex("85 01 08 00 00 00 00 01")},
    };
    for (auto& [type, image] : cases) {
        // Each shorter beginning of a good image, down to one byte, must be refused.
        for (size_t size = 1; size < image.size(); ++size) {
            auto value = type.CreateInstance(10);
            value->SetImage(TByteView(image).first(size));
            EXPECT_THROW(value->Unpack(), EDBError) << size;
            // A failed Unpack must not leave the value marked as unpacked, or the second call
            // would pass with half its contents.
            EXPECT_THROW(value->Unpack(), EDBError) << size;  // and again
        }
        // The fixed seed makes a failing round come back on the next run.
        std::mt19937 random(4711);
        for (int i = 0; i < 20000; ++i) {
            TBytes damaged = image;
            // The three bytes may hit the same place or keep their old value, so some images stay
            // good. The loop therefore accepts success or an EError, and any other exception fails
            // the test.
            for (int k = 0; k < 3; ++k) damaged[random() % damaged.size()] = uint8_t(random());
            auto value = type.CreateInstance(10);
            value->SetImage(damaged);
            try {
                value->Unpack();
                Image(*value);
            } catch (const EError&) {}
        }
    }
    // As many elements as 32 bits can say.
    auto numbers = cases[1].Type.CreateInstance(10);
    // The count claims 4294967295 elements and one is there. Room must not be reserved on the word
    // of the count.
    numbers->SetImage(Hex("88 01 0C 01 01 00 FE FFFFFFFF 02C102"));
    EXPECT_THROW(numbers->Unpack(), EDBError);
}

TEST_F(ObjectImages, DamagedTypeDescriptionsAreRefused) {
    TBytes segment = Hex("00000000 00 03 0000 0000 00 000000 0000000C 27 06 00 00 28 07 0028 01 0369 2A 01 01");
    std::mt19937 random(42);
    for (int i = 0; i < 20000; ++i) {
        TBytes damaged = segment;
        // The first rounds cut the segment to each length from 0 to one short of full; the rest
        // change a single byte.
        if (i < int(segment.size())) damaged.resize(size_t(i));
        else damaged[random() % damaged.size()] = uint8_t(random());
        TNetObjectType type(Svc.Types(), &Env);
        try {
            type.ParseShape(damaged, 873);
        } catch (const EError&) {}
    }
    TBytes deep = Hex("00000000 00 03 0000 0000 00 000000 00000000");
    // About a million objects opened inside each other and none closed. The nesting must end in an
    // EError before it exhausts the stack.
    deep.insert(deep.end(), 1 << 20, 0x27);
    TNetObjectType type(Svc.Types(), &Env);
    EXPECT_THROW(type.ParseShape(deep, 873), EError);
}

}  // namespace
}  // namespace lumaris
