#pragma once

#include "Api/Devices/FWUConfig.h"
#include "Utility/Files/Serializer.h"

#include <boost/serialization/version.hpp>

/// Records of version 0 lack the audio settings, and each later version has added what follows them.
BOOST_CLASS_VERSION(FWUConfig, 4)

/// Lets `Corvex::Serializer<FWUConfig>` read and write the records. Include it in sources only.
namespace boost::serialization {

template <typename Archive>
void serialize(Archive& archive, FWUConfig& config, unsigned version) {
    Corvex::serializeText(archive, "ProductID", config.ProductID);
    Corvex::serializeText(archive, "ProductName", config.ProductName);
    Corvex::serializeText(archive, "SerialNumber", config.SerialNumber);
    Corvex::serializeText(archive, "Filename", config.Filename);
    Corvex::serializeText(archive, "UpdateID", config.UpdateID);
    Corvex::serializeText(archive, "LastFirmwareVersion", config.LastFirmwareVersion);
    archive& make_nvp("LangId", config.LangId);
    archive& make_nvp("nextComponent", config.nextComponent);
    if (version == 0) return;
    archive& make_nvp("AudioSensing", config.AudioSensing);
    archive& make_nvp("VoipBandwidth", config.VoipBandwidth);
    if (version == 1) return;
    archive& make_nvp("Port", config.Port);
    archive& make_nvp("StillWorks", config.StillWorks);
    if (version == 2) return;
    archive& make_nvp("SecureConnection", config.SecureConnection);
    Corvex::serializeText(archive, "LockedBase", config.LockedBase);
    if (version == 3) return;
    archive& make_nvp("MobileBandwidth", config.MobileBandwidth);
    archive& make_nvp("PstnBandwidth", config.PstnBandwidth);
}

} // namespace boost::serialization
