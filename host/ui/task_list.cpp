#include "host/ui/task_list.h"

#include <algorithm>

#include "host/console/console.h"
#include "host/process/require.h"
#include "ostrel/records/profile.h"

namespace host {
namespace {

void SayTask(Console& console, const ost::cProfileEx& profile, std::size_t depth) {
    std::string line(2 * depth, ' ');
    line += ost::ToUtf8(profile.name);
    line.resize(std::max<std::size_t>(line.size() + 2, 24), ' ');
    line += profile.cfg.enabled ? Describe(profile.state) : "turned off";
    console.Say(line);
    for (const ost::cProfileEx& child : profile.children) SayTask(console, child, depth + 1);
}

}  // namespace

void SayTasks(Console& console, ost::IOstrelTmFacade& tasks) {
    ost::Blob blob;
    ost::PutToBlob(ost::cProfileEx(), blob);
    Require(tasks.GetProfileInfo("Product", blob));
    ost::SerializablePtr record;
    ost::GetFromBlob(blob, record);
    const auto* const product = record.As<ost::cProfileEx>();
    Require(product != nullptr, "the answer can't be read");
    for (const ost::cProfileEx& task : product->children) SayTask(console, task, 0);
}

}  // namespace host
