#pragma once

#include "core/src/config/DocTypeDscr.h"
#include "core/src/vocabulary/ReviewRequest.h"

class IEngineHost;

// Shows a document to the operator and tells whether it may be signed. `types` say which kinds of documents
// are opened for that; null where none is.
//
// Where a refusal gives up more than the one document, the operator may think again: look once more, or let
// it be signed after all.
bool IsConfirmed(IEngineHost& core, ReviewRequest request, CDocTypes* types, bool refusalEndsBatch = false);
