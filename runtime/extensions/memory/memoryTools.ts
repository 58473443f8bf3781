import { LESSON_CATEGORIES } from "../../../shared/memory.ts";
import { makeSchema, text } from "../../loop/inputSchema.ts";
import type { Reach } from "../../loop/Reach.ts";
import { defineTool, type Tool, textResult } from "../../loop/Tool.ts";
import { MEMORY_TARGETS, type Memory } from "./Memory.ts";
import { entriesLike } from "./searchTools.ts";

const target = {
  type: "string",
  enum: MEMORY_TARGETS,
  description:
    "user: who they are and what they prefer; global: holds everywhere; project: this project alone; lesson: what went wrong and what to do in its place",
} as const;
const knownTarget = { type: "string", enum: MEMORY_TARGETS } as const;
const content = text("The whole entry: brief, standing alone, in the user's language");
const oldText = text("Words that lie in exactly one entry");

const teaching = (text: string, isChange?: boolean): Reach => ({
  teaches: { kind: "memory", text, isChange },
});

/** The tools that change the memory. */
export function memoryTools(memory: Memory, noteOn = async (_entry: string) => ""): Tool[] {
  return [
    defineTool({
      name: "memory_add",
      description: "Save to long-term memory, for all later conversations with the user.",
      parameters: makeSchema(
        {
          target,
          content,
          category: { type: "string", enum: LESSON_CATEGORIES, description: "For a lesson" },
        },
        ["target", "content"],
      ),
      reach: ({ content }) => teaching(content),
      async execute(_callId, input, signal) {
        const alike = await entriesLike(memory, input.content);
        const isNew = await memory.add({ ...input, source: "tool" }, signal);
        if (!isNew) return textResult(`Already in the ${input.target} memory.`);
        const others = ["These entries stay, too. Remove what no longer holds:", ...alike].join("\n");
        const saved = `Saved this one entry to the ${input.target} memory.${alike.length > 0 ? ` ${others}` : ""}`;
        return textResult([saved, await noteOn(input.content)].filter(Boolean).join("\n"));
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
      reach: ({ content }) => teaching(content),
      async execute(_callId, input) {
        const before = await memory.replace(input.target, input.old_text, input.content);
        const replaced = `Replaced in the ${input.target} memory. If anything that still holds is missing now, put it back:\n${before}`;
        return textResult([replaced, await noteOn(input.content)].filter(Boolean).join("\n"));
      },
    }),
    defineTool({
      name: "memory_remove",
      description: "Remove one entry from long-term memory.",
      parameters: makeSchema({ target: knownTarget, old_text: oldText }, ["target", "old_text"]),
      reach: ({ old_text }) => teaching(old_text, true),
      async execute(_callId, input) {
        await memory.remove(input.target, input.old_text);
        return textResult(`Removed from the ${input.target} memory.`);
      },
    }),
  ];
}
