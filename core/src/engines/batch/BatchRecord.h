#pragma once

#include "core/src/engines/batch/Batch.h"

// What is to happen to the files of a batch, written down before the first of them is moved. A server that is
// killed meanwhile leaves it to the next one that looks into these folders.
namespace batch_record {

// Beside the index file, so that every server that could take this batch sees it.
platform::Path FileFor(const platform::Path& index);
std::vector<platform::Path> In(const platform::Path& indexFolder);

bool Write(const platform::Path& file, const Batch& batch);
// Nothing when it can't be read, or somebody else wrote it (EPERM); throws when it is none.
std::optional<Batch> Read(const platform::Path& file);

}
