// Reads JSON files in which people configure the simulated counterparts of the product.
#pragma once

#include "host/framework/files.h"
#include "host/process/require.h"
#include "host/process/words.h"
#include "tuva/host/json.h"

namespace host {

// Quotes hexadecimal result codes, because JSON supports them only as text.
tuva::string8_t QuoteCodes(const tuva::string8_t& json);
// Throws std::runtime_error with the position of invalid JSON, or with the part that doesn't fit the record.
void CheckSetup(std::string_view json, const tuva::SerObjDescriptor& record);

// Missing values stay unchanged, except that optional ones are cleared. A missing file changes nothing.
// Throws std::runtime_error if the file can't be read.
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
