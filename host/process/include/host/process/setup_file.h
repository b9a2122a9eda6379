// A JSON file in which a person changes the world of a simulated counterpart.
#pragma once

#include "host/framework/files.h"
#include "host/process/require.h"
#include "tuva/host/json.h"
#include "tuva/text.h"

namespace host {

// JSON has no hexadecimal numbers, but that is how result codes are shown. The reader takes them as texts.
tuva::string8_t QuoteCodes(const tuva::string8_t& json);

// What the file lacks, or all without the file, stays as it is; only optional members are cleared. Throws
// std::runtime_error when the file can't be read.
template <tuva::Serializable Setup>
void ReadSetupFile(tuva::IServiceLocator& locator, const tuva::string16_t& path, Setup& setup) {
    tuva::string8_t json;
    tuva::result_t result = LoadFile(path, json);
    if (IsMissing(result)) return;
    if (Succeeded(result))
        result = tuva::Guarded(nullptr, [&] { DeserializeJson(locator, QuoteCodes(json), setup); });
    Require(result, std::string(tuva::text::Utf16ToUtf8(path)) + " can't be read");
}

}  // namespace host
