/*
 * Turns a successful call of a writing tool into a declaration of the file that it names, and any
 * other call into an empty list.
 */
import { pathIn } from "../../../runtime/tools/paths.ts";
import { normalizeFileEffects } from "../../../shared/fileEffects.ts";
import { isRecord } from "../../../shared/isRecord.ts";
import type { FileEffect } from "../../../shared/run.ts";

const WRITING_TOOLS = ["write", "edit"];

/** Declares the files that the agent runtime's own tools have written. */
class RuntimeNativeFileEffectAdapter {
  fromSuccessfulTool(toolName: string, args: unknown, isError: boolean): FileEffect[] {
    // The arguments are untyped, so they must prove to be a record before a path is sought.
    const path = !isError && WRITING_TOOLS.includes(toolName) && isRecord(args) && pathIn(args);
    if (!path) return [];
    return normalizeFileEffects([{ path, operation: "write", role: "deliverable", source: "declared" }]);
  }
}

export const runtimeNativeFileEffectAdapter = new RuntimeNativeFileEffectAdapter();
