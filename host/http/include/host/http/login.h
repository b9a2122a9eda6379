#pragma once

namespace host {

class Host;

namespace http {

// Whether a request waits for its user to log in at a proxy. He can't while the console is in a command.
bool IsLoginAwaited(Host& host);

}  // namespace http
}  // namespace host
