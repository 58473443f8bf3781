import { type McpServerConfig, transportOf } from "../../../shared/mcp.ts";
import { resolveResource } from "../../shell/desktopBridge/paths.ts";
import { useMCPStore } from "./mcpStore.ts";
import { type McpServerTemplate, mcpTemplates } from "./mcpTemplates.ts";

/** What the user has typed into the templates' dialogs. The keys are made by `argumentKey` and `variableKey`. */
export type TemplateArgs = Readonly<Record<string, string>>;

export const argumentKey = ({ id }: McpServerTemplate, index: number) => `${id}-${index}`;
export const variableKey = ({ id }: McpServerTemplate, name: string) => `${id}-env-${name}`;

export async function buildMCPConfigFromTemplate(
  template: McpServerTemplate,
  templateArgs: TemplateArgs,
  envOverrides: Readonly<Record<string, string>> = {},
): Promise<McpServerConfig> {
  const { name, url, command = "npx", bundledScript, defaultTimeout: timeout } = template;
  if (template.transport === "http" && url) return { name, transport: "http", url, enabled: true, timeout };
  const args = [...(bundledScript ? [await resolveResource(bundledScript)] : []), ...template.defaultArgs];
  for (const { index } of template.configurableArgs ?? []) {
    const typed = templateArgs[argumentKey(template, index)];
    if (typed) args[index] = typed;
  }
  const variables = (template.requiredEnvVars ?? []).flatMap((variable) => {
    // A copied key often has a space at its end.
    const value = envOverrides[variable] ?? templateArgs[variableKey(template, variable)]?.trim();
    return value ? [[variable, value]] : [];
  });
  const env = variables.length > 0 ? Object.fromEntries(variables) : undefined;
  return { name, transport: "stdio", command, args, env, enabled: true, timeout };
}

/** Updates the servers that came from a template to its current form, unless somebody has edited them. */
export async function refreshMarketplaceMCPConfigs(): Promise<void> {
  for (const template of mcpTemplates) {
    const { servers, updateServer } = useMCPStore.getState();
    const entry = servers.get(template.name);
    // Until the secret store has been read, all variables of the server are blank. Updating the server would then
    // delete them.
    if (entry?.templateId !== template.id || entry.secrets === "unread") continue;
    const { config } = entry;
    if (transportOf(config) === "http") continue;
    const {
      command,
      env,
      timeout = config.timeout,
      ...built
    } = await buildMCPConfigFromTemplate(template, {}, config.env);
    const args = refreshedArgs(template, config.args ?? [], built.args ?? []);
    const isCurrent =
      JSON.stringify([command, args, env ?? {}]) ===
      JSON.stringify([config.command, config.args, config.env ?? {}]);
    if (!isCurrent) updateServer(template.name, { command, args, env, timeout }, template.id);
  }
}

/**
 * Keeps the arguments, since they hold the user's choices. Only the path of a bundled script is renewed: it lies in the
 * program's folder, which may have moved.
 */
function refreshedArgs({ id, bundledScript }: McpServerTemplate, own: string[], built: string[]): string[] {
  if (bundledScript) return own.length > 0 ? [...built.slice(0, 1), ...own.slice(1)] : built;
  return id === "markitdown" ? built : own;
}
