#pragma once

#include "Api/Updates/IConnectionInfoManager.h"

#include <string>
#include <vector>

/// Makes the update coordinator report on a finished upgrade as soon as the cloud can be told. That happens
/// once, after the first successful authentication.
class SoftwareCheckHandler final : public IConnectionInfoListener {
public:
    /// With a null manager it never acts. Otherwise the manager must outlive it.
    explicit SoftwareCheckHandler(IConnectionInfoManager* manager);
    ~SoftwareCheckHandler();
    SoftwareCheckHandler(const SoftwareCheckHandler&) = delete;
    SoftwareCheckHandler& operator=(const SoftwareCheckHandler&) = delete;

    void OnAuthenticationStatusChanged(const AuthConnectionStatus& status) override;
    void OnUpdateConnectionStatusChanged(const UpdatesConnectionStatus&) override {}
    void OnLdapGroupsChanged(const std::vector<std::wstring>&) override {}

private:
    static void ReceiveSWCheck();

    bool m_hasAsked = false;
    IConnectionInfoManager* const m_manager;
};
