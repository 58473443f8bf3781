import { CircleAlert, CircleCheck, LoaderCircle, PencilLine, PlugZap, Trash2, Wrench, X } from "lucide-react";
import type { ReactNode } from "react";
import type { McpToolSummary } from "../../../../shared/mcp.ts";
import { formatArgs } from "../../../../shared/parseArgs.ts";
import { InlineNotice } from "../../../settings/views/InlineNotice.tsx";
import { requestFrontendConfirmation } from "../../../shell/confirmation/FrontendConfirmationService.ts";
import { format, useI18n, useTexts } from "../../../shell/i18n/language.ts";
import { mcpTexts } from "../../../shell/i18n/texts/mcp.ts";
import { mcpStoreTexts } from "../../../shell/i18n/texts/mcpStore.ts";
import { Button } from "../../../shell/ui/Button.tsx";
import { IconButton } from "../../../shell/ui/IconButton.tsx";
import { Toggle } from "../../../shell/ui/Toggle.tsx";
import { isHttpServer } from "../configParser.ts";
import type { McpServerEntry } from "../McpServerEntry.ts";
import { useMCPStore } from "../mcpStore.ts";
import {
  handleRemoveServer,
  handleTestConnection,
  handleToggleConnection,
  selectServer,
  useMcpTab,
} from "../mcpTab.ts";
import { ServerStateLine } from "./cards.tsx";
import { ServerIcon } from "./ServerIcon.tsx";

/** Shows the selected server, beside the cards of all servers. */
export function ServerPanel() {
  const { t } = useI18n();
  const texts = useTexts(mcpTexts);
  const selected = useMcpTab((state) => state.selected);
  const entry = useMCPStore(({ servers }) =>
    selected?.kind === "server" ? servers.get(selected.name) : undefined,
  );
  if (!entry) return null;
  const { name, internal, enabled = true, command = "", args = [], url, env, headers } = entry.config;
  const isHttp = isHttpServer(entry.config);
  const secretNames = Object.keys((isHttp ? headers : env) ?? {});
  return (
    <aside
      aria-label={name}
      className="mr-8 mb-5 flex w-95 max-w-1/2 shrink-0 flex-col overflow-hidden rounded-card border border-border bg-card"
    >
      <header className="flex items-center gap-3 border-border border-b p-4">
        <ServerIcon name={name} />
        <div className="min-w-0 flex-1">
          <h2 className="truncate font-semibold text-h3" title={name}>
            {name}
          </h2>
          <p className="truncate text-muted text-note">
            <ServerStateLine entry={entry} />
          </p>
        </div>
        {!internal && (
          <Toggle
            size="md"
            aria-label={texts.enable}
            checked={enabled}
            onChange={() => handleToggleConnection(entry)}
          />
        )}
        <IconButton
          size="icon-xs"
          label={t.common.close}
          className="-mr-1"
          onClick={() => selectServer(undefined)}
        >
          <X size={16} />
        </IconButton>
      </header>
      <div className="overlay-scroll flex min-h-0 flex-1 flex-col gap-4 p-4">
        <Troubles entry={entry} />
        <Part title={isHttp ? texts.url : texts.command}>
          <p className="wrap-anywhere select-text rounded-row bg-sunken px-3 py-2 font-mono text-note">
            {isHttp ? url : formatArgs([command, ...args])}
          </p>
        </Part>
        {secretNames.length > 0 && (
          <Part title={isHttp ? texts.headers : texts.env}>
            <ul className="flex flex-wrap gap-1.5">
              {secretNames.map((each) => (
                <li
                  key={each}
                  className="max-w-full truncate rounded-badge bg-sunken px-2 py-0.5 font-mono text-note text-secondary"
                >
                  {each}
                </li>
              ))}
            </ul>
          </Part>
        )}
        {!internal && <ConnectionTest entry={entry} />}
        {entry.tools.length > 0 && <ToolDetailsList tools={entry.tools} />}
      </div>
      {!internal && <Actions name={name} />}
    </aside>
  );
}

function Part({ title, children }: { title: string; children: ReactNode }) {
  return (
    <div>
      <h3 className="mb-1.5 text-muted text-note">{title}</h3>
      {children}
    </div>
  );
}

function Troubles({ entry: { error, secrets } }: { entry: McpServerEntry }) {
  const { secretsUnread } = useTexts(mcpStoreTexts);
  return (
    <>
      {error && (
        <InlineNotice tone="danger" icon={<CircleAlert size={15} />}>
          {error}
        </InlineNotice>
      )}
      {secrets === "unread" && (
        <InlineNotice tone="warning" icon={<CircleAlert size={15} />}>
          {secretsUnread}
        </InlineNotice>
      )}
    </>
  );
}

function ConnectionTest({ entry }: { entry: McpServerEntry }) {
  const texts = useTexts(mcpTexts);
  const test = useMcpTab(({ tests }) => tests.get(entry.config.name));
  const isHttp = isHttpServer(entry.config);
  const isRunning = test?.state === "running";
  const hint = isHttp ? texts.onlyStdioTested : isRunning && texts.testTakesTime;
  return (
    <div className="space-y-2">
      <Button variant="outline" disabled={isHttp || isRunning} onClick={() => handleTestConnection(entry)}>
        {isRunning ? <LoaderCircle size={15} className="animate-spin" /> : <PlugZap size={15} />}
        {isRunning ? texts.testing : texts.test}
      </Button>
      {hint && <p className="text-muted text-note">{hint}</p>}
      {test?.state === "passed" && (
        <InlineNotice tone="success" icon={<CircleCheck size={15} />}>
          {test.message}
        </InlineNotice>
      )}
      {test?.state === "failed" && (
        <InlineNotice tone="danger" icon={<CircleAlert size={15} />}>
          <p className="font-medium">{texts.testFailed}</p>
          <p className="wrap-anywhere select-text whitespace-pre-wrap font-mono text-note">{test.message}</p>
        </InlineNotice>
      )}
    </div>
  );
}

function ToolDetailsList({ tools }: { tools: readonly McpToolSummary[] }) {
  const texts = useTexts(mcpTexts);
  return (
    <div className="flex min-h-40 flex-col">
      <h3 className="mb-1.5 text-muted text-note">{texts.tools}</h3>
      <ul
        aria-label={texts.tools}
        // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard must be able to scroll it
        tabIndex={0}
        className="overlay-scroll min-h-0 divide-y divide-border rounded-row border border-border"
      >
        {tools.map(({ name, description }) => (
          <li key={name} className="flex gap-2 px-3 py-2" title={description}>
            <Wrench size={13} className="mt-0.75 shrink-0 text-faint" />
            <div className="min-w-0 text-note">
              <p className="truncate font-mono">{name}</p>
              {description && <p className="truncate text-muted">{description}</p>}
            </div>
          </li>
        ))}
      </ul>
    </div>
  );
}

function Actions({ name }: { name: string }) {
  const texts = useTexts(mcpTexts);
  const remove = async () => {
    const isConfirmed = await requestFrontendConfirmation({
      variant: "danger",
      title: format(texts.removeTitle, { name }),
      message: texts.removeQuestion,
      confirmText: texts.remove,
    });
    if (isConfirmed) handleRemoveServer(name);
  };
  return (
    <footer className="flex justify-between gap-2 border-border border-t px-4 py-3">
      <Button
        variant="outline"
        onClick={() => useMcpTab.setState({ editor: { mode: "form", editingName: name } })}
      >
        <PencilLine size={15} />
        {texts.edit}
      </Button>
      <Button variant="ghost" className="text-danger hover:bg-danger-soft hover:text-danger" onClick={remove}>
        <Trash2 size={15} />
        {texts.remove}
      </Button>
    </footer>
  );
}
