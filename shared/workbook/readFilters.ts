import { type Area, parseArea } from "./references.ts";
import { childOf, childrenOf, isOn, type XmlElement } from "./xml.ts";

/** The buttons over a list, and what is chosen with them. */
export interface ListFilter extends Area {
  /** Only the columns by which rows are hidden. */
  columns: FilteredColumn[];
}

export interface FilteredColumn {
  column: number;
  /** The texts that stay. */
  texts?: string[];
  keepsBlanks?: boolean;
  /** One or two; both have to hold, or one of them. */
  conditions?: { operator: string; value: string }[];
  needsBoth?: boolean;
}

/** Of a worksheet or a table. A choice by colour, by rank or by parts of a date has neither texts nor conditions. */
export function readFilter(owner: XmlElement): ListFilter | undefined {
  const filter = childOf(owner, "autoFilter");
  const area = parseArea(filter?.attributes.ref ?? "");
  if (!area) return undefined;
  // Without a choice an entry only says how the button looks.
  const chosen = childrenOf(filter, "filterColumn").filter(({ children }) => children.length > 0);
  return { ...area, columns: chosen.map((entry) => readColumn(entry, area.left)) };
}

function readColumn(entry: XmlElement, left: number): FilteredColumn {
  const column = left + Number(entry.attributes.colId);
  const [filters, custom] = [childOf(entry, "filters"), childOf(entry, "customFilters")];
  if (filters && !childOf(filters, "dateGroupItem"))
    return {
      column,
      texts: childrenOf(filters, "filter").map(({ attributes }) => attributes.val ?? ""),
      keepsBlanks: isOn(filters.attributes.blank),
    };
  if (!custom) return { column };
  const conditions = childrenOf(custom, "customFilter").map(({ attributes }) => ({
    operator: attributes.operator ?? "equal",
    value: attributes.val ?? "",
  }));
  return { column, conditions, needsBoth: isOn(custom.attributes.and) };
}
