#include "platform/linux/gamepads.h"

#include <cmath>
#include <vector>

#include <fcntl.h>
#include <linux/uinput.h>
#include <sys/ioctl.h>

#include "platform/linux/descriptor.h"

namespace pexlo {

namespace {

// As the kernel's own driver reports the controller that all games know.
constexpr std::pair<std::size_t, std::uint16_t> keys[] = {
    {0, BTN_A},      {1, BTN_B},     {2, BTN_X},       {3, BTN_Y},       {4, BTN_TL},    {5, BTN_TR},
    {8, BTN_SELECT}, {9, BTN_START}, {10, BTN_THUMBL}, {11, BTN_THUMBR}, {16, BTN_MODE},
};
struct Axis {
    std::uint16_t code;
    int least, most;
};
constexpr Axis axes[] = {
    {ABS_X, -32768, 32767}, {ABS_Y, -32768, 32767}, {ABS_RX, -32768, 32767}, {ABS_RY, -32768, 32767},
    {ABS_Z, 0, 255},        {ABS_RZ, 0, 255},       {ABS_HAT0X, -1, 1},      {ABS_HAT0Y, -1, 1},
};

Descriptor open_device()
{
    return Descriptor(open("/dev/uinput", O_WRONLY | O_NONBLOCK | O_CLOEXEC));
}

class LinuxGamepad final : public Gamepad {
public:
    explicit LinuxGamepad(Descriptor device) : device_(std::move(device)) {}

    void set(const GamepadState& state) override
    {
        auto between = [&](std::size_t less, std::size_t more) {
            return static_cast<double>(state.pressed(more) - state.pressed(less));
        };
        const double values[] = {state.axes[0],    state.axes[1],    state.axes[2],   state.axes[3],
                                 state.buttons[6], state.buttons[7], between(14, 15), between(12, 13)};
        std::vector<input_event> events;
        for (auto [button, code] : keys)
            events.push_back({.type = EV_KEY, .code = code, .value = state.pressed(button)});
        for (std::size_t i = 0; i < std::size(axes); ++i)
            events.push_back({.type = EV_ABS,
                              .code = axes[i].code,
                              .value = static_cast<int>(std::lround(values[i] * axes[i].most))});
        events.push_back({.type = EV_SYN, .code = SYN_REPORT});
        // Every state is a whole one: the next makes up for one that was lost.
        [[maybe_unused]] auto written = write(device_, events.data(), events.size() * sizeof(input_event));
    }

private:
    Descriptor device_;
};

class LinuxGamepads final : public Gamepads {
public:
    bool allowed() override { return open_device() >= 0; }

    std::unique_ptr<Gamepad> plug_in() override
    {
        auto device = open_device();
        auto ask = [&](unsigned long request, auto value) { return ioctl(device, request, value) == 0; };
        bool made = device >= 0 && ask(UI_SET_EVBIT, EV_KEY) && ask(UI_SET_EVBIT, EV_ABS);
        for (auto [button, code] : keys)
            made = made && ask(UI_SET_KEYBIT, code);
        for (auto [code, least, most] : axes) {
            uinput_abs_setup range{code, {.minimum = least, .maximum = most}};
            made = made && ask(UI_SET_ABSBIT, code) && ask(UI_ABS_SETUP, &range);
        }
        uinput_setup identity{.id = {BUS_USB, 0x045e, 0x028e, 0x0110}, .name = "Pexlo Link controller"};
        if (!made || !ask(UI_DEV_SETUP, &identity) || !ask(UI_DEV_CREATE, 0))
            return nullptr;
        return std::make_unique<LinuxGamepad>(std::move(device));
    }
};

}

std::shared_ptr<Gamepads> linux_gamepads()
{
    return std::make_shared<LinuxGamepads>();
}

}
