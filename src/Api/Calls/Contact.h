#pragma once

#include "Api/Calls/IContact.h"

#include <string>

namespace Corvex {

/// The contact that softphone plug-ins pass and that the call manager keeps with a call. Its texts are never
/// null; a null text is stored as an empty one.
class Contact : public IContact {
public:
    Contact() = default;
    /// Copies the id and all texts of `source`.
    explicit Contact(IContact* source);

    // clang-format off
    const wchar_t* getName() override         { return m_name.c_str(); }
    const wchar_t* getFriendlyName() override { return m_friendlyName.c_str(); }
    int32_t        getID() override           { return m_id; }
    const wchar_t* getSipUri() override       { return m_sipUri.c_str(); }
    const wchar_t* getPhone() override        { return m_phone.c_str(); }
    const wchar_t* getEmail() override        { return m_email.c_str(); }
    const wchar_t* getWorkPhone() override    { return m_workPhone.c_str(); }
    const wchar_t* getMobilePhone() override  { return m_mobilePhone.c_str(); }
    const wchar_t* getHomePhone() override    { return m_homePhone.c_str(); }

    void setName(const wchar_t* name) override         { m_name = textOf(name); }
    void setFriendlyName(const wchar_t* name) override { m_friendlyName = textOf(name); }
    void setID(int32_t id) override                    { m_id = id; }
    void setSipUri(const wchar_t* uri) override        { m_sipUri = textOf(uri); }
    void setPhone(const wchar_t* phone) override       { m_phone = textOf(phone); }
    void setEmail(const wchar_t* email) override       { m_email = textOf(email); }
    void setWorkPhone(const wchar_t* phone) override   { m_workPhone = textOf(phone); }
    void setMobilePhone(const wchar_t* phone) override { m_mobilePhone = textOf(phone); }
    void setHomePhone(const wchar_t* phone) override   { m_homePhone = textOf(phone); }
    // clang-format on

private:
    static std::wstring textOf(const wchar_t* text) { return text ? text : L""; }

    int32_t m_id = 0;
    std::wstring m_name;
    std::wstring m_friendlyName;
    std::wstring m_sipUri;
    std::wstring m_email;
    std::wstring m_phone;
    std::wstring m_workPhone;
    std::wstring m_mobilePhone;
    std::wstring m_homePhone;
};

} // namespace Corvex
