import type { ReactNode } from "react";
import { classNames } from "../../../shell/classNames.ts";
import { format, useTexts } from "../../../shell/i18n/language.ts";
import { mcpTexts } from "../../../shell/i18n/texts/mcp.ts";
import type { McpServerEntry } from "../McpServerEntry.ts";
import type { McpServerTemplate } from "../mcpTemplates.ts";
import { ServerIcon } from "./ServerIcon.tsx";
import { describeServerState, MCP_STATE_TONE_CLASS } from "./serverState.ts";

interface Selectable {
  isSelected: boolean;
  onClick: () => void;
}

export function MCPServerCard({ entry, ...selectable }: Selectable & { entry: McpServerEntry }) {
  const { dot } = MCP_STATE_TONE_CLASS[describeServerState(entry).tone];
  return (
    <Card name={entry.config.name} dot={dot} {...selectable}>
      <ServerStateLine entry={entry} />
    </Card>
  );
}

export function MCPTemplateCard({
  template,
  description,
  ...selectable
}: Selectable & { template: McpServerTemplate; description: string }) {
  return (
    <Card name={template.name} {...selectable}>
      {description}
    </Card>
  );
}

export function ServerStateLine({ entry }: { entry: McpServerEntry }) {
  const texts = useTexts(mcpTexts);
  const { label, tone } = describeServerState(entry);
  const count = entry.tools.length;
  return (
    <>
      <span className={MCP_STATE_TONE_CLASS[tone].text}>{texts[label]}</span>
      {count > 0 && ` · ${format(texts.toolCount, { count })}`}
    </>
  );
}

function Card({
  name,
  dot,
  isSelected,
  onClick,
  children,
}: Selectable & { name: string; dot?: string; children: ReactNode }) {
  return (
    <li className="min-w-0">
      <button
        type="button"
        aria-current={isSelected}
        onClick={onClick}
        className={classNames(
          "flex w-full items-center gap-3 rounded-card border bg-card p-3 text-left transition-colors duration-120",
          isSelected ? "border-accent" : "border-border hover:border-border-strong",
        )}
      >
        <ServerIcon name={name} dot={dot} />
        <span className="min-w-0 flex-1">
          <span className="block truncate font-medium">{name}</span>
          <span className="block truncate text-muted text-note">{children}</span>
        </span>
      </button>
    </li>
  );
}
