// The tree behind a storage, and how it is saved.
#pragma once

#include <functional>
#include <mutex>
#include <thread>

#include "tree.h"
#include "tuva/host/storage.h"

namespace host {

class Document {
public:
    // `Form` formats the tree, and `Write` saves it. Without `Write`, saving fails.
    using Form = std::function<tuva::string8_t(const Node& root)>;
    using Write = std::function<tuva::result_t(std::string_view content)>;

    enum class Kind {
        Exact,  // a store, whose values keep their types
        Text,   // text can represent values of other types
        Xml,    // like Text, but several nodes can have the same name
    };

    Document(Tree root, Kind kind, Form form, Write write)
        : root(std::move(root)), kind(kind), form_(std::move(form)), write_(std::move(write)) {}

    // Both write a store only after changes. On failure, `Save` undoes all unsaved changes that the calling
    // thread made to the store, and `Commit` undoes only those of `change`.
    tuva::result_t Save();
    tuva::result_t Commit(const std::function<void()>& change);

    // Call this for every change, with `mutex` locked.
    void Changed(std::function<void()> undo);

    const Tree root;
    const Kind kind;
    std::mutex mutex;  // guards all nodes

private:
    struct Change {
        std::thread::id thread;
        std::function<void()> undo;
    };

    tuva::result_t WriteChanges();
    bool TakeBack(std::size_t first);  // false if there was nothing to undo

    const Form form_;
    const Write write_;
    std::recursive_mutex saving_;  // keeps writes in order
    std::vector<Change> unsaved_;  // grows under `mutex`, shrinks under both locks
};

// Returns the storage of the root node. Storages keep their document alive.
tuva::InterfacePtr<tuva::IPersistentStorage> OpenStorage(std::shared_ptr<Document> document);
// Returns null if the storage has no Document.
Document* DocumentOf(tuva::IStorage& storage);

}  // namespace host
