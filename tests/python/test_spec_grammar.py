"""The language of strategy documents as editors and validators see it."""

import json

import jsonschema
import pytest
import torvex as t


def tag(name):
    return next(tag for tag in t.spec_grammar()["tags"] if tag["name"] == name)


def field(name, key):
    return next(field for field in tag(name)["forms"][0]["fields"] if field["name"] == key)


def test_the_grammar_describes_every_tag():
    grammar = t.spec_grammar()
    assert list(grammar) == ["schema_version", "tags"] and grammar["schema_version"] == 7
    tags = grammar["tags"]
    names = [tag["name"] for tag in tags]
    assert len(set(names)) == len(names) and (names[0], names[-1]) == ("close", "annually")
    assert list(tags[0]) == sorted(tags[0]) and tags[0]["group"] == "node"
    assert all(tag["doc"] and tag["category"] for tag in tags)
    assert {tag["output"] for tag in tags if tag["group"] == "node"} == {"scalar", "bool", "any", "book", "candle", "atom", "time"}

    fields = [field for tag in tags for form in tag["forms"] for field in form["fields"]]
    assert all(field["doc"] and not (field["required"] and field["default"]) for field in fields)
    defaults = {(field["type"], *{key: type(value) for key, value in field["default"].items()}.popitem())
                for field in fields if field["default"]}  # fmt: skip
    assert defaults == {("node", "expr", str), ("selection", "expr", str), ("positive_uint", "literal", int),
                        ("number", "literal", float)}  # fmt: skip
    assert [tag["name"] for tag in tags if tag["host_affecting"]] == ["import"]


def test_numbers_stay_whole_or_real():
    assert json.dumps(field("rsi", "period")["default"]) == '{"literal": 14}'
    assert json.dumps(field("bb_upper", "k")["default"]) == '{"literal": 2.0}'


def test_places_say_what_they_take():
    assert field("ema", "source")["node_output"] == ["scalar"]
    assert field("match", "cases")["node_output"] == ["scalar"]
    assert field("unstable", "source")["node_output"] == []
    assert "node_output" not in field("equity", "source")
    bare, keyed = tag("changed")["forms"]
    assert bare["payload_output"] == keyed["fields"][0]["node_output"] == ["bool", "scalar"]
    assert t.slot_demands("!ema") == {"source": ["scalar"]}
    assert list(t.slot_demands("resample")) == ["source", "inner"]
    assert t.slot_demands("nonsense") == {} == t.slot_demands("peak")
    assert t.slot_demand("unstable", "source") == [] and t.slot_demand("ema", "period") is None


def test_tags_are_listed_by_group():
    groups = t.spec_tags()
    assert list(groups) == ["node", "selection", "universe", "weighting", "document"]
    assert {"close", "ema", "daily"} < set(groups["node"]) and groups["universe"] == ["all_of", "any_of"]


EXPRESSIONS = {
    True: ["close", {"close": None}, {"close": {}}, "entry", {"entry": {}}, 3, True, [], [1, 2.5], "param",
           {"ema": {"period": 10}}, {"ema": {"period": {"param": "N"}, "source": "high"}}, {"all": []},
           {"changed": "close"}, {"changed": {"source": "close"}}, {"value": "bull"}, {"equal_weight": 4}, "daily",
           {"match": {"on": 1, "cases": [{"when": "a", "value": 2}], "default": 0}},
           {"sharpe": {"strategy": {"any": "thing"}, "period": 5, "bars_per_year": 252}}],
    False: ["ema", {"ema": None}, {"ema": {"period": 0}}, {"ema": {"period": 3, "length": 1}}, {"entry": 3}, None, ["a"],
            {"close": {}, "open": {}}, "BTCUSDT", {"pick": {"symbol": 5}}, {"value": {"param": "X"}}],
}  # fmt: skip

DOCUMENTS = {
    True: [{}, {"buy_and_hold": {}}, {"root": "BTC", "long": {"enter": "never"}}, {"left": "A", "right": {"pick": {}}},
           {"selection": {"top_bottom": {"longs": 1, "shorts": 0}}, "score": "close", "sizing": 1},
           {"universe": {"all_of": ["A"]}, "meta": [1]},
           {"children": [{"strategy": {"root": "A"}}], "weights": {"fixed": [0.5, 0.5]}},
           {"children": [{"strategy": {"root": "A"}}], "weights": "equal_weight"}],
    False: [3, {"buy_and_hold": {}, "root": "A"}, {"long": {}}, {"universe": ["A"]}, {"root": "A", "universe": None},
            {"selection": "everything", "score": 1}, {"children": []}, {"children": [{"strategy": {}}]},
            {"children": [{"strategy": {"root": "A"}}], "weights": {"fixed": ["a"]}}],
}  # fmt: skip


@pytest.mark.parametrize("schema, samples", [(t.spec_json_schema(), EXPRESSIONS), (t.spec_document_json_schema(), DOCUMENTS)])
def test_schemas_tell_right_from_wrong(schema, samples):
    jsonschema.Draft202012Validator.check_schema(schema)
    validator = jsonschema.Draft202012Validator(schema)
    for expected, values in samples.items():
        assert [value for value in values if validator.is_valid(value) is not expected] == []


def test_schemas_show_defaults():
    node = t.spec_json_schema()["$defs"]["node"]["oneOf"]
    ema = next(one for one in node if "ema" in one.get("properties", {}))["properties"]["ema"]
    assert ema["properties"]["source"]["default"] == "close" and ema["required"] == ["period"]
    root = t.spec_document_json_schema()["$defs"]["single"]["properties"]["root"]
    assert root["default"]["pick"]["symbol"] == {"param": {"key": "SYMBOL", "default": None, "type": "symbol"}}
