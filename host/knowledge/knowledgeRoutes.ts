import type { FastifyInstance } from "fastify";
import * as routes from "../../shared/api/knowledge.ts";
import { recordOf } from "../../shared/looseValues.ts";
import { handle } from "../api/handle.ts";
import type { WikiService } from "./WikiService.ts";

const done = { ok: true } as const;

export function knowledgeRoutes(wiki: () => Promise<WikiService>) {
  const pages = async () => (await wiki()).compatibility();
  const vault = async () => (await wiki()).vault();

  return (api: FastifyInstance): void => {
    handle(api, routes.listKnowledge, async () => (await pages()).list());
    handle(api, routes.readKnowledgeDocument, async ({ path }) => (await pages()).read(text(path)));
    handle(api, routes.readKnowledgeGraph, async () => (await pages()).graph());
    handle(api, routes.lintKnowledge, async () => (await pages()).lint());
    handle(api, routes.searchKnowledge, async ({ query, maxResults }) => {
      return (await pages()).search(text(query), Number(maxResults) || undefined);
    });
    handle(api, routes.createKnowledgeCategory, async ({ path }) => {
      await (await pages()).createCategory(text(path));
      return done;
    });
    handle(api, routes.createKnowledgeDocument, async ({ path, content }) => {
      return (await pages()).createDocument(text(path), typeof content === "string" ? content : undefined);
    });
    handle(api, routes.saveKnowledgeDocument, async ({ path, content }) => {
      await (await pages()).saveDocument(text(path), text(content));
      return done;
    });
    handle(api, routes.deleteKnowledgeDocuments, async ({ paths }) => {
      // Imported documents wait in a queue until the agent works them into other pages. Deleted ones must not wait
      // there any more.
      await (await wiki()).markProcessed(texts(paths));
      return (await vault()).deletePages(texts(paths));
    });
    handle(api, routes.importKnowledgeFiles, async ({ category, files }) => {
      const sent = (Array.isArray(files) ? files : [])
        .map(recordOf)
        .map(({ filename, base64 }) => ({ filename: text(filename), base64: text(base64) }));
      return (await wiki()).importFiles(text(category) || undefined, sent);
    });
    handle(api, routes.markKnowledgeProcessed, async ({ paths }) => {
      await (await wiki()).markProcessed(texts(paths));
      return done;
    });

    handle(api, routes.readWikiStatus, async () => (await vault()).status());
    handle(api, routes.scaffoldWiki, async ({ categories }) => (await wiki()).scaffold(texts(categories)));
    handle(api, routes.queryWiki, async ({ query, maxResults }) => {
      return (await vault()).query(text(query), Number(maxResults) || undefined);
    });
    handle(api, routes.readWikiPage, async ({ path }) => (await vault()).read(text(path)));
    handle(api, routes.postWikiCapture, async (input) => {
      return (await vault()).queue.enqueue({
        title: text(input.title),
        body: text(input.body),
        captureKind: text(input.captureKind),
        evidence: text(input.evidence),
        suggestedAction: text(input.suggestedAction) || undefined,
        suggestedPages: texts(input.suggestedPages),
        attachments: texts(input.attachments),
      });
    });
    handle(api, routes.runWikiDoctor, async () => (await wiki()).doctor());
    handle(api, routes.migrateWiki, async ({ apply }) => {
      return apply === true ? (await wiki()).migrate() : (await wiki()).migrationPlan();
    });
  };
}

function text(value: unknown): string {
  return String(value || "");
}

function texts(value: unknown): string[] {
  return Array.isArray(value) ? value.map(String) : [];
}
