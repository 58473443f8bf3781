import type { ChatUserMessage } from "./conversation.ts";
import type { RunOrigin } from "./RunOrigin.ts";
import type { PermissionMode } from "./run.ts";

/** What a run may do. Whoever decides something about a run asks this, never who began it. */
export interface RunRights {
  /** Without them the model answers from the messages alone. */
  hasTools: boolean;
  /** What becomes of a call that needs the user's word: he is asked, nobody can be, or he wants no questions. */
  word: "asked" | "refused" | "given";
  /** Nobody looks on: model and user may take longer to answer. */
  isUnattended: boolean;
  /** Also to those whom the user has not named, without his word. */
  mailsAnybody: boolean;
  /** To those whom its message names. */
  mailsNamed: boolean;
  /** What changes the user's knowledge, customers, settings or files for later needs no word of his. */
  keeps: boolean;
  /** Memory, skills, experts, tasks and tools may change by it without his word. */
  learns: boolean;
  /** Also those that the user has switched off: calling one switches it on. */
  callsAnySkill: boolean;
  /** Its message is the user's own: whom it names, he has named, and the memory learns from it. */
  speaksForUser: boolean;
  /** Whoever gets the answer may know what the user has said elsewhere. */
  hearsMemory: boolean;
  /** Others get the answer in the user's name: it promises and confirms nothing by itself. */
  answersForUser: boolean;
  /** The answer is read in the program's window, with its sources, files and drawings; elsewhere as text alone. */
  isShown: boolean;
}

const USER: RunRights = {
  hasTools: true,
  word: "asked",
  isUnattended: false,
  mailsAnybody: false,
  mailsNamed: true,
  keeps: true,
  learns: true,
  callsAnySkill: true,
  speaksForUser: true,
  hearsMemory: true,
  answersForUser: false,
  isShown: true,
};
const UNASKED: Partial<RunRights> = { word: "given", mailsAnybody: true };
const UNATTENDED: Partial<RunRights> = { word: "refused", isUnattended: true, isShown: false };
const FROM_ANYBODY: Partial<RunRights> = {
  keeps: false,
  learns: false,
  callsAnySkill: false,
  speaksForUser: false,
};
const STRANGER: RunRights = { ...USER, ...FROM_ANYBODY, ...UNATTENDED, hearsMemory: false };

/** The mode is the user's, for what he begins himself. */
export function rightsOf(origin: RunOrigin = { kind: "user" }, mode: PermissionMode = "smart"): RunRights {
  switch (origin.kind) {
    case "user":
      return mode === "autonomous" ? { ...USER, ...UNASKED } : USER;
    case "editor":
      return { ...USER, isShown: false };
    case "task": {
      // It reads what strangers write, day after day, and nobody looks on.
      const { mailsFound: mailsAnybody, mailsNobody = false } = origin;
      const rights = { ...USER, ...UNATTENDED, learns: false, mailsAnybody, mailsNamed: !mailsNobody };
      return origin.author === "user" ? rights : { ...rights, ...FROM_ANYBODY };
    }
    case "channel": {
      const rights = { ...USER, ...UNATTENDED };
      // Whoever else is there could answer in his place.
      if (origin.speaker === "owner") return origin.isInGroup ? rights : { ...rights, word: "asked" };
      return origin.speaker === "known"
        ? { ...rights, callsAnySkill: false, answersForUser: true }
        : { ...STRANGER, answersForUser: true };
    }
    case "screen":
      return { ...USER, ...FROM_ANYBODY, word: "refused", isShown: false };
    case "visitor":
      return STRANGER;
    case "others":
      return { ...USER, ...FROM_ANYBODY };
    case "campaign":
      return { ...USER, ...UNASKED, callsAnySkill: false, speaksForUser: false };
    case "asker":
      return { ...STRANGER, hasTools: false };
  }
}

/** Of a stored message. Older versions wrote two flags. */
export function originOf({ origin, isFromOthers, isFromStranger }: ChatUserMessage): RunOrigin | undefined {
  return origin ?? (isFromOthers || isFromStranger ? { kind: "others" } : undefined);
}
