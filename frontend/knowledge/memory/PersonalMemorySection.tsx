/*
 * Draws the settings section for personal memory: a header, a row of tabs and the content of the
 * chosen tab. Three tabs show a memory document through DocumentTab, and the fourth shows the
 * learned lessons. The current workspace path is passed on to the documents, and a change of tab
 * goes through leaveForms because it unmounts the form that is open.
 */
import { BookOpen, FolderKanban, Sparkles, User } from "lucide-react";
import { useState } from "react";
import { useWorkspaceStore } from "../../conversations/workspace/workspaceStore.ts";
import { SettingsSectionHeader } from "../../settings/views/SettingsSectionHeader.tsx";
import { leaveForms } from "../../settings/views/unsavedEdits.ts";
import { useI18n, useTexts } from "../../shell/i18n/language.ts";
import { memoryTexts } from "../../shell/i18n/texts/memory.ts";
import { TooltipProvider } from "../../shell/ui/Tooltip.tsx";
import { underlinedTab } from "../../shell/ui/tabLooks.ts";
import { DocumentTab } from "./DocumentTab.tsx";
import { LearningTab } from "./LearningTab.tsx";

/**
 * The keys other than "learning" are also passed to DocumentTab as its category, so they must stay
 * valid memory categories.
 */
const TABS = [
  { key: "user", label: "tabUser", icon: User },
  { key: "global", label: "tabGlobal", icon: BookOpen },
  { key: "project", label: "tabProject", icon: FolderKanban },
  { key: "learning", label: "tabLearning", icon: Sparkles },
] as const;

/**
 * The provider must enclose the panel, because the Radix tooltips on long entries throw without
 * one.
 */
export default function PersonalMemorySection() {
  const { t } = useI18n();
  return (
    <section className="space-y-5">
      <SettingsSectionHeader
        title={t.sidebar.personalMemoryTitle}
        description={t.sidebar.personalMemoryDesc}
      />
      <TooltipProvider delayDuration={300}>
        <MemoryPanel />
      </TooltipProvider>
    </section>
  );
}

function MemoryPanel() {
  const texts = useTexts(memoryTexts);
  // Turns null into undefined, the form in which DocumentTab takes a missing path.
  const workspacePath = useWorkspaceStore((state) => state.currentPath) ?? undefined;
  const [tab, setTab] = useState<(typeof TABS)[number]["key"]>("user");
  // The key on DocumentTab joins tab and path, so going from "project /a" to "project /b" mounts a
  // new component instead of carrying over the old document and edit.
  return (
    <div className="space-y-4">
      <fieldset aria-label={texts.categoryAriaLabel} className="flex gap-5 border-border border-b">
        {TABS.map(({ key, label, icon: Icon }) => (
          <button
            key={key}
            type="button"
            aria-pressed={key === tab}
            className={underlinedTab}
            onClick={() => key !== tab && void leaveForms(() => setTab(key))}
          >
            <Icon size={15} />
            {texts[label]}
          </button>
        ))}
      </fieldset>
      {tab === "learning" ? (
        <LearningTab />
      ) : (
        <DocumentTab key={`${tab} ${workspacePath}`} category={tab} workspacePath={workspacePath} />
      )}
    </div>
  );
}
