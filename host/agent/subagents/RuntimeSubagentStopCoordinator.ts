import { randomUUID } from "node:crypto";
import { SUBAGENT_TOOL } from "../../../runtime/extensions/subagents/createSubagentExtension.ts";
import type { AgentSession } from "../../../runtime/sessions/AgentSession.ts";
import { messageOf } from "../../api/ApiFailure.ts";
import { toolResultText } from "../sessions/toolResultText.ts";

interface SubagentStopSummary {
  requested: string[];
  failures: { runId: string; message: string }[];
}

type Session = Pick<AgentSession, "extensionTool">;

/** Stops a conversation's background runs through the session's own subagent tool, just as the model would. */
export class RuntimeSubagentStopCoordinator {
  async stop(session: Session, runIds: Iterable<string>): Promise<SubagentStopSummary> {
    const ids = [...new Set(runIds)].filter((id) => id.trim());
    const refusals = await Promise.all(ids.map((id) => refusalOf(session, id).catch(messageOf)));
    return {
      requested: ids.filter((_, index) => refusals[index] === undefined),
      failures: ids.flatMap((runId, index) => {
        const message = refusals[index];
        return message === undefined ? [] : { runId, message };
      }),
    };
  }
}

async function refusalOf(session: Session, id: string): Promise<string | undefined> {
  const tool = session.extensionTool(SUBAGENT_TOOL);
  if (!tool) return "The subagent management tool is unavailable";
  const { signal } = new AbortController();
  const result = await tool.execute(`tavo-stop-${randomUUID()}`, { action: "stop", id }, signal, () => {});
  return result.isError ? toolResultText(result) || "The subagent extension refused the stop" : undefined;
}
