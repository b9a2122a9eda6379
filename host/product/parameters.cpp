// A command for the parameters in the product's links.
#include "bl/product/url_template.h"
#include "host/console/console.h"
#include "host/process/require.h"
#include "host/process/words.h"
#include "tuva/letter_case.h"
#include "tuva/text.h"

namespace host::product {
namespace {

void SayParameter(Console& console, Arguments arguments) {
    const auto resolver = tuva::Get<IParamResolver>(*console.host.locator);
    const tuva::string16_t name = Wide(arguments[0]);
    tuva::string16_t value;
    const tuva::result_t result = arguments.size() == 1 ? resolver->ResolveParameter(name, value)
                                                        : resolver->ResolveUrlParameter(name, value);
    if (tuva::text::EqualsIgnoreCase(name, u"token"))
        return console.Say(Succeeded(result) && !value.empty() ? "There is a token." : "There is no token.");
    Require(result != tuva::eNotFound, "unknown placeholder " + arguments[0]);
    Require(result, "the value can't be read");
    console.Say(value.empty() ? "The value is empty." : tuva::text::Utf16ToUtf8(value));
}

}  // namespace

extern const Command kParameter{"param", "NAME [url]",
                                "Show the value of a placeholder in the product's links", SayParameter,
                                "Example: \"param OsVersion\". With \"url\", the value is encoded as in a "
                                "link. The \"token\" is never shown."};

}  // namespace host::product
