import { skillFor } from "../../../runtime/tools/documentSkills.ts";
import type { TextOf } from "../../../runtime/tools/readTool.ts";
import { SerialQueue } from "../../storage/SerialQueue.ts";
import type { BackendToolContext } from "./BackendToolSpec.ts";

/** One document after another: a large one takes a gigabyte of memory. The user does not wait for what strangers send. */
const [forUser, forStrangers] = [new SerialQueue(), new SerialQueue()];

/**
 * What the tool `read` shows of documents. The user's own runs read texts as they stand, or could not change them;
 * strangers change none.
 */
export function documentsFor({ rights, textOf }: BackendToolContext): TextOf {
  const turns = rights.hearsMemory ? forUser : forStrangers;
  return async (file) => {
    const skill = skillFor(file);
    if (!skill && rights.hearsMemory) return undefined;
    try {
      return await turns.run(() => textOf(file, { isForAgent: true }));
    } catch (error) {
      // Strangers' runs have none.
      if (!rights.hearsMemory) throw error;
      throw new Error(`${(error as Error).message}. See the skill "${skill}"`);
    }
  };
}
