import type { Worksheet } from "./readWorkbook.ts";
import { cellsIn, parseArea } from "./references.ts";
import { childOf, childrenOf } from "./xml.ts";

/** A link may cover a whole column. Only this many of its cells can be clicked. */
const MOST_LINKED_CELLS = 1000;

interface CellLink {
  /** A web address or, for a place in the same workbook, "#" and the name of the place. */
  link: string;
  tooltip?: string;
}

/** The links of a sheet's cells. The keys are a cell's row and column, such as "4_2". */
export function readHyperlinks({ root, relationships }: Worksheet): Record<string, CellLink> {
  const links: Record<string, CellLink> = {};
  const targets = new Map(relationships.map(({ id, target }) => [id, target]));
  for (const { attributes } of childrenOf(childOf(root, "hyperlinks"), "hyperlink")) {
    const { ref = "", id = "", location, tooltip } = attributes;
    const link = (targets.get(id) ?? "") + (location ? `#${location}` : "");
    const area = parseArea(ref);
    if (!link || !area) continue;
    let count = 0;
    for (const { row, column } of cellsIn(area)) {
      if (++count > MOST_LINKED_CELLS) break;
      links[`${row}_${column}`] = { link, ...(tooltip && { tooltip }) };
    }
  }
  return links;
}
