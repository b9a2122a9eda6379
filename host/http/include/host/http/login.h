#pragma once

namespace host {

class Host;

namespace http {

// Returns whether a request needs a proxy login. The user can't log in while a command runs.
bool IsLoginAwaited(Host& host);

}  // namespace http
}  // namespace host
