#include "bl/product/favicon.h"

#include "fetch.h"
#include "host/http/awaited.h"
#include "host/process/of_product.h"
#include "host/process/words.h"

namespace host::http {
namespace {

using namespace product_platform;
using tuva::result_t;

using Icon = tuva::vector_t<std::uint8_t>;

struct Answer final : tuva::Implements<IFaviconCallback>, Awaited<Icon> {
    using Awaited::Awaited;
    result_t OnFavicon(result_t result, const Icon& icon) override { return Set(result, icon); }
    tuva::InterfacePtr<IFaviconDownloader> downloader;  // its destructor would cancel the download
};

std::vector<std::string> WordIcon(const Icon& icon) {
    return {"The site's icon has " + std::to_string(icon.size()) + " bytes."};
}

std::string WordNoIcon(result_t result) {
    return result == tuva::eUnspecifiedError ? "the site has no icon" : WordFailure(result);
}

}  // namespace

void FetchIcon(Console& console, Arguments arguments) {
    const tuva::string16_t page = Wide(arguments[0]);
    const auto answer = tuva::Make<Answer>(console, "favicon", WordIcon, WordNoIcon);
    answer->downloader = OfProduct<IFaviconDownloader>(console.host);
    Require(answer->downloader->Download(page, answer.get()));
    answer->Await(console);
}

}  // namespace host::http
