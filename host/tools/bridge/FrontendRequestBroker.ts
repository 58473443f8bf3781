import { randomUUID } from "node:crypto";
import type {
  BridgeRequest,
  ChannelPushRequest,
  ChannelPushResult,
  RuntimeToolRequest,
  RuntimeToolResult,
} from "../../../shared/runEvents.ts";
import {
  type BackendChatEvent,
  type EmitBackendChatEvent,
  identityOf,
  type RunIdentity,
} from "../../agent/contract/BackendChatEvent.ts";

/**
 * Must be longer than the page itself waits for a chat platform: for its confirmation of a message, and for its
 * recovery after an outage.
 */
const PUSH_TIMEOUT_MS = 180_000;
const HEALTH_TIMEOUT_MS = 15_000;

/** Must be longer than a test of an MCP server can take, which may wait until the user has signed in. */
const MCP_SERVER_TIMEOUT_MS = 330_000;

interface BrokerRules<Request> {
  idPrefix: string;
  cancelledMessage: string;
  timeoutMessage: string;
  timeoutOf(request: Request): number;
  eventOf(run: RunIdentity, bridgeRequest: BridgeRequest<Request>): BackendChatEvent;
}

/** Sends a tool's request to the page, as an event of the run, and waits until the page posts its answer. */
class FrontendRequestBroker<Request, Result> {
  readonly #rules: BrokerRules<Request>;
  readonly #pending = new Map<string, (result: Result) => void>();

  constructor(rules: BrokerRules<Request>) {
    this.#rules = rules;
  }

  async request(
    request: Request,
    run: RunIdentity,
    emit: EmitBackendChatEvent,
    signal?: AbortSignal,
  ): Promise<Result> {
    const { idPrefix, cancelledMessage, timeoutMessage, timeoutOf, eventOf } = this.#rules;
    if (signal?.aborted) throw new Error(cancelledMessage);
    const requestId = idPrefix + randomUUID();
    const { promise, resolve, reject } = Promise.withResolvers<Result>();
    const cancel = () => reject(new Error(cancelledMessage));
    const timer = setTimeout(() => reject(new Error(timeoutMessage)), timeoutOf(request));
    signal?.addEventListener("abort", cancel);
    this.#pending.set(requestId, resolve);
    try {
      emit(eventOf(identityOf(run), { requestId, request }));
      return await promise;
    } finally {
      this.#pending.delete(requestId);
      clearTimeout(timer);
      signal?.removeEventListener("abort", cancel);
    }
  }

  /** Returns false if the request has ended already or never existed. */
  resolve(requestId: string, result: Result): boolean {
    this.#pending.get(requestId)?.(result);
    return this.#pending.delete(requestId);
  }
}

export class ChannelPushBroker extends FrontendRequestBroker<ChannelPushRequest, ChannelPushResult> {
  constructor() {
    super({
      idPrefix: "channel-push-",
      cancelledMessage: "渠道消息推送已取消",
      timeoutMessage: "渠道消息推送超时，请确认 TavoAgent 前端仍在运行",
      timeoutOf: () => PUSH_TIMEOUT_MS,
      eventOf: (run, bridgeRequest) => ({ ...run, type: "channel_push_request", bridgeRequest }),
    });
  }
}

export class RuntimeToolBroker extends FrontendRequestBroker<RuntimeToolRequest, RuntimeToolResult> {
  constructor() {
    super({
      idPrefix: "runtime-tool-",
      cancelledMessage: "操作已取消",
      timeoutMessage: "前端运行时响应超时，请确认 TavoAgent 前端仍在运行",
      timeoutOf: ({ kind }) => (kind === "mcp_server" ? MCP_SERVER_TIMEOUT_MS : HEALTH_TIMEOUT_MS),
      eventOf: (run, bridgeRequest) => ({ ...run, type: "runtime_tool_request", bridgeRequest }),
    });
  }
}
