import { Tooltip as Primitive } from "radix-ui";
import { useEffect } from "react";
import type { SessionUsageSnapshot } from "../../../shared/api/conversations.ts";
import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { classNames } from "../../shell/classNames.ts";
import { useI18n } from "../../shell/i18n/language.ts";
import { Button } from "../../shell/ui/Button.tsx";
import { TooltipContent } from "../../shell/ui/Tooltip.tsx";
import { useSessionUsageStore } from "./sessionUsageStore.ts";
import { cacheHitRate, contextLabel, formatTokens, getContextColor } from "./usageFigures.ts";

const RECONCILE_INTERVAL_MS = 15_000;
const RING_SIZE = 17;
const RING_RADIUS = 6.25;
const RING_CIRCUMFERENCE = 2 * Math.PI * RING_RADIUS;
const circle = { cx: RING_SIZE / 2, cy: RING_SIZE / 2, r: RING_RADIUS, strokeWidth: 2.25 };

/** A ring that shows how full the model's context is. Its tooltip lists how many tokens the conversation has used. */
export function ContextIndicator({ conversationId }: { conversationId: string }) {
  const { t, format } = useI18n();
  const texts = t.chatExtras.context;
  const snapshot = useSessionUsage(conversationId);
  const context = snapshot?.context ?? null;
  const percent = context?.percent ?? null;
  const share = Math.min(Math.max(percent ?? 0, 0), 100) / 100;
  const color = getContextColor(percent);
  return (
    <Primitive.Root delayDuration={300}>
      <Primitive.Trigger asChild>
        <Button
          variant="ghost"
          size="icon-xs"
          className="self-center"
          aria-label={
            context ? format(texts.tooltip, { value: contextLabel(context) }) : texts.tooltipUnknown
          }
          // By default a press on the button would close the tooltip.
          onPointerDown={(event) => event.preventDefault()}
          onClick={(event) => event.preventDefault()}
        >
          <svg
            aria-hidden
            width={RING_SIZE}
            height={RING_SIZE}
            fill="none"
            className="-rotate-90"
            style={{ stroke: color }}
          >
            <circle {...circle} opacity={0.25} />
            {percent !== null && (
              <circle
                {...circle}
                strokeDasharray={RING_CIRCUMFERENCE}
                strokeDashoffset={RING_CIRCUMFERENCE * (1 - share)}
                className="transition-[stroke-dashoffset] duration-300"
              />
            )}
          </svg>
        </Button>
      </Primitive.Trigger>
      <TooltipContent
        side="top"
        align="end"
        sideOffset={8}
        className="w-70 space-y-1.5 rounded-card border border-border bg-card p-3 text-secondary shadow-menu"
      >
        <TokenLines snapshot={snapshot} />
        <hr className="border-border" />
        <UsageLine label={texts.label} value={contextLabel(context)} />
        <div className="h-1 overflow-hidden rounded-full bg-hover">
          <div className="h-full" style={{ width: `${share * 100}%`, background: color }} />
        </div>
        <UsageLine label={texts.cacheHitRate} value={snapshot ? cacheHitRate(snapshot.tokens) : undefined} />
      </TooltipContent>
    </Primitive.Root>
  );
}

function TokenLines({ snapshot }: { snapshot: SessionUsageSnapshot | null }) {
  const texts = useI18n().t.chatExtras.context;
  const line = (kind: keyof SessionUsageSnapshot["tokens"]) => (
    <UsageLine
      label={texts[kind]}
      value={snapshot ? formatTokens(snapshot.tokens[kind]) : undefined}
      emphasized={kind === "total"}
    />
  );
  return (
    <>
      {line("input")}
      {line("output")}
      {snapshot && snapshot.tokens.cacheRead > 0 && line("cacheRead")}
      {snapshot && snapshot.tokens.cacheWrite > 0 && line("cacheWrite")}
      <hr className="border-border" />
      {line("total")}
      {snapshot && snapshot.cost > 0 && (
        <UsageLine label={texts.cost} value={`$${snapshot.cost.toFixed(4)}`} />
      )}
    </>
  );
}

function UsageLine({
  label,
  value = "—",
  emphasized,
}: {
  label: string;
  value?: string;
  emphasized?: boolean;
}) {
  return (
    <p className={classNames("flex justify-between gap-4", emphasized && "font-medium text-primary")}>
      <span>{label}</span>
      <span className="tabular-nums">{value}</span>
    </p>
  );
}

/** Keeps the conversation's snapshot fresh while it is shown. */
function useSessionUsage(conversationId: string): SessionUsageSnapshot | null {
  const refresh = useSessionUsageStore((store) => store.refresh);
  useEffect(() => {
    void refresh(conversationId);
    const timer = setInterval(() => void refresh(conversationId), RECONCILE_INTERVAL_MS);
    const stopWatching = useChatStore.subscribe(({ agentStatus }, before) => {
      if (agentStatus === "idle" && before.agentStatus !== "idle") void refresh(conversationId);
    });
    return () => {
      clearInterval(timer);
      stopWatching();
    };
  }, [conversationId, refresh]);
  return useSessionUsageStore(({ snapshots }) => snapshots[conversationId] ?? null);
}
