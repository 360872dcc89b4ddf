/*
 * Loads the Last Copy at Risk listing in the background and stores it as a shared object, from
 * which the selected item is looked up.
 */
#include "Corvane/Browser/Model/BrowserModel.h"

#include "Corvane/Browser/Model/BackgroundLoad.h"

namespace corvane {

void BrowserModel::reloadRisk(bool quiet)
{
    constexpr std::int64_t riskLimit = 500;
    const auto work = [source = source, request = RiskQuery{now(), overrides, riskLimit}] {
        return source->lastCopyAtRisk(request);
    };
    startLoad(tasks_, "Browser: Last Copy at Risk", work,
        [this, load = beginSectionLoad(quiet)](LoadAnswer<RiskListing> answer) {
            // An answer whose section load is no longer accepted must not touch the listing or the
            // selection.
            if (!endSectionLoad(load))
                return;
            if (answer.value) {
                // An equal listing keeps the old object, so pointers that selectedRiskItem gave
                // out stay valid.
                if (!*risk || *answer.value != **risk)
                    risk = std::make_shared<const RiskListing>(std::move(*answer.value));
                hasRiskItems = !(*risk)->items.empty();
                noteLoadSucceeded();
                setSelection(BrowserSelection::keptAfterRisk(**risk, selection));
            } else {
                risk = nullptr;
                noteLoadFailed(answer.failure);
            }
            finishSectionApply();
        });
}

const RiskItem* BrowserModel::selectedRiskItem() const
{
    return section->isRisk() && *selection && *risk ? (*risk)->item(**selection) : nullptr;
}

} // namespace corvane
