import { readStates, stateOf } from "../../../runtime/tools/documentStates.ts";
import { contentsOf } from "../../../runtime/tools/followCommand.ts";

const COST =
  /\b(?:cost(?:s|e|o)?|marg(?:in|ine|e|en)|profit|mark-?up|(?:purchas\w+|buying|floor) price|EK|EK-?preis|Einkaufspreis|Einstandspreis|Selbstkosten)\b|成本|毛利|利润|进价|采购价|底价|最低价/i;
const LONGEST = 40;
const FIGURE = /^(?:=|[\d.,]+\s?%?$)/;

/** Under which whoever gets these tables reads what the user pays and earns, as far as their words tell. */
export async function costHeadingsIn(files: string[]): Promise<string[]> {
  const contents = await contentsOf(files);
  await readStates(contents);
  const rows = Object.values(contents).flatMap((hash) => [...(stateOf(hash)?.rows?.values() ?? [])]);
  const isOfHeadings = (cells: string[]) =>
    cells.filter((cell) => cell.trim()).length > 2 && !cells.some((cell) => FIGURE.test(cell));
  const headings = rows.filter(isOfHeadings).flat();
  return [...new Set(headings.filter((cell) => cell.length <= LONGEST && COST.test(cell)))];
}
