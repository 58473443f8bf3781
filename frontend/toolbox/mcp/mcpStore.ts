import { create } from "zustand";
import type { McpProbeResult, McpServerConfig, McpStatusSnapshot } from "../../../shared/mcp.ts";
import { invoke } from "../../shell/api/invoke.ts";
import { getTexts } from "../../shell/i18n/language.ts";
import { mcpStoreTexts } from "../../shell/i18n/texts/mcpStore.ts";
import { createLogger } from "../../shell/logging/logger.ts";
import { showFailure } from "../../shell/toasts/showFailure.ts";
import {
  type McpServerEntry,
  type McpServers,
  mapSecrets,
  type SecretValues,
  secretValuesOf,
} from "./McpServerEntry.ts";
import { loadServers, saveServers } from "./mcpDocument.ts";
import { readServerSecret, writeServerSecret } from "./mcpSecrets.ts";

const log = createLogger("MCP");

interface McpStore {
  servers: McpServers;
  /** True while the servers' status is being read from the host. */
  isLoading: boolean;
  /** Replaces a server of the same name. Its keys are kept only if command, arguments and address stay the same. */
  addServer(config: McpServerConfig, templateId?: string): void;
  removeServer(name: string): void;
  /** A field given as `undefined` is removed. Without `templateId` the server no longer follows its template. */
  updateServer(name: string, changes: Partial<McpServerConfig>, templateId?: string): void;
  enableServer(name: string): void;
  disableServer(name: string): void;
  toggleServerEnabled(name: string): void;
  /** Never rejects, and leaves the server's status as it is. */
  testServer(name: string): Promise<{ success: boolean; toolCount?: number; error?: string }>;
  clearServerError(name: string): void;
  refreshStatus(): Promise<void>;
  applySnapshot(snapshot: McpStatusSnapshot): void;
}

/** The user's MCP servers. The host keeps no list of them: the page sends them along with each run. */
export const useMCPStore = create<McpStore>((set, get) => ({
  servers: loadServers(),
  isLoading: false,

  addServer(config, templateId) {
    const { name, enabled = true, internal } = config;
    const status = internal ? "connected" : "disconnected";
    const old = get().servers.get(name);
    const kept = old && wayTo(old.config) === wayTo(config) ? old : undefined;
    const secrets = kept && withKeysOf(kept.config, config);
    put(name, {
      config: { ...config, ...secrets, enabled },
      autoConnect: enabled,
      status,
      tools: [],
      templateId,
      secrets: kept?.secrets,
    });
    keepSecret(name);
  },

  removeServer(name) {
    put(name, undefined);
    keepSecret(name);
  },

  updateServer(name, changes, templateId) {
    const entry = get().servers.get(name);
    if (!entry) return;
    const config = { ...entry.config, ...changes, name };
    const secretsOf = (each: McpServerConfig) => JSON.stringify(mapSecrets(each, String));
    const hasNewSecrets = secretsOf(config) !== secretsOf(entry.config);
    // "plain": values that an older version has stored unencrypted stay so until they are moved to the secret store.
    // New values must go there at once.
    const secrets = hasNewSecrets && entry.secrets === "plain" ? undefined : entry.secrets;
    put(name, { ...entry, config, templateId, secrets });
    if (hasNewSecrets) keepSecret(name);
  },

  enableServer: (name) => switchServer(name, true),
  disableServer: (name) => switchServer(name, false),

  toggleServerEnabled: (name) =>
    change(name, ({ config }) => ({ config: { ...config, enabled: config.enabled === false } })),

  async testServer(name) {
    const config = get().servers.get(name)?.config;
    if (!config) return { success: false, error: getTexts(mcpStoreTexts).serverNotFound };
    try {
      const { success, tools, error } = await invoke<McpProbeResult>("mcp_probe", { config }, "mcp");
      if (!success) return { success, error };
      change(name, () => ({ tools, error: undefined }));
      return { success, toolCount: tools.length };
    } catch (error) {
      return { success: false, error: (error as Error).message };
    }
  },

  clearServerError: (name) =>
    change(name, ({ status }) => (status === "error" ? { status: "disconnected", error: undefined } : {})),

  async refreshStatus() {
    set({ isLoading: true });
    try {
      get().applySnapshot(await invoke("mcp_status"));
    } finally {
      set({ isLoading: false });
    }
  },

  applySnapshot(snapshot) {
    if (!Array.isArray(snapshot?.servers)) return;
    const states = new Map(snapshot.servers.map(({ name, status }) => [name, status]));
    const entries = [...get().servers].map(
      ([name, entry]) => [name, entry.config.internal ? entry : inState(entry, states.get(name))] as const,
    );
    set({ servers: new Map(entries) });
  },
}));

function inState(entry: McpServerEntry, state: string | undefined): McpServerEntry {
  const { serverConnectFailed, serverNeedsAuth } = getTexts(mcpStoreTexts);
  if (state === "failed") return { ...entry, status: "error", error: entry.error ?? serverConnectFailed };
  if (state === "needs-auth") return { ...entry, status: "error", error: entry.error ?? serverNeedsAuth };
  return { ...entry, status: state === "connected" ? state : "disconnected", error: undefined };
}

function wayTo({ command, args = [], url }: McpServerConfig): string {
  return JSON.stringify([command, args, url]);
}

/** The variables and headers of both servers. Where both have one, the new server's value counts. */
function withKeysOf(old: McpServerConfig, { env, headers }: McpServerConfig): SecretValues {
  return mapSecrets(
    { env: { ...old.env, ...env }, headers: { ...old.headers, ...headers } },
    (value) => value,
  );
}

function switchServer(name: string, enabled: boolean): void {
  change(name, ({ config }) =>
    config.internal
      ? {}
      : {
          config: { ...config, enabled },
          autoConnect: enabled,
          error: undefined,
          ...(!enabled && { tools: [] }),
        },
  );
}

const entryOf = (name: string) => useMCPStore.getState().servers.get(name);

function change(name: string, changesTo: (entry: McpServerEntry) => Partial<McpServerEntry>): void {
  const entry = entryOf(name);
  if (entry) put(name, { ...entry, ...changesTo(entry) });
}

function put(name: string, entry: McpServerEntry | undefined): void {
  const servers = new Map(useMCPStore.getState().servers);
  if (entry) servers.set(name, entry);
  else servers.delete(name);
  useMCPStore.setState({ servers });
  saveServers(servers);
}

/** The latest work on the secret store. Each begins when the one before has ended, so that the last change wins. */
let secretWork: Promise<void> = Promise.resolve();

/** Settles when all changes of the secret store that were begun so far are done. */
export function secretsSettled(): Promise<void> {
  return secretWork;
}

/** Fills in the values from the secret store. Values that an older version has stored unencrypted are moved into it. */
export function restoreSecrets(): Promise<void> {
  const restore = async ([name, { secrets }]: [string, McpServerEntry]) => {
    if (secrets === "unread") await readSecret(name);
    if (secrets === "plain") await writeSecret(name).catch((error) => log.warn("Secret not moved", error));
  };
  secretWork = secretWork.then(async () => {
    await Promise.all([...useMCPStore.getState().servers].map(restore));
  });
  return secretWork;
}

function keepSecret(name: string): void {
  secretWork = secretWork
    .then(() => writeSecret(name))
    .catch((error) => showFailure(getTexts(mcpStoreTexts).secretsNotSaved, error));
}

async function readSecret(name: string): Promise<void> {
  try {
    const stored = await readServerSecret(name);
    change(name, ({ config, secrets }) => {
      if (secrets !== "unread") return {};
      const filled = mapSecrets(config, (value, key, kind) => value || stored[kind]?.[key] || "");
      return { config: { ...config, ...filled }, secrets: undefined };
    });
  } catch (error) {
    log.warn("Secret not read", error);
  }
}

async function writeSecret(name: string): Promise<void> {
  if (entryOf(name)?.secrets === "unread") await readSecret(name);
  const entry = entryOf(name);
  // The secret store could not be read, so some values are blank. Writing the blanks would delete values that may be
  // readable again tomorrow.
  if (entry?.secrets === "unread" && secretValuesOf(entry.config).includes("")) {
    throw new Error(getTexts(mcpStoreTexts).secretsUnread);
  }
  await writeServerSecret(name, entry?.config);
  if (entry?.secrets) change(name, () => ({ secrets: undefined }));
}
