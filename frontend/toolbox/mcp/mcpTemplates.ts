import type { mcpTemplateTexts } from "../../shell/i18n/texts/mcpTemplates.ts";

/** A server that the user can install. Its description and labels are in `mcpTemplateTexts`, under its `id`. */
export interface McpServerTemplate {
  id: keyof (typeof mcpTemplateTexts)["zh-CN"];
  /** The name that the installed server gets. */
  name: string;
  transport?: "http";
  url?: string;
  /** "npx" if it is not given. */
  command?: string;
  defaultArgs: string[];
  /** A script among the program's resources. As the first argument, it shifts the positions in `configurableArgs`. */
  bundledScript?: string;
  configurableArgs?: { index: number; placeholder?: string; options?: { value: string; label: string }[] }[];
  /**
   * Variables that the user has to fill in. Secrets belong here and never in an argument, because arguments are stored
   * unencrypted.
   */
  requiredEnvVars?: string[];
  defaultTimeout?: number;
}

/** Exact versions: otherwise a new release would run on the user's computer before anybody has looked at it. */
export const mcpTemplates: readonly McpServerTemplate[] = [
  { id: "excel", name: "excel", defaultArgs: ["-y", "@negokaz/excel-mcp-server@0.12.0"] },
  { id: "markitdown", name: "markitdown", command: "uvx", defaultArgs: ["markitdown-mcp==0.0.1a8"] },
  { id: "antv-chart", name: "antv-chart", defaultArgs: ["-y", "@antv/mcp-server-chart@0.9.10"] },
  {
    id: "firecrawl",
    name: "firecrawl",
    defaultArgs: ["-y", "firecrawl-mcp@3.26.0"],
    requiredEnvVars: ["FIRECRAWL_API_KEY"],
    defaultTimeout: 300_000,
  },
  {
    id: "perplexity",
    name: "perplexity",
    defaultArgs: ["-y", "@perplexity-ai/mcp-server@1.2.1"],
    requiredEnvVars: ["PERPLEXITY_API_KEY"],
    defaultTimeout: 300_000,
  },
  {
    id: "playwright",
    name: "playwright",
    defaultArgs: ["-y", "@playwright/mcp@0.0.86", "--browser", "chrome"],
    configurableArgs: [
      {
        index: 3,
        options: [
          { value: "chrome", label: "Chrome" },
          { value: "msedge", label: "Edge" },
        ],
      },
    ],
  },
  {
    id: "chrome-devtools",
    name: "chrome-devtools",
    defaultArgs: ["-y", "chrome-devtools-mcp@1.13.0", "--no-usage-statistics"],
  },
  {
    id: "lark",
    name: "lark",
    // `--ignore-scripts`: an install script fetches the server's keyring, which is optional, from GitHub. Where GitHub
    // cannot be reached, nothing at all would be installed.
    defaultArgs: [
      ...["-y", "--ignore-scripts", "@larksuiteoapi/lark-mcp@0.5.1"],
      ...["mcp", "--domain", "https://open.feishu.cn"],
    ],
    configurableArgs: [
      {
        index: 5,
        options: [
          { value: "https://open.feishu.cn", label: "Feishu" },
          { value: "https://open.larksuite.com", label: "Lark" },
        ],
      },
    ],
    requiredEnvVars: ["APP_ID", "APP_SECRET"],
  },
  {
    id: "notion",
    name: "notion",
    defaultArgs: ["-y", "@notionhq/notion-mcp-server@2.5.2"],
    requiredEnvVars: ["NOTION_TOKEN"],
  },
  {
    id: "slack",
    name: "slack",
    defaultArgs: ["-y", "slack-mcp-server@1.3.0", "--transport", "stdio"],
    requiredEnvVars: ["SLACK_MCP_XOXP_TOKEN"],
  },
  {
    id: "stripe",
    name: "stripe",
    defaultArgs: ["-y", "@stripe/mcp@0.3.3"],
    requiredEnvVars: ["STRIPE_SECRET_KEY"],
  },
  {
    id: "n8n",
    name: "n8n",
    defaultArgs: ["-y", "n8n-mcp@2.87.0"],
    requiredEnvVars: ["N8N_API_URL", "N8N_API_KEY"],
  },
];

export function templateNamed(serverName: string): McpServerTemplate | undefined {
  return mcpTemplates.find(({ name }) => name === serverName);
}
