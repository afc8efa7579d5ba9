/*
 * Wraps one connection to a PulseAudio server and turns its callbacks into calls that wait for an
 * answer. Questions go through await, which drives the main loop by run_until until the answer is
 * whole or time is up; no thread runs in the background. On this rest the lists of clients and
 * played streams, the names of the default devices and the watching for changes. For played
 * streams it also works out the player's process number on this system, and whether the sound ends
 * up in a microphone alone.
 */
#include "platform/linux/sound_server.h"

#include <algorithm>
#include <charconv>
#include <ranges>

#include "base/folder.h"

namespace pexlo {

namespace {

ProcessId number_in(std::string_view text)
{
    ProcessId number = 0;
    // Takes the leading digits: "12ab" gives 12, while "self" or a number too large gives 0, which
    // callers treat as no process.
    std::from_chars(text.data(), text.data() + text.size(), number);
    return number;
}

bool runs(std::string_view process, std::string_view program)
{
    std::error_code none;
    // A link that cannot be read leaves an empty name, which matches no named program.
    auto file = std::filesystem::read_symlink(Path("/proc") / process / "exe", none).filename().string();
    return file == program || file == std::string(program) + " (deleted)"; // updated while it runs
}

// A program tells the server its number. One in a sandbox, as Flatpak's, is counted anew there, so that its
// number is another's here.
ProcessId process_here(const std::string& told, std::string_view program)
{
    // The number is believed if the process that has it here runs the named program, or if there
    // is no name to check. This also spares the search through all processes.
    if (program.empty() || runs(told, program))
        return number_in(told);
    for (const auto& [process, kind, size, modified] : folder_entries("/proc")) {
        if (number_in(process) == 0 || !runs(process, program))
            continue;
        // "NSpid:" has its number here and in each sandbox around it, its own view last.
        auto status = read_file(Path("/proc") / process / "status").value_or("");
        // For the told number 7, the line "NSpid:", 4242, 7 matches and gives 4242. The tab in
        // front keeps 7 from matching 17, and the name of the next line makes sure that it is the
        // last number.
        if (status.contains('\t' + told + "\nNSpgid:"))
            return number_in(process);
    }
    return number_in(told);
}

// The module that a device or a stream is part of, or what PipeWire's own loopbacks and filters name in its
// place. Empty for a program's, which PulseAudio counts to the module that all programs are connected by.
std::string passed_on_by(std::uint32_t module, const pa_proplist* about,
                         std::uint32_t client = PA_INVALID_INDEX)
{
    if (client != PA_INVALID_INDEX)
        module = PA_INVALID_INDEX;
    const char* group = pa_proplist_gets(about, "node.link-group");
    return module != PA_INVALID_INDEX ? std::to_string(module) : group ? group : "";
}

}

void EndSoundStream::operator()(pa_stream* stream) const
{
    // A connected stream is also held by its context, so dropping our reference alone would not
    // end it.
    pa_stream_disconnect(stream);
    pa_stream_unref(stream);
}

std::unique_ptr<SoundServer> SoundServer::connect(Milliseconds answers_within)
{
    std::unique_ptr<SoundServer> server(new SoundServer);
    // The limit holds for the connecting and for each later question.
    server->answers_within_ = answers_within;
    if (!server->context_ ||
        pa_context_connect(server->context_, nullptr, PA_CONTEXT_NOAUTOSPAWN, nullptr) < 0)
        return nullptr;
    return server->run_until([&] { return server->is_connected(); }, answers_within) ? std::move(server)
                                                                                     : nullptr;
}

SoundServer::~SoundServer()
{
    // The context uses the loop, so it has to go first.
    if (context_) {
        pa_context_disconnect(context_);
        pa_context_unref(context_);
    }
    if (loop_)
        pa_mainloop_free(loop_);
}

bool SoundServer::run_until(const std::function<bool()>& done, Milliseconds time)
{
    // Handles all that has arrived, asks done, and then sleeps until something happens or time is
    // up. With no time it is a single look without waiting. As done is called between dispatches
    // and not inside a callback, it may itself ask the server and wait.
    auto deadline = std::chrono::steady_clock::now() + time;
    for (;;) {
        while (run_once({}) > 0) {
        }
        if (done())
            return true;
        // Rounded up, so that 0.3 milliseconds left become 1 and are still waited for, not taken
        // as none.
        auto left = std::chrono::ceil<Milliseconds>(deadline - std::chrono::steady_clock::now());
        if (left.count() <= 0 || !PA_CONTEXT_IS_GOOD(pa_context_get_state(context_)) || run_once(left) < 0)
            return false;
    }
}

int SoundServer::run_once(Milliseconds time)
{
    // The loop counts in microseconds: 20 milliseconds become 20000, and zero returns at once.
    if (pa_mainloop_prepare(loop_, static_cast<int>(time.count() * 1000)) < 0 || pa_mainloop_poll(loop_) < 0)
        return -1;
    return pa_mainloop_dispatch(loop_);
}

// Gives the processes that are connected but play nothing: first all clients that told a number,
// then without those that own a played stream. A process with several connections appears several
// times, and its number is the told one, not looked up as in played_streams. Null means that one
// of the two lists did not arrive whole.
std::optional<std::vector<ProcessId>> SoundServer::clients()
{
    struct Answer {
        std::map<std::uint32_t, ProcessId> clients;
        bool whole;
    } answer{};
    auto note = [](pa_context*, const pa_client_info* info, int end, void* to) {
        const char* told = info ? pa_proplist_gets(info->proplist, PA_PROP_APPLICATION_PROCESS_ID) : nullptr;
        auto& [clients, whole] = *static_cast<Answer*>(to);
        if (told)
            clients.emplace(info->index, number_in(told));
        // The last call has no entry, and its sign tells a finished list from a failed one.
        whole = end > 0;
    };
    auto leave_out = [](pa_context*, const pa_sink_input_info* info, int end, void* to) {
        auto& [clients, whole] = *static_cast<Answer*>(to);
        if (info)
            clients.erase(info->client);
        whole = end > 0;
    };
    await(pa_context_get_client_info_list(context_, note, &answer));
    // The mark is reset so that the second list has to prove itself whole too.
    if (std::exchange(answer.whole, false))
        await(pa_context_get_sink_input_info_list(context_, leave_out, &answer));
    if (!answer.whole)
        return std::nullopt;
    auto processes = std::views::values(answer.clients);
    return std::vector<ProcessId>(processes.begin(), processes.end());
}

std::vector<PlayedStream> SoundServer::played_streams()
{
    struct Answer {
        // The callback reads the players through this reference while the answer arrives, so
        // players_ may be cleared only after that. It spares the search through /proc for a stream
        // that was known the last time.
        const std::map<std::uint32_t, ProcessId>& known;
        const std::set<std::uint32_t> unheard;
        std::vector<PlayedStream> streams;
    } answer{players_, ways_to_microphones(), {}};
    auto note = [](pa_context*, const pa_sink_input_info* info, int, void* to) {
        // A stream of no process is the server's own: it passes on what others play.
        const char* told = info ? pa_proplist_gets(info->proplist, PA_PROP_APPLICATION_PROCESS_ID) : nullptr;
        auto& [known, unheard, streams] = *static_cast<Answer*>(to);
        if (!told)
            return;
        const char* program = pa_proplist_gets(info->proplist, PA_PROP_APPLICATION_PROCESS_BINARY);
        auto player = known.find(info->index);
        streams.push_back(
            {info->index, player == known.end() ? process_here(told, program ? program : "") : player->second,
             info->corked != 0, unheard.contains(info->sink)});
    };
    await(pa_context_get_sink_input_info_list(context_, note, &answer));
    // Built anew from the answer, so streams that ended are forgotten and an index used again does
    // not bring back an old process.
    players_.clear();
    for (const auto& stream : answer.streams)
        players_.emplace(stream.index, stream.process);
    return std::move(answer.streams);
}

// Of a voice changer, say: what it plays there comes out of a microphone, which may be muted in a call. What
// comes out of speakers as well is heard all the same, as a game that is also streamed.
std::set<std::uint32_t> SoundServer::ways_to_microphones()
{
    using Sources = std::set<std::uint32_t>; // a sink stands there as its monitor
    // One passer takes sound out of the sources in from and brings it to those in to. If it
    // records monitor 5 and feeds microphone 9, then 5 leads to 9.
    struct Passing {
        Sources from, to;
    };
    struct Answer {
        std::map<std::uint32_t, std::uint32_t> monitors; // by their sink
        std::map<std::string, Passing> passing;          // by who passes it on
        Sources heard, microphones;
    } answer;
    auto note_speakers = [](pa_context*, const pa_sink_info* info, int, void* to) {
        if (info)
            static_cast<Answer*>(to)->heard.insert(info->monitor_source);
    };
    auto note_far_speakers = [](pa_context*, const pa_sink_info* info, int, void* to) {
        if (info && info->flags & PA_SINK_NETWORK)
            static_cast<Answer*>(to)->heard.insert(info->monitor_source);
    };
    auto note_source = [](pa_context*, const pa_source_info* info, int, void* to) {
        if (!info)
            return;
        auto& all = *static_cast<Answer*>(to);
        auto& passing = all.passing[passed_on_by(info->owner_module, info->proplist)];
        // A source that monitors no sink counts as a microphone, and its maker brings sound to it.
        // The monitor of a sink is the reverse: whoever made that sink takes out what others play
        // there.
        if (info->monitor_of_sink == PA_INVALID_INDEX) {
            all.microphones.insert(info->index);
            passing.to.insert(info->index);
            return;
        }
        all.monitors.emplace(info->monitor_of_sink, info->index);
        passing.from.insert(info->index);
        // Speakers on a card are heard even when they are not the default. This matters where one
        // module made both the card's speakers and its microphone, since they would otherwise look
        // joined.
        if (info->card != PA_INVALID_INDEX)
            all.heard.insert(info->index);
    };
    auto note_recording = [](pa_context*, const pa_source_output_info* info, int, void* to) {
        if (info)
            static_cast<Answer*>(to)
                ->passing[passed_on_by(info->owner_module, info->proplist, info->client)]
                .from.insert(info->source);
    };
    // Finds the monitor of the sink being played to, so the list of sources must be asked for
    // before this one. A sink without a known monitor is left out.
    auto note_player = [](pa_context*, const pa_sink_input_info* info, int, void* to) {
        auto& all = *static_cast<Answer*>(to);
        if (auto sink = info ? all.monitors.find(info->sink) : all.monitors.end(); sink != all.monitors.end())
            all.passing[passed_on_by(info->owner_module, info->proplist, info->client)].to.insert(
                sink->second);
    };
    // Asked together: it takes one way there and back.
    for (auto* asking : {pa_context_get_sink_info_by_name(context_, "@DEFAULT_SINK@", note_speakers, &answer),
                         pa_context_get_sink_info_list(context_, note_far_speakers, &answer),
                         pa_context_get_source_info_list(context_, note_source, &answer),
                         pa_context_get_source_output_info_list(context_, note_recording, &answer),
                         pa_context_get_sink_input_info_list(context_, note_player, &answer)})
        await(asking);
    answer.passing.erase(""); // programs, which are captured themselves

    // Walks backwards from the given sources to all whose sound gets there, through any number of
    // passers. From 9, a passer from 5 to 9 adds 5, and one from 3 to 5 then adds 3. It repeats
    // until a round adds nothing, so circles end as well.
    auto all_that_reach = [&](Sources reached) {
        for (std::size_t before = 0; before != reached.size();) {
            before = reached.size();
            for (const auto& [by, passing] : answer.passing)
                if (std::ranges::any_of(passing.to, [&](auto source) { return reached.contains(source); }))
                    reached.insert(passing.from.begin(), passing.from.end());
        }
        return reached;
    };
    // What leads to a microphone, less what also leads to something heard: monitor 5 stays if it
    // reaches only microphone 9, and goes if it reaches the speakers too.
    auto unheard = all_that_reach(answer.microphones);
    for (auto source : all_that_reach(answer.heard))
        unheard.erase(source);
    std::set<std::uint32_t> ways;
    // Turned back from monitors into sinks, since a played stream names its sink.
    for (auto [sink, monitor] : answer.monitors)
        if (unheard.contains(monitor))
            ways.insert(sink);
    return ways;
}

std::optional<std::string> SoundServer::monitor()
{
    std::optional<std::string> monitor;
    // The name belongs to the library and is gone after the callback, so it is copied. Without an
    // answer the result stays empty.
    auto note = [](pa_context*, const pa_sink_info* speakers, int, void* to) {
        if (speakers && speakers->monitor_source_name)
            *static_cast<std::optional<std::string>*>(to) = speakers->monitor_source_name;
    };
    await(pa_context_get_sink_info_by_name(context_, "@DEFAULT_SINK@", note, &monitor));
    return monitor;
}

std::string SoundServer::microphone()
{
    std::string microphone;
    auto note = [](pa_context*, const pa_server_info* server, void* to) {
        if (server && server->default_source_name)
            *static_cast<std::string*>(to) = server->default_source_name;
    };
    await(pa_context_get_server_info(context_, note, &microphone));
    return microphone;
}

// The context has one such callback, so a later watch replaces the earlier one and its flag. The
// flag must outlive the connection and changes while the loop is being run.
void SoundServer::watch(pa_subscription_mask_t kind, bool& changed)
{
    auto note = [](pa_context*, pa_subscription_event_type_t, std::uint32_t, void* to) {
        *static_cast<bool*>(to) = true;
    };
    pa_context_set_subscribe_callback(context_, note, &changed);
    // The answer is not waited for, and the request goes on without our reference.
    if (auto* asking = pa_context_subscribe(context_, kind, nullptr, nullptr))
        pa_operation_unref(asking);
}

// Takes over the reference to the request; null stands for one that could not be sent. One that is
// too late is cancelled, because its callback would otherwise write into an answer on the caller's
// stack that no longer exists.
void SoundServer::await(pa_operation* asking)
{
    if (!asking)
        return;
    if (!run_until([&] { return pa_operation_get_state(asking) != PA_OPERATION_RUNNING; }, answers_within_))
        pa_operation_cancel(asking);
    pa_operation_unref(asking);
}

}
