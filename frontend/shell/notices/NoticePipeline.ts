import type { CommandName } from "../../../shared/api/commands.ts";
import type { NoticeAuditEntry, NoticeInboxEntry } from "../../../shared/api/notices.ts";
import { invoke } from "../api/invoke.ts";
import { isNotice, NOTICE_DEFAULTS, type Notice } from "./Notice.ts";
import {
  defaultContext,
  filter,
  type NoticeChannel,
  type NoticeDecision,
  type NoticeGateContext,
  type NoticeTarget,
  route,
  silentTargets,
} from "./noticeRules.ts";

const DEDUP_WINDOW_MS = 2 * 3_600_000;
const L2_QUOTA = 3;
const L2_WINDOW_MS = 3_600_000;
const DEFAULT_DRAIN_CAP = 20;

export type PublishNoticeInput = Pick<Notice, "type" | "source" | "payload" | "dedupKey"> &
  Partial<Pick<Notice, "tier" | "ttl">>;
type ChannelHandler = (notice: Notice, target: NoticeTarget) => unknown;
type Command = (name: CommandName, args: Record<string, unknown>) => Promise<unknown>;

/**
 * Decides for each notice whether it is shown now, later or never, and where. The host stores the waiting notices (the
 * inbox) and a record of all decisions (the audit).
 */
export class NoticePipeline {
  readonly #command: Command;
  readonly #handlers = new Map<NoticeChannel, Set<ChannelHandler>>();
  /** For each `dedupKey` the time from which a notice with that key may be published again. */
  readonly #published = new Map<string, number>();
  /**
   * The ids of the notices that were shown from the inbox. The host learns only afterwards that a notice was shown, so
   * two calls of `drainInbox` at the same time get the same ones.
   */
  readonly #drained = new Set<string>();
  #l2Deliveries: number[] = [];
  #contextProvider = defaultContext;

  constructor(command: Command = invoke) {
    this.#command = command;
  }

  setContextProvider(provider: (now: number) => NoticeGateContext): void {
    this.#contextProvider = provider;
  }

  registerChannel(channel: NoticeChannel, handler: ChannelHandler): () => void {
    const handlers = this.#handlers.get(channel) ?? new Set();
    this.#handlers.set(channel, handlers.add(handler));
    return () => void handlers.delete(handler);
  }

  /**
   * Publishes a notice and returns its id. Returns undefined, and does nothing, if one with the same `dedupKey` was
   * published a short while ago.
   */
  publish(input: PublishNoticeInput): string | undefined {
    const now = Date.now();
    if (now < (this.#published.get(input.dedupKey) ?? 0)) return undefined;
    const defaults = NOTICE_DEFAULTS[input.type];
    const notice = {
      ...input,
      id: generateNoticeId(now),
      tier: input.tier ?? defaults?.tier,
      ttl: input.ttl ?? defaults?.ttl,
      createdAt: now,
    };
    if (!isNotice(notice)) throw new Error(`Invalid notice: ${JSON.stringify(input)}`);
    this.#published.set(notice.dedupKey, now + DEDUP_WINDOW_MS);
    this.processNotice(notice);
    return notice.id;
  }

  processNotice(given: Notice): { decision: NoticeDecision; targets: NoticeTarget[] } {
    const now = given.createdAt;
    const context = this.#contextProvider(now);
    this.#l2Deliveries = this.#l2Deliveries.filter((moment) => moment >= now - L2_WINDOW_MS);
    const decision = filter(given, context, this.#l2Deliveries.length < L2_QUOTA);
    const notice = decision.action === "degrade_tier" ? { ...given, tier: decision.to } : given;
    let targets: NoticeTarget[] = [];
    if (decision.action === "queue_inbox") {
      this.#queueToInbox(notice);
      targets = silentTargets(notice);
    } else if (decision.action !== "drop") {
      if (notice.tier === "L2") this.#l2Deliveries.push(now);
      targets = route(notice, context);
    }
    this.#dispatchTargets(notice, targets);
    this.#recordAudit(notice, decision, targets);
    return { decision, targets };
  }

  /**
   * Shows the notices that have waited in the inbox. The rules that made them wait are not applied again. Returns how
   * many were shown.
   */
  async drainInbox(context: NoticeGateContext): Promise<number> {
    const pending = await this.#command("notice_inbox_pending", { now: Date.now() }).catch((error) =>
      console.warn("[notice:inbox] notice_inbox_pending failed:", error),
    );
    let delivered = 0;
    for (const entry of Array.isArray(pending) ? (pending as NoticeInboxEntry[]) : []) {
      if (delivered === DEFAULT_DRAIN_CAP) break;
      const notice = entry.expires_at >= context.now && readNotice(entry);
      if (!notice || this.#drained.has(notice.id)) continue;
      this.#drained.add(notice.id);
      this.#dispatchTargets(notice, route(notice, context));
      this.#tell("inbox", "notice_inbox_mark_delivered", { noticeId: notice.id }, "mark delivered");
      delivered++;
    }
    return delivered;
  }

  #dispatchTargets(notice: Notice, targets: NoticeTarget[]): void {
    for (const target of targets) {
      const report = (how: string) => (error: unknown) =>
        console.error(`[notice] channel:${target.channel} handler ${how}:`, error);
      for (const handler of [...(this.#handlers.get(target.channel) ?? [])]) {
        try {
          Promise.resolve(handler(notice, target)).catch(report("rejected"));
        } catch (error) {
          report("threw")(error);
        }
      }
    }
  }

  #queueToInbox(notice: Notice): void {
    const entry: NoticeInboxEntry = {
      notice_id: notice.id,
      notice_json: JSON.stringify(notice),
      tier: notice.tier,
      queued_at: notice.createdAt,
      expires_at: notice.createdAt + (notice.ttl ?? NOTICE_DEFAULTS[notice.type].ttl),
    };
    this.#tell("inbox", "notice_inbox_insert", { entry }, "queue");
  }

  #recordAudit(notice: Notice, decision: NoticeDecision, targets: NoticeTarget[]): void {
    const entry: NoticeAuditEntry = {
      notice_id: notice.id,
      type: notice.type,
      tier: notice.tier,
      source: notice.source,
      decision: decision.action,
      reason: decision.action === "allow" ? null : decision.reason,
      delivered_to: targets.map(({ channel }) => channel),
      timestamp: notice.createdAt,
    };
    this.#tell("audit", "notice_audit_insert", { entry }, "insert");
  }

  /** Reports to the host without waiting for it. A failure is only logged, and keeps no notice from being shown. */
  #tell(area: "audit" | "inbox", command: CommandName, args: Record<string, unknown>, what: string): void {
    this.#command(command, args).catch((error) => {
      for (const subject of [command, what]) console.warn(`[notice:${area}] ${subject} failed:`, error);
    });
  }
}

function generateNoticeId(now: number): string {
  return `ntc_${now.toString(36)}${Math.random().toString(36).slice(2, 8)}`;
}

function readNotice({ notice_json }: NoticeInboxEntry): Notice | undefined {
  try {
    const notice: unknown = JSON.parse(notice_json);
    return isNotice(notice) ? notice : undefined;
  } catch {
    return undefined;
  }
}

export const noticePipeline = new NoticePipeline();
