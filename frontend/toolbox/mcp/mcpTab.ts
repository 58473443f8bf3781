import { create } from "zustand";
import type { McpServerConfig } from "../../../shared/mcp.ts";
import { format, getTexts } from "../../shell/i18n/language.ts";
import { mcpTexts } from "../../shell/i18n/texts/mcp.ts";
import { createLogger } from "../../shell/logging/logger.ts";
import { showFailure } from "../../shell/toasts/showFailure.ts";
import type { McpServerEntry } from "./McpServerEntry.ts";
import { useMCPStore } from "./mcpStore.ts";
import { type McpServerTemplate, templateNamed } from "./mcpTemplates.ts";
import { buildMCPConfigFromTemplate, type TemplateArgs } from "./templateConfigs.ts";

const log = createLogger("MCP");

export type EditorMode = "form" | "json";

interface McpTabState {
  /**
   * A selected server is shown in the side panel. A selected template is only highlighted; its details are in the
   * dialog of `openTemplate`.
   */
  selected?: { kind: "server"; name: string } | { kind: "template"; id: string };
  openTemplate?: McpServerTemplate;
  /** Without `editingName` the editor adds new servers. */
  editor?: { mode: EditorMode; editingName?: string };
  installingTemplate?: string;
  templateArgs: TemplateArgs;
  /** The connection test of each server. A test goes on when the user selects another server meanwhile. */
  tests: ReadonlyMap<string, { state: "running" } | { state: "passed" | "failed"; message: string }>;
}

/** The state of the toolbox's MCP tab: what is selected, open or being tested there. */
export const useMcpTab = create<McpTabState>(() => ({ templateArgs: {}, tests: new Map() }));

const { getState, setState } = useMcpTab;

export function selectServer(name: string | undefined): void {
  setState({ selected: name === undefined ? undefined : { kind: "server", name } });
}

export function openTemplate(template: McpServerTemplate): void {
  setState({ selected: { kind: "template", id: template.id }, openTemplate: template });
}

/**
 * Removes the old connection before an edit is saved. Otherwise a server that was changed from a command to an address
 * would keep both.
 */
const NO_CONNECTION = {
  command: undefined,
  args: undefined,
  env: undefined,
  url: undefined,
  headers: undefined,
};

export function handleSubmitServerConfigs(configs: readonly McpServerConfig[], editingName?: string): void {
  const { addServer, updateServer, disableServer, clearServerError } = useMCPStore.getState();
  for (const config of configs) {
    const { enabled, ...connection } = config;
    if (editingName === undefined) addServer(config);
    else {
      // Editing a server leaves it switched on or off as it was, unless its JSON says `disabled`.
      updateServer(editingName, { ...NO_CONNECTION, ...connection });
      clearServerError(editingName);
      if (enabled === false) disableServer(editingName);
    }
    noteTest(config.name, undefined);
  }
  setState({ editor: undefined });
  selectServer(configs[0]?.name);
}

export async function handleInstallTemplate(template: McpServerTemplate): Promise<void> {
  setState({ installingTemplate: template.id, openTemplate: undefined });
  try {
    const config = await buildMCPConfigFromTemplate(template, getState().templateArgs);
    useMCPStore.getState().addServer(config, template.id);
    selectServer(config.name);
  } catch (error) {
    log.error("Failed to enable MCP server:", error);
    showFailure(getTexts(mcpTexts).installFailed, error);
  } finally {
    setState({ installingTemplate: undefined, templateArgs: {} });
  }
}

export function handleRemoveServer(name: string): void {
  const { servers, removeServer } = useMCPStore.getState();
  const { selected } = getState();
  if (selected?.kind === "server" && selected.name === name) {
    const template = templateNamed(name);
    const customServers = [...servers.keys()].filter((each) => !templateNamed(each));
    const place = customServers.indexOf(name);
    if (template) setState({ selected: { kind: "template", id: template.id } });
    else selectServer(customServers[place - 1] ?? customServers[place + 1]);
  }
  removeServer(name);
  noteTest(name, undefined);
}

export function handleToggleConnection({ config }: McpServerEntry): void {
  const { enableServer, disableServer } = useMCPStore.getState();
  noteTest(config.name, undefined);
  if (config.enabled === false) enableServer(config.name);
  else disableServer(config.name);
}

export async function handleTestConnection({ config: { name } }: McpServerEntry): Promise<void> {
  const { testServer, clearServerError } = useMCPStore.getState();
  const running = { state: "running" } as const;
  noteTest(name, running);
  const { success, toolCount: count, error } = await testServer(name);
  // The server was edited, switched or removed meanwhile, so this result is out of date.
  if (getState().tests.get(name) !== running) return;
  const texts = getTexts(mcpTexts);
  if (success) clearServerError(name);
  const message = success ? `${texts.testSuccess} (${format(texts.toolCount, { count })})` : error;
  noteTest(name, { state: success ? "passed" : "failed", message: message || texts.testFailed });
}

function noteTest(name: string, test: ReturnType<McpTabState["tests"]["get"]>): void {
  const tests = new Map(getState().tests);
  if (test) tests.set(name, test);
  else tests.delete(name);
  setState({ tests });
}
