// A month in which no HTTP server responds.
#include "story.h"
#include "winapi/machine/clock.h"
#include "winapi/machine/files.h"

// Being weak, it is null in a build without a sanitizer. Measure then leaves the memory at 0, and
// the comparison of memory passes.
extern "C" std::size_t __sanitizer_get_current_allocated_bytes() __attribute__((weak));

namespace host {
namespace {

using namespace std::chrono_literals;

struct MonthTest : StoryTest {
    struct Use {
        std::vector<std::string> handles;
        int threads = 0;
        std::map<std::string, std::uintmax_t> files;
        std::size_t memory = 0;
    };
    Use Measure() {
        Use use{.handles = machine.OpenHandles(), .threads = CountThreads()};
        // Maps each path to its size, so comparing two maps reveals new, missing and resized
        // files.
        for (const auto& entry :
             std::filesystem::recursive_directory_iterator(machine.files().NativePath(u"C:\\")))
            if (entry.is_regular_file()) use.files[entry.path()] = entry.file_size();
        std::erase_if(use.files, [](const auto& file) { return file.first.ends_with("statistics.txt"); });
        if (__sanitizer_get_current_allocated_bytes) use.memory = __sanitizer_get_current_allocated_bytes();
        return use;
    }

    // Settles after each step, so that what came due is done before time moves on. The last step
    // may overshoot: 5 hours in steps of 2 take three steps, or 6 hours. A failed assertion ends
    // only this function, not the test.
    void Pass(winapi::Ticks100ns time, winapi::Ticks100ns step) {
        for (; time.count() > 0; time -= step) {
            machine.clock().Advance(step);
            ASSERT_TRUE(host().Settle(30s));
            std::cout << "." << std::flush;  // shows progress
        }
    }

    int CountRequests(const std::string& server) {
        const std::string traces = Traces(), text = "HTTP request to " + server;
        int count = 0;
        for (auto at = traces.find(text); at != traces.npos; at = traces.find(text, at + 1)) ++count;
        return count;
    }
};

TEST_F(MonthTest, KeepsResourceUseConstantAndRequestsRare) {
    Start();
    for (const char* line :
         {"portal login ann open-sesame", "wifi protect ask", "wifi join Cafe open", "answer start remember"})
        Run(line);
    // No server responds from here on. The commands above still had them.
    maker.reset();
    Pass(24h, 1h);

    // 72 requests in a day are one every 20 minutes, and 8 are one every three hours.
    const std::map<std::string, int> allowedInADay{
        {"updates.norvane.example", 72}, {"ipm.norvane.example", 8}, {"", 2 * 72 + 8}};
    // Holds the counts after the first day, because the traces keep growing and only the
    // difference shows the second day's requests. Each must be above 0, or a changed trace text
    // would make the limits below pass unnoticed.
    std::map<std::string, int> requests;
    for (const auto& [server, most] : allowedInADay)
        EXPECT_GT(requests[server] = CountRequests(server), 0) << server;
    Pass(24h, 5min);
    for (const auto& [server, most] : allowedInADay)
        EXPECT_LE(CountRequests(server) - requests[server], most) << server;

    // Measures only after two days without servers, so what the product sets up in that time
    // doesn't count as growth.
    const Use before = Measure();
    Pass(30 * 24h, 12h);
    const Use after = Measure();
    EXPECT_EQ(after.handles, before.handles);
    EXPECT_LE(after.threads, before.threads);
    EXPECT_EQ(after.files, before.files);
    EXPECT_LE(after.memory, before.memory + 50'000);
}

}  // namespace
}  // namespace host
