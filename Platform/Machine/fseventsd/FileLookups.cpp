/*
 * Fills in `info` for each question, splitting a large span into consecutive shares that helper
 * threads and the caller work through side by side.
 */
#include "Platform/Machine/fseventsd/FileLookups.h"

#include "Platform/Foundation/DeepPath.h"
#include "Platform/Foundation/Text.h"

#include <algorithm>
#include <future>
#include <vector>

namespace platform::fseventsd {
namespace {

void lookUpInTurn(std::span<FileQuestion> questions)
{
    for (FileQuestion& question : questions) {
        if (question.folder)
            question.info = DeepPath(concat(*question.folder, "/", question.name)).info();
    }
}

} // namespace

void lookUpFiles(std::span<FileQuestion> questions)
{
    constexpr std::size_t mostThreads = 4;
    constexpr std::size_t leastShare = 500;
    // The added 1 keeps a division's remainder from needing a fifth share: 2,003 questions give
    // 501, so three helpers take 1,503 and the caller the last 500.
    const std::size_t share = std::max(leastShare, questions.size() / mostThreads + 1);
    std::vector<std::future<void>> helpers; // where no thread can be started, `get` does the work
    for (; questions.size() > share; questions = questions.subspan(share))
        helpers.push_back(std::async(lookUpInTurn, questions.first(share)));
    lookUpInTurn(questions);
    for (std::future<void>& helper : helpers)
        helper.get();
}

} // namespace platform::fseventsd
