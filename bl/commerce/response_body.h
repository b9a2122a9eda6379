// Parses the servers' JSON responses.
#pragma once

#include "tuva/host/json.h"

namespace bl::commerce {

enum class DateForm { Ticks, Text };  // Text: "2024-03-01T10:20:30Z"

// Converts the body for the host's serializer, which reads dates only as ticks. Throws 0x8000005D for members
// of the wrong shape, such as a number instead of a list, which the serializer would ignore.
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
