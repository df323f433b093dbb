/*
 * Reads, writes and manages LOBs over the server connection. A locator method fills a
 * TNetLobOperation with the code and the fields to send; Run writes the request and reads the
 * answer back into the same object and the locator. Read looks first at a value inside the
 * locator, then at data that came with the row, and goes to the server last. Texts are converted
 * between the caller's encoding and the one that GetDataEncoding finds. Prefetch keeps a known
 * length and early data, so whatever changes the content must drop it, and streamPosition_ carries
 * a piecewise read from call to call.
 */
#include "oranet/Lob.h"

#include <algorithm>

#include "base/Text.h"
#include "oranet/NetText.h"
#include "oranet/Statement.h"
#include "oravalues/CharsetIds.h"

namespace lumaris {

using namespace oci;

namespace {

// The call for everything that is done to a LOB. Behind the header:
//
//   source and destination present, their lengths; offsets; which optional fields follow;
//   the operation; the locators; character set, options and amount
//
// Below level 9 offsets and amount stand in other places. Data to be written follows as a
// message of its own, data that was read comes as one. The answer brings the locator back.
struct TNetLobOperation {
    enum TCode : uint32_t {
        GetLength = 1,
        Read = 2,
        Write = 64,
        OpenFile = 256,
        CreateTemporary = 272,
        FreeTemporary = 273,
        CloseFile = 512,
        FileExists = 2048,
    };

    TCode Code;
    // A reference, because the answer overwrites the bytes in place. They must outlive the call
    // and have their full size before it.
    TBytes& Locator;
    // These flags shape the request and the reply alike: ReadReply expects a field back exactly
    // when it was announced, so they must not change between the two.
    bool SendAmount = false, SendResultFlag = false;
    int32_t Amount = 0;
    uint16_t CharsetId = 0;
    uint32_t SourceOffset = 0, DestOffset = 0, DestLength = 0;
    TBytes Options{};
    TByteView Data{};                                        // to be written
    // From stands before To because To is initialised from it. The encodings are compared by
    // address, and equal ones mean that the data goes out unchanged, as it must for binary LOBs.
    const TEncoding *From = &TEncoding::UTF8(), *To = From;  // what it is, and what it becomes
    void* Buffer = nullptr;                                  // for what is read; without one it goes into Received
    size_t BufferSize = 0;

    uint16_t ResultFlag = 0;
    TBytes Received{};
    size_t ReceivedSize = 0;

    int32_t Run(TNetSvcCtx& svc, TNetErrorHandle* error) {
        // The check of the connection runs inside Guard, so its failure takes the same path as one
        // in the middle of the exchange.
        return svc.Guard(error, nullptr, [&] {
            svc.GetConnection().CheckConnected();
            WriteRequest(svc);
            return ReadReply(svc, error);
        });
    }

private:
    void WriteRequest(TNetSvcCtx& svc) {
        TTNSConnection& connection = svc.GetConnection();
        bool newer = svc.Agreed().TTCLevel >= 9;
        // Piggybacks go out before the function header; once that is written, the fields of this
        // call must follow without a break.
        svc.SendPiggybacks();
        svc.WriteFunctionHeader(FnLob);
        connection.WriteBool(!Locator.empty());
        connection.WriteUB4(uint32_t(Locator.size()));
        connection.WriteNullPtr();  // no operation here has a second LOB
        connection.WriteUB4(DestLength);
        // At level 8 the offsets stand here and the amount comes before the options. From level 9
        // on zeros hold these two places, the offsets follow the options' length, and the amount
        // comes after the options.
        connection.WriteUB4(newer ? 0 : SourceOffset);
        connection.WriteUB4(newer ? 0 : DestOffset);
        // A character set of 0 means none: it is announced as absent here, and its field is left
        // out further down.
        connection.WriteBool(CharsetId != 0);
        connection.WriteBool(!newer && SendAmount);
        connection.WriteBool(SendResultFlag);
        connection.WriteUB4(Code);
        connection.WriteBool(!Options.empty());
        connection.WriteUB4(uint32_t(Options.size()));
        if (newer) {
            connection.WriteUB4(SourceOffset);
            connection.WriteUB4(DestOffset);
            connection.WriteBool(SendAmount);
            if (svc.Agreed().TTCLevel >= 10) connection.WriteZeros(6);
        }
        connection.WriteBuf(Locator);
        if (CharsetId) connection.WriteUB4(CharsetId);
        if (SendAmount && !newer) connection.WriteUB4(uint32_t(Amount));
        for (uint8_t option : Options) connection.WriteUB4(option);
        if (SendAmount && newer) connection.WriteUB4(uint32_t(Amount));
        if (Code == Write) {
            connection.WriteUB1(MsgLobData);
            WriteData(connection);
        }
    }

    // Long texts are converted in pieces, which costs no second copy of them.
    void WriteData(TTNSConnection& connection) const {
        constexpr size_t PieceSize = 32768;
        const bool wide = From == &TEncoding::Unicode();
        if (From == To) return connection.WriteCLR(Data);
        // Cutting needs an encoding whose character borders can be told from the bytes, here
        // UTF-16 or UTF-8. Other encodings, and data of up to 32768 bytes, are converted in one
        // go.
        if (Data.size() <= PieceSize || !(wide || From == &TEncoding::UTF8()))
            return connection.WriteCLR(TEncoding::Convert(*From, *To, Data));
        const bool swap = To == &TEncoding::BigEndianUnicode();
        // The room covers the worst growth: 32768 bytes of plain ASCII become 32768 UTF-16 units,
        // which is 65536 bytes.
        const auto buffer = std::make_unique_for_overwrite<uint8_t[]>(2 * PieceSize);
        connection.BeginChunks();
        for (TByteView rest = Data; !rest.empty();) {
            size_t count = std::min(rest.size(), PieceSize);
            // A piece must not end inside a character, as it is converted on its own. In
            // little-endian UTF-16 the last byte is the high one, and D8 to DB there marks the
            // first half of a surrogate pair; that unit waits for the next piece, which makes this
            // one 32766 bytes long. The final piece is taken as it is.
            if (!wide) count = CutUtf8(AsText(rest), count).size();
            else if (count < rest.size() && (rest[count - 1] & 0xFC) == 0xD8) count -= 2;
            // Without this a count of 0 would leave rest as it is, and the loop would not end.
            if (count == 0) count = std::min(rest.size(), PieceSize);  // no UTF-8 at all
            const TByteView piece = rest.first(count);
            if (swap && wide) {
                CopySwapWordBytes(piece.data(), buffer.get(), count);
                // Swapping works on whole units, so an odd byte at the end is not sent.
                connection.WriteChunks({buffer.get(), count / 2 * 2});
            } else if (swap) {
                const size_t units = Utf8ToUnicodeBuf(buffer.get(), PieceSize, AsText(piece), std::endian::big);
                connection.WriteChunks({buffer.get(), 2 * units});
            } else {
                connection.WriteChunks(TEncoding::Convert(*From, *To, piece));
            }
            rest = rest.subspan(count);
        }
        connection.EndChunks();
    }

    int32_t ReadReply(TNetSvcCtx& svc, TNetErrorHandle* error) {
        TTNSConnection& connection = svc.GetConnection();
        // Parameters and data come as separate messages, so the loop goes on until the end of the
        // call or an error block arrives.
        for (;;) {
            int32_t code;
            switch (connection.ReadUB1()) {
                case MsgReturnParameters:
                    // Exactly as many bytes are read as the locator has now; the answer doesn't
                    // change its length.
                    connection.ReadBuf(Locator.data(), Locator.size());
                    if (CharsetId) CharsetId = connection.ReadUB2();
                    if (SendAmount) Amount = connection.ReadSB4Signed();
                    if (SendResultFlag) ResultFlag = connection.ReadUB2();
                    break;
                case MsgLobData:
                    // With a buffer the data goes straight to the caller, and BufferSize is its
                    // limit. Without one Received takes it, for data that is still to be
                    // converted.
                    if (Buffer) {
                        ReceivedSize = connection.ReadCLR(Buffer, BufferSize);
                    } else {
                        connection.ReadCLRBytes(Received);
                        ReceivedSize = Received.size();
                    }
                    break;
                case MsgEndOfCall: connection.EndReply(); return Success;
                case MsgError: return svc.ReadErrorBlock(error, code);
                // The length of an unknown message can't be told, so there is no way to skip it
                // and go on.
                default: throw EProtocolError();
            }
        }
    }
};

// UTF-16 mode of the environment wins over the character set that the caller names.
const TEncoding& ClientEncoding(const TNetSvcCtx& svc, uint16_t charset) {
    return svc.Env()->UTF16Mode ? TEncoding::Unicode() : GetEncodingByCharsetId(svc, charset);
}

// The bytes of half a character at the end, where a text breaks off between surrogates; or 0.
size_t HalfCharacter(const TEncoding& encoding, TByteView text) {
    // Each test looks for the first half of a surrogate pair in the form that the encoding gives
    // it. For the unit D83D that is D8 3D in big-endian UTF-16, ED A0 BD in the surrogates
    // encoding and 02 D8 3D in the integer array form. Second halves don't match, so a complete
    // pair at the end gives 0.
    const size_t size = text.size();
    const uint8_t* end = text.data() + size;
    if (&encoding == &TEncoding::BigEndianUnicode()) return size >= 2 && (end[-2] & 0xFC) == 0xD8 ? 2 : 0;
    if (size < 3) return 0;
    if (&encoding == &TSurrogatesEncoding::Instance()) return end[-3] == 0xED && end[-2] >> 4 == 0xA ? 3 : 0;
    if (&encoding == &TOracleIntArrayEncoding::Instance()) return end[-3] == 2 && (end[-2] & 0xFC) == 0xD8 ? 3 : 0;
    return 0;
}

// The length of a value that the locator itself holds, or 0.
size_t InlineLength(TByteView locator) {
    // The size is tested first, which covers byte 101 as well as the two length bytes. Those are
    // big-endian: 01 2C means 300.
    return locator.size() >= 102 && locator[101] == 1 ? LoadBE<uint16_t>(&locator[94]) : 0;
}

}  // namespace

// The fields must be read in the order in which the row brings them, and none may be left over, or
// what follows in the row would be read from the wrong place.
TNetLobPrefetch TNetLobPrefetch::Read(TTNSConnection& connection, uint16_t lobType, uint32_t prefetchSize) {
    TNetLobPrefetch prefetch;
    prefetch.Length = connection.ReadUB4();
    // This number isn't kept, but has to be read to get to the fields behind it.
    connection.ReadUB4();
    // Without prefetching the row holds just the two numbers.
    if (prefetchSize == 0) return prefetch;
    if (lobType == TypeClob) {
        if (connection.ReadUB1() == 1) prefetch.CharsetId = connection.ReadUB2();
        prefetch.Flags = connection.ReadUB1();
    }
    connection.ReadCLRBytes(prefetch.Data);
    return prefetch;
}

int32_t TNetLobLocator::SetAttribute(const void* value, uint32_t size, uint32_t attribute, TNetErrorHandle* error) {
    constexpr uint32_t AttrLobEmpty = 45;
    if (attribute != AttrLobEmpty) return TNetDescriptor::SetAttribute(value, size, attribute, error);
    // A null value counts as 0; otherwise four bytes are read.
    lobEmpty_ = value ? Load<uint32_t>(value) : 0;
    return Success;
}

const TEncoding& TNetLobLocator::GetDataEncoding(const TNetSvcCtx& svc, bool reading, uint8_t form,
                                                 uint16_t& charsetId) const {
    // The client's character set is the answer in the branches below, except for the one that
    // reads with the server's.
    charsetId = svc.Agreed().ClientCharsetId;
    int version = svc.Agreed().ServerVersionNumber;
    // The bit in byte 6 marks text kept in a Unicode form, whatever the form parameter says. The
    // release then decides which: 8174 divided by 10 gives 817 and so little-endian UTF-16, while
    // others go by the protocol level.
    if (Locator.size() > 6 && Locator[6] & 0x80) {
        if (version / 10 == 816 || version / 10 == 817) return TEncoding::Unicode();
        return svc.Agreed().TTCLevel >= 9 ? TEncoding::BigEndianUnicode() : TOracleIntArrayEncoding::Instance();
    }
    // Release 8.1 differs by direction. Ordinary text is read in the server's character set but
    // written in the client's, and national text is written with the ordinary encoding. Later
    // releases use the same encoding both ways.
    bool release81 = version / 100 == 81;
    if (form == FormNational) return release81 && !reading ? GetCharEncoding(svc) : GetNCharEncoding(svc);
    if (!release81 || !reading) return GetCharEncoding(svc);
    charsetId = svc.Agreed().ServerCharsetId;
    return GetEncodingByCharsetId(svc, svc.Agreed().ServerCharsetId);
}

void TNetLobLocator::AssignLocator(const TNetLobLocator& source) {
    Locator = source.Locator;
    LobType = source.LobType;
    CharsetForm = source.CharsetForm;
    IsTemporary = source.IsTemporary;
    // The prefetched length and data belonged to the former locator. The source's are not taken
    // over, so the next GetLength asks the server.
    Prefetch.reset();
}

int32_t TNetLobLocator::GetLength(TNetSvcCtx& svc, TNetErrorHandle* error, uint32_t& length) {
    // With a Prefetch the length is known and costs no round trip. Otherwise the server's answer
    // is kept in a new one without data, so that a second question is answered from here.
    if (!Prefetch) {
        TNetLobOperation call{.Code = TNetLobOperation::GetLength, .Locator = Locator, .SendAmount = true};
        int32_t status = call.Run(svc, error);
        if (status != Success) return status;
        Prefetch = std::make_unique<TNetLobPrefetch>();
        Prefetch->Length = uint32_t(call.Amount);
    }
    length = Prefetch->Length;
    return Success;
}

// ---------------------------------------------------------------- read

int32_t TNetLobLocator::Read(TNetSvcCtx& svc, TNetErrorHandle* error, uint32_t& amount, uint32_t offset, void* buffer,
                             uint32_t size, uint16_t charset, uint8_t form) {
    // An amount of 0 asks for the whole value piece by piece. The offset parameter is then
    // ignored, and streamPosition_ tells where to go on; 0 there means that no such read is under
    // way.
    bool polling = amount == 0;
    if (polling) {
        if (streamPosition_ == 0) {
            if (int32_t status = GetLength(svc, error, totalLength_)) return status;
            streamPosition_ = 1;
        }
        offset = streamPosition_;
    }
    if (size_t length = InlineLength(Locator)) {
        streamPosition_ = 0;
        if (length < offset)
            return svc.Guard(error, nullptr, []() -> int32_t { throw EDBError(-1, "Unknown error 1"); });
        size_t count = std::min<size_t>(polling ? size : amount, length - offset);
        count = std::min({count, size_t(size), Locator.size() - std::min(Locator.size(), size_t(102) + offset)});
        if (count) std::memcpy(buffer, Locator.data() + 102 + offset, count);
        amount = uint32_t(count);
        return Success;
    }
    int32_t status = ReadByCall(svc, error, offset, amount, buffer, size, charset, form);
    if (!polling) return status;
    // ReadByCall has moved offset behind what it read, and offsets count from 1. With a length of
    // 10 and pieces of 4, offset becomes 5, 9 and 11: the first two calls return NeedData, the
    // third Success. Then, as after a failure, the position goes back to 0 and the next polling
    // read starts afresh.
    bool more = status == Success && totalLength_ >= offset;
    streamPosition_ = more ? offset : 0;
    return more ? int32_t(NeedData) : status;
}

int32_t TNetLobLocator::ReadByCall(TNetSvcCtx& svc, TNetErrorHandle* error, uint32_t& offset, uint32_t& amount,
                                   void* buffer, uint32_t size, uint16_t charset, uint8_t form) {
    // The fewest and the most bytes that a character can take for the caller. most turns the
    // buffer size into characters to ask for, least turns the bytes delivered into the amount
    // reported. Binary data stays at 1 for both.
    uint32_t least = 1, most = 1;
    const TEncoding *caller = &TEncoding::UTF8(), *data = caller, *wide = &TEncoding::Unicode();
    uint16_t charsetId = 0;
    if (IsText()) {
        caller = &ClientEncoding(svc, charset);
        data = &GetDataEncoding(svc, true, form, charsetId);
        int id = charset ? charset : svc.Agreed().ClientCharsetId;
        least = caller == wide ? 2 : uint32_t(GetMinCharLength(id));
        most = caller == wide ? 2 : uint32_t(GetMaxCharLength(id));
    }

    // What came with the row serves the first read, if that wants all of it and all has come.
    TBytes first = Prefetch ? std::exchange(Prefetch->Data, {}) : TBytes();
    // The data has been moved out of Prefetch, so it serves one read at most, while the length
    // stays for later ones. For an empty LOB a known length of 0 is enough to answer without a
    // call.
    bool wantsAll = Prefetch && offset == 1 && (amount == 0 || amount >= Prefetch->Length);
    // The character set that comes with the text is the database's own, not that of the text.
    bool isWide = Prefetch && (Prefetch->CharsetId == CharsetUtf16 || Prefetch->CharsetId == CharsetBigEndianUtf16 ||
                               CharsetForm == FormNational);
    // The length of a text counts UTF-16 units, so the bytes that came must be counted the same
    // way: 12 bytes of wide text are 6 units.
    size_t arrived = !IsText() ? first.size() : isWide ? first.size() / 2 : Utf16Length(AsText(first));
    if (wantsAll && arrived >= Prefetch->Length) {
        if (IsText() && isWide && caller == wide) CopySwapWordBytes(first.data(), first.data(), first.size());
        else if (IsText())
            first = TEncoding::Convert(isWide ? TEncoding::BigEndianUnicode() : GetCharEncoding(svc), *caller, first);
        // If the converted text doesn't fit the buffer, it is given up and the read goes to the
        // server as if nothing had come with the row.
        if (first.size() <= size) {
            if (!first.empty()) std::memcpy(buffer, first.data(), first.size());
            amount = uint32_t(first.size()) / least;
            // offset moves on by characters of the LOB, not by the caller's bytes.
            offset += Prefetch->Length;
            return Success;
        }
    }

    // Where just the byte order differs, the data goes into the caller's buffer and is turned
    // round there. A real conversion can change the length, so it goes through Received instead.
    bool swap = data == &TEncoding::BigEndianUnicode() && caller == wide;
    bool convert = data != caller && !swap;
    // When polling, it asks for as many characters as fit even at their longest: a buffer of 4000
    // bytes at up to 3 bytes each gives 1333. The lower bound of 1 keeps a tiny buffer from asking
    // for 0.
    TNetLobOperation call{.Code = TNetLobOperation::Read,
                          .Locator = Locator,
                          .SendAmount = true,
                          .Amount = int32_t(amount ? amount : std::max(size / most, 1u)),
                          .CharsetId = charsetId,
                          .SourceOffset = offset,
                          .Buffer = convert ? nullptr : buffer,
                          .BufferSize = size};
    int32_t status = call.Run(svc, error);
    if (status != Success) return status;
    if (size_t half = convert ? HalfCharacter(*data, call.Received) : 0) {
        // A character that the end of the piece splits comes whole with the next one, or alone.
        if (call.Received.size() == half) {
            call.Amount = 2;
            call.Received.clear();
            if (int32_t again = call.Run(svc, error)) return again;
        } else {
            call.Received.resize(call.Received.size() - half);
            // The half dropped was one unit. If 4 units from offset 1 end in a half, Amount
            // becomes 3 and the next read starts at 4, with the complete pair.
            --call.Amount;
        }
    }
    offset += uint32_t(call.Amount);
    size_t count = call.ReceivedSize;
    if (swap) CopySwapWordBytes(buffer, buffer, count);
    if (convert) {
        TBytes text = TEncoding::Convert(*data, *caller, call.Received);
        count = std::min<size_t>(text.size(), size);
        if (count) std::memcpy(buffer, text.data(), count);
    }
    amount = uint32_t(count) / least;
    return Success;
}

// ---------------------------------------------------------------- write

int32_t TNetLobLocator::Write(TNetSvcCtx& svc, TNetErrorHandle* error, uint32_t& amount, uint32_t offset,
                              const void* buffer, uint32_t size, uint16_t charset, uint8_t form) {
    // Dropped before the call, so that even a failed write leaves no old content behind.
    Prefetch.reset();
    TNetLobOperation call{
        .Code = TNetLobOperation::Write, .Locator = Locator, .SendAmount = true, .SourceOffset = offset};
    // 64 bits, since the product can exceed 32: 3,000,000,000 characters of 2 bytes are
    // 6,000,000,000 bytes. The result is then capped by the size of the buffer, so 100 UTF-16
    // characters with a size of 150 send 150 bytes.
    uint64_t bytes = amount;
    if (IsText()) {
        call.From = &ClientEncoding(svc, charset);
        call.To = &GetDataEncoding(svc, false, form, call.CharsetId);
        int width =
            call.From == &TEncoding::Unicode() ? 2 : GetMinCharLength(charset ? charset : svc.Agreed().ServerCharsetId);
        bytes *= uint64_t(width);
    }
    call.Data = {static_cast<const uint8_t*>(buffer), size_t(std::min<uint64_t>(bytes, size))};
    int32_t status = call.Run(svc, error);
    // For texts the server's count replaces the caller's; for binary data amount stays as it was
    // given.
    if (IsText() && status == Success) amount = uint32_t(call.Amount);
    return status;
}

int32_t TNetLobLocator::Trim(TNetSvcCtx& svc, TNetErrorHandle* error, uint32_t newLength) {
    // Forces GetLength to ask the server, as the length kept here may be out of date.
    Prefetch.reset();
    uint32_t length;
    if (int32_t status = GetLength(svc, error, length)) return status;
    if (length == 0) return Success;
    // GetLength has just stored the length before the trim, which must not survive it.
    Prefetch.reset();

    TNetStmt statement(svc.Env());
    statement.SvcCtx = &svc;
    statement.PrepareBlock("begin dbms_lob.trim(:1,:2); end;", {"1", "2"});
    // The bind takes the address of a variable that holds the handle, not the handle itself. This
    // variable and newLength have to live until Execute has returned.
    void* handle = GetHandle();
    TNetParam* bind = nullptr;
    statement.BindByPos(error, 1,
                        {.DataType = LobType, .Value = reinterpret_cast<uint8_t*>(&handle), .ValueSize = sizeof handle},
                        &bind);
    bind->CharsetForm = CharsetForm;
    statement.BindByPos(error, 2,
                        {.DataType = TypeInteger, .Value = reinterpret_cast<uint8_t*>(&newLength), .ValueSize = 4});
    return statement.Execute(error);
}

// ---------------------------------------------------------------- temporary LOBs

int32_t TNetLobLocator::CreateTemporary(TNetSvcCtx& svc, TNetErrorHandle* error, uint8_t form, uint8_t kind, bool cache,
                                        uint16_t duration) {
    constexpr uint8_t KindClob = 2;
    constexpr uint16_t CharsetBytes = 1;
    bool text = kind == KindClob;
    LobType = text ? TypeClob : TypeBlob;
    // Binary LOBs have no form, and a text without one gets the implicit form.
    CharsetForm = !text ? 0 : form ? form : uint8_t(FormImplicit);
    // The answer fills as many bytes as the locator has, so it needs its full size before the
    // call.
    Locator.assign(40, 0);
    Locator[1] = 84;
    Prefetch.reset();

    uint16_t charsetId = CharsetBytes;
    if (text)
        charsetId = CharsetForm == FormNational ? svc.Agreed().ServerNationalCharsetId : svc.Agreed().ClientCharsetId;
    // This operation uses the general fields for other things: the form travels as source offset,
    // the LOB type as destination offset, and the duration both as destination length and as
    // amount.
    TNetLobOperation call{.Code = TNetLobOperation::CreateTemporary,
                          .Locator = Locator,
                          .SendAmount = true,
                          .SendResultFlag = true,
                          .Amount = duration,
                          .CharsetId = charsetId,
                          .SourceOffset = CharsetForm,
                          .DestOffset = LobType,
                          .DestLength = duration,
                          .Options = cache ? TBytes{1} : TBytes{}};
    int32_t status = call.Run(svc, error);
    // A failed call leaves an empty locator, not the prepared bytes that no LOB stands behind.
    IsTemporary = status == Success;
    if (!IsTemporary) Locator.clear();
    return status;
}

int32_t TNetLobLocator::FreeTemporary(TNetSvcCtx& svc, TNetErrorHandle* error) {
    if (!IsTemporary) return Error;
    int32_t status = Success;
    if (svc.UseOneCallQuery()) {
        // Takes the locator while it still has its bytes; it is cleared below in either case.
        svc.QueueTempLobFree(Locator);
    } else {
        TNetLobOperation call{.Code = TNetLobOperation::FreeTemporary, .Locator = Locator};
        status = call.Run(svc, error);
        IsTemporary = false;
    }
    Locator.clear();
    Prefetch.reset();
    return status;
}

// ---------------------------------------------------------------- BFILEs

int32_t TNetLobLocator::FileSetName(TByteView directory, TByteView name) {
    if (!IsFile()) return Error;
    // The smallest image is 16 bytes of header and two empty names of two length bytes, which
    // makes 20. A longer locator keeps its header, apart from byte 15.
    if (Locator.size() < 20) {
        Locator.assign(20, 0);
        Locator[1] = 18;
        Locator[3] = Locator[9] = 1;
        Locator[4] = Locator[5] = 8;
    }
    TBytes image(Locator.begin(), Locator.begin() + 16);
    image[15] = 0;
    TByteReader old(Locator);
    old.Skip(16);
    // A part with a null pointer keeps the old name, while an empty one with an address sets an
    // empty name. The old name is read even when it is replaced, because the second one is found
    // only by passing the first.
    for (TByteView part : {directory, name}) {
        size_t length = old.Left() < 2 ? 0 : old.U16BE();
        TByteView kept = old.Bytes(std::min(length, old.Left()));
        if (!part.data()) part = kept;
        image.push_back(uint8_t(part.size() >> 8));
        image.push_back(uint8_t(part.size()));
        image.insert(image.end(), part.begin(), part.end());
    }
    // The first two bytes hold the length of what follows them. Names of 3 and 5 bytes make 16 + 2
    // + 3 + 2 + 5 = 28 bytes, so 26 is stored.
    StoreBE<uint16_t>(image.data(), uint16_t(image.size() - 2));
    // Moved in last, since the names that were kept are views into the old locator.
    Locator = std::move(image);
    return Success;
}

int32_t TNetLobLocator::FileGetName(void* directory, uint16_t* directorySize, void* name, uint16_t* nameSize) const {
    if (!IsFile() || Locator.size() < 20) return Error;
    int32_t status = Success;
    TByteReader reader(Locator);
    reader.Skip(16);
    struct {
        void* Buffer;
        uint16_t* Size;
    } parts[] = {{directory, directorySize}, {name, nameSize}};
    for (auto [buffer, size] : parts) {
        if (reader.Left() < 2) return Error;
        size_t length = reader.U16BE();
        if (length > reader.Left()) return Error;
        TByteView text = reader.Bytes(length);
        // The reader is already past this name, so a caller can leave out the directory and still
        // get the file name.
        if (!buffer || !size) continue;
        // A buffer that is too small gets nothing, but its size is set to the length needed: room
        // for 2 and a name of 5 gives Error and 5. The loop goes on, so the other name is still
        // delivered.
        if (*size < length) {
            status = Error;
        } else {
            std::copy(text.begin(), text.end(), static_cast<uint8_t*>(buffer));
        }
        *size = uint16_t(length);
    }
    return status;
}

int32_t TNetLobLocator::FileExists(TNetSvcCtx& svc, TNetErrorHandle* error, int32_t& exists) {
    if (!IsFile()) return Error;
    // The call needs a longer image, so it works on a copy of at least 86 bytes with the length at
    // its start adjusted. The locator that the answer brings back goes into the copy and is
    // dropped with it.
    TBytes image = Locator;
    image.resize(std::max<size_t>(image.size(), 86));
    StoreBE<uint16_t>(image.data(), uint16_t(image.size() - 2));
    TNetLobOperation call{.Code = TNetLobOperation::FileExists, .Locator = image, .SendResultFlag = true};
    int32_t status = call.Run(svc, error);
    exists = call.ResultFlag;
    return status;
}

int32_t TNetLobLocator::FileOpen(TNetSvcCtx& svc, TNetErrorHandle* error) {
    constexpr int32_t ReadOnly = 11;
    if (!IsFile()) return Error;
    TNetLobOperation call{
        .Code = TNetLobOperation::OpenFile, .Locator = Locator, .SendAmount = true, .Amount = ReadOnly};
    int32_t status = call.Run(svc, error);
    // Remembered here because FileIsOpen answers from this flag, without asking the server.
    fileIsOpen_ = status == Success;
    return status;
}

int32_t TNetLobLocator::FileClose(TNetSvcCtx& svc, TNetErrorHandle* error) {
    if (!IsFile()) return Error;
    // Cleared before the call, so the file counts as closed even if the server reports an error.
    fileIsOpen_ = false;
    TNetLobOperation call{.Code = TNetLobOperation::CloseFile, .Locator = Locator};
    return call.Run(svc, error);
}

int32_t TNetLobLocator::FileIsOpen(int32_t& isOpen) const {
    if (!IsFile()) return Error;
    isOpen = fileIsOpen_;
    return Success;
}

}  // namespace lumaris
