import { normalizeFileEffects } from "../../../shared/fileEffects.ts";
import { isRecord } from "../../../shared/isRecord.ts";
import type { FileEffect } from "../../../shared/run.ts";

const WRITING_TOOLS = ["write", "edit"];

/** Declares the files that the agent runtime's own tools have written. */
class RuntimeNativeFileEffectAdapter {
  fromSuccessfulTool(toolName: string, args: unknown, isError: boolean): FileEffect[] {
    const path = !isError && WRITING_TOOLS.includes(toolName) && this.pathFrom(args);
    if (!path) return [];
    return normalizeFileEffects([{ path, operation: "write", role: "deliverable", source: "declared" }]);
  }

  pathFrom(args: unknown): string | undefined {
    if (!isRecord(args)) return undefined;
    const paths = [args.path, args.file_path, args.filePath];
    return paths.find((path) => typeof path === "string" && path.trim()) as string | undefined;
  }
}

export const runtimeNativeFileEffectAdapter = new RuntimeNativeFileEffectAdapter();
