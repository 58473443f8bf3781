export interface SkillMetadata {
  name: string;
  description: string;
  /** Another name to call it by. */
  command?: string;
  /** True when absent. */
  userInvocable?: boolean;
  /** Only who names the skill expressly gets it. */
  disableAutoInvoke?: boolean;
}

export interface SkillDefinition extends SkillMetadata {
  content: string;
  filePath?: string;
  skillDir?: string;
  trigger?: string;
  doNotTrigger?: string;
  allowedTools?: string[];
  requiredTools?: string[];
  maxTurns?: number;
}

/** The skills that the page has loaded. */
export interface SkillLibrary {
  /** Loads what the run's folder adds. */
  prepareForRun(workspacePath: string | null): Promise<void>;
  /** Without drafts. */
  getAvailableSkills(): readonly SkillMetadata[];
  getSkill(name: string): SkillDefinition | undefined;
  substituteVariables(
    content: string,
    args: string,
    skillDir: string | undefined,
    conversationId: string,
  ): string;
}
