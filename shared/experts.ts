/** An expert agent after normalisation: older spellings of its members have been read into these. */
export interface ExpertPackage {
  expertId: string;
  name: string;
  description: string;
  /** An expert without one can neither answer a conversation nor be delegated to. */
  systemPrompt: string;
  guidelines: string[];
  skills: string[];
  toolConfiguration: { preferredTools: string[]; disabledTools: string[] };
  /** An image address or an emoji. */
  avatar?: string;
  category?: string;
  samplePrompts?: string[];
  displayNames?: Record<string, string>;
  aliases?: string[];
  model?: string;
  maxTurns?: number;
  /** "__builtin__" for experts of the account's list. */
  filePath?: string;
}
