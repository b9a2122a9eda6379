#include "ostrel/object.h"

namespace ost {

error_t ReceiverObject::OnMessage(const Message& message) {
    const auto found = properties_.find(PropertyId::MessageProcedure);
    if (found == properties_.end()) return sOk;
    const auto* const procedure = std::get_if<MessageProcedure>(&found->second);
    return procedure && *procedure ? (*procedure)(object(), message) : sOk;
}

error_t ReceiverObject::GetProperty(PropertyId id, Property& value) {
    const auto found = properties_.find(id);
    if (found == properties_.end()) return ePropertyNotSet;
    value = found->second;
    return sOk;
}

error_t ReceiverObject::SetProperty(PropertyId id, const Property& value) {
    properties_.insert_or_assign(id, value);
    return sOk;
}

}  // namespace ost
