// Measures calls between logics, firing events, and creating and wiring logics.
#include <benchmark/benchmark.h>

#include "testing/logic_test.h"

namespace product_platform {
namespace {

using tuva::ClassId;
using tuva::InterfaceId;

// The interface that users require and the source serves. Its ID must differ from that of the
// event below.
struct IValue : tuva::IObject {
    static constexpr InterfaceId kIid{1};
    virtual int Value() = 0;
};
struct ITickEvent : tuva::IObject {
    static constexpr InterfaceId kIid{2};
    virtual tuva::result_t OnTick() = 0;
};

// Serves the value and fires the event, so one object is the target of the call benchmarks and the
// origin of the event benchmark.
class Source final : public Logic<Source, Serves<IValue>, Fires<ITickEvent>> {
public:
    static constexpr ClassId kClassId{1};
    static constexpr char kName[] = "Source";
    using Logic::Logic;
    int Value() override { return 1; }
    void Tick() { Fire(&ITickEvent::OnTick); }
};

// Gets the source's value through the interface it requires, and receives the ticks.
class User final : public Logic<User, Requires<IValue>, CreatedBy<ITickEvent>> {
public:
    static constexpr ClassId kClassId{2};
    static constexpr char kName[] = "User";
    using Logic::Logic;
    // Asks for the interface on each call, so the benchmark includes that step as well as the
    // virtual call.
    int Use() { return Get<IValue>().Value(); }
    tuva::result_t OnTick() override { return ++ticks_, tuva::sOk; }

private:
    int ticks_ = 0;
};

// One source and several users, each with its own class ID.
class Product final : public vesp::LogicTest {
public:
    // Starts with equal records for all users and then numbers their class IDs from 2 up: 10 users
    // get 2 to 11. ID 1 stays free for the source, and the first user keeps the ID that Find looks
    // for.
    explicit Product(std::size_t users) : records_(users, LogicRegistryRecord::Of<User>()) {
        Put<tuva::ITracer>(tuva::Make<tuva::testing::RecordingTracer>(0));
        for (std::uint32_t i = 0; i < users; ++i) records_[i].clsid = ClassId{Code(User::kClassId) + i};
        records_.push_back(LogicRegistryRecord::Of<Source>());
    }
    // Stops the logics while the records and the other members still exist.
    ~Product() override { Stop(); }

    // Registers all records before creating anything, because the users come first in the list but
    // require what the source, the last one, serves.
    void Wire() {
        for (const LogicRegistryRecord& record : records_) Register(record);
        container().CreateAllRegistered();
        for (const LogicRegistryRecord& record : records_) Create(record)->ResolveDependencies();
    }
    template <class L>
    L& Find() {
        // The cast isn't checked. It holds because the record with this class ID was made for L.
        return static_cast<L&>(*Get<ILogic>(L::kClassId));
    }

private:
    void TestBody() override {}
    std::vector<LogicRegistryRecord> records_;
};

void CallThroughPointer(benchmark::State& state) {
    Product product(1);
    product.Wire();
    IValue* value = &product.Find<Source>();
    // Hides from the compiler where the pointer came from. It could otherwise see that Source is
    // final and replace the virtual call with the constant.
    benchmark::DoNotOptimize(value);
    for (auto _ : state) benchmark::DoNotOptimize(value->Value());
}
BENCHMARK(CallThroughPointer);

void CallResolvedInterface(benchmark::State& state) {
    Product product(1);
    product.Wire();
    User& user = product.Find<User>();
    for (auto _ : state) benchmark::DoNotOptimize(user.Use());
}
BENCHMARK(CallResolvedInterface);

void FireToLogics(benchmark::State& state) {
    Product product(state.range(0));
    product.Wire();
    Source& source = product.Find<Source>();
    // One tick reaches as many users as the argument says.
    for (auto _ : state) source.Tick();
}
BENCHMARK(FireToLogics)->Arg(1)->Arg(10);

void CreateAndWireLogics(benchmark::State& state) {
    std::optional<Product> product;
    for (auto _ : state) {
        state.PauseTiming();
        // Also destroys the product of the previous iteration, so neither its teardown nor the new
        // records are timed.
        product.emplace(state.range(0));
        state.ResumeTiming();
        product->Wire();
    }
}
// 200 users and the source make 201 logics.
BENCHMARK(CreateAndWireLogics)->Arg(200)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace product_platform
