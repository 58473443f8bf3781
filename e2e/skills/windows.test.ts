/*
 * Has a scripted model create, change and read a Word document through the agent's tools on
 * Windows, with names and text outside ASCII.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { ChatClient } from "../support/ChatClient.ts";
import { ModelServer } from "../support/modelServer/ModelServer.ts";
import { hostPlatform, TestHost } from "../support/TestHost.ts";
import { turnOf } from "../tools/support/toolCalls.ts";
import { scriptsOf } from "./support/scriptsOf.ts";

let model: ModelServer;
let host: TestHost;

beforeAll(async () => {
  model = await ModelServer.start();
  host = await TestHost.start();
});
afterAll(async () => {
  await host?.dispose();
  await model?.stop();
});

/**
 * The quoted END keeps the shell from expanding anything in the script.
 */
const writeTemplate = `"$TAVO_NODE" "$TAVO_SCRIPT" <<'END'
import { Document, Packer, Paragraph } from "docx";
import { writeFileSync } from "node:fs";
const children = ["Lumo GmbH", "Müller & Söhne, 宁波"].map((text) => new Paragraph(text));
writeFileSync("发票模板.docx", await Packer.toBuffer(new Document({ sections: [{ children }] })));
END`;

test.runIf(hostPlatform === "win32")(
  "on Windows the agent writes Word documents and reads them",
  async () => {
    const [, change = ""] = scriptsOf("docx");
    // The calls build on each other: the template, the skill's second bash example, then the file
    // it wrote. The replacement shortens that example from its first comma at a line's end to its
    // last closing brace.
    const results = await turnOf(
      new ChatClient(host, model),
      model,
      ["bash", { command: writeTemplate }],
      ["bash", { command: change.replace(/,\n.*\}/s, "}") }],
      ["read", { path: "发票-Arte.docx" }],
    );
    // "Lumo GmbH" has become "Arte SRL", and the second paragraph is untouched.
    expect(results.map(({ text }) => text)).toEqual([
      "(no output)",
      expect.stringContaining("Arte SRL"),
      "Arte SRL\nMüller & Söhne, 宁波",
    ]);
  },
);
