import type { FastifyInstance } from "fastify";
import * as routes from "../../../shared/api/memory.ts";
import { ifText, recordOf } from "../../../shared/looseValues.ts";
import { MEMORY_CATEGORIES, type MemoryCategory, type MemoryEntry } from "../../../shared/memory.ts";
import { ApiFailure, failingAs } from "../../api/ApiFailure.ts";
import { handle } from "../../api/handle.ts";
import { checkReachable } from "../../storage/checkReachable.ts";
import type { MemoryBrowserService } from "./MemoryBrowserService.ts";
import type { VezudaLearningService } from "./VezudaLearningService.ts";

export function memoryRoutes(
  services: () => Promise<{ browser: MemoryBrowserService; learning: VezudaLearningService }>,
) {
  const browser = async () => (await services()).browser;
  const learning = async () => (await services()).learning;
  return (api: FastifyInstance): void => {
    handle(api, routes.readMemoryDocument, ({ category, workspacePath }) =>
      failingAs("MEMORY_READ_FAILED", async () => {
        await checkReachable(workspacePath);
        return (await browser()).readDocument(memoryDocumentCategory(category), ifText(workspacePath));
      }),
    );
    handle(api, routes.saveMemoryDocument, ({ category, workspacePath, entries, basedOn }) => {
      const write = async () => {
        await checkReachable(workspacePath);
        return (await browser()).writeDocument(
          memoryDocumentCategory(category),
          ifText(workspacePath),
          Array.isArray(entries) ? entries.map(entryOf) : [],
          Array.isArray(basedOn) ? basedOn.map(String) : undefined,
        );
      };
      return failingAs("MEMORY_WRITE_FAILED", write, 400);
    });
    handle(api, routes.listMemoryFiles, async ({ page, pageSize }) => (await browser()).list(page, pageSize));
    handle(api, routes.readMemoryFile, async (query) => {
      const filename = String(query.filename ?? "");
      return { filename, content: await (await browser()).read(filename) };
    });
    handle(api, routes.removeMemoryFile, () => {
      throw new ApiFailure(
        "MEMORY_REMOVE_FAILED",
        "此长期记忆由当前对话管理，请在对话中说明需要遗忘的内容。",
      );
    });
    handle(api, routes.listLessons, async ({ page, pageSize }) => (await learning()).list(page, pageSize));
    handle(api, routes.removeLesson, async ({ id }) => {
      await failingAs("MEMORY_REMOVE_FAILED", async () => (await learning()).remove(String(id)), 400);
      return { removed: true };
    });
  };
}

function memoryDocumentCategory(value: unknown): MemoryCategory {
  const category = MEMORY_CATEGORIES.find((known) => known === value);
  if (!category) throw new ApiFailure("INVALID_CATEGORY", "unsupported memory document category");
  return category;
}

function entryOf(value: unknown): MemoryEntry {
  const { content, created, last, meta } = recordOf(value);
  return { content: String(content ?? ""), created: ifText(created), last: ifText(last), meta: ifText(meta) };
}
