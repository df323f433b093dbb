/*
 * Builds a tree of values from what a reader delivers, the same way for text and binary documents.
 * ReadValue turns a tag that was already read into a value; for objects and arrays it calls
 * ReadObject and ReadArray, which call it again for what they hold. The reader's position and
 * depth_ are shared by all these calls, so each must take exactly its own part of the input.
 */
#include "web/JsonReader.h"

namespace lumaris {

namespace {

// Every level of nesting takes stack for ReadValue and the method it calls, so without a limit
// deep input could exhaust the stack.
constexpr int MaxDepth = 512;

}  // namespace

TJSONValueRef TJSONDeserializer::FromText(std::string_view text) {
    TJSONTextReader reader(text);
    return FromReader(reader);
}

TJSONValueRef TJSONDeserializer::FromBinary(TByteView document) {
    TJSONBinaryReader reader(document);
    return FromReader(reader);
}

TJSONValueRef TJSONDeserializer::FromReader(TCustomJSONReader& reader) {
    try {
        return TJSONDeserializer(reader).ReadValue(reader.ReadTag());
    } catch (const JSONException&) { throw; } catch (const EError& error) {
        throw JSONException(error.what());
    }
}

void TJSONDeserializer::Enter() {
    // Counted before the test: level 512 passes, level 513 raises. An exception leaves depth_
    // raised, which does no harm, as a deserializer serves a single FromReader call.
    if (++depth_ > MaxDepth) throw JSONException("Invalid value");
}

TJSONValueRef TJSONDeserializer::ReadValue(TQVJSONTag tag) {
    switch (tag) {
        case jtObject: {
            auto object = std::make_unique<TQVJSONObject>();
            ReadObject(*object);
            return object;
        }
        case jtArray: {
            auto array = std::make_unique<TQVJSONArray>();
            ReadArray(*array);
            return array;
        }
        case jtString: return std::make_unique<TQVJSONString>(reader_.ReadString());
        case jtNumber: {
            TQVJSONTag type;
            // The number stays text, and the reader sets the type that goes with it.
            std::string text = reader_.ReadNumber(type);
            return std::make_unique<TQVJSONNumber>(std::move(text), type);
        }
        case jtBoolean: return std::make_unique<TQVJSONBoolean>(reader_.ReadBoolean());
        case jtNull: return std::make_unique<TQVJSONNull>();
        case jtObjectId: return std::make_unique<TQVJSONObjectId>(reader_.ReadObjectId());
        case jtInt32: return std::make_unique<TQVJSONInt32>(reader_.ReadInt32());
        case jtInt64: return std::make_unique<TQVJSONInt64>(reader_.ReadInt64());
        case jtDateTime: return std::make_unique<TQVJSONDateTime>(reader_.ReadDateTime());
        case jtDouble: return std::make_unique<TQVJSONDouble>(reader_.ReadDouble());
        case jtDecimal128: return std::make_unique<TQVJSONDecimal128>(reader_.ReadDecimal128());
        case jtUndefined: reader_.ReadUndefined(); return std::make_unique<TQVJSONUndefined>();
        case jtMinKey: reader_.ReadMinMaxKey(); return std::make_unique<TQVJSONMinKey>();
        case jtMaxKey: reader_.ReadMinMaxKey(); return std::make_unique<TQVJSONMaxKey>();
        case jtJavaCode:
        case jtJavaScopeCode: return ReadJavaCode(tag);
        case jtRegex: {
            auto regex = std::make_unique<TQVJSONRegex>();
            reader_.ReadRegex(regex->Pattern().Value, regex->Options().Value);
            return regex;
        }
        case jtTimestamp: {
            auto timestamp = std::make_unique<TQVJSONTimestamp>();
            uint32_t time, increment;
            reader_.ReadTimestamp(time, increment);
            // The unsigned value keeps its bits but may turn negative: 3000000000 becomes
            // -1294967296.
            timestamp->Time().Value = int32_t(time);
            timestamp->Increment().Value = int32_t(increment);
            return timestamp;
        }
        case jtBinary: {
            auto binary = std::make_unique<TQVJSONBinary>();
            binary->Data().Value = reader_.ReadBinary(binary->Subtype().Value);
            return binary;
        }
        case jtDBPointer: {
            auto pointer = std::make_unique<TQVJSONDBPointer>();
            reader_.ReadDBPointer(pointer->Ref().Value, pointer->Id().Value);
            return pointer;
        }
        // Tags that start no value end here. For the first tag of the input, this is the null that
        // FromReader returns.
        default: return nullptr;
    }
}

TJSONValueRef TJSONDeserializer::ReadJavaCode(TQVJSONTag tag) {
    bool hasScope = false;
    std::string code = reader_.ReadJavaCode(tag, hasScope);
    // hasScope decides, not the tag: the binary reader derives it from the tag, but another reader
    // may learn it only while reading.
    if (hasScope) {
        auto value = std::make_unique<TQVJSONJavaScopeCode>();
        value->Code().Value = std::move(code);
        // The scope is read into the object that the value already owns, which is why ReadObject
        // fills an object instead of making one. It counts as a level of its own.
        ReadObject(value->Scope());
        reader_.ReadScopeEnd();
        return value;
    }
    auto value = std::make_unique<TQVJSONJavaCode>();
    value->Code().Value = std::move(code);
    return value;
}

void TJSONDeserializer::ReadObject(TQVJSONObject& object) {
    Enter();
    reader_.ReadObjectBegin();
    while (true) {
        TQVJSONTag tag = reader_.ReadTag();
        if (tag == jtObjectEnd) break;
        // Commas are passed over wherever they come, so their number and place don't matter.
        if (tag == jtComma) continue;
        // jtNone also stands for the end of the input, so an object that is cut off raises here
        // instead of looping on.
        if (tag == jtNone || tag == jtArrayEnd) throw JSONException("Invalid Object");
        std::string name = reader_.ReadName();
        if (name.empty()) throw JSONException("Invalid value");
        if (!reader_.ReadNameSeparator()) throw JSONException("Invalid Object");
        // In a binary document the tag before the name is already that of the value. In text it
        // belongs to the name, and ReadValueTag reads the next one.
        object.AddPair(std::move(name), ReadValue(reader_.ReadValueTag(tag)));
    }
    --depth_;
}

void TJSONDeserializer::ReadArray(TQVJSONArray& array) {
    Enter();
    reader_.ReadArrayBegin();
    while (true) {
        TQVJSONTag tag = reader_.ReadTag();
        if (tag == jtNone) throw JSONException("Invalid Array");
        // The reader is asked, as the end of an array differs: binary documents close it with the
        // same tag as an object.
        if (reader_.EndsArray(tag)) break;
        if (tag == jtComma) continue;
        // Binary elements carry a name even in arrays. It has to be read to reach the value, but
        // is dropped: elements keep the order of the input.
        reader_.ReadIndex();
        array.AddElement(ReadValue(tag));
    }
    --depth_;
}

}  // namespace lumaris
