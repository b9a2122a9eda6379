#include "ping_list.h"

#include <algorithm>
#include <random>

#include "constants.h"
#include "tuva/host/service_settings.h"
#include "tuva/letter_case.h"
#include "winapi/system.h"

namespace bl::network {
namespace {

using tuva::string16_t;

string16_t GetUserCountry() {
    using namespace winapi;
    const int nation = GetUserGeoID(GEOCLASS_NATION);
    const int size = nation == GEOID_NOT_AVAILABLE ? 0 : GetGeoInfoW(nation, GEO_ISO2, nullptr, 0, 0);
    if (size < 3) return u"*";
    string16_t code(size, u'\0');
    if (GetGeoInfoW(nation, GEO_ISO2, code.data(), size, 0) == 0) return u"*";
    code.resize(2);
    tuva::text::ToLowerInPlace(code);
    return code;
}

string16_t GetRegion(tuva::IServiceLocator& locator) {
    tuva::UpdaterFacadeSettings settings;
    std::ignore = GetServiceSettings(locator, u"UpdaterFacadeProxyFactory", settings);
    return settings.region.empty() ? GetUserCountry() : settings.region;
}

// Returns a number from 0 to 1, excluding 1.
double Random() {
    static std::mutex mutex;
    static std::mt19937 twister(std::random_device{}());
    std::scoped_lock lock(mutex);
    return std::uniform_real_distribution()(twister);
}

// Shuffles the sites; those with higher weights tend to come first.
void DrawByWeight(std::span<Site> sites) {
    std::ranges::stable_sort(sites, {}, &Site::weight);
    for (; !sites.empty(); sites = sites.subspan(1)) {
        double total = 0;
        for (const Site& site : sites) total += site.weight;
        const double target = Random() * total;
        auto drawn = sites.begin();
        for (double sum = drawn->weight; sum < target && drawn + 1 != sites.end(); sum += drawn->weight)
            ++drawn;
        std::rotate(sites.begin(), drawn, drawn + 1);
    }
}

}  // namespace

std::vector<string16_t> BuildPingList(tuva::IServiceLocator& locator, tuva::ITracer* tracer,
                                      std::u16string_view configPath) {
    const string16_t region = GetRegion(locator);
    std::vector<Site> sites;
    const auto read = [&] {
        TUVA_TRACE(tracer, 700) << "Parse config file: " << configPath;
        sites = ReadSites(locator, configPath);
        TUVA_TRACE(tracer, 700) << "Parsed records num: " << sites.size();
    };
    std::ignore = tuva::Guarded(tracer, read, "host_file");
    if (sites.empty()) {
        TUVA_TRACE(tracer, 700) << "No any protected hosts found. Use default hosts.";
        return {std::begin(kDefaultPingUrls), std::end(kDefaultPingUrls)};
    }

    const auto foreign = std::stable_partition(sites.begin(), sites.end(), [&](const Site& site) {
        return site.region.find(region) != region.npos;
    });
    DrawByWeight({sites.begin(), foreign});
    DrawByWeight({foreign, sites.end()});
    std::vector<string16_t> urls;
    for (Site& site : sites) tuva::text::ToLowerInPlace(urls.emplace_back(std::move(site.url)));
    return urls;
}

}  // namespace bl::network
