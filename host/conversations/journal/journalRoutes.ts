import type { FastifyInstance } from "fastify";
import * as conversationApi from "../../../shared/api/conversations.ts";
import type { ConversationContextState, ConversationJournalEvent } from "../../../shared/conversation.ts";
import { isRecord } from "../../../shared/isRecord.ts";
import { ApiFailure, failingAs } from "../../api/ApiFailure.ts";
import { handle } from "../../api/handle.ts";
import type { ConversationIndexService } from "./ConversationIndexService.ts";
import type { ConversationJournalService } from "./ConversationJournalService.ts";
import { RefusedEventError } from "./journalEvents.ts";

export function journalRoutes(index: ConversationIndexService, journal: ConversationJournalService) {
  return (api: FastifyInstance): void => {
    handle(api, conversationApi.listConversations, () => {
      return failingAs("CONVERSATION_READ_ERROR", () => index.list());
    });
    handle(api, conversationApi.replaceConversationIndex, ({ entries }) => {
      check(isRecord(entries), "entries must be an object");
      return failingAs("CONVERSATION_INDEX_WRITE_ERROR", () => index.replace(entries));
    });
    handle(api, conversationApi.changeConversationIndex, ({ entries, removed }) => {
      check(isRecord(entries), "entries must be an object");
      check(Array.isArray(removed), "removed must be an array");
      return failingAs("CONVERSATION_INDEX_WRITE_ERROR", async () => {
        await index.merge(entries, removed);
        return { ok: true as const };
      });
    });

    handle(api, conversationApi.commitConversationEvents, ({ conversationId, events }) => {
      check(Array.isArray(events), "events must be an array");
      return failingAs("CONVERSATION_WRITE_ERROR", () =>
        journal
          .commit(conversationId as string, events as ConversationJournalEvent[])
          .catch(nameRefusedEvent),
      );
    });
    handle(api, conversationApi.readConversationMessagePage, ({ conversationId, beforeOffset, maxTurns }) => {
      const end = optionalNumber(beforeOffset);
      check(end === undefined || end >= 0, "beforeOffset must be a non-negative number");
      const turns = optionalNumber(maxTurns);
      check(turns === undefined || turns > 0, "maxTurns must be a positive number");
      return failingAs("CONVERSATION_READ_ERROR", () => journal.page(conversationId as string, end, turns));
    });
    handle(api, conversationApi.readAllConversationMessages, ({ conversationId }) => {
      return failingAs("CONVERSATION_READ_ERROR", () => journal.load(conversationId as string));
    });
    handle(api, conversationApi.removeConversationJournal, ({ conversationId, workspacePath }) => {
      check(["undefined", "string"].includes(typeof workspacePath), "workspacePath must be a string");
      return failingAs("CONVERSATION_DELETE_ERROR", async () => {
        await journal.remove(conversationId as string, workspacePath as string | undefined);
        return { ok: true as const };
      });
    });

    handle(api, conversationApi.readConversationContext, ({ conversationId }) => {
      return failingAs("CONVERSATION_READ_ERROR", () => journal.readContext(conversationId as string));
    });
    handle(api, conversationApi.writeConversationContext, ({ conversationId, context }) => {
      check(isRecord(context), "context must be an object");
      return failingAs("CONVERSATION_CONTEXT_WRITE_ERROR", () =>
        journal.writeContext(conversationId as string, context as unknown as ConversationContextState),
      );
    });
  };
}

function check(isSound: boolean, message: string): asserts isSound {
  if (!isSound) throw new ApiFailure("INVALID_PARAMS", message);
}

/** NaN for a value that is no finite number. It fails the range checks of the routes, so the request is refused. */
function optionalNumber(text: unknown): number | undefined {
  if (text === undefined) return undefined;
  const number = Number(text);
  return Number.isFinite(number) ? number : Number.NaN;
}

/** Tells the page which event was refused, so that it can leave that one out and store the others. */
function nameRefusedEvent(error: unknown): never {
  if (!(error instanceof RefusedEventError)) throw error;
  const details: conversationApi.RefusedEvent = { eventIndex: error.eventIndex };
  throw new ApiFailure("CONVERSATION_WRITE_ERROR", error.message, 500, details);
}
