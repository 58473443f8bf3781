import { LESSON_CATEGORIES } from "../../../shared/memory.ts";
import { makeSchema, text } from "../../loop/inputSchema.ts";
import type { Reach } from "../../loop/Reach.ts";
import { defineTool, type Tool, textResult } from "../../loop/Tool.ts";
import { MEMORY_TARGETS, type Memory, type MemoryTarget } from "./Memory.ts";

const target = {
  type: "string",
  enum: MEMORY_TARGETS,
  description:
    "user: who they are and what they prefer; global: holds everywhere; project: this project alone; lesson: what went wrong and what to do in its place",
} as const;
const knownTarget = { type: "string", enum: MEMORY_TARGETS } as const;
const content = text("The whole entry: brief, standing alone, in the user's language");
const oldText = text("Words that lie in exactly one entry");

const changed = ({ target }: { target: MemoryTarget }): Reach => ({ keeps: `${target} memory` });

/** The tools that change the memory. */
export function memoryTools(memory: Memory): Tool[] {
  return [
    defineTool({
      name: "memory_add",
      description: "Save something to long-term memory, for all later conversations.",
      parameters: makeSchema(
        {
          target,
          content,
          category: { type: "string", enum: LESSON_CATEGORIES, description: "For a lesson" },
        },
        ["target", "content"],
      ),
      reach: changed,
      async execute(_callId, input, signal) {
        const isNew = await memory.add({ ...input, source: "tool" }, signal);
        return textResult(`${isNew ? "Saved to" : "Already in"} the ${input.target} memory.`);
      },
    }),
    defineTool({
      name: "memory_replace",
      description: "Replace one entry of long-term memory.",
      parameters: makeSchema({ target: knownTarget, old_text: oldText, content }, [
        "target",
        "old_text",
        "content",
      ]),
      reach: changed,
      async execute(_callId, input) {
        await memory.replace(input.target, input.old_text, input.content);
        return textResult(`Replaced in the ${input.target} memory.`);
      },
    }),
    defineTool({
      name: "memory_remove",
      description: "Remove one entry from long-term memory.",
      parameters: makeSchema({ target: knownTarget, old_text: oldText }, ["target", "old_text"]),
      reach: changed,
      async execute(_callId, input) {
        await memory.remove(input.target, input.old_text);
        return textResult(`Removed from the ${input.target} memory.`);
      },
    }),
  ];
}
