# make demo    a first look at torvex
# make test    every test, of the engine and from Python
# make bench   speeds, as ratios to the same work done otherwise
#
# Each installs what is missing first, where the system's packages can be installed. PYTHON= names another interpreter.

PYTHON ?= /usr/bin/python3
BUILD = build
RUN = PYTHONPATH=$(BUILD) $(PYTHON)
INSTALLED = $(BUILD)/installed-$(subst /,_,$(PYTHON))

# Runs a third of the engine's tests in each of three processes.
in_parts = @parts=; for part in 0 1 2; do \
	GTEST_TOTAL_SHARDS=3 GTEST_SHARD_INDEX=$$part $(1) --gtest_brief=1 & parts="$$parts $$!"; \
	done; for part in $$parts; do wait $$part || failed=1; done; [ -z "$$failed" ]

.PHONY: demo test bench module configure

demo: module
	$(RUN) examples/demo.py

test: configure
	cmake --build $(BUILD)
	cmake --build $(BUILD)/sanitized --target engine_tests
	$(call in_parts,$(BUILD)/engine_tests)
	$(call in_parts,$(BUILD)/sanitized/engine_tests)
	$(RUN) -m pytest -q -p no:cacheprovider tests/python

bench: module
	cmake --build $(BUILD) --target engine_bench bench_runs
	$(BUILD)/engine_bench; engine=$$?; $(RUN) bench/python/archive.py; archive=$$?; \
	$(RUN) bench/python/speed.py $(BUILD)/bench_runs.so && exit $$((engine + archive))

module: configure
	cmake --build $(BUILD) --target torvex

configure: $(INSTALLED)
	@cmake -S . -B $(BUILD) -G Ninja -DCMAKE_BUILD_TYPE=Release -DPython_EXECUTABLE=$(PYTHON) >/dev/null
	@cmake -S . -B $(BUILD)/sanitized -G Ninja -DCMAKE_BUILD_TYPE=Sanitized -DPython_EXECUTABLE=$(PYTHON) >/dev/null

$(INSTALLED): tools/install-missing
	@PYTHON=$(PYTHON) tools/install-missing
	@mkdir -p $(BUILD) && touch $@
