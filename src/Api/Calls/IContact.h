#pragma once

#include <cstdint>

/// Who is called or calling. Texts are the contact's own, valid until the next set operation of the same
/// text; a softphone's contact may answer null for a text it does not have.
class IContact {
public:
    virtual const wchar_t* getName() = 0;
    virtual void setName(const wchar_t* name) = 0;
    virtual const wchar_t* getFriendlyName() = 0;
    virtual void setFriendlyName(const wchar_t* name) = 0;
    virtual int32_t getID() = 0;
    virtual void setID(int32_t id) = 0;
    virtual const wchar_t* getSipUri() = 0;
    virtual void setSipUri(const wchar_t* uri) = 0;
    virtual const wchar_t* getPhone() = 0;
    virtual void setPhone(const wchar_t* phone) = 0;
    virtual const wchar_t* getEmail() = 0;
    virtual void setEmail(const wchar_t* email) = 0;
    virtual const wchar_t* getWorkPhone() = 0;
    virtual void setWorkPhone(const wchar_t* phone) = 0;
    virtual const wchar_t* getMobilePhone() = 0;
    virtual void setMobilePhone(const wchar_t* phone) = 0;
    virtual const wchar_t* getHomePhone() = 0;
    virtual void setHomePhone(const wchar_t* phone) = 0;
    virtual ~IContact() = default;
};
