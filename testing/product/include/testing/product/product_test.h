// The whole product: the real host and module on a fresh machine, controlled through the console.
//
//   using LocaleTest = host::ProductTest;
//   TEST_F(LocaleTest, KeepsTheLanguageAfterRestart) {
//       Start();                                    // first, set up `machine` and change `host()`
//       EXPECT_EQ(Run("locale de"), "The product's language is de.\n");
//       Restart();
//       EXPECT_THAT(Run("locale"), HasSubstr("de"));
//   }                                               // stops the product; fails if objects are left behind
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

    // These functions return the console's output since the previous call, each line with its "\n".
    std::string Start();                         // throws if the start fails
    std::string Run(std::string_view line);      // also settles; "clock +2h" moves the time
    std::string RunLong(std::string_view line);  // for commands that take time, such as a wrong password
    std::string Settle();                        // waits for all tasks, due timers and due schedules
    std::string Await(std::string_view text);    // until the console prints it; for output from other threads
    std::string Restart() { return Stop(), Start(); }
    void Stop();

    // Both belong to the current run of the service or, after Stop, to the next one.
    Host& host();
    Console& console();
    template <class I>
    tuva::InterfacePtr<I> Get() {
        return tuva::Get<I>(*host().locator);
    }
    std::string Traces() const;  // of all runs

    winapi::Machine machine;
    World world;
    // A test can add its own before the host is created.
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
