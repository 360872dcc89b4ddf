/*
 * Tests how the two services that open the store, the boundary sampler and the pipeline, behave
 * when it cannot be opened, when they are stopped early and when its path is refused. They run in
 * the background, so the tests wait on their status, the log and the recorder lock.
 */
#include "Corvane/Shell/BoundarySamplerService.h"
#include "Corvane/Shell/PipelineService.h"
#include "Examples/PracticeMachine/PracticeMachine.h"
#include "Sources/Base/FileLock.h"
#include "Sources/Base/StoreLocation.h"
#include "Sources/Index/Sampling/TMStatusActivity.h"
#include "Tests/Corvane/Shell/ShellFixture.h"

using namespace corvane;

namespace {

class EngineOwnerTest : public ShellFixture {
protected:
    // Tries to take the lock with a temporary object, which is gone again once the expression
    // ends.
    bool isRecorderLockFree() const { return FileLock(StoreLocation::recorderLockURL(store)).lock(); }

    PracticeMachine machine{{.recordsEvents = true}};
    // Must be declared after the machine, whose path it is built from.
    const std::string store = machine.path("Store/index.sqlite");
    const std::shared_ptr<BackupActivity> activity = std::make_shared<TMStatusActivity>();
};

TEST_F(EngineOwnerTest, BothOwnersWaitForAStoreThatCannotBeOpenedAtFirst)
{
    // A file where the folder should be makes opening fail until it is removed below.
    machine.write("Store", "a file in place of the folder");
    BoundarySamplerService sampler(activity, store, 0.01);
    PipelineService service({.activity = activity, .store = store, .retryInterval = 0.01});
    sampler.start();
    service.start();
    // Both services must have failed once before the file goes, or the retry would not be tested.
    ASSERT_TRUE(waitUntil([&] { return service.storeProblem() && logged("boundary sampler: cannot open"); }));
    EXPECT_FALSE(service.storeProblem()->isFinal);
    EXPECT_FALSE(service.status());
    EXPECT_FALSE(service.performTrackingAction(TrackingStatus::Action::Kind::startOlderBackupsScan));

    machine.remove("Store");
    ASSERT_TRUE(waitUntil([&] { return service.status() && service.status()->recorderLockHeld; }));
    ASSERT_TRUE(waitUntil([&] { return logged("boundary sampler: store opened") == 1; }));
    EXPECT_EQ(service.storeProblem(), std::nullopt);
    // One entry each, although the services try again every 0.01 seconds: a repeated failure is
    // not logged anew.
    EXPECT_EQ(logged("pipeline: cannot open the store: "), 1);
    EXPECT_EQ(logged("boundary sampler: cannot open the store: "), 1);
    EXPECT_EQ(logged("pipeline: started (store index.sqlite)"), 1);
    EXPECT_FALSE(isRecorderLockFree());

    service.stop();
    EXPECT_TRUE(waitUntil([&] { return isRecorderLockFree(); }));
}

TEST_F(EngineOwnerTest, NothingIsOpenedAfterTheStop)
{
    {
        PipelineService service({.activity = activity, .store = store});
        service.stop();
        // A stop is lasting: a start that comes after it has no effect.
        service.start();
    }
    EXPECT_FALSE(platform::files::exists(store));
}

TEST_F(EngineOwnerTest, ARefusedStorePathIsAFinalProblem)
{
    PipelineService service({.activity = activity, .store = std::nullopt});
    service.start();
    EXPECT_TRUE(service.storeProblem().value().isFinal);
}

} // namespace
