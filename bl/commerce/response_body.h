// Reads what a server has answered.
#pragma once

#include "tuva/host/json.h"

namespace bl::commerce {

enum class DateForm { Ticks, Text };  // Text: "2024-03-01T10:20:30Z"

// The body as the host's serializer needs it for that record. The serializer knows dates as ticks only, and
// takes a member of the wrong shape (a number for a list, a list for an object) for a missing one; here that
// throws 0x8000005D.
tuva::string8_t PrepareBody(tuva::IServiceLocator& locator, std::string_view body,
                            const tuva::SerObjDescriptor& record, DateForm dates);

template <tuva::Serializable Response>
Response ReadBody(tuva::IServiceLocator& locator, std::string_view body, DateForm dates) {
    Response response;
    tuva::DeserializeJson(locator, PrepareBody(locator, body, tuva::DescriptorOf<Response>(), dates),
                          response);
    return response;
}

}  // namespace bl::commerce
