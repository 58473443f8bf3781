import { expect, test } from "vitest";
import { uncountedCells } from "./uncountedCells.ts";

test.each([
  { what: "an order below the total", column: [40, 50, "SUM(A1:A2)", 60], missing: [4] },
  { what: "orders between the list and its total", column: [40, 50, 60, "SUM(A1:A2)"], missing: [3] },
  {
    what: "a discount, a deposit and what is left",
    column: [40, 50, "SUM(A1:A2)", "A3*-0.03", -20, "SUM(A3:A5)"],
    missing: [],
  },
  { what: "a remark and a number of its own", column: [40, 50, "SUM(A1:A2)", "days", 30], missing: [] },
])("$what: the total leaves out row $missing", ({ column, missing }) => {
  const cells = column.map((content, row) => {
    const isFormula = typeof content === "string" && content.includes("A");
    const held = isFormula ? { formula: content } : { value: content };
    return { sheet: "Orders", row, column: 0, format: 0, ...held };
  });
  expect(uncountedCells(cells).map(({ row }) => row + 1)).toEqual(missing);
});
