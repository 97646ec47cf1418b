# make demo    a first look at torvex
# make test    every test, of the engine and from Python
# make bench   speeds, as ratios to the same work done otherwise
#
# Each installs what is missing first, where the system's packages can be installed. PYTHON= names another interpreter.

PYTHON ?= /usr/bin/python3
BUILD = build
RUN = PYTHONPATH=$(BUILD) $(PYTHON)
INSTALLED = $(BUILD)/installed-$(subst /,_,$(PYTHON))

.PHONY: demo test bench module configure

demo: module
	$(RUN) examples/demo.py

test: configure
	cmake --build $(BUILD)
	cmake --build $(BUILD)/sanitized --target engine_tests
	$(BUILD)/engine_tests --gtest_brief=1
	$(BUILD)/sanitized/engine_tests --gtest_brief=1
	$(RUN) -m pytest -q -p no:cacheprovider tests/python

bench: module
	cmake --build $(BUILD) --target engine_bench bench_runs
	$(BUILD)/engine_bench; engine=$$?; $(RUN) bench/python/speed.py $(BUILD)/bench_runs.so && exit $$engine

module: configure
	cmake --build $(BUILD) --target torvex

configure: $(INSTALLED)
	@cmake -S . -B $(BUILD) -G Ninja -DCMAKE_BUILD_TYPE=Release -DPYTHON=$(PYTHON) >/dev/null
	@cmake -S . -B $(BUILD)/sanitized -G Ninja -DCMAKE_BUILD_TYPE=Sanitized -DPYTHON=$(PYTHON) >/dev/null

$(INSTALLED): tools/install-missing
	@PYTHON=$(PYTHON) tools/install-missing
	@mkdir -p $(BUILD) && touch $@
