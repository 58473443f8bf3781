// For the agent's own scripts: "$TAVO_NODE" "$TAVO_FILL_FORM" SOURCE TARGET fills in a PDF form. The fields' values
// come as JSON on standard input. Without TARGET, it lists the fields.
import { readFile } from "node:fs/promises";
import { json } from "node:stream/consumers";
import { describeForm, type FormValues, fillForm } from "./fillForm.ts";
import { placeFile } from "./placeFile.ts";
import { runAsCommand } from "./runAsCommand.ts";

await runAsCommand(async (source = "", target) => {
  const bytes = await readFile(source);
  if (target) await placeFile(target, await fillForm(bytes, (await json(process.stdin)) as FormValues));
  console.log(target ?? (await describeForm(bytes)).join("\n"));
});
