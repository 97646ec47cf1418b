"""Tells editors and type checkers what torvex has: write_types.py FOLDER_OF_THE_MODULE

All of it comes from what help() shows, and is written anew with each build.
"""

import inspect
import pathlib
import re
import sys
import types

# What the operators of a class give, which have no texts of their own.
OPERATORS = {
    "Indicator": {name: "Indicator" for name in "add radd sub rsub mul rmul truediv rtruediv pow rpow neg abs".split()}
    | {name: "Signal" for name in "lt le gt ge".split()},
    "Signal": {name: "Signal" for name in "and rand or ror xor rxor invert".split()},
}
OF_ALL = {"len": "int", "contains": "bool", "iter": "Iterator", "getitem": "Any"}


def told(text, indent):
    text = (text or "").replace("\\", "\\\\").replace('"""', '\\"\\"\\"')
    return "".join(f"{indent * bool(line)}{line}\n" for line in f'"""{text}"""'.splitlines())


def given(text):
    """The class of what comes back: the last line of a text, where it is known. Any in place of None spares users to ask
    for what they know to be there, and still offers the names of the class."""
    found = re.search(r"^-> (.+)\Z", text or "", re.MULTILINE)
    return re.sub(r"\| None", "| Any", found[1]) if found else "Any"


def parameters(value):
    """As help() shows them. A default tells no class, for many take more than one."""
    shown = str(inspect.signature(value)).replace("Ellipsis", "...")
    return re.sub(r"(\w+)=(?!None|\.)", r"\1: Any = ", shown)


def function(name, value, result=None, indent=""):
    head = f"{indent}def {name}{parameters(value)} -> {result or given(value.__doc__)}:\n"
    return head + told(value.__doc__, indent + "    ")


def member(owner, name, value):
    if given(value.__doc__) == "NoReturn":  # which only tells how it is written here
        return ""
    if isinstance(value, types.GetSetDescriptorType):
        return f"    @property\n    def {name}(self) -> {given(value.__doc__)}:\n" + told(value.__doc__, " " * 8)
    if isinstance(value, staticmethod):
        return "    @staticmethod\n" + function(name, value.__func__, indent="    ")
    if isinstance(value, types.MethodDescriptorType) and not name.startswith("_"):
        return function(name, value, indent="    ")
    operators = OPERATORS.get(owner.__name__, OF_ALL)
    if isinstance(value, types.WrapperDescriptorType) and name.strip("_") in operators:
        return function(name, value, operators[name.strip("_")], "    ")
    return ""


def written(name, value, accounts):
    if isinstance(value, types.ModuleType):
        return f"from . import {name} as {name}\n"
    if not callable(value):
        return f"{name}: {type(value).__name__}\n"
    if not inspect.isclass(value):
        return function(name, value)
    base = "Wallet" if value in accounts else value.__base__.__name__
    body = told(value.__doc__, "    ")
    if value.__text_signature__:
        body += f"    def __init__(self, {parameters(value)[1:]} -> None: ...\n"
    return f"class {name}({base}):\n{body}" + "".join(member(value, *entry) for entry in vars(value).items())


def stub_of(module, accounts):
    entries = "\n".join(written(name, getattr(module, name), accounts) for name in dir(module) if name[0] != "_")
    return f'{told(module.__doc__, "")}\nfrom collections.abc import Iterator\nfrom typing import Any\n\n{entries}'


def main(folder):
    sys.path.insert(0, folder)
    import torvex

    classes = filter(inspect.isclass, vars(torvex).values())
    accounts = {value for value in classes if issubclass(value, torvex.Wallet)} - {torvex.Wallet}
    stubs = pathlib.Path(folder, "torvex-stubs")
    stubs.mkdir(exist_ok=True)
    stubs.joinpath("__init__.pyi").write_text(stub_of(torvex, accounts) + "\n__version__: str\n")
    for name, part in vars(torvex).items():
        if isinstance(part, types.ModuleType):
            stubs.joinpath(f"{name}.pyi").write_text(stub_of(part, accounts))


main(sys.argv[1])
