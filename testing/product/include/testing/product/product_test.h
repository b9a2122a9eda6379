// The whole product: the real host with the real module on a fresh machine, used through its console.
//
//   using LocaleTest = host::ProductTest;
//   TEST_F(LocaleTest, IsKept) {
//       Start();                                    // before it: set up `machine`, change `host()`
//       EXPECT_EQ(Run("locale de"), "The product speaks de.\n");
//       Restart();
//       EXPECT_THAT(Run("locale"), HasSubstr("de"));
//   }                                               // stops it, and fails if an object of the module is left
#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <condition_variable>
#include <optional>

#include "host/console/console.h"
#include "winapi/machine.h"

namespace host {

using testing::HasSubstr;

class ProductTest : public testing::Test {
protected:
    explicit ProductTest(const winapi::MachineOptions& options = {}) : machine(options) {}
    ~ProductTest() override;
    void TearDown() override { Stop(); }

    // These answer what the console said since the last of them, each line with its "\n".
    std::string Start();                         // throws when the product doesn't
    std::string Run(std::string_view line);      // and settles; "clock +2h" moves the time
    std::string RunLong(std::string_view line);  // a command that takes its time, as a wrong password does
    std::string Settle();                        // all tasks, due timers and due schedules have run
    std::string Await(std::string_view text);    // until the console has said it: for what other threads do
    std::string Restart() { return Stop(), Start(); }
    void Stop();

    // Of this run of the service process, or after Stop of the next one.
    Host& host();
    Console& console();
    template <class I>
    tuva::InterfacePtr<I> Get() {
        return tuva::Get<I>(*host().locator);
    }
    std::string Traces() const;  // of all runs

    winapi::Machine machine;
    World world;
    // A test may add one of its own, before the host is made.
    std::vector<const Package*> packages{AllPackages().begin(), AllPackages().end()};

private:
    std::string TakeOutput();

    const std::filesystem::path traceFile_ = MakeTemporaryFile();
    static std::filesystem::path MakeTemporaryFile();

    std::mutex mutex_;
    std::condition_variable said_;
    std::string output_;
    std::optional<Host> host_;
    std::optional<Console> console_;
};

}  // namespace host
