/*
 * Lays out the toolbox page for one tab: a header with the tab switch, search field and add menu,
 * and below it the tab's content with an optional panel. A table of sections says which components
 * belong to which tab. The tab comes in from the parent, while switching tabs and typing a search
 * write to the settings store.
 */
import type { ComponentType } from "react";
import type { ToolboxTab } from "../settings/settingsState.ts";
import { useSettingsStore } from "../settings/settingsStore.ts";
import { useI18n, useTexts } from "../shell/i18n/language.ts";
import { toolboxPageTexts } from "../shell/i18n/texts/toolboxPage.ts";
import { productEdition } from "../shell/productEdition.ts";
import { PageHeader } from "../shell/ui/PageHeader.tsx";
import { SearchField } from "../shell/ui/SearchField.tsx";
import { SegmentedControl } from "../shell/ui/SegmentedControl.tsx";
import { AddExpertMenu, AgentsSection } from "./experts/AgentsSection.tsx";
import {
  AddWorkspaceButton,
  DomesticExpertWorkspacesSection,
} from "./experts/DomesticExpertWorkspacesSection.tsx";
import { AddServerMenu, MCPSection } from "./mcp/views/MCPSection.tsx";
import { ServerPanel } from "./mcp/views/ServerPanel.tsx";
import { AddSkillMenu, SkillsSection } from "./skills/views/SkillsSection.tsx";

interface Section {
  tab: ToolboxTab;
  /** The key of this tab's texts, if it is not the same as `tab`. */
  texts?: keyof (typeof toolboxPageTexts)["zh-CN"]["tabs"];
  /** Shown to the right of the search field. */
  AddMenu: ComponentType;
  Content: ComponentType;
  /** Shown beside `Content`, with the details of what is selected there. */
  Panel?: ComponentType;
}

/**
 * The order here is the order in the tab switch. The edition decides which components stand behind
 * "agents", but the tab's key stays the same, so a stored tab fits either edition.
 */
const sectionsOfEdition = (): Section[] => [
  { tab: "skills", AddMenu: AddSkillMenu, Content: SkillsSection },
  productEdition.isDomestic
    ? {
        tab: "agents",
        texts: "expertWorkspaces",
        AddMenu: AddWorkspaceButton,
        Content: DomesticExpertWorkspacesSection,
      }
    : { tab: "agents", AddMenu: AddExpertMenu, Content: AgentsSection },
  { tab: "mcp", AddMenu: AddServerMenu, Content: MCPSection, Panel: ServerPanel },
];

export function SkillsConnectorsPage({ tab }: { tab: ToolboxTab }) {
  const { t } = useI18n();
  const { tabs } = useTexts(toolboxPageTexts);
  const sections = sectionsOfEdition();
  const section = sections.find((each) => each.tab === tab);
  if (!section) return null;
  const { AddMenu, Content, Panel } = section;
  // An entry's `texts` goes before its tab: in the domestic edition, "agents" takes its
  // description and search label from "expertWorkspaces".
  const { description, search } = tabs[section.texts ?? tab];
  // The name of the experts' tab comes from the edition instead of the texts, both in the title
  // and in the switch.
  const labelOf = (each: ToolboxTab) =>
    each === "agents" ? productEdition.navigation.experts : tabs[each].label;
  // The `key` on the scrolling element makes React build a new one for each tab. Without it, the
  // next tab could open at the scroll position of the last.
  return (
    <div className="flex min-h-0 flex-1 flex-col">
      <PageHeader title={labelOf(tab)} description={description}>
        <SegmentedControl
          label={t.toolbox.title}
          value={section.tab}
          onChange={useSettingsStore.getState().setActiveToolboxTab}
          options={sections.map((each) => ({ value: each.tab, label: labelOf(each.tab) }))}
        />
        <ToolboxSearch label={search} />
        <AddMenu />
      </PageHeader>
      <div className="flex min-h-0 flex-1">
        <div key={tab} className="overlay-scroll min-w-0 flex-1 space-y-6 px-5 pb-8 has-[+aside]:pr-5">
          <Content />
        </div>
        {Panel && <Panel />}
      </div>
    </div>
  );
}

/**
 * Subscribes to the query here rather than in the page, so that a keystroke does not by itself
 * render the header and the tab switch again.
 */
function ToolboxSearch({ label }: { label: string }) {
  const query = useSettingsStore((state) => state.toolboxSearchQuery);
  return (
    <SearchField
      label={label}
      className="max-w-56 grow-99 basis-32"
      value={query}
      onChange={useSettingsStore.getState().setToolboxSearchQuery}
    />
  );
}
