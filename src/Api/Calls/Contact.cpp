#include "Api/Calls/Contact.h"

namespace Corvex {

Contact::Contact(IContact* source) {
    setName(source->getName());
    setID(source->getID());
    setFriendlyName(source->getFriendlyName());
    setSipUri(source->getSipUri());
    setEmail(source->getEmail());
    setPhone(source->getPhone());
    setWorkPhone(source->getWorkPhone());
    setMobilePhone(source->getMobilePhone());
    setHomePhone(source->getHomePhone());
}

} // namespace Corvex
