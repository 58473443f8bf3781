import { skillFor } from "../../../runtime/tools/documentSkills.ts";
import type { TextOf } from "../../../runtime/tools/readTool.ts";
import { SerialQueue } from "../../storage/SerialQueue.ts";
import type { BackendToolContext } from "./BackendToolSpec.ts";

/**
 * Documents are read one after another, because a large one can take a gigabyte of memory. There are two queues, so
 * that the user does not wait for documents that strangers have sent.
 */
const [forUser, forStrangers] = [new SerialQueue(), new SerialQueue()];

/**
 * How the tool `read` gets the text of documents. In the user's own runs, plain text files are read as they are,
 * because the agent may change them. Strangers' runs change nothing.
 */
export function documentsFor({ rights, textOf }: BackendToolContext): TextOf {
  const turns = rights.hearsMemory ? forUser : forStrangers;
  return async (file) => {
    const skill = skillFor(file);
    if (!skill && rights.hearsMemory) return undefined;
    try {
      return await turns.run(() => textOf(file, { isForAgent: true }));
    } catch (error) {
      // Strangers' runs have no skills, so the error message must not name one.
      if (!rights.hearsMemory) throw error;
      throw new Error(`${(error as Error).message}. See the skill "${skill}"`);
    }
  };
}
