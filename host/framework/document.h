// A tree that storages show, and the place where it is kept.
#pragma once

#include <functional>
#include <mutex>

#include "tree.h"
#include "tuva/host/storage.h"

namespace host {

class Document {
public:
    // How the tree is written, and where to; without `write` it is read-only.
    using Form = std::function<tuva::string8_t(const Node& root)>;
    using Write = std::function<tuva::result_t(std::string_view content)>;

    enum class Kind {
        Exact,  // values keep their types
        Text,   // a text may stand for a value of another type
        Xml,    // and nodes of one name stand side by side
    };

    Document(Tree root, Kind kind, Form form, Write write)
        : root(std::move(root)), kind(kind), form_(std::move(form)), write_(std::move(write)) {}

    tuva::result_t Save();
    // Only what has changed since it was read or saved.
    tuva::result_t SaveChanges();

    const Tree root;
    const Kind kind;
    std::mutex mutex;  // of all nodes
    bool changed = false;

private:
    const Form form_;
    const Write write_;
    std::mutex saving_;  // an older state never replaces a newer one
};

// The storage of the root node. Nodes keep their document alive.
tuva::InterfacePtr<tuva::IPersistentStorage> OpenStorage(std::shared_ptr<Document> document);

}  // namespace host
