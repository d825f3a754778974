/*
 * Runs the effects in a window with two timers: one has the current effect draw into the frame and
 * the panel show it, the other moves on to the next effect. Keys come in at keyPressEvent and use
 * the same methods as the timers. A new number of LEDs goes through resizeFramebuffer, which
 * replaces the frame and then has changeEffect make the effect anew, since an effect stays bound
 * to the frame it was made with.
 */
#include "libs/libkxled/window.h"

#include "libs/libkxled/panel.h"

#include "kxlib/system/random.h"
#include "kxwidgets/widgets.h"

#include <QAction>
#include <QApplication>
#include <QKeyEvent>
#include <cstdio>

namespace led {
namespace {

using namespace std::chrono_literals;

constexpr int FRAMES_PER_SECOND = 50, FEWEST_LEDS = 4;
constexpr QSize USUAL_SIZE(800, 800);
constexpr const char* STORED_AS = "ledwindow";

TIME now() { return std::chrono::steady_clock::now(); }

}  // namespace

LEDWindow::LEDWindow(KXRegistry* store) : store_(store), panel_(new LEDPanel(this))
{
    setAttribute(Qt::WA_DeleteOnClose);
    resize(USUAL_SIZE);
    setCentralWidget(panel_);
    createMenus();
    connect(&frame_timer_, &QTimer::timeout, this, &LEDWindow::drawFrame);
    connect(&effect_timer_, &QTimer::timeout, this, [this] {
        // The timer runs on during a pause, so the effect changes only at the first timeout after
        // it.
        if (paused_) return;
        random16_add_entropy(std::uint16_t(KX_random32()));
        changeEffect(+1);
    });
    KXWidgetUtil::restoreSizeFromRegistry(this, store_, STORED_AS);
    if (width() < leds_ || height() < leds_) resize(USUAL_SIZE);
    show();
    // Comes after show(), because the panel is measured here and gets its size from the layout of
    // the shown window.
    resizeFramebuffer(leds_);
}

void LEDWindow::createMenus()
{
    auto* const about = new QAction("checkit", this);
    about->setShortcut(QKeySequence("Ctrl+Shift+F12"));
    about->setMenuRole(QAction::AboutQtRole);
    connect(about, &QAction::triggered, qApp, &QApplication::aboutQt);

    auto* const closing = new QAction(tr("Server Settings") + "...", this);
    closing->setShortcut(QKeySequence("Ctrl+W"));
    // Queued, so that the window, which owns this action and deletes itself on closing, closes
    // only after the action's signal has returned.
    connect(closing, &QAction::triggered, this, &QWidget::close, Qt::QueuedConnection);
    addActions({about, closing});
}

void LEDWindow::resizeFramebuffer(int leds)
{
    // A refused number leaves everything as it was. On a panel of 800 x 800, doubling goes from 32
    // up to 512, as 1024 doesn't fit; halving ends at 4.
    if (leds < FEWEST_LEDS || leds >= std::min(panel_->width(), panel_->height())) return;
    leds_ = leds;
    // The effect refers to the frame, so it must go first.
    effect_.reset();
    frame_ = std::make_unique<LEDFramebuffer>(leds, leds);
    changeEffect(0);
    frame_timer_.start(1000ms / FRAMES_PER_SECOND);
}

void LEDWindow::changeEffect(int steps)
{
    if (!frame_) return;
    constexpr int count = std::size(effects);
    // Adding count keeps the sum from going negative: with five effects, a step of -1 from 0 gives
    // 4 % 5 = 4.
    effect_index_ = (effect_index_ + steps + count) % count;
    effect_ = effects[effect_index_].make(*frame_);
    effect_->setup(now());
    // Starting a running timer again resets it, so an effect chosen by key also gets its full 30
    // seconds.
    effect_timer_.start(30s);
}

void LEDWindow::drawFrame()
{
    if (paused_) return;
    // Not null here: the frame timer is first started after changeEffect has made an effect.
    effect_->draw(now());
    panel_->draw(*frame_);
}

void LEDWindow::keyPressEvent(QKeyEvent* event)
{
    switch (event->key()) {
    case Qt::Key_Space: paused_ = !paused_; break;
    case Qt::Key_Plus:
    case Qt::Key_Equal: resizeFramebuffer(leds_ * 2); break;
    case Qt::Key_Minus: resizeFramebuffer(leds_ / 2); break;
    case Qt::Key_I: printStatus(); break;
    case Qt::Key_Left: changeEffect(-1); break;
    case Qt::Key_Right: changeEffect(+1); break;
    case Qt::Key_Up:
    case Qt::Key_Down:
        if (effect_) effect_->setup(now());
        break;
    default: QMainWindow::keyPressEvent(event);
    }
}

void LEDWindow::printStatus() const
{
    std::printf("Window : %d x %d pixels\n", panel_->width(), panel_->height());
    std::printf("Panel  : %d x %d pixels\n", leds_, leds_);
    if (effect_) std::printf("Effect : %s\n", effects[effect_index_].name);
    std::printf("fps    : %.2f\n", double(FRAMES_PER_SECOND));
    std::printf("-----------------------------------------\n");
    std::fflush(stdout);
}

void LEDWindow::closeEvent(QCloseEvent* event)
{
    KXWidgetUtil::saveSizeToRegistry(this, store_, STORED_AS);
    event->accept();
}

}  // namespace led
