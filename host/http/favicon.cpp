#include "bl/product/favicon.h"

#include <future>

#include "fetch.h"
#include "host/console/console.h"
#include "host/http/failures.h"
#include "host/process/of_product.h"
#include "tuva/text.h"

namespace host::http {
namespace {

using namespace product_platform;
using tuva::result_t;

constexpr std::chrono::seconds kPatience{20};

struct Answer final : tuva::Implements<IFaviconCallback> {
    result_t OnFavicon(result_t result, const tuva::vector_t<std::uint8_t>& icon) override {
        promise.set_value({result, icon.size()});
        return tuva::sOk;
    }
    std::promise<std::pair<result_t, std::size_t>> promise;
};

}  // namespace

void FetchIcon(Console& console, Arguments arguments) {
    tuva::string16_t page;
    Require(Succeeded(tuva::text::Utf8ToUtf16(arguments[0], page)), "that is no UTF-8");
    const auto downloader = OfProduct<IFaviconDownloader>(console.host);
    const auto answer = tuva::Make<Answer>();
    auto outcome = answer->promise.get_future();
    Require(downloader->Download(page, answer.get()));
    Require(outcome.wait_for(kPatience) == std::future_status::ready, "the site doesn't answer");
    const auto [result, size] = outcome.get();
    Require(result != tuva::eUnspecifiedError, "the site has no icon");
    Require(Succeeded(result), WordFailure(result));
    console.Say("The site's icon has " + std::to_string(size) + " bytes.");
}

}  // namespace host::http
