/*
 * Draws the user's servers from the store as cards and, below them, the templates whose names no
 * server has taken yet; one search text narrows both groups. A click on a card or menu entry does
 * not touch the servers. It writes to the tab state what is selected or open, and the dialogs are
 * drawn from that state. That is how the add menu, a component of its own, can open an editor that
 * is rendered inside the section.
 */
import { Braces, ChevronDown, PencilLine, Plug, Plus, SearchX, Sparkles } from "lucide-react";
import { navigateToChatWithInput } from "../../../chat/openConversation.ts";
import { useTexts } from "../../../shell/i18n/language.ts";
import { mcpTexts } from "../../../shell/i18n/texts/mcp.ts";
import { mcpTemplateTexts } from "../../../shell/i18n/texts/mcpTemplates.ts";
import { skillTexts } from "../../../shell/i18n/texts/skills.ts";
import { Button } from "../../../shell/ui/Button.tsx";
import { EmptyState } from "../../../shell/ui/EmptyState.tsx";
import { Menu, MenuItem } from "../../../shell/ui/Menu.tsx";
import { CardGroup } from "../../CardGroup.tsx";
import { useToolboxSearch } from "../../useToolboxSearch.ts";
import { useMCPStore } from "../mcpStore.ts";
import { type EditorMode, openTemplate, selectServer, useMcpTab } from "../mcpTab.ts";
import { mcpTemplates } from "../mcpTemplates.ts";
import { MCPServerCard, MCPTemplateCard } from "./cards.tsx";
import { ServerEditor } from "./ServerEditor.tsx";
import { TemplateDetailModal } from "./TemplateDetailModal.tsx";

/**
 * Replaces the whole `editor` object, so an `editingName` left from an earlier edit is dropped and
 * the editor adds servers.
 */
const openEditor = (mode: EditorMode) => useMcpTab.setState({ editor: { mode } });

/** The user's MCP servers, and below them those that can be installed. */
export function MCPSection() {
  const texts = useTexts(mcpTexts);
  const templateTexts = useTexts(mcpTemplateTexts);
  const servers = useMCPStore((state) => state.servers);
  const selected = useMcpTab((state) => state.selected);
  const query = useToolboxSearch();
  // The line break keeps a query from matching across the end of one word and the start of the
  // next. A missing address joins as empty text, and an empty query matches everything. Only the
  // words are lowered here, so the query has to arrive in lower case.
  const matches = (...words: (string | undefined)[]) => words.join("\n").toLowerCase().includes(query);
  const installed = [...servers.values()].filter(({ config }) => matches(config.name, config.url));
  // Compares names, not `templateId`: a server that was added by hand as "notion" hides that
  // template too, because installing it would replace the server.
  const offered = mcpTemplates.filter(
    ({ id, name }) => !servers.has(name) && matches(name, templateTexts[id].description),
  );
  // The first empty state needs an empty store and no query; a search without hits gets the one at
  // the end. Descriptions are searched in full, but a card shows only the first line: with the `s`
  // flag, the pattern cuts everything from the first line break on.
  return (
    <>
      {servers.size === 0 && !query && (
        <EmptyState
          className="rounded-card border border-border border-dashed py-8"
          icon={<Plug size={24} />}
          title={texts.empty}
          hint={texts.emptyHint}
          action={
            <Button variant="outline" onClick={() => openEditor("json")}>
              <Braces size={15} />
              {texts.pasteJson}
            </Button>
          }
        />
      )}
      <CardGroup title={texts.installed} count={installed.length}>
        {installed.map((entry) => (
          <MCPServerCard
            key={entry.config.name}
            entry={entry}
            isSelected={selected?.kind === "server" && selected.name === entry.config.name}
            onClick={() => selectServer(entry.config.name)}
          />
        ))}
      </CardGroup>
      <CardGroup title={texts.offered} count={offered.length}>
        {offered.map((template) => (
          <MCPTemplateCard
            key={template.id}
            template={template}
            description={templateTexts[template.id].description.replace(/\n.*/s, "")}
            isSelected={selected?.kind === "template" && selected.id === template.id}
            onClick={() => openTemplate(template)}
          />
        ))}
      </CardGroup>
      {installed.length + offered.length === 0 && (
        <EmptyState icon={<SearchX size={24} />} title={texts.noMatch} />
      )}
      <Dialogs />
    </>
  );
}

export function AddServerMenu() {
  const texts = useTexts(mcpTexts);
  const { aiCreate, aiCreateSkillPrompt } = useTexts(skillTexts);
  const trigger = (
    <Button>
      <Plus size={15} />
      {texts.add}
      <ChevronDown size={14} />
    </Button>
  );
  return (
    <Menu trigger={trigger} align="end">
      <MenuItem icon={<Sparkles size={15} />} onSelect={() => navigateToChatWithInput(aiCreateSkillPrompt)}>
        {aiCreate}
      </MenuItem>
      <MenuItem icon={<PencilLine size={15} />} onSelect={() => openEditor("form")}>
        {texts.fillForm}
      </MenuItem>
      <MenuItem icon={<Braces size={15} />} onSelect={() => openEditor("json")}>
        {texts.pasteJson}
      </MenuItem>
    </Menu>
  );
}

/**
 * Subscribes on its own, so that opening the editor does not redraw the card lists. The editor
 * stays mounted while only its mode changes, which keeps its draft; clearing `editor` unmounts it
 * and discards the draft.
 */
function Dialogs() {
  const editor = useMcpTab((state) => state.editor);
  const template = useMcpTab((state) => state.openTemplate);
  return (
    <>
      {editor && <ServerEditor {...editor} />}
      {template && <TemplateDetailModal template={template} />}
    </>
  );
}
