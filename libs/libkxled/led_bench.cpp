// What the slowest effect takes to draw and paint a frame, with as many LEDs as a window of 800 pixels takes.
#include "benchmarks/bench.h"
#include "libs/libkxled/effect.h"
#include "libs/libkxled/panel.h"

#include <QApplication>

int main(int argc, char** argv)
{
    const BENCH bench(argc, argv);
    if (!bench.wanted("led_frame")) return 0;
    qputenv("QT_QPA_PLATFORM", "offscreen");
    const QApplication application(argc, argv);
    led::LEDPanel panel;
    panel.resize(800, 800);
    panel.show();
    QApplication::processEvents();

    std::pair<double, std::string> slowest;
    for (const led::EFFECTKIND& kind : led::effects) {
        led::LEDFramebuffer frame(512, 512);
        const auto effect = kind.make(frame);
        led::TIME now;
        effect->setup(now);
        const auto oneFrame = [&] {
            effect->draw(now += std::chrono::milliseconds(100));
            panel.draw(frame);
            panel.repaint();
        };
        slowest = std::max(slowest, {BENCH::seconds(oneFrame, 101), kind.name});
    }
    bench.figure("led_frame", slowest.first * 1000, "ms (512 x 512 LEDs, " + slowest.second + ")");
}
