/** Where a skill lies. Of two skills with one name, that of the earlier source counts. */
export type SkillSource =
  | "project"
  | "project-standard"
  | "workspace-auto"
  | "draft"
  | "user"
  | "standard"
  | "procedural"
  | "builtin";

export interface SkillHookEntry {
  matcher: string;
  hooks: { type: "command"; command: string }[];
}

export type SkillHooks = Partial<Record<"PreToolUse" | "PostToolUse", SkillHookEntry[]>>;

/**
 * What the front matter of a SKILL.md says. Tool lists, model, turns and hooks are only stored: no run acts on them.
 */
export interface SkillMetadata {
  name: string;
  description: string;
  /** Another name by which the user can call the skill. */
  command?: string;
  trigger?: string;
  doNotTrigger?: string;
  /** True when absent. */
  userInvocable?: boolean;
  /** The agent doesn't take the skill by itself, but only when somebody names it. */
  disableAutoInvoke?: boolean;
  argumentHint?: string;
  allowedTools?: string[];
  blockedTools?: string[];
  requiredTools?: string[];
  model?: string;
  maxTurns?: number;
  context?: "inline" | "fork";
  tags?: string[];
  chain?: string[];
  agent?: string;
  preloadSkills?: string[];
  hooks?: SkillHooks;
  license?: string;
  compatibility?: string;
  metadata?: Record<string, string>;
}

export interface SkillDefinition extends SkillMetadata {
  /** The skill's instructions: the text of the file behind its front matter. */
  content: string;
  filePath: string;
  /** The skill's folder, with "/" on every system. */
  skillDir: string;
  source?: SkillSource;
}

export interface SkillDiscoveryBatch {
  /**
   * One group for each skill folder, in the order of their sources. Its files are alternatives: the first one that can
   * be used counts.
   */
  groups: { source: SkillSource; files: { path: string; content: string }[] }[];
}
