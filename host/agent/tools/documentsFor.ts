import { skillFor } from "../../../runtime/tools/documentSkills.ts";
import type { TextOf } from "../../../runtime/tools/readTool.ts";
import type { BackendToolContext } from "./BackendToolSpec.ts";

/**
 * What the tool `read` shows of documents. The user's own runs read texts as they stand, or could not change them;
 * strangers change none.
 */
export function documentsFor({ rights, textOf }: BackendToolContext): TextOf {
  return async (file) =>
    skillFor(file) || !rights.hearsMemory ? textOf(file, { hasAddresses: true }) : undefined;
}
