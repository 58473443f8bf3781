const MOST_NAMED = 20;

/** Tells the agent which formulas have no result yet, because only a spreadsheet program can calculate them. */
export function tellWithoutResult(formulas: readonly string[]): void {
  if (formulas.length === 0) return;
  console.log(`${formulas.length} formulas have no result until Excel or WPS has saved the file:`);
  console.log(formulas.slice(0, MOST_NAMED).join("\n"));
}
