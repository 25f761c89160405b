#pragma once

#include "core/src/engines/batch/Batch.h"

// What is to happen to the files of a batch, written down before the first of them is moved. A server that is
// killed meanwhile finishes it when it is back.
namespace batch_record {

bool Write(const platform::Path& file, const Batch& batch);
std::optional<Batch> Read(const platform::Path& file);

}
