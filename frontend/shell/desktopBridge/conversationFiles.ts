import * as api from "../../../shared/api/conversations.ts";
import type {
  ChatFileAttachment,
  ChatImageAttachment,
  OutputCaptureInput,
  OutputResolveInput,
} from "../../../shared/conversationFiles.ts";
import { callRoute } from "../api/localApi.ts";

/** A dozen photos are tens of megabytes, which takes a slow or busy computer longer than other calls are given. */
const storing = { timeoutMs: 5 * 60_000 };

export const resolveConversationOutputs = (items: OutputResolveInput[]) =>
  callRoute(api.resolveConversationOutputs, { items });

export const readConversationOutputImage = (item: OutputResolveInput) =>
  callRoute(api.readConversationOutputImage, { item });

export const captureConversationOutputs = (conversationId: string, items: OutputCaptureInput[]) =>
  callRoute(api.captureConversationOutputs, { conversationId, items });

export const materializeConversationImages = (conversationId: string, images: ChatImageAttachment[]) =>
  callRoute(api.materializeConversationImages, { conversationId, images }, storing);

export const hydrateConversationImages = (conversationId: string, paths: string[]) =>
  callRoute(api.hydrateConversationImages, { conversationId, paths });

export const materializeConversationFiles = (conversationId: string, files: ChatFileAttachment[]) =>
  callRoute(api.materializeConversationFiles, { conversationId, files }, storing);

export const findAttachmentOrigin = (conversationId: string, name: string) =>
  callRoute(api.findAttachmentOrigin, { conversationId, name });
