/*
 * Asks the operator about one document and logs the request and the answer. IsConfirmed first
 * settles whether the document may be opened and shown, from its extension and its type;
 * IsAccepted then repeats the question until there is an answer.
 */
#include "core/src/engines/Review.h"

#include <algorithm>
#include <iterator>

#include "core/src/vocabulary/IEngineHost.h"
#include "core/src/vocabulary/Msg.h"

namespace {

bool IsAccepted(IEngineHost& core, const ReviewRequest& request, bool refusalEndsBatch) {
    // Example with refusalEndsBatch: refused, batch not cancelled, no second look wanted gives
    // true, so the document is signed. A wish to look again starts another round.
    for (;;) {
        if (core.ReviewDocument(request)) return true;
        if (!refusalEndsBatch || core.AskOperator(msg::AskCancelBatchTitle, msg::AskCancelBatch))
            return false;
        if (!core.AskOperator(msg::AskReviewAgainTitle, msg::AskReviewAgain)) return true;
    }
}

}

bool IsConfirmed(IEngineHost& core, ReviewRequest request, CDocTypes* types, bool refusalEndsBatch) {
    core.LogEvent(event::Info, event::BaseApplication, request.document, CMsg::Text(msg::ReviewRequired));
    const wxString extension = request.document.AfterLast('.');
    // Opening these would run them.
    static constexpr const char* programs[] = {"exe", "com", "dll", "bat", "scr", "cmd"};
    request.mayOpen = std::none_of(std::begin(programs), std::end(programs),
                                   [&](const char* program) { return extension.IsSameAs(program, false); });
    const CDocTypeDscr* type = types ? types->GetDoctype(extension) : nullptr;
    // A program keeps mayOpen false even if its type says OPEN; only show is set.
    if (type && type->GetOpenMode() == CDocTypeDscr::OPEN) request.show = true;
    if (type && type->GetOpenMode() == CDocTypeDscr::DISABLED) request.mayOpen = false;

    const bool confirmed = IsAccepted(core, request, refusalEndsBatch);
    core.LogEvent(confirmed ? event::Success : event::Fatal, event::BaseApplication, request.document,
                  CMsg::Text(confirmed ? msg::ReviewConfirmed : msg::ReviewRejected));
    return confirmed;
}
