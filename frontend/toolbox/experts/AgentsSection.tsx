/*
 * Lists the experts as cards in two groups, the user's own and the built-in ones, both narrowed by
 * the toolbox search. Clicking a card puts a dialog into the store of expertsTab.ts, and the
 * section draws whatever that store holds, so cards, menu and dialogs need no direct link. Experts
 * come from the discovery store and the on/off state from the settings store; a change in either
 * redraws the cards.
 */
import { Bot, SearchX } from "lucide-react";
import { useEffect, useRef } from "react";
import { BuiltinAgentProtection } from "../../../shared/BuiltinAgentProtection.ts";
import type { ExpertPackage } from "../../../shared/experts.ts";
import { AgentAvatar } from "../../messages/subagents/AgentAvatar.tsx";
import { useSettingsStore } from "../../settings/settingsStore.ts";
import { format, useTexts } from "../../shell/i18n/language.ts";
import { expertTexts } from "../../shell/i18n/texts/experts.ts";
import { Badge } from "../../shell/ui/Badge.tsx";
import { EmptyState } from "../../shell/ui/EmptyState.tsx";
import { allAgents, useDiscoveryStore } from "../discovery/discoveryStore.ts";
import { CreateMenu, cardGrid, DiscoveryStatus, ItemCard, LoadingCards } from "../items/parts.tsx";
import { useToolboxSearch } from "../useToolboxSearch.ts";
import { AgentDetailModal } from "./AgentDetailModal.tsx";
import { AgentEditor } from "./AgentEditor.tsx";
import { showExpertDialog, useExpertDialog } from "./expertsTab.ts";

/**
 * Also serves as the cleanup of the effect below, so it must stay callable without arguments.
 */
const close = () => showExpertDialog(undefined);

/** The user's own experts, and below them those of the account. */
export function AgentsSection() {
  const texts = useTexts(expertTexts);
  const discovery = useDiscoveryStore();
  const dialog = useExpertDialog((state) => state.dialog);
  const query = useToolboxSearch();
  // The effect does nothing on mounting and returns close as its cleanup. The dialog lives in a
  // store that outlasts this section, so without the cleanup an open dialog would reappear on the
  // next visit.
  useEffect(() => close, []);
  // The fields are joined by spaces, so a search can run across two of them: name "Tax" and
  // description "Checks forms" are found by "tax checks". An empty query is contained in any text
  // and filters nothing.
  const found = allAgents(discovery).filter(({ name, description, category, skills }) =>
    [name, description, category, ...skills].join(" ").toLowerCase().includes(query),
  );
  const builtin = found.filter(BuiltinAgentProtection.isBuiltin);
  // Taken as the rest of what was found, so an expert stands in exactly one of the two groups.
  const custom = found.filter((agent) => !builtin.includes(agent));
  // Until the workspace is known, an empty list says nothing yet, so the hint that there are no
  // own experts waits for this.
  const isLoaded = discovery.workspace !== undefined;
  const top = useRef<HTMLDivElement>(null);
  // The search is cleared first because it may be hiding the user's own experts, which stand at
  // the top of the section.
  const showCustom = () => {
    useSettingsStore.getState().setToolboxSearchQuery("");
    top.current?.scrollIntoView();
  };
  // The loading cards appear only while no remote expert is known, so a repeated load keeps the
  // cards already on show. The empty hint needs an empty query, as a search without a match has
  // its own message.
  return (
    <div ref={top} className="space-y-6">
      <DiscoveryStatus />
      {isLoaded && !query && custom.length === 0 && (
        <EmptyState
          className="rounded-card border border-border border-dashed py-8"
          icon={<Bot size={24} />}
          title={texts.noCustom}
          hint={texts.noCustomHint}
        />
      )}
      <Experts title={texts.custom} about={texts.customAbout} agents={custom} />
      <Experts title={texts.builtin} about={texts.builtinAbout} agents={builtin} />
      {isLoaded && discovery.isLoadingRemote && discovery.remoteAgents.length === 0 && <LoadingCards />}
      {query && found.length === 0 && <EmptyState icon={<SearchX size={24} />} title={texts.noMatch} />}
      {builtin.length > 0 && (
        <p className="text-center text-list text-muted">
          {texts.noBuiltinFits}{" "}
          <button type="button" className="font-medium text-accent hover:underline" onClick={showCustom}>
            {texts.viewCustom}
          </button>
        </p>
      )}
      {dialog?.kind === "detail" && <AgentDetailModal agent={dialog.agent} onClose={close} />}
      {dialog?.kind === "editor" && <AgentEditor agent={dialog.agent} onClose={close} />}
    </div>
  );
}

/**
 * Draws one group, or nothing at all, heading included, when it is empty. That return has to stay
 * below the hooks, since React needs them called in the same order at each drawing. The count in
 * the heading is the number left after the search.
 */
function Experts({ title, about, agents }: { title: string; about: string; agents: ExpertPackage[] }) {
  const texts = useTexts(expertTexts);
  const disabled = useSettingsStore((state) => state.disabledAgents);
  if (agents.length === 0) return null;
  // A name ending in "·" and a listed role gets that role's tags. Otherwise the category and
  // skills are used, without blanks and duplicates and at most three: category "tax" with skills
  // "pdf", "tax", "mail", "ocr" gives tax, pdf, mail. If nothing is left, two general tags stand
  // in. Duplicates must go because the tag is the React key.
  const tagsOf = ({ name, category, skills }: ExpertPackage) => {
    const listed = Object.entries(texts.tags).find(([role]) => name.endsWith(`·${role}`));
    if (listed) return listed[1];
    const own = [...new Set([category, ...skills])].filter(Boolean).slice(0, 3);
    return own.length > 0 ? own : [texts.tagAssistant, texts.tagCollaboration];
  };
  return (
    <section>
      <div className="mb-2.5 flex items-baseline gap-3">
        <h2 className="shrink-0 font-medium text-list text-secondary">
          {format(title, { count: agents.length })}
        </h2>
        <p className="truncate text-muted text-note">{about}</p>
      </div>
      <ul className={cardGrid}>
        {agents.map((agent) => (
          <ItemCard
            key={agent.name}
            icon={<AgentAvatar size="sm" name={agent.name} avatar={agent.avatar} />}
            name={agent.name}
            description={agent.description}
            isOff={disabled.includes(agent.name)}
            tags={disabled.includes(agent.name) && <Badge>{texts.switchedOff}</Badge>}
            footer={tagsOf(agent).map((tag) => <Badge key={tag}>{tag}</Badge>)}
            onOpen={() => showExpertDialog({ kind: "detail", agent })}
          />
        ))}
      </ul>
    </section>
  );
}

/**
 * Opens the editor without an agent, which makes its form start empty. AgentsSection does the
 * drawing, from the shared store.
 */
export function AddExpertMenu() {
  const texts = useTexts(expertTexts);
  return (
    <CreateMenu
      kind="agents"
      label={texts.create}
      prompt={texts.aiCreateAgentPrompt}
      onManualCreate={() => showExpertDialog({ kind: "editor" })}
    />
  );
}
