# make run    builds Pexlo and starts it, with a service, friends and games to try it with
# make test   builds everything and tests it
# make bench  measures, each figure beside its limit

# A real service: make run SERVICE=https://…
SERVICE ?=

.PHONY: run test bench build install clean

run: build
	@node scripts/run.mjs $(SERVICE)

test: build
	ninja -C build all
	ctest --test-dir build --output-on-failure -j 8
	cd web && npm run --silent check && npm run --silent test && npm run --silent test:browser
	node --test --test-reporter=spec service/
	node --test --test-reporter=spec --test-concurrency=4 tests/

bench: build
	node scripts/bench.mjs

build: install
	@[ -f build/build.ninja ] || cmake --preset dev >/dev/null
	@ninja -C build pexlo

install:
	@scripts/install.sh

clean:
	rm -rf build .run web/dist
