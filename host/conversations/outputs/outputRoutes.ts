import type { FastifyInstance } from "fastify";
import * as conversationApi from "../../../shared/api/conversations.ts";
import type {
  ChatFileAttachment,
  ChatImageAttachment,
  OutputCaptureInput,
  OutputResolveInput,
} from "../../../shared/conversationFiles.ts";
import { recordOf } from "../../../shared/looseValues.ts";
import { ApiFailure, failingAs } from "../../api/ApiFailure.ts";
import { handle } from "../../api/handle.ts";
import type { ConversationAttachmentService } from "./ConversationAttachmentService.ts";
import type { ConversationOutputResolver } from "./ConversationOutputResolver.ts";
import type { ConversationOutputSnapshotService } from "./ConversationOutputSnapshotService.ts";

interface OutputServices {
  resolver: ConversationOutputResolver;
  snapshots: ConversationOutputSnapshotService;
  attachments: ConversationAttachmentService;
}

export function outputRoutes({ resolver, snapshots, attachments }: OutputServices) {
  return (api: FastifyInstance): void => {
    handle(api, conversationApi.resolveConversationOutputs, (input) => {
      const items = list(input.items, "items").map(referenceOf);
      return failingAs("CONVERSATION_OUTPUT_RESOLVE_ERROR", async () => ({
        results: await resolver.resolveMany(items),
      }));
    });
    handle(api, conversationApi.readConversationOutputImage, (input) => {
      const item = referenceOf(input.item);
      if (item.originalPath === "") throw new ApiFailure("INVALID_PARAMS", "item.originalPath is required");
      return failingAs("CONVERSATION_OUTPUT_READ_ERROR", () => resolver.readImage(item));
    });
    handle(api, conversationApi.captureConversationOutputs, (input) => {
      const items = list<OutputCaptureInput>(input.items, "items");
      return failingAs("CONVERSATION_OUTPUT_CAPTURE_ERROR", async () => ({
        entries: await snapshots.captureMany(input.conversationId as string, items),
      }));
    });
    handle(api, conversationApi.installSharedOutputs, ({ conversationId, items }) => {
      const shared = typeof items === "object" && items !== null ? Object.values(items) : [];
      return failingAs("CONVERSATION_OUTPUT_INSTALL_ERROR", () =>
        snapshots.installShared(conversationId as string, shared),
      );
    });

    handle(api, conversationApi.materializeConversationImages, (input) => {
      const images = list<ChatImageAttachment>(input.images, "images");
      return failingAs("CONVERSATION_ATTACHMENT_WRITE_ERROR", async () => ({
        images: await attachments.materialize(input.conversationId as string, images),
      }));
    });
    handle(api, conversationApi.hydrateConversationImages, (input) => {
      const paths = list(input.paths, "paths").map(String);
      return failingAs("CONVERSATION_ATTACHMENT_READ_ERROR", async () => ({
        images: await attachments.hydrate(input.conversationId as string, paths),
      }));
    });
    handle(api, conversationApi.materializeConversationFiles, (input) => {
      const files = list<ChatFileAttachment>(input.files, "files");
      return failingAs("CONVERSATION_FILE_WRITE_ERROR", async () => ({
        files: await attachments.materializeFiles(input.conversationId as string, files),
      }));
    });
    handle(api, conversationApi.findAttachmentOrigin, async ({ conversationId, name }) => ({
      path: await attachments.origins.find(String(conversationId), String(name)),
    }));
  };
}

/** Only checks that the value is an array. The services check its items. */
function list<Item>(value: unknown, name: string): Item[] {
  if (!Array.isArray(value)) throw new ApiFailure("INVALID_PARAMS", `${name} must be an array`);
  return value;
}

function referenceOf(item: unknown): OutputResolveInput {
  const { conversationId, originalPath, workspacePath } = recordOf(item);
  return {
    ...(typeof conversationId === "string" && { conversationId }),
    originalPath: typeof originalPath === "string" ? originalPath : "",
    workspacePath: typeof workspacePath === "string" ? workspacePath : null,
  };
}
