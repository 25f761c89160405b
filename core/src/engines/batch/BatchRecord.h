#pragma once

#include "core/src/engines/batch/Batch.h"

// What is to happen to the files of a batch, written down before the first of them is moved. A server that is
// killed meanwhile leaves it to the next one that looks into these folders.
namespace batch_record {

// A new name beside the index files, so that every server that could take the batch sees it, and nothing that
// others put there can be in its way.
platform::Path NewIn(const platform::Path& indexFolder);
std::vector<platform::Path> In(const platform::Path& indexFolder);

bool Write(const platform::Path& file, const Batch& batch);
// Nothing for the reasons of platform::readNote; throws when it is none.
std::optional<Batch> Read(const platform::Path& file);

}
