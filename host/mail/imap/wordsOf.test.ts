import { expect, test } from "vitest";
import { wordsOf } from "./wordsOf.ts";

test.each([
  "<td><p><s><span style='color:red'>50 Lamp A</span></s></p></td>",
  "<td><strike>50 Lamp A</strike></td>",
  '<td><span style="color: red; text-decoration: line-through">50 Lamp A</span></td>',
  '<td style="padding:2px 3px;text-decoration:line-through">50 Lamp A</td>',
])("what a customer has struck out of his order, or hidden, does not look ordered: %s", async (struck) => {
  const text = `50 Lamp A\n20 Lamp B\n\n${"Kind regards. ".repeat(50)}`;
  const hidden = '<tr height=0 style="display:none"><td>90 Lamp C</td></tr>';
  // As Excel writes each cell of a table.
  const ordered = '<td style="text-decoration:none;text-line-through:none"><p>20 Lamp B</p></td>';
  const html = `<table><tr>${struck}</tr>${hidden}<tr>${ordered}</tr></table>`;
  expect(await wordsOf({ text, html }, { onlyShown: true })).toMatch(/^~~50 Lamp A~~\s+20 Lamp B\s*$/);
});
