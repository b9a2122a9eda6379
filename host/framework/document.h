// A tree that storages show, and the place where it is kept.
#pragma once

#include <functional>
#include <mutex>
#include <thread>

#include "tree.h"
#include "tuva/host/storage.h"

namespace host {

class Document {
public:
    // How the tree is written, and where to; without `write` it is read-only.
    using Form = std::function<tuva::string8_t(const Node& root)>;
    using Write = std::function<tuva::result_t(std::string_view content)>;

    enum class Kind {
        Exact,  // values keep their types: a store
        Text,   // a text may stand for a value of another type
        Xml,    // and nodes of one name stand side by side
    };

    Document(Tree root, Kind kind, Form form, Write write)
        : root(std::move(root)), kind(kind), form_(std::move(form)), write_(std::move(write)) {}

    // A store writes only when something has changed. If that fails, it takes back what the calling thread
    // has changed since the last write; the changes of others wait for their own flush.
    tuva::result_t Save();
    tuva::result_t Commit(const std::function<void()>& change);

    // Under `mutex`, with every change.
    void Changed(std::function<void()> undo);

    const Tree root;
    const Kind kind;
    std::mutex mutex;  // of all nodes

private:
    struct Change {
        std::thread::id thread;
        std::function<void()> undo;
    };

    tuva::result_t WriteChanges();
    bool TakeBack(std::size_t first);  // false: there was nothing

    const Form form_;
    const Write write_;
    std::recursive_mutex saving_;  // an older state never replaces a newer one
    std::vector<Change> unsaved_;  // grows under `mutex`, shrinks under both
};

// The storage of the root node. Nodes keep their document alive.
tuva::InterfacePtr<tuva::IPersistentStorage> OpenStorage(std::shared_ptr<Document> document);
// Null for a storage of another make.
Document* DocumentOf(tuva::IStorage& storage);

}  // namespace host
