import { basename } from "node:path";
import { runAside } from "../../../runtime/aside/runAside.ts";

const LIMIT = { ms: 10_000, message: "Reading the attached workbook took too long" };

/** What readers of these files can bring to light again. Nothing of a file that can't be read. */
export async function hiddenCellsIn(files: readonly string[]): Promise<string> {
  const workbooks = files.filter((file) => /\.xls[xm]$/i.test(file));
  const found = workbooks.map(async (file) => {
    const script = new URL("./hiddenCellsWorker.ts", import.meta.url);
    const places = await runAside<string>(script, file, { limit: LIMIT }).catch(() => "");
    return places ? [`${basename(file)}: ${places}`] : [];
  });
  return (await Promise.all(found)).flat().join("; ");
}
