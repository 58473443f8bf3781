export const SIDECAR_FILE = ".draft.json";
/** The folder among the drafts with those that the user has rejected, each named "<name>-<when>". */
export const DRAFT_TRASH = ".trash";
export const DRAFT_TTL_MS = 7 * 24 * 3_600_000;

/**
 * Describes a skill that the agent has proposed, in a file beside the draft's SKILL.md. Times are milliseconds since
 * the epoch.
 */
export interface SkillDraftSidecar {
  action: "create" | "patch";
  triggerReason?: string;
  /** For a "patch", the existing skill that the draft changes. */
  parentSkill?: string;
  createdAt: number;
  expiresAt: number;
}

/** A card in the chat that asks the user whether to keep a skill that the agent has drafted. */
export interface SkillProposalNotice {
  type: "skill-proposal";
  /** The name of the draft. */
  id: string;
  workspacePath: string;
  description: string;
  reason: string;
}
