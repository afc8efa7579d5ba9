# make run     builds Pexlo and starts it, with a service, friends and games to try it with
# make test    builds everything and tests it
# make check   layout, compiler warnings, and the native tests under the sanitizers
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

test: build
	ninja -C build all
	@scripts/stages.sh \
	    "ctest --test-dir build --output-on-failure -j 8" \
	    "npm --prefix web run --silent check" \
	    "npm --prefix web run --silent test" \
	    "npm --prefix web run --silent test:browser" \
	    "node --test --test-reporter=spec service/" \
	    "node --test --test-reporter=spec --test-concurrency=3 tests/*.test.mjs"

check: build
	@scripts/stages.sh \
	    "scripts/format.sh --check" \
	    "scripts/warnings.sh" \
	    "cmake --workflow --preset sanitized" \
	    "cmake --workflow --preset threads"

format: install
	@scripts/format.sh

bench: configure
	@node scripts/bench.mjs $(TOPIC)

soak: configure
	@node scripts/bench.mjs soak

build: configure
	@ninja -C build pexlo

configure: install
	@[ -f build/build.ninja ] || cmake --preset dev >/dev/null

install:
	@scripts/install.sh

clean:
	rm -rf build .run web/dist
