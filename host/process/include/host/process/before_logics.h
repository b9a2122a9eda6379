// Steps of folders that need objects of the module before the product starts:
//
//   host.Get<BeforeLogics>().steps.push_back([&host] { ... });   // in its `serve`
#pragma once

#include <functional>
#include <vector>

namespace host {

// The steps run after the module is loaded, and before a folder's `beforeStart` makes its objects read stored
// data. If a step throws, the start fails.
struct BeforeLogics {
    std::vector<std::function<void()>> steps;
};

}  // namespace host
