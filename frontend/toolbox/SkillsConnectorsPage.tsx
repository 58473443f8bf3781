import { Search, X } from "lucide-react";
import type { ComponentType } from "react";
import type { ToolboxTab } from "../settings/settingsState.ts";
import { useSettingsStore } from "../settings/settingsStore.ts";
import { useI18n, useTexts } from "../shell/i18n/language.ts";
import { toolboxPageTexts } from "../shell/i18n/texts/toolboxPage.ts";
import { productEdition } from "../shell/productEdition.ts";
import { IconButton } from "../shell/ui/IconButton.tsx";
import { Input } from "../shell/ui/Input.tsx";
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
  /** Where its texts stand under another name than the tab's. */
  texts?: keyof (typeof toolboxPageTexts)["zh-CN"]["tabs"];
  /** At the right end of the search. */
  AddMenu: ComponentType;
  Content: ComponentType;
  /** Beside the content, for what is selected in it. */
  Panel?: ComponentType;
}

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
  const { label, description, search } = tabs[section.texts ?? tab];
  return (
    <div className="mx-auto flex min-h-0 w-full max-w-[1184px] flex-1 flex-col">
      <header className="flex flex-wrap items-center gap-x-6 gap-y-3 px-8 pt-1 pb-5">
        <div className="min-w-0 flex-1 basis-56">
          <h1 className="font-semibold text-h1">{label}</h1>
          <p className="mt-0.5 text-list text-muted">{description}</p>
        </div>
        <SegmentedControl
          label={t.toolbox.title}
          value={section.tab}
          onChange={useSettingsStore.getState().setActiveToolboxTab}
          options={sections.map((each) => ({ value: each.tab, label: tabs[each.texts ?? each.tab].label }))}
        />
        <div className="flex min-w-0 gap-2">
          <SearchField label={search} />
          <AddMenu />
        </div>
      </header>
      <div className="flex min-h-0 flex-1">
        <div key={tab} className="overlay-scroll min-w-0 flex-1 space-y-6 px-8 pb-8 has-[+aside]:pr-5">
          <Content />
        </div>
        {Panel && <Panel />}
      </div>
    </div>
  );
}

function SearchField({ label }: { label: string }) {
  const { clearSearch } = useTexts(toolboxPageTexts);
  const query = useSettingsStore((state) => state.toolboxSearchQuery);
  const { setToolboxSearchQuery } = useSettingsStore.getState();
  return (
    <div className="relative w-56 min-w-0">
      <Search size={15} className="pointer-events-none absolute top-2.5 left-3 text-muted" />
      <Input
        aria-label={label}
        placeholder={label}
        className={query ? "px-9 text-list" : "text-ellipsis pl-9 text-list"}
        value={query}
        onChange={({ target }) => setToolboxSearchQuery(target.value)}
      />
      {query && (
        <IconButton
          size="icon-xs"
          label={clearSearch}
          className="absolute top-1 right-1"
          onClick={() => setToolboxSearchQuery("")}
        >
          <X size={14} />
        </IconButton>
      )}
    </div>
  );
}
