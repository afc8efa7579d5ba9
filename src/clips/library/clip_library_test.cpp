/*
 * Lays small files into a fake home folder and checks what the library makes of them: which are
 * listed, in what order and with which game, which are served, and what outlasts a restart. The
 * names of people who played along and the thumbnails are tested here too. Files get fixed times,
 * so that the order of a list is known beforehand.
 */
#include "clips/clips_fixture.h"
#include "clips/library/clip_files.h"

namespace pexlo {

namespace {

using testing::ElementsAre;

class ClipLibraryTest : public ClipsTest {
protected:
    // The content is four bytes of text, enough for listing and serving but nothing that can be
    // decoded as a picture. With the default time files tie, and their names decide the order.
    Path lay(const std::string& path, std::int64_t time = 1000)
    {
        EXPECT_TRUE(replace_file(home / path, "clip"));
        set_time(home / path, time);
        return home / path;
    }
    std::vector<ClipRow> list() { return library.list(home / "Videos/Pexlo", {}); }
    std::vector<std::string> lines()
    {
        // Six letters are enough to tell the sources apart, and cut the digest off a custom id.
        std::vector<std::string> all;
        for (const auto& row : list())
            all.push_back(row.name + " " + row.source.substr(0, 6) + " " + row.game);
        return all;
    }

    Path home = pc.folders->home();
    ClipLibrary& library = clips().library;
};

}

TEST_F(ClipLibraryTest, ListsEachFileOnceWithItsGameTheNewestFirst)
{
    lay("Videos/Pexlo/Desktop/z.PNG", 2000);
    // "Videos" is a general name and gives no game, so "Drumlin" below it does, and "Best" no
    // longer changes that.
    lay("Videos/NVIDIA/Videos/Drumlin/Best/a.mp4");
    lay("Videos/NVIDIA/A.mp4");
    lay("Videos/NVIDIA/a.mp4", 500);
    lay("Videos/Captures/Drumlin 2 1_15_2024 8_30_45 PM.mkv");
    lay("Videos/Captures/2024-01-15 20-30-45.mp4");
    lay("Pictures/Screenshots/Drumlin/s.jpg");
    // Four folders below Videos, the deepest that is still entered.
    lay("Videos/1/2/3/Drumlin/deep.mp4");
    // In turn: a folder too deep, a folder of thumbnails, a name without an extension, an unknown
    // extension, and a folder that is merely named like a video.
    for (auto unlisted : {"Videos/1/2/3/4/5/deeper.mp4", "Videos/Medal/THUMBNAILS/t.jpg", "Videos/Medal/.mp4",
                          "Videos/Medal/c.mp4.part", "Videos/Medal/folder.mp4/notes.txt"})
        lay(unlisted);
    std::filesystem::create_symlink(lay("elsewhere.mp4"), home / "Videos/Medal/link.mp4");
    // Were links followed, this one would lead back into the home folder again and again.
    std::filesystem::create_symlink(home, home / "Videos/Medal/circle");
    // This folder contains most of the others, so their files turn up twice and must be listed
    // once.
    ASSERT_TRUE(library.add_folder(home / "Videos"));

    // The time 2000 comes first and 500 last. Between them the names tie-break by bytes: digits,
    // then capitals, then small letters.
    EXPECT_THAT(lines(),
                ElementsAre("z.PNG pexlo ", "2024-01-15 20-30-45.mp4 xbox ", "A.mp4 nvidia ",
                            "Drumlin 2 1_15_2024 8_30_45 PM.mkv xbox Drumlin 2", "a.mp4 nvidia Drumlin",
                            "deep.mp4 custom Drumlin", "s.jpg window ", "a.mp4 nvidia "));
    EXPECT_EQ(library.find(list()[2].id), home / "Videos/NVIDIA/A.mp4");
    EXPECT_FALSE(list()[3].playable);
    // With NVIDIA out of the way the added folder lists the same file, and takes the game from the
    // folder right around it.
    library.set_source_enabled("nvidia", false);
    EXPECT_THAT(lines(), testing::Contains("a.mp4 custom Best"));

    lay("remote/570/screenshots/a.jpg");
    ClipSource steam{"steam", "Steam", home / "remote", ClipSource::Naming::SteamApp};
    EXPECT_EQ(find_clips(steam, {{"570", "Drumlin"}}).at(0).row.game, "Drumlin");
    EXPECT_EQ(find_clips(steam, {}).at(0).row.game, "Steam game 570");
}

TEST_F(ClipLibraryTest, ServesOnlyWhatIsListedAndStillAFile)
{
    auto file = lay("Videos/Pexlo/a.mov");
    auto id = clip_id(file.string());
    auto serve = [&](const std::string& path) { return serve_clip(core, {.path = path}); };
    // The file exists, but no listing has made its id known yet.
    EXPECT_FALSE(serve("/" + id));
    list();
    auto content = serve("/" + id);
    ASSERT_TRUE(content);
    EXPECT_EQ(content->type, "video/quicktime");
    // Asks for ten bytes from the third on and gets the two that are left.
    EXPECT_EQ(content->read(2, 10), "ip");
    EXPECT_EQ(content->read(0, 2), "cl");
    for (const auto& path : {"/" + id + "/", file.string(), std::string("/")})
        EXPECT_FALSE(serve(path)) << path;

    // The id is still in the table, but a link now stands in the file's place.
    std::filesystem::remove(file);
    std::filesystem::create_symlink(lay("secret"), file);
    EXPECT_FALSE(serve("/" + id));
}

TEST_F(ClipLibraryTest, ChoicesLastAndADamagedFileIsKept)
{
    auto data = core.module_data_folder("clips");
    library.set_favorite(clip_id(lay("0/a.mp4").string()), true);
    // The first 30 fit, and the 31st is refused.
    for (int i = 0; i < 31; ++i) {
        auto folder = lay(std::to_string(i) + "/x").parent_path();
        EXPECT_EQ(sentence(library.add_folder(folder)),
                  i < 30 ? "" : "That is more folders than this module looks in.");
    }
    // Already in the full list, so this is no error.
    EXPECT_TRUE(library.add_folder(home / "0"));
    EXPECT_EQ(sentence(library.add_folder(home / "0/x")), "That is not a folder.");
    library.remove_folder(custom_source_id((home / "1").string()));

    // A second library on the same data folder reads what the first one saved: 30 folders less the
    // one removed.
    ClipLibrary again(core.system, data);
    EXPECT_EQ(again.folders(home / "none").size(), 29);
    EXPECT_TRUE(again.list(home / "none", {}).at(0).favorite);

    // Cut off in the middle, so it cannot be parsed. The next change must leave these bytes in a
    // file beside the new one.
    ASSERT_TRUE(replace_file(data / "clips.json", "{\"custom\": ["));
    ClipLibrary(core.system, data).set_source_enabled("steam", false);
    EXPECT_EQ(read_file(data / "clips.json.bad"), "{\"custom\": [");
}

TEST_F(ClipLibraryTest, AClipKnowsWhoPlayedAlong)
{
    constexpr std::int64_t minute = 60'000, noon = 1'800'000'000'000;
    library.played_with.record(noon, {{"kora", "Kora"}});
    // Exactly six minutes after the first record, so it extends the same stretch. The next comes a
    // millisecond too late for that and starts another.
    library.played_with.record(noon + 6 * minute, {{"pim", "Pim"}, {"kora", "Kora B."}});
    library.played_with.record(noon + 12 * minute + 1, {{"sam", "Sam"}});
    // Reads the file anew each time, so this also checks that every record was saved.
    auto with = [&](std::int64_t time) {
        std::vector<ClipRow> rows{{.takenAt = time}};
        PlayedWith(core.module_data_folder("clips") / "played_with.json").name_people(rows);
        return rows[0].with;
    };
    // Three minutes before the stretch is just within the leeway, and a millisecond more is not.
    EXPECT_THAT(with(noon - 3 * minute), ElementsAre(Mate{"kora", "Kora B."}, Mate{"pim", "Pim"}));
    EXPECT_THAT(with(noon - 3 * minute - 1), ElementsAre());
    // Four minutes after the first stretch ended, but only about two before the next begins.
    EXPECT_THAT(with(noon + 10 * minute), ElementsAre(Mate{"sam", "Sam"}));
    library.played_with.record(noon + 121 * 24 * 60 * minute, {{"sam", "Sam"}});
    EXPECT_THAT(with(noon), ElementsAre());
}

TEST_F(ClipLibraryTest, ThumbnailsOfEveryFormatAreMadeOnce)
{
    // Full of characters that mean something to ffmpeg's patterns or to a command line.
    auto folder = home / "50%d 'a\"\n|b";
    std::filesystem::create_directories(folder);
    for (std::string name : {"a.png", "a.jpg", "a.gif", "a.webp", "a.bmp", "a.mp4"}) {
        // The video has a single frame, so there is nothing at its first second and the beginning
        // must be used.
        ASSERT_TRUE(clips().encoder.run({"-f", "lavfi", "-i", "testsrc=size=128x72", "-frames:v", "1", name},
                                        {folder}));
        EXPECT_THAT(clips().thumbnails.of(folder / name, 64).value_or(""), testing::StartsWith("\xff\xd8"))
            << name;
    }
    auto broken = lay("Medal/Drumlin/Match.mp4");
    EXPECT_EQ(sentence(clips().thumbnails.of(broken, 64)), "The system has no picture of that.");
    // Stands in a Thumbnails folder one level above the clip's own, and now serves in place of the
    // broken video.
    ASSERT_TRUE(replace_file(home / "Medal/Thumbnails/Match.jpg", *read_file(folder / "a.jpg")));
    EXPECT_TRUE(clips().thumbnails.of(broken, 64));

    // From here on only a picture that was kept can be given.
    children->on_path = false;
    EXPECT_TRUE(clips().thumbnails.of(broken, 64));
    set_time(broken, 5000);
    EXPECT_FALSE(clips().thumbnails.of(broken, 64)) << "it has changed";
}

}
