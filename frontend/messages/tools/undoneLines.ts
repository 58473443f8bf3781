import type { ChatToolCall } from "../../../shared/conversation.ts";
import { documentOfScript } from "../../../shared/documentOfScript.ts";
import type { RunTerminationRecord } from "../../../shared/run.ts";
import { format, getI18n } from "../../shell/i18n/language.ts";
import { toolInlineLabel } from "./toolLabels.ts";

/** What a run's calls should have changed and have not, whatever its answers say of it. */
export function undoneLines(
  termination: RunTerminationRecord | undefined,
  calls: readonly ChatToolCall[],
): string[] {
  const undone = calls.filter(({ id }) => termination?.undone?.includes(id));
  const claim = termination?.emptyClaim;
  return [...new Set(undone.map(lineOf)), ...(claim ? [format(getI18n().common.notDone, { claim })] : [])];
}

function lineOf({ name, input }: ChatToolCall): string {
  // The text of a script says nothing to the user.
  const path = typeof input?.command === "string" && documentOfScript(input.command);
  return path ? toolInlineLabel("edit", { path }, "error") : toolInlineLabel(name, input, "error");
}
