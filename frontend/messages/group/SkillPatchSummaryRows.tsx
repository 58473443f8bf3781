import { Sparkles } from "lucide-react";
import type { ChatToolCall } from "../../../shared/conversation.ts";
import { useI18n } from "../../shell/i18n/language.ts";

const IN_A_SKILL =
  /(?:\.tavo|\.agents|\.memory-engine|\.tavo\/projects\/[^/]+)\/skills\/(?!drafts\/)([^/]+)\//;

function changedSkillOf({ name, input, result, isError, fileEffects }: ChatToolCall): string | undefined {
  if (isError || result === undefined) return undefined;
  if (name === "skill_manage") return input.action === "edit" ? String(input.name) : undefined;
  return IN_A_SKILL.exec(fileEffects?.[0]?.path ?? "")?.[1];
}

/** A row for each skill that the calls of a turn have changed. */
export function SkillPatchSummaryRows({ calls }: { calls: readonly ChatToolCall[] }) {
  const { t, format } = useI18n();
  return [...Map.groupBy(calls, changedSkillOf)].map(
    ([skillName, changes]) =>
      skillName && (
        <p
          key={skillName}
          className="mt-2 flex w-fit max-w-full items-center gap-1.5 rounded-row border border-border px-2.5 py-1 text-list text-secondary"
        >
          <Sparkles size={14} className="shrink-0 text-clay" />
          <span className="truncate">
            {t.toolbox.skillPatchGroupLabel} <b className="font-medium text-primary">{skillName}</b>
          </span>
          <span className="shrink-0 text-muted text-note">
            {format(t.toolbox.skillPatchCount, { count: changes.length })}
          </span>
        </p>
      ),
  );
}
