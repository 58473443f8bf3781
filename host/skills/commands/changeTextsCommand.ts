// For the agent's own scripts: "$TAVO_NODE" "$TAVO_CHANGE_TEXTS" SOURCE TARGET, with the changes as JSON on standard input.
import { readFile } from "node:fs/promises";
import { text } from "node:stream/consumers";
import { changeTexts, type TextChanges } from "./changeTexts.ts";
import { placeFile } from "./placeFile.ts";
import { runAsCommand } from "./runAsCommand.ts";

await runAsCommand(async (source, target) => {
  if (!source || !target) throw new Error("Name the document, and the file that it becomes");
  // Models copy the tabs that `read` shows, and JSON has none in its texts.
  const changes = JSON.parse((await text(process.stdin)).replace(/(?<=\S.*)\t/g, "\\t")) as TextChanges;
  const { bytes, lines } = await changeTexts(await readFile(source), changes);
  await placeFile(target, bytes);
  console.log([target, ...lines].join("\n"));
});
