#pragma once

// A render node works for servers elsewhere. What it has of them lies in directories of this name below the
// installation's work directories, and in an item store of its own, apart from what a server keeps in the installation.
constexpr const char* NODE_DIRECTORY = "/.node";
