// For a folder that needs objects of the module before the product starts:
//
//   host.Get<BeforeLogics>().steps.push_back([&host] { ... });   // in its `serve`
#pragma once

#include <functional>
#include <vector>

namespace host {

// They run when the module is loaded, before any folder's `beforeStart` has made an object of it read what is
// stored. To throw fails the start.
struct BeforeLogics {
    std::vector<std::function<void()>> steps;
};

}  // namespace host
