"""Score tables of any origin, and the records that behave as tuples."""

import math

import pytest
from helpers import raises
from torvex import ScoreTable


def test_a_table_tells_who_agrees():
    cells = [[[row + member - 1, row + member + 1] for member in (0, 10, 30)] for row in (1, 2, 6)]
    table = ScoreTable.from_cells(cells)
    assert repr(table) == "ScoreTable(rows=3, members=3, populated=9, observations=18)"
    fit = table.decompose()
    table.push(0, 0, 1e9)  # too late
    assert repr(fit) == "PanelDecomposition(disagreement=0.000, cells=9, rows=3, members=3)"
    assert fit.summary.verdict == "the members agree — pooling is buying variance reduction"
    assert fit.summary.disagreement == 0 and fit.summary.balanced and fit.summary.parameter_matters
    assert [max(range(3), key=[row[member] for row in fit.shrunk].__getitem__) for member in range(3)] == [2, 2, 2]
    assert fit.member_effects == pytest.approx([-40 / 3, -10 / 3, 50 / 3])
    effective, correlation, members, pairs = fit.selection_breadth
    assert (effective, correlation, members, pairs) == (1.0, 1.0, 3, 3)


def test_a_table_without_repetition():
    fit = ScoreTable.from_cells([[[1], [2]], [[3], [5]], [[4], [4]]]).decompose()
    assert repr(fit) == "PanelDecomposition(disagreement=None, cells=6, rows=3, members=2)"
    assert fit.shrunk is fit.selection_breadth is None
    assert repr(fit.summary) == (
        "PanelShrinkage(disagreement=None, support=0.00, cells=6, parameter_matters=True, "
        'verdict="not estimable without replication")'
    )


def test_cells():
    table = ScoreTable(2, members=3)
    table.extend(1, 2, [1.0, 2.0, math.nan, math.inf])
    table.push(5, 0, 1.0)
    assert table.cell(1, 2) == [1.0, 2.0] and table.cell_mean(1, 2) == 1.5
    assert table.cell(5, 0) == [] and table.cell_mean(5, 0) is None
    assert (table.populated, table.observations, table.replicated_cells) == (1, 2, 1)
    assert table.decompose() is None and ScoreTable.from_cells([]).decompose() is None
    with raises(ValueError, "ScoreTable.from_cells: row 1 has 1 members but row 0 has 2"):
        ScoreTable.from_cells([[[], []], [[]]])
    with pytest.raises(OverflowError):
        table.push(-1, 0, 1.0)


@pytest.mark.parametrize("shape", [(2**40, 2**40), (2**63, 2), (2**36, 1), (0, 2**62)])
def test_a_table_that_nothing_can_hold(shape):
    with pytest.raises(MemoryError):
        ScoreTable(*shape)


def test_records_are_tuples_where_it_counts():
    breadth = ScoreTable.from_cells([[[r * m, r * m + 1] for m in (1, 2)] for r in (1, 3, 2)]).decompose().selection_breadth
    assert tuple(breadth) == breadth and breadth == tuple(breadth) and hash(breadth) == hash(tuple(breadth))
    assert len(breadth) == 4 and breadth[0] == breadth.effective and breadth[-1] == breadth.pairs and breadth[1:3]
    assert repr(breadth) == "PanelBreadth(effective=1.0000, mean_correlation=1.0000, members=2, pairs=1)"
    with pytest.raises(TypeError):
        breadth < breadth
    with pytest.raises(IndexError):
        breadth[4]
