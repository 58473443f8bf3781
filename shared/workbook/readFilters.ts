import { type Area, parseArea } from "./references.ts";
import { childOf, childrenOf, isOn, type XmlElement } from "./xml.ts";

/** A filter over a list, and what is chosen in it. */
export interface ListFilter extends Area {
  /** The columns by which rows are hidden. Other columns of the list are left out. */
  columns: FilteredColumn[];
}

export interface FilteredColumn {
  column: number;
  /** Only rows with one of these texts stay visible. */
  texts?: string[];
  keepsBlanks?: boolean;
  /** One condition or two. With two, `needsBoth` says whether a row must meet both. */
  conditions?: { operator: string; value: string }[];
  needsBoth?: boolean;
}

/**
 * Reads the filter of a worksheet or a table. A column that is filtered by colour, by rank or by parts of a date gets
 * neither texts nor conditions.
 */
export function readFilter(owner: XmlElement): ListFilter | undefined {
  const filter = childOf(owner, "autoFilter");
  const area = parseArea(filter?.attributes.ref ?? "");
  if (!area) return undefined;
  // An entry without children hides no rows. It only says how the filter's button looks.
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
