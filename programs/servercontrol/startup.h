#pragma once

namespace manager {

// The whole life of the server manager, to its exit code.
int servercontrol(int argc, char** argv);

}  // namespace manager
