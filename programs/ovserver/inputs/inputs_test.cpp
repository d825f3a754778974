#include "programs/ovserver/inputs/inputs.h"

#include "shared/render/job/process.h"
#include "tests/support/render_fixture.h"

#include <thread>

class Inputs : public Installation {};

TEST_F(Inputs, areFoundByTheirQueueName)
{
    PAGESETUP pagesetup = this->pagesetup("contone");
    pagesetup.options2 = INPUT_DROP_FOLDER1;
    const int id = KXPutNewDBFile<TYPE_PAGESETUP>("My fine paper", pagesetup)->id;
    KXStartInputs();
    for (int i = 0; i < 3000 && !getInputFromName("My_fine_paper"); ++i)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    const struct {
        const char* name;
        bool found;
    } cases[] = {
        {"My fine paper", true},
        {"My%20fine%20paper.ppd", true},
        {"My_fine_paper.PPD", true},
        {"My fine paper%", true},
        {"My%fine paper", false},
        {"my fine paper", false},
        {"", false},
        {"%", false},
    };
    for (const auto& c : cases) {
        const auto input = getInputFromName(c.name);
        EXPECT_EQ(input != nullptr, c.found) << c.name;
        EXPECT_EQ(input ? input->item_id : id, id);
    }
    KXStopInputs();
    EXPECT_TRUE(threadpoolWait(std::chrono::minutes(1)));
}
