export const SIDECAR_FILE = ".draft.json";
/** Among the drafts. Holds those that the user did not want, each as "<name>-<when>". */
export const DRAFT_TRASH = ".trash";
export const DRAFT_TTL_MS = 7 * 24 * 3_600_000;

/** Lies beside the SKILL.md of a skill that the agent has proposed. Times are milliseconds since the epoch. */
export interface SkillDraftSidecar {
  action: "create" | "patch";
  triggerReason?: string;
  /** The skill of which a "patch" is a changed version. */
  parentSkill?: string;
  createdAt: number;
  expiresAt: number;
}

/** Asks the user in the chat about a draft. */
export interface SkillProposalNotice {
  type: "skill-proposal";
  /** The draft's name. */
  id: string;
  workspacePath: string;
  description: string;
  reason: string;
}
