// Content of an update's index.json. The fields are named after its keys.
#pragma once

#include "tuva/structure.h"

namespace bl::updatable_ui {

struct EntryFileInfo {
    tuva::string16_t filename;  // relative to the product's folder
    tuva::string8_t checksum;   // SHA-256 in hexadecimal
    TUVA_RECORD(EntryFileInfo, 0x84828BA4, filename, checksum)
};

struct IndexEntry {
    tuva::string16_t source;  // address of the archive
    tuva::string8_t checksum;
    tuva::vector_t<EntryFileInfo> modules;  // files in the archive
    TUVA_RECORD(IndexEntry, 0x2AE6B9B8, source, checksum, modules)
};

struct Rule {
    tuva::string16_t rule;  // kind of rule
    tuva::string16_t value;
    TUVA_RECORD(Rule, 0xBAD45EA3, rule, value)
};

struct UpdateIndex {
    tuva::vector_t<EntryFileInfo> originalFiles;  // product files that the update was built for
    tuva::vector_t<IndexEntry> updateFiles;
    tuva::vector_t<Rule> rules;
    TUVA_RECORD(UpdateIndex, 0x22188B1B, originalFiles, updateFiles, rules)
};

}  // namespace bl::updatable_ui
