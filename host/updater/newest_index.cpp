#include "newest_index.h"

#include "host/framework/store.h"
#include "host/process/installation.h"
#include "tuva/exception.h"
#include "tuva/text.h"

namespace host::updater {
namespace {

using namespace tuva;

string16_t StorePath() {
    return string16_t(PathIn(kDataFolder, u"Updater\\index.dat"));
}

}  // namespace

NewestIndex::NewestIndex() {
    Check(LoadStore(StorePath(), [&](std::string_view content) {
        date_ = text::Cast<string16_t>(content);
        return true;
    }));
}

bool NewestIndex::Accept(const UpdateIndex& index) {
    const string16_t date = DateOf(index);
    if (date < date_) return false;
    if (date != date_) Check(SaveStore(StorePath(), text::Utf16ToUtf8(date)));
    date_ = date;
    return true;
}

}  // namespace host::updater
