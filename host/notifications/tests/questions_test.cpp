#include "host/notifications/question_window.h"
#include "host/process/require.h"
#include "testing/product/product_test.h"

namespace host {
namespace {

using QuestionsTest = ProductTest;

TEST_F(QuestionsTest, ShowsOneQuestionAtATime) {
    Start();
    EXPECT_EQ(Run("ask Restart now?"), "Question: Restart now?\n");
    EXPECT_EQ(Run("ask Really?"), "");
    EXPECT_EQ(Run("answer not yet"), "The answer to \"Restart now?\" is \"not yet\".\nQuestion: Really?\n");
    EXPECT_EQ(Run("refuse"), "\"Really?\" has no answer.\n");
    EXPECT_EQ(Run("answer yes"), "answer: no question is open\n");
}

TEST_F(QuestionsTest, KeepsQuestionsForTheNextUserInterface) {
    Start();
    Run("ask Tea?");
    Run("ui off");
    EXPECT_EQ(Run("answer yes"), "answer: no question is open\n");
    EXPECT_EQ(Run("ask Milk?"), "The question waits for the user interface.\n");
    EXPECT_THAT(Run("ui on"), HasSubstr("Question: Tea?\n"));
    EXPECT_THAT(Run("ui crash"), HasSubstr("Question: Tea?\n"));
    EXPECT_EQ(Run("answer yes"), "The answer to \"Tea?\" is \"yes\".\nQuestion: Milk?\n");
    EXPECT_THAT(Run("stop"), HasSubstr("\"Milk?\" has no answer.\n"));
}

struct Order {
    bool milk = false;
    TUVA_RECORD(Order, 0x12345678, milk)
};

TEST_F(QuestionsTest, UsesTheDescribedQuestionAndAnswers) {
    using namespace product_platform;
    struct Waiter final : tuva::Implements<IActionRequestCallback> {
        tuva::result_t OnRequestCompleted(tuva::result_t, const tuva::any_struct_t& answer) override {
            return milk = tuva::Cast<Order>(answer).milk, tuva::sOk;
        }
        tuva::any_struct_t order{Order()};
        std::atomic<bool> milk = false;
    };
    console().Get<QuestionWindow>().Describe<Order>([](const Order&) { return std::string("Milk?"); },
                                                    [](Order& order, Arguments words) {
                                                        Require(Fits("yes|no", words), "expected yes or no");
                                                        order.milk = words[0] == "yes";
                                                    });
    Start();
    const auto waiter = tuva::Make<Waiter>();
    tuva::InterfacePtr<IActionRequest> request;
    tuva::Check(
        Get<IModernAlertsSink>()->ResolveAsync({u"Tea", u"Tea"}, waiter->order, waiter.get(), request));
    EXPECT_EQ(Settle(), "Question: Milk?\n");
    EXPECT_EQ(Run("answer maybe"), "answer: expected yes or no\n");
    EXPECT_EQ(Run("answer yes"), "");
    EXPECT_TRUE(waiter->milk);
}

}  // namespace
}  // namespace host
