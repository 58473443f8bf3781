import { isRecord } from "../../../shared/isRecord.ts";

const TIERS = ["L1", "L2", "L3"] as const;
const SOURCES = ["behavior", "self_evolving", "scheduler", "im", "agent", "core"] as const;

/**
 * How urgent a notice is. L1 is always shown at once. L2 may have to wait in the inbox. L3 only raises the number on
 * the program's icon.
 */
export type NoticeTier = (typeof TIERS)[number];

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;

/** For each type of notice, how urgent it is (`tier`), and how many milliseconds it may wait in the inbox (`ttl`). */
export const NOTICE_DEFAULTS = {
  meeting_prep: { tier: "L1", ttl: 15 * MINUTE },
  permission_request: { tier: "L1", ttl: 0 },
  user_input_needed: { tier: "L1", ttl: 0 },
  agent_error: { tier: "L1", ttl: 6 * HOUR },
  schedule_fired: { tier: "L1", ttl: HOUR },
  task_complete: { tier: "L1", ttl: 6 * HOUR },
  skill_proposal_offer: { tier: "L2", ttl: 24 * HOUR },
  skill_draft_ready: { tier: "L2", ttl: 24 * HOUR },
  skill_patch: { tier: "L2", ttl: 24 * HOUR },
  stuck_detection: { tier: "L2", ttl: 30 * MINUTE },
  im_inbound: { tier: "L2", ttl: 0 },
  update_available: { tier: "L2", ttl: 7 * 24 * HOUR },
  context_resume: { tier: "L3", ttl: 10 * MINUTE },
  deep_focus_enter: { tier: "L3", ttl: 10 * MINUTE },
  deep_focus_exit: { tier: "L3", ttl: 10 * MINUTE },
} as const satisfies Record<string, { tier: NoticeTier; ttl: number }>;

export type NoticeType = keyof typeof NOTICE_DEFAULTS;

/** Tells the user that something needs his attention, for instance that a task is complete. */
export interface Notice {
  id: string;
  type: NoticeType;
  tier: NoticeTier;
  source: (typeof SOURCES)[number];
  payload: Record<string, unknown>;
  /** Notices with equal keys are the same announcement. */
  dedupKey: string;
  createdAt: number;
  ttl?: number;
}

export function isNotice(value: unknown): value is Notice {
  if (!isRecord(value)) return false;
  const isText = (member: unknown) => typeof member === "string" && member !== "";
  const isTime = (member: unknown) => Number.isInteger(member) && (member as number) >= 0;
  return (
    isText(value.id) &&
    Object.hasOwn(NOTICE_DEFAULTS, String(value.type)) &&
    TIERS.some((tier) => tier === value.tier) &&
    SOURCES.some((source) => source === value.source) &&
    isRecord(value.payload) &&
    isText(value.dedupKey) &&
    isTime(value.createdAt) &&
    (value.ttl === undefined || isTime(value.ttl))
  );
}

/** Returns a member of the notice's payload; undefined unless it is a text that isn't empty. */
export function payloadText({ payload }: Notice, name: string): string | undefined {
  const value = payload[name];
  return typeof value === "string" && value !== "" ? value : undefined;
}
