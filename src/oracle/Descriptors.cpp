#include "oracle/Descriptors.h"

#include <cstdlib>

#include "base/Text.h"
#include "oravalues/Number.h"

namespace lumaris {

void ReadDescriptor(const TOCISvcCtx& svcCtx, const void* descriptor, TOCIDateTime& value) {
    const TOciTable& api = svcCtx.API;
    void *env = svcCtx.EnvHandle(), *error = svcCtx.ErrorHandle(), *source = const_cast<void*>(descriptor);
    int16_t year;
    uint8_t month, day, hour, minute, second;
    uint32_t nanoseconds;
    svcCtx.Check(api.OCIDateTimeGetDate(env, error, source, &year, &month, &day));
    svcCtx.Check(api.OCIDateTimeGetTime(env, error, source, &hour, &minute, &second, &nanoseconds));
    std::string zone;
    if (value.DescriptorType() == dtTimeStampTZ) {
        int8_t zoneHour, zoneMinute;
        svcCtx.Check(api.OCIDateTimeGetTimeZoneOffset(env, error, source, &zoneHour, &zoneMinute));
        const char* sign = zoneHour < 0 || zoneMinute < 0 ? "-" : "+";
        zone = Format("%s%d:%d", sign, std::abs(zoneHour), std::abs(zoneMinute));
    }
    value.Construct(year, month, day, hour, minute, second, nanoseconds, zone);
}

void ReadDescriptor(const TOCISvcCtx& svcCtx, const void* descriptor, TOCIInterval& value) {
    void *env = svcCtx.EnvHandle(), *error = svcCtx.ErrorHandle();
    int32_t first, second, minutes, seconds, nanoseconds;
    if (value.DescriptorType() == itYearToMonth) {
        svcCtx.Check(svcCtx.API.OCIIntervalGetYearMonth(env, error, &first, &second, descriptor));
        return value.SetYearMonth(first, second);
    }
    svcCtx.Check(
        svcCtx.API.OCIIntervalGetDaySecond(env, error, &first, &second, &minutes, &seconds, &nanoseconds, descriptor));
    value.SetDaySecond(first, second, minutes, seconds, nanoseconds);
}

void WriteDescriptor(const TOCISvcCtx& svcCtx, void* descriptor, const TOCIDateTime& value) {
    TDateTimeFields f = value.GetDateTime();
    std::string zone = value.DescriptorType() == dtTimeStampTZ ? value.GetTimeZoneName() : "";
    TOCIText text(zone, svcCtx.Environment->Unicode);
    svcCtx.Check(svcCtx.API.OCIDateTimeConstruct(svcCtx.EnvHandle(), svcCtx.ErrorHandle(), descriptor, int16_t(f.Year),
                                                 uint8_t(f.Month), uint8_t(f.Day), uint8_t(f.Hour), uint8_t(f.Minute),
                                                 uint8_t(f.Second), f.Nanoseconds, zone.empty() ? nullptr : text.Data(),
                                                 text.Size()));
}

void WriteDescriptor(const TOCISvcCtx& svcCtx, void* descriptor, const TOCIInterval& value) {
    void *env = svcCtx.EnvHandle(), *error = svcCtx.ErrorHandle();
    // Client libraries hold the new parts against the sign of the old ones: begin with zero.
    int64_t zero = 0;
    TOCINumberValue number;
    svcCtx.Check(svcCtx.API.OCINumberFromInt(error, &zero, sizeof zero, 0, &number));
    svcCtx.Check(svcCtx.API.OCIIntervalFromNumber(env, error, descriptor, &number));
    int32_t first, second, minutes, seconds, nanoseconds;
    if (value.DescriptorType() == itYearToMonth) {
        value.GetYearMonth(first, second);
        return svcCtx.Check(svcCtx.API.OCIIntervalSetYearMonth(env, error, first, second, descriptor));
    }
    value.GetDaySecond(first, second, minutes, seconds, nanoseconds);
    svcCtx.Check(
        svcCtx.API.OCIIntervalSetDaySecond(env, error, first, second, minutes, seconds, nanoseconds, descriptor));
}

template <class TValue>
void TOraDescriptorValue<TValue>::FreeDescriptor() noexcept {
    if (descriptor_ && isOwn_) {
        try {
            svcCtx_->API.OCIDescriptorFree(descriptor_, uint32_t(DescriptorType()));
        } catch (...) {
            // Nothing else can be done for it.
        }
    }
    descriptor_ = nullptr;
}

template <class TValue>
void TOraDescriptorValue<TValue>::SetDescriptorType(int type) {
    if (type == DescriptorType()) return;
    FreeDescriptor();
    local_ = TValue(type);
    isNull_ = true;
}

template <class TValue>
void** TOraDescriptorValue<TValue>::GetDescriptorPtr() {
    if (!svcCtx_) throw EError("OCISvcCtx is not defined");
    if (descriptor_) return &descriptor_;
    svcCtx_->Check(
        svcCtx_->API.OCIDescriptorAlloc(svcCtx_->EnvHandle(), &descriptor_, uint32_t(DescriptorType()), 0, nullptr));
    isOwn_ = true;
    if (!local_.IsEmpty()) WriteDescriptor(*svcCtx_, descriptor_, local_);
    return &descriptor_;
}

template <class TValue>
void TOraDescriptorValue<TValue>::SetDescriptor(void* descriptor) {
    FreeDescriptor();
    local_ = TValue(DescriptorType());
    descriptor_ = descriptor;
    isOwn_ = false;
    isNull_ = !descriptor;
}

template <class TValue>
TValue TOraDescriptorValue<TValue>::Value() const {
    TValue value(DescriptorType());
    if (isNull_) return value;
    if (!descriptor_) return local_;
    ReadDescriptor(*svcCtx_, descriptor_, value);
    return value;
}

template <class TValue>
void TOraDescriptorValue<TValue>::SetValue(const TValue& value) {
    SetDescriptorType(value.DescriptorType());
    if (value.IsEmpty()) FreeDescriptor();  // which can't be empty
    if (descriptor_) WriteDescriptor(*svcCtx_, descriptor_, value);
    else local_ = value;
    isNull_ = value.IsEmpty();
}

template <class TValue>
void TOraDescriptorValue<TValue>::SetSvcCtx(TSvcCtxRef svcCtx) {
    if (svcCtx == svcCtx_) return;
    TValue value = Value();
    FreeDescriptor();
    svcCtx_ = std::move(svcCtx);
    local_ = value;
}

template <class TValue>
void TOraDescriptorValue<TValue>::Assign(const TOraDescriptorValue& source) {
    if (&source != this) SetValue(source.Value());
}

template class TOraDescriptorValue<TOCIDateTime>;
template class TOraDescriptorValue<TOCIInterval>;

std::string TOraTimeStamp::Model() const {
    if (!Format.empty()) return Format;
    return DescriptorType() == dtTimeStampTZ ? "YYYY-MM-DD HH24:MI:SSXFF TZR" : "YYYY-MM-DD HH24:MI:SSXFF";
}

std::string TOraTimeStamp::GetAsString() const {
    TOCIDateTime value = Value();
    value.Precision = Precision;
    return value.IsEmpty() ? "" : value.ToText(Model());
}

void TOraTimeStamp::SetAsString(std::string_view text) {
    TOCIDateTime value(DescriptorType());
    if (!text.empty()) value.FromText(text, Model());
    SetValue(value);
}

TDateTime TOraTimeStamp::GetAsDateTime() const {
    TOCIDateTime value = Value();
    if (value.IsEmpty()) return {};
    TDateTimeFields f = value.GetDateTime();
    return ToDateTime({int16_t(f.Year), uint16_t(f.Month), uint16_t(f.Day), uint16_t(f.Hour), uint16_t(f.Minute),
                       uint16_t(f.Second), f.Nanoseconds / 1000});
}

void TOraTimeStamp::SetAsDateTime(TDateTime value) {
    TSQLTimeStamp f = ToSQLTimeStamp(value);
    TOCIDateTime time(DescriptorType());
    time.Construct(f.Year, f.Month, f.Day, f.Hour, f.Minute, f.Second, f.Fractions * 1000);
    SetValue(time);
}

void TOraTimeStamp::Validate() const {
    if (Value().Check()) throw EError("Invalid timestamp");
}

std::string TOraInterval::GetAsString() const { return Value().ToText(LeadingPrecision, FractionalPrecision); }

void TOraInterval::SetAsString(std::string_view text) {
    TOCIInterval value(DescriptorType());
    value.LeadingPrecision = LeadingPrecision;
    if (!text.empty()) value.FromText(text);
    SetValue(value);
}

void TOraInterval::Validate() const {
    TOCIInterval value = Value();
    value.LeadingPrecision = LeadingPrecision;
    if (value.Check()) throw EError("Invalid interval");
}

}  // namespace lumaris
