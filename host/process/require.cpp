#include "host/process/require.h"

#include "tuva/exception.h"
#include "tuva/text.h"

namespace host {

std::string PlainWords(const std::exception& error) {
    std::string words;
    if (const auto* const own = dynamic_cast<const tuva::exception*>(&error)) {
        // Qualified, because the description of a result's exception ends with the code in digits.
        if (const auto* const described = dynamic_cast<const tuva::Exception*>(own))
            words = tuva::text::Utf16ToUtf8(described->Exception::GetDescription());
        if (dynamic_cast<const tuva::GetInterfaceException*>(own)) words = "a service is missing";
        if (const tuva::result_t result = own->GetResultCode(); result != tuva::eExceptionHasNoResultCode)
            words.append(words.empty() ? "" : ": ").append(tuva::GetResultCodeText(result));
    } else {
        words = error.what();
    }
    return words.empty() ? "a check has failed" : words.substr(0, words.find('\n'));
}

}  // namespace host
