/*
 * Builds the host and the console on first use and gathers all console output in one buffer,
 * guarded by a mutex because other threads may print too. A command goes to the console, then
 * Settle waits until the work is done and empties the buffer, so a result never repeats earlier
 * output. Stop destroys both objects, and the next access creates new ones on the same machine and
 * world.
 */
#include "testing/product/product_test.h"

#include <unistd.h>

#include <fstream>
#include <sstream>

#include "winapi/machine/clock.h"

namespace host {
namespace {

constexpr std::chrono::seconds kPatience{30};

}  // namespace

ProductTest::~ProductTest() {
    if (HasFailure()) {
        std::cout << "The product's traces are in " << traceFile_ << "\n";
    } else {
        std::filesystem::remove(traceFile_);
    }
}

std::filesystem::path ProductTest::MakeTemporaryFile() {
    std::string name = testing::TempDir() + "vesp-trace-XXXXXX";
    // mkstemp creates the file and writes its unique name into the string, so the descriptor isn't
    // needed.
    close(mkstemp(name.data()));
    return name;
}

// Passes on `packages` only when it creates the host, so a test must change them before the first
// call.
Host& ProductTest::host() {
    if (!host_)
        host_.emplace(Module::LoadBesideProgram(), packages, world,
                      HostOptions{.traceFile = traceFile_, .traceLevel = 800, .announceTraces = false});
    return *host_;
}

Console& ProductTest::console() {
    if (!console_) {
        const auto keep = [this](std::string_view line) {
            std::scoped_lock lock(mutex_);
            output_.append(line).append("\n");
            said_.notify_all();
        };
        console_.emplace(host(), keep, keep);
    }
    return *console_;
}

std::string ProductTest::Start() {
    if (!console().Start()) throw std::runtime_error(TakeOutput());
    return Settle();
}

void ProductTest::Stop() {
    if (console_) {
        EXPECT_NO_THROW(console_->Stop());
    }
    // The console was created with a reference to the host, so it goes first.
    console_.reset();
    host_.reset();
}

std::string ProductTest::Run(std::string_view line) {
    console().Run(line);
    return Settle();
}

std::string ProductTest::RunLong(std::string_view line) {
    std::string said;
    machine.clock().RunThrough([&] { said = Run(line); });
    return said;
}

std::string ProductTest::Settle() {
    EXPECT_TRUE(host().Settle(kPatience)) << "a task doesn't end";
    return TakeOutput();
}

std::string ProductTest::Await(std::string_view text) {
    std::unique_lock lock(mutex_);
    // Waiting releases the mutex, so the console can add lines meanwhile. Text that is already in
    // the buffer ends the wait at once.
    EXPECT_TRUE(said_.wait_for(lock, kPatience, [&] { return output_.find(text) != std::string::npos; }))
        << "the console doesn't say \"" << text << "\", but:\n"
        << output_;
    return std::exchange(output_, {});
}

std::string ProductTest::TakeOutput() {
    std::scoped_lock lock(mutex_);
    return std::exchange(output_, {});
}

std::string ProductTest::Traces() const {
    std::ostringstream text;
    text << std::ifstream(traceFile_).rdbuf();
    return text.str();
}

}  // namespace host
