# make run     builds Pexlo and starts it, with a service, friends and games to try it with
# make test    builds everything and tests it; TOGETHER=1 runs one thing at a time
# make check   layout, compiler warnings, calls that throw, and the native tests under the sanitizers
# make format  lays out the sources
# make bench   measures, each figure beside its limit; make bench TOPIC=vault measures one topic
# make soak    an hour of chats, calls, clips and games, to see that nothing piles up; MINUTES=10 is shorter

# A real service: make run SERVICE=https://…
SERVICE ?=
# A second PC beside the first, to call yourself: make run PCS=2
PCS ?= 1

.PHONY: run test check format bench soak build configure install clean

run: build
	@node scripts/run.mjs --pcs $(PCS) $(SERVICE)

# Tests of the whole program mostly wait, so several things run side by side. Those that listen and watch in real time
# come first: they are long, and the page's windows would take the processor from them.
TOGETHER ?= $(shell echo $$(($$(nproc) / 2 + 1)))
live_tests := $(patsubst %,tests/%.test.mjs,clips calls overlay sdk autofill disturbances evening_together share_call link)
other_tests := $(filter-out $(live_tests),$(wildcard tests/*.test.mjs service/*.test.mjs))
node_test := "node --test --test-reporter=spec %"

# The page's stages take turns, for the first writes files that the others read.
test: build
	ninja -C build all
	@scripts/stages.sh --together $(TOGETHER) \
	    $(live_tests:%=$(node_test)) \
	    "scripts/stages.sh $(patsubst %,'npm --prefix web run --silent %',check test test:browser)" \
	    "ctest --test-dir build --output-on-failure -j $(TOGETHER)" \
	    $(other_tests:%=$(node_test))

check: build
	@scripts/stages.sh \
	    "scripts/format.sh --check" \
	    "scripts/warnings.sh" \
	    "scripts/throwing.sh" \
	    "cmake --workflow --preset sanitized" \
	    "cmake --workflow --preset threads"

format: install
	@scripts/format.sh

bench: configure
	@node scripts/bench.mjs $(TOPIC)

soak: configure
	@node scripts/bench.mjs soak

build: configure
	@ninja -C build pexlo bare_window

configure: install
	@[ ! -e build/CMakeCache.txt ] || \
	    [ . -ef "$$(sed -n 's/^CMAKE_HOME_DIRECTORY:INTERNAL=//p' build/CMakeCache.txt)" ] || \
	    { echo "This build folder came from elsewhere. It begins anew, without its settings." && rm -rf build; }
	@[ -f build/build.ninja ] || cmake --preset dev >/dev/null
# An update of the system brings headers with old dates, by which ninja would keep what was compiled of them.
	@sed -n 's/^PEXLO_COMPILER:.*=\(.*clang.*\)/\1/p' build/CMakeCache.txt | xargs -d '\n' -I@ \
	    find build/ -name '*.gch' ! -exec @ -cc1 -x c++ -verify-pch {} \; -delete 2>/dev/null || true

install:
	@scripts/install.sh

clean:
	rm -rf build .run web/dist
