// A JSON file in which a person changes the world of a simulated counterpart.
#pragma once

#include "host/framework/files.h"
#include "host/process/require.h"
#include "host/process/words.h"
#include "tuva/host/json.h"

namespace host {

// JSON has no hexadecimal numbers, but that is how result codes are shown. The reader takes them as texts.
tuva::string8_t QuoteCodes(const tuva::string8_t& json);
// Throws std::runtime_error with the place of what is no JSON, or with what doesn't fit the record.
void CheckSetup(std::string_view json, const tuva::SerObjDescriptor& record);

// What the file lacks, or all without the file, stays as it is; only optional members are cleared. Throws
// std::runtime_error when the file can't be read.
template <tuva::Serializable Setup>
void ReadSetupFile(tuva::IServiceLocator& locator, const tuva::string16_t& path, Setup& setup) {
    tuva::string8_t json;
    const tuva::result_t result = LoadFile(path, json);
    if (IsMissing(result)) return;
    const std::string problem = Narrow(path) + " can't be read";
    Require(result, problem);
    json = QuoteCodes(json);
    try {
        CheckSetup(json, tuva::DescriptorOf<Setup>());
        DeserializeJson(locator, json, setup);
    } catch (const std::exception& error) {
        throw std::runtime_error(problem + ": " + PlainWords(error));
    }
}

}  // namespace host
