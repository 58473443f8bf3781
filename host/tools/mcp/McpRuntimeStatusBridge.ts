import type { EventBus } from "../../../runtime/extensions/EventBus.ts";
import { MCP_STATUS_EVENT, type McpStatusReport } from "../../../runtime/extensions/mcp/adapterEvents.ts";
import type { McpStatusSnapshot } from "../../../shared/mcp.ts";
import type { McpRuntimeDefinition } from "./McpRuntimeCatalog.ts";

/** Tells the pages the status of the MCP servers in running sessions, under the names that the user gave them. */
export class McpRuntimeStatusBridge {
  readonly #publish: (snapshot: McpStatusSnapshot) => void;
  readonly #subscriptions = new Map<string, () => void>();
  /** The keys are conversation ids, in the order in which the conversations first reported. */
  readonly #snapshots = new Map<string, McpStatusSnapshot>();

  constructor(publish: (snapshot: McpStatusSnapshot) => void) {
    this.#publish = publish;
  }

  attach(
    conversationId: string,
    events: EventBus,
    registrations: readonly Pick<McpRuntimeDefinition, "configName" | "runtimeName">[],
  ): void {
    this.detach(conversationId);
    const names = new Map(registrations.map(({ runtimeName, configName }) => [runtimeName, configName]));
    const unsubscribe = events.on(MCP_STATUS_EVENT, (report) => {
      const servers = (report as McpStatusReport).servers.flatMap((server) => {
        const name = names.get(server.name);
        return name === undefined ? [] : { ...server, name };
      });
      this.#snapshots.set(conversationId, snapshotOf(servers));
      this.#publish(this.getSnapshot());
    });
    this.#subscriptions.set(conversationId, unsubscribe);
  }

  detach(conversationId: string): void {
    this.#subscriptions.get(conversationId)?.();
    this.#subscriptions.delete(conversationId);
    this.#snapshots.delete(conversationId);
    this.#publish(this.getSnapshot());
  }

  /** The status of one conversation. If several have MCP servers, it is the one that began to report last. */
  getSnapshot(): McpStatusSnapshot {
    return [...this.#snapshots.values()].at(-1) ?? snapshotOf([]);
  }
}

function snapshotOf(servers: McpStatusSnapshot["servers"]): McpStatusSnapshot {
  return {
    servers,
    totalTools: servers.reduce((sum, { toolCount }) => sum + toolCount, 0),
    connectedCount: servers.filter(({ status }) => status === "connected").length,
    updatedAt: Date.now(),
  };
}
