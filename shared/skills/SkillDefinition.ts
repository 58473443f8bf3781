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

/** What the head of a SKILL.md says. Tool lists, model, turns and hooks only travel along: no run acts on them. */
export interface SkillMetadata {
  name: string;
  description: string;
  /** Another name to call it by. */
  command?: string;
  trigger?: string;
  doNotTrigger?: string;
  /** True when absent. */
  userInvocable?: boolean;
  /** Only who names the skill expressly gets it. */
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
  /** The instructions: the file without its head. */
  content: string;
  filePath: string;
  /** With "/" on every system. */
  skillDir: string;
  source?: SkillSource;
}

export interface SkillDiscoveryBatch {
  /** One for each skill folder, in the order of the sources; the first file that can be used counts. */
  groups: { source: SkillSource; files: { path: string; content: string }[] }[];
}
