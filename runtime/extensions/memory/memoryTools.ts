import { LESSON_CATEGORIES } from "../../../shared/memory.ts";
import { reachesNothing } from "../../loop/Reach.ts";
import { type Tool, textResult } from "../../loop/Tool.ts";
import { type Addition, MEMORY_TARGETS, type Memory, type MemoryTarget } from "./Memory.ts";

const target = {
  type: "string",
  enum: MEMORY_TARGETS,
  description:
    "user: who they are and what they prefer; global: holds everywhere; project: this project alone; lesson: what went wrong and what to do in its place",
};
const knownTarget = { type: "string", enum: MEMORY_TARGETS };
const content = {
  type: "string",
  description: "The whole entry: brief, standing alone, in the user's language",
};
const oldText = { type: "string", description: "Words that lie in exactly one entry" };

// Made once: their checks are compiled for each schema object.
const addParameters = {
  type: "object",
  properties: {
    target,
    content,
    category: { type: "string", enum: LESSON_CATEGORIES, description: "For a lesson" },
  },
  required: ["target", "content"],
};
const replaceParameters = {
  type: "object",
  properties: { target: knownTarget, old_text: oldText, content },
  required: ["target", "old_text", "content"],
};
const removeParameters = {
  type: "object",
  properties: { target: knownTarget, old_text: oldText },
  required: ["target", "old_text"],
};

interface Change {
  target: MemoryTarget;
  old_text: string;
  content: string;
}

/** The tools that change the memory. */
export function memoryTools(memory: Memory): Tool[] {
  return [
    {
      name: "memory_add",
      description: "Save something to long-term memory, for all later conversations.",
      parameters: addParameters,
      reach: reachesNothing,
      async execute(_callId, input: Omit<Addition, "source">, signal) {
        const isNew = await memory.add({ ...input, source: "tool" }, signal);
        return textResult(`${isNew ? "Saved to" : "Already in"} the ${input.target} memory.`);
      },
    },
    {
      name: "memory_replace",
      description: "Replace one entry of long-term memory.",
      parameters: replaceParameters,
      reach: reachesNothing,
      async execute(_callId, input: Change) {
        await memory.replace(input.target, input.old_text, input.content);
        return textResult(`Replaced in the ${input.target} memory.`);
      },
    },
    {
      name: "memory_remove",
      description: "Remove one entry from long-term memory.",
      parameters: removeParameters,
      reach: reachesNothing,
      async execute(_callId, input: Omit<Change, "content">) {
        await memory.remove(input.target, input.old_text);
        return textResult(`Removed from the ${input.target} memory.`);
      },
    },
  ];
}
