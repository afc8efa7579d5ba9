#include "platform/linux/sound_server.h"

#include <cstdlib>

namespace pexlo {

void EndSoundStream::operator()(pa_stream* stream) const
{
    pa_stream_disconnect(stream);
    pa_stream_unref(stream);
}

std::unique_ptr<SoundServer> SoundServer::connect()
{
    std::unique_ptr<SoundServer> server(new SoundServer);
    if (!server->context_ ||
        pa_context_connect(server->context_, nullptr, PA_CONTEXT_NOAUTOSPAWN, nullptr) < 0)
        return nullptr;
    return server->run_until([&] { return server->is_connected(); }, patience) ? std::move(server) : nullptr;
}

SoundServer::~SoundServer()
{
    if (context_) {
        pa_context_disconnect(context_);
        pa_context_unref(context_);
    }
    if (loop_)
        pa_mainloop_free(loop_);
}

bool SoundServer::run_until(const std::function<bool()>& done, Milliseconds time)
{
    auto deadline = std::chrono::steady_clock::now() + time;
    for (;;) {
        while (run_once({}) > 0) {
        }
        if (done())
            return true;
        auto left = std::chrono::ceil<Milliseconds>(deadline - std::chrono::steady_clock::now());
        if (left.count() <= 0 || !PA_CONTEXT_IS_GOOD(pa_context_get_state(context_)) || run_once(left) < 0)
            return false;
    }
}

int SoundServer::run_once(Milliseconds time)
{
    if (pa_mainloop_prepare(loop_, static_cast<int>(time.count() * 1000)) < 0 || pa_mainloop_poll(loop_) < 0)
        return -1;
    return pa_mainloop_dispatch(loop_);
}

std::vector<PlayedStream> SoundServer::played_streams()
{
    std::vector<PlayedStream> streams;
    auto note = [](pa_context*, const pa_sink_input_info* info, int, void* to) {
        // A stream of no process is the server's own: it passes on what others play.
        if (const char* id =
                info ? pa_proplist_gets(info->proplist, PA_PROP_APPLICATION_PROCESS_ID) : nullptr)
            static_cast<std::vector<PlayedStream>*>(to)->push_back(
                {info->index, static_cast<ProcessId>(std::strtoul(id, nullptr, 10)), info->corked != 0});
    };
    await(pa_context_get_sink_input_info_list(context_, note, &streams));
    return streams;
}

std::optional<std::string> SoundServer::monitor()
{
    std::optional<std::string> monitor;
    auto note = [](pa_context*, const pa_sink_info* speakers, int, void* to) {
        if (speakers && speakers->monitor_source_name)
            *static_cast<std::optional<std::string>*>(to) = speakers->monitor_source_name;
    };
    await(pa_context_get_sink_info_by_name(context_, "@DEFAULT_SINK@", note, &monitor));
    return monitor;
}

void SoundServer::watch(pa_subscription_mask_t kind, bool& changed)
{
    auto note = [](pa_context*, pa_subscription_event_type_t, std::uint32_t, void* to) {
        *static_cast<bool*>(to) = true;
    };
    pa_context_set_subscribe_callback(context_, note, &changed);
    if (auto* asking = pa_context_subscribe(context_, kind, nullptr, nullptr))
        pa_operation_unref(asking);
}

void SoundServer::await(pa_operation* asking)
{
    if (!asking)
        return;
    if (!run_until([&] { return pa_operation_get_state(asking) != PA_OPERATION_RUNNING; }, patience))
        pa_operation_cancel(asking);
    pa_operation_unref(asking);
}

}
