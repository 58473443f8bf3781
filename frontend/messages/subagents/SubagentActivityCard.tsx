import { useSettingsStore } from "../../settings/settingsStore.ts";
import { contributionsTo } from "../../shell/features/places.ts";
import { useI18n } from "../../shell/i18n/language.ts";
import { useChatScope } from "../chatScope.ts";
import { DisclosureRow } from "../timeline/DisclosureRow.tsx";
import { TimelineIcon } from "../timeline/TimelineIcon.tsx";
import { hasDetails } from "../timeline/ToolCallDetails.tsx";
import { ProjectedRunRow } from "./ProjectedRunRow.tsx";
import {
  getSubagentActivityLabel,
  getSubagentActivityState,
  getSubagentName,
  isAtWork,
  type SubagentActivityItem,
} from "./subagentActivity.ts";
import { useSubagentInspectorStore } from "./subagentInspectorStore.ts";
import { useRunEnds } from "./useRunEnds.ts";

const LOOKS = {
  running: { icon: "busy", word: "stateWorking" },
  delegated: { icon: "busy", word: "stateWorking" },
  blocked: { icon: "waiting", word: "stateBlocked" },
  failed: { icon: "failed", word: "stateFailed" },
  stopped: { icon: "done", word: "stateStopped" },
  completed: { icon: "done", word: "stateCompleted" },
} as const;

interface SubagentActivityCardProps {
  items: readonly SubagentActivityItem[];
}

/**
 * Everything that a turn has delegated: a row for each subagent, or one line if the tool calls have no record of them.
 */
export function SubagentActivityCard({ items }: SubagentActivityCardProps) {
  const { conversationId } = useChatScope();
  const runs = [...new Map(items.flatMap(({ runs = [] }) => runs).map((run) => [run.key, run])).values()];
  // While no tool call is executing, a run marked "running" has lost its event stream, through a crash or a reload. The
  // host is then asked how it ended.
  const isStreamed = items.some(({ isExecuting }) => isExecuting);
  const unreported = runs.filter((run) => (isStreamed ? run.status === "delegated" : isAtWork(run)));
  useRunEnds(conversationId, unreported);
  if (runs.length === 0) return <ActivitySummary items={items} />;
  return runs.map((run) => (
    <ProjectedRunRow
      key={run.key}
      run={run}
      onOpen={() => conversationId && inspect(conversationId, run.key)}
    />
  ));
}

function inspect(conversationId: string, runKey: string): void {
  useSubagentInspectorStore.getState().open({ conversationId, runKey });
  for (const panel of contributionsTo("sidePanel")) void panel.hide();
  useSettingsStore.getState().setRightPanelCollapsed(false);
}

function ActivitySummary({ items }: SubagentActivityCardProps) {
  const texts = useI18n().t.chatExtras.subagent;
  const state = getSubagentActivityState(items);
  const { icon, word } = LOOKS[state];
  const calls = () => items.map((item) => <ActivityDetailRow key={item.id} item={item} />);
  return (
    <DisclosureRow
      icon={<TimelineIcon name={icon} />}
      failed={state === "failed"}
      details={items.some(hasDetails) ? calls : undefined}
    >
      <span className={icon === "busy" ? "shimmer" : undefined}>
        {getSubagentName(items) ?? texts.fallbackName} · {texts[word]}
      </span>
    </DisclosureRow>
  );
}

function ActivityDetailRow({ item }: { item: SubagentActivityItem }) {
  const { t } = useI18n();
  const { input, result, isExecuting } = item;
  const details = () => (
    <div className="tool-details">
      {Object.keys(input).length > 0 && <pre className="max-h-40">{JSON.stringify(input, null, 2)}</pre>}
      {result && <pre className="max-h-48">{result}</pre>}
    </div>
  );
  return (
    <DisclosureRow
      icon={<TimelineIcon name={isExecuting ? "busy" : "experts"} />}
      details={hasDetails(item) ? details : undefined}
    >
      {getSubagentActivityLabel(item, t.chatExtras.subagent)}
    </DisclosureRow>
  );
}
