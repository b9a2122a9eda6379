#include "bl/core/named_tracer.h"

#include "testing/logic_test.h"

namespace vesp {
namespace {

using NamedTracerTest = LogicTest;

TEST_F(NamedTracerTest, ReplacesOnlyTheTracerOfTheLocator) {
    const auto named = CreateNamedTracerLocator(*locator, "saver");
    TUVA_TRACE(tuva::Get<tuva::ITracer>(*named).get(), 700) << "saved";
    EXPECT_EQ(tracer->lines().back(), "saver\tsaved");
    EXPECT_EQ(tuva::Get<tuva::ITimer>(*named), timer);
    EXPECT_FALSE(tuva::TryGet<tuva::ITracer>(*named, 1));
    EXPECT_EQ(named->GetInterface(tuva::ITracer::kIid, 0, nullptr), tuva::eInvalidArgument);

    tuva::InterfacePtr<tuva::IServiceLocator> same;
    EXPECT_EQ(named->QueryInterface(tuva::InterfaceId{0x84B5BC07}, same.PutVoid()), tuva::sOk);
    EXPECT_EQ(same, named);
}

}  // namespace
}  // namespace vesp
