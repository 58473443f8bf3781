import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";

/**
 * Writes a lead file of version 5 into this folder, and the conversation "chat" in which its data were found. Returns
 * the path of the file.
 */
export function writeVersion5File(folder: string, moreSql = ""): string {
  const conversation = join(folder, "chat");
  const messages = [
    { role: "user", id: "m0", content: "你好" },
    { role: "user", id: "m1", content: " 搜索一下美国的采购商 " },
    { role: "assistant", loopId: "loop", timestamp: 150, toolCalls: [{ result: "saved as call-1.txt" }] },
    { role: "assistant", loopId: "loop", timestamp: 250, toolCalls: [{ result: "saved as call-2.txt" }] },
    { role: "user", id: "m2", content: "谢谢" },
  ];
  mkdirSync(conversation);
  writeFileSync(
    join(conversation, "messages.jsonl"),
    ['{"broken', ...messages.map((each) => JSON.stringify(each))].join("\r\n"),
  );

  const path = join(folder, "leads.sqlite");
  const script = readFileSync(join(import.meta.dirname, "version5.sql"), "utf8");
  const file = new DatabaseSync(path);
  file.exec(`BEGIN; ${script.replaceAll("{folder}", conversation.replaceAll("'", "''"))} ${moreSql}; COMMIT`);
  file.close();
  return path;
}
