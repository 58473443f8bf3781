// For the agent's own scripts: "$TAVO_NODE" "$TAVO_CHANGE_TEXTS" SOURCE TARGET replaces texts in a Word document or
// presentation. The changes come as JSON on standard input.
import { readFile } from "node:fs/promises";
import { text } from "node:stream/consumers";
import { changeTexts, type TextChanges } from "./changeTexts.ts";
import { placeFile } from "./placeFile.ts";
import { runAsCommand } from "./runAsCommand.ts";

await runAsCommand(async (source, target) => {
  if (!source || !target) throw new Error("Name the document, and the file that it becomes");
  // Models copy tabs from the output of `read` into the JSON. Within a JSON string a tab is not allowed, so it is
  // escaped here.
  const changes = JSON.parse((await text(process.stdin)).replace(/(?<=\S.*)\t/g, "\\t")) as TextChanges;
  const { bytes, lines } = await changeTexts(await readFile(source), changes);
  await placeFile(target, bytes);
  console.log([target, ...lines].join("\n"));
});
