// Loads the product's library.
#pragma once

#include <filesystem>

#include "ostrel/root.h"
#include "tuva/module.h"

namespace host {

// The library's exported functions.
struct Module {
    using Main = std::uint32_t(ost::Root* root, std::uint32_t reason, ost::error_t& error);

    tuva::module::GetObjectFactory* getObjectFactory = nullptr;
    tuva::module::CanUnloadModule* canUnload = nullptr;
    tuva::module::GetTracer* getTracer = nullptr;
    Main* main = nullptr;

    // Throws std::runtime_error if the library can't be loaded or lacks a function.
    static Module Load(const std::filesystem::path& file);
    static Module LoadBesideProgram();
};

}  // namespace host
