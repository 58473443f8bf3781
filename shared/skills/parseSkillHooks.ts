import { isRecord } from "../isRecord.ts";
import { givenText, recordsIn } from "../looseValues.ts";
import type { SkillHookEntry, SkillHooks } from "./SkillDefinition.ts";

/**
 * Reads a skill's hooks from a nested object. `SkillMetadataReader` reads only one level, so a skill from the disk
 * never has any.
 */
export function parseSkillHooks(value: unknown): SkillHooks | undefined {
  if (!isRecord(value)) return undefined;
  const hooks: SkillHooks = {};
  for (const phase of ["PreToolUse", "PostToolUse"] as const) {
    if (Array.isArray(value[phase])) hooks[phase] = recordsIn(value[phase]).map(entryOf);
  }
  return Object.keys(hooks).length > 0 ? hooks : undefined;
}

function entryOf({ matcher, hooks }: Record<string, unknown>): SkillHookEntry {
  return {
    matcher: givenText(matcher) ?? "*",
    hooks: recordsIn(hooks).map(({ command }) => ({ type: "command", command: givenText(command) ?? "" })),
  };
}
