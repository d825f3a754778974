/*
 * Checks the LED animations from the arithmetic up to the window. Effects run on a clock that the
 * tests advance by hand, so their timing needs no waiting. The window tests run a real application
 * on Qt's offscreen platform, and their limits of 30 seconds end early once the condition holds.
 */
#include "libs/libkxled/life.h"
#include "libs/libkxled/panel.h"
#include "libs/libkxled/window.h"

#include "kxapp/registry.h"

#include <QApplication>
#include <QPointer>
#include <QTest>
#include <gmock/gmock.h>

using namespace led;
using namespace std::chrono_literals;
using testing::HasSubstr;

namespace {

std::ptrdiff_t litIn(const LEDFramebuffer& frame) { return std::ranges::count_if(frame.pixels(), &CRGB::isLit); }

TEST(Led, colours)
{
    random16_set_seed(1);
    EXPECT_EQ(random16(), 15902);
    random16_set_seed(1);
    EXPECT_EQ(random8(), 92);
    EXPECT_EQ(HeatColor(0), CRGB());
    // 255 gives step 191, and 191 * 4 = 764 leaves 252 in a byte.
    EXPECT_EQ(HeatColor(255), (CRGB{255, 255, 252}));

    LEDFramebuffer frame(4, 2);
    // From 2.5 to 4.5 this covers half of LED 2, all of LED 3 and half of LED 4, which wraps to
    // LED 0. Row 1 is the upper of two, so it comes first in the pixels. With the next call LED 3
    // gets 200 + 100 and stops at 255.
    frame.addRow(2.5, 1, 2, {200, 0, 0});
    frame.addRow(3, 1, 1, {100, 0, 0});
    const CRGB half{100, 0, 0}, full{255, 0, 0};
    EXPECT_THAT(std::vector(frame.pixels().begin(), frame.pixels().begin() + 4),
                testing::ElementsAre(half, CRGB(), half, full));
}

TEST(Led, aGliderCrossesTheEdges)
{
    constexpr int width = 7, height = 6;
    const auto glider = [](int moved) {
        CELLS cells(width * height);
        for (const auto& [x, y] : {std::pair{1, 0}, {2, 1}, {0, 2}, {1, 2}, {2, 2}})
            cells[(y + moved) % height * width + (x + moved) % width] = 1;
        return cells;
    };
    CELLS cells = glider(0), next = cells;
    // A glider moves one cell diagonally in four generations. As 7 and 6 have no common factor, it
    // takes 42 such moves to come back to its start, and it meets the edges at each possible
    // offset.
    for (int generation = 1; generation <= 4 * width * height; ++generation) {
        nextGeneration(cells, width, next);
        cells.swap(next);
        ASSERT_TRUE(generation % 4 != 0 || cells == glider(generation / 4)) << generation;
    }
}

TEST(Led, everyEffectLightsAndMovesAtEverySize)
{
    for (const EFFECTKIND& kind : effects)
        for (const int size : {4, 32, 256}) {
            LEDFramebuffer frame(size, size);
            const auto effect = kind.make(frame);
            TIME now;
            effect->setup(now);
            std::ptrdiff_t lit = 0, changes = 0;
            for (int i = 0; i < 50; ++i) {
                const std::vector before(frame.pixels().begin(), frame.pixels().end());
                effect->draw(now += 100ms);
                lit += litIn(frame);
                changes += !std::ranges::equal(before, frame.pixels());
            }
            EXPECT_GT(lit, 0) << kind.name << ", " << size;
            // A single change could be just the first picture appearing.
            EXPECT_GT(changes, 1) << kind.name << ", " << size;
        }
}

TEST(Led, anEffectKeepsItsRateUnderAnUnevenTimer)
{
    struct COUNTER final : WledEffect {
        using WledEffect::WledEffect;
        void start(TIME) override {}
        void step(TIME) override { ++frames; }
        int frames = 0;
    };
    LEDFramebuffer frame(4, 4);
    for (const int rate : {50, 25, 10}) {
        COUNTER effect(frame, rate);
        // Ticks come 0, 0.7 or 1.4 ms late, so the gaps are 20.7 or 18.6 ms. At 50 frames a second
        // a strict 20 ms would skip the tick after a short gap; at 10, five ticks make a frame.
        for (int tick = 0; tick < 50; ++tick) effect.draw(TIME() + tick * 20ms + tick % 3 * 700us);
        EXPECT_EQ(effect.frames, rate);
    }
}

TEST(Led, ballsGoOnWhereAPauseFoundThem)
{
    LEDFramebuffer frame(16, 16);
    const auto balls = makeBouncingBalls(frame);
    TIME now;
    balls->setup(now);
    balls->draw(now);
    // Of this hour the animation counts at most four intervals, 80 ms; the whole of it would put
    // the balls far below the floor.
    now += 1h;
    std::ptrdiff_t lit = 0;
    for (int i = 0; i < 10; ++i) {
        balls->draw(now += 20ms);
        lit += litIn(frame);
    }
    EXPECT_GT(lit, 0);
}

class LedWindow : public testing::Test {
    // Members are initialised in this order, so the platform is set before the application starts.
    // QApplication keeps a reference to argc_, which must live as long as it does.
    int argc_ = (qputenv("QT_QPA_PLATFORM", "offscreen"), 0);
    QApplication application_{argc_, nullptr};
};

TEST_F(LedWindow, thePanelHasGapsAndThreeQuartersOfTheBrightness)
{
    LEDFramebuffer frame(32, 32);
    frame.at(0, 31) = {255, 4, 1};
    LEDPanel panel;
    panel.resize(800, 800);
    panel.draw(frame);
    const QImage image = panel.grab().toImage();
    for (int at = 0; at < 60; ++at)
        EXPECT_EQ(image.pixel(at, at), at >= 17 && at < 17 + 21 ? qRgb(191, 3, 0) : qRgb(0, 0, 0)) << at;
}

TEST_F(LedWindow, obeysItsKeysAndKeepsItsSize)
{
    KXRegistry store;
    const QPointer<LEDWindow> window = new LEDWindow(&store);
    // Each case goes on from the last: Left wraps from the first effect to the last one, and Right
    // wraps back to Flames and on to Life.
    const struct {
        std::vector<Qt::Key> keys;
        const char* status;
    } cases[] = {
        {{}, "Window : 800 x 800 pixels\nPanel  : 32 x 32 pixels\nEffect : Flames\nfps    : 50.00\n"},
        {{Qt::Key_Left}, "Effect : Bouncing Balls"},
        {{Qt::Key_Right, Qt::Key_Right, Qt::Key_Up}, "Effect : Life"},
        {std::vector(6, Qt::Key_Plus), "Panel  : 512 x 512"},
        {std::vector(9, Qt::Key_Minus), "Panel  : 4 x 4"},
    };
    for (const auto& c : cases) {
        testing::internal::CaptureStdout();
        for (const Qt::Key key : c.keys) QTest::keyClick(window, key);
        QTest::keyClick(window, Qt::Key_I);
        EXPECT_THAT(testing::internal::GetCapturedStdout(), HasSubstr(c.status));
    }

    const QImage dark = window->grab().toImage();
    QTest::keyClick(window, Qt::Key_Space);
    QTest::qWait(200);
    EXPECT_EQ(window->grab().toImage(), dark);
    QTest::keyClick(window, Qt::Key_Space);
    EXPECT_TRUE(QTest::qWaitFor([&] { return window->grab().toImage() != dark; }, 30000));

    window->resize(400, 300);
    ASSERT_TRUE(QTest::qWaitForWindowActive(window, 30000));
    QTest::keyClick(window, Qt::Key_W, Qt::ControlModifier);
    // The window deletes itself once it is closed, so the test doesn't; the pointer turns null
    // then.
    EXPECT_TRUE(QTest::qWaitFor([&] { return window.isNull(); }, 30000));
    EXPECT_EQ(std::make_unique<LEDWindow>(&store)->size(), QSize(400, 300));
}

}  // namespace
