// References to objects that stand in tables of their own.
#pragma once

#include "oracle/objects/Object.h"

namespace lumaris {

// A REF. The attributes are those of the object that it leads to, which is fetched when the
// first of them is asked for. A REF whose object is gone is NULL from then on.
class TOraRef final : public TOraObject {
public:
    using TOraObject::TOraObject;

    void* GetOCIRef() const { return GetInstance(); }
    void SetOCIRef(void* ref);  // owned by somebody else
    // Fetches the object. Raises "OCIRef is not assigned" for a NULL; a failure makes it NULL.
    void Pin() const;
    bool IsPinned() const { return target_; }
    std::string GetAsHex() const;  // client libraries only; "" for NULL

    void AllocObject() override;  // a REF that leads nowhere
    bool GetIsNull() const override;
    void SetIsNull(bool isNull) override;  // only true has an effect
    void BeforeBind(const TSvcCtxRef& svcCtx) override;
    void** GetIndicatorPtr() override;

protected:
    void Replace(TOraObject& source) override;
    void LoadContents() override {}
    void DropInstance() override;
    TOraPlace AttributesPlace(TAccess access) const override;
    // What is set in the object behind it is not a part of the REF.
    bool HasContents() const override { return false; }
    void ClearContents() override {}
    void CopyContents(const TOraObject&) override {}
    void SendContents() override {}
    void ReadBack() override { Unpin(); }

private:
    void Unpin();

    // Fetched when somebody looks at an attribute. It belongs to the REF, or to a client's cache.
    mutable void* target_ = nullptr;
    mutable bool isInvalid_ = false;
};

}  // namespace lumaris
