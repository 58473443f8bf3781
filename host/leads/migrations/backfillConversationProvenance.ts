import { readFileSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import type { CachedStatementDatabase } from "../database/CachedStatementDatabase.ts";
import { clean, nullableNumber, nullableText, parseJsonRecord, safeJson } from "../database/values.ts";
import { SearchMetadataExtractor } from "../rules/SearchMetadataExtractor.ts";

type Message = Record<string, unknown>;

/**
 * An old search run knows only the path of its result, which lies in `results` in the folder of a conversation. The
 * message file of that conversation tells which request of the user led to the search.
 */
export function backfillConversationProvenance(db: CachedStatementDatabase): void {
  const runs = db.all<{ task_id: number; tool_name: string; query_json: string | null; path: string }>(
    `SELECT task_id, tool_name, query_json, raw_artifact_path AS path FROM discovery_runs
     WHERE task_id IS NOT NULL AND raw_artifact_path <> '' ORDER BY started_at, id`,
  );
  const metadata = new SearchMetadataExtractor();
  const conversations = new Map<string, Message[] | undefined>();
  for (const run of runs) {
    const folder = dirname(dirname(run.path));
    const messages = conversations.get(folder) ?? readMessages(join(folder, "messages.jsonl"));
    conversations.set(folder, messages);
    const turn = findTurn(messages ?? [], basename(run.path));
    const request = clean(textOf(turn?.question.content));
    if (!turn || !request) continue;
    const { question, answer } = turn;
    const { title, region } = metadata.extract(run.tool_name, parseJsonRecord(run.query_json), request);
    db.run(
      `UPDATE lead_search_tasks SET conversation_id = ifnull(conversation_id, ?), message_id = ifnull(message_id, ?),
         loop_id = ifnull(loop_id, ?), user_request = ?, title = ?, region_label = ifnull(?, region_label),
         updated_at = max(updated_at, ?)
       WHERE id = ?`,
      basename(folder),
      nullableText(question.id),
      nullableText(question.loopId) ?? nullableText(answer.loopId),
      request,
      title,
      region,
      nullableNumber(answer.timestamp) ?? nullableNumber(question.timestamp) ?? 0,
      run.task_id,
    );
  }
}

function readMessages(path: string): Message[] | undefined {
  try {
    // A damaged line becomes a message without a role, which `findTurn` ignores.
    return readFileSync(path, "utf8").split("\n").map(parseJsonRecord);
  } catch {
    return undefined;
  }
}

function findTurn(messages: Message[], fileName: string): { question: Message; answer: Message } | undefined {
  let question: Message | undefined;
  for (const message of messages) {
    if (message.role === "user") question = message;
    if (message.role === "assistant" && safeJson(message.toolCalls).includes(fileName)) {
      return question && { question, answer: message };
    }
  }
  return undefined;
}

/** If a message contains pictures, its text is in a list of blocks. */
function textOf(content: unknown): unknown {
  return Array.isArray(content) ? content.map((block) => block?.text ?? "").join("\n") : content;
}
