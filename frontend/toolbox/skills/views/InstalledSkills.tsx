import { Check, FileText, SearchX, Zap } from "lucide-react";
import { memo, useMemo } from "react";
import { skillActivationPolicy } from "../../../../shared/skills/SkillActivationPolicy.ts";
import type { SkillDefinition, SkillSource } from "../../../../shared/skills/SkillDefinition.ts";
import { describeSkill } from "../../../run/skills/describeSkill.ts";
import { isSkillEnabled, switchSkill } from "../../../run/skills/skillSwitches.ts";
import { useSettingsStore } from "../../../settings/settingsStore.ts";
import { classNames } from "../../../shell/classNames.ts";
import { format, useTexts } from "../../../shell/i18n/language.ts";
import { skillTexts } from "../../../shell/i18n/texts/skills.ts";
import { Badge, type Tone } from "../../../shell/ui/Badge.tsx";
import { Button } from "../../../shell/ui/Button.tsx";
import { EmptyState } from "../../../shell/ui/EmptyState.tsx";
import { Toggle } from "../../../shell/ui/Toggle.tsx";
import { CardGroup } from "../../CardGroup.tsx";
import { useDiscoveryStore } from "../../discovery/discoveryStore.ts";
import { cardGrid, DiscoveryStatus, IconTile, ItemCard } from "../../items/parts.tsx";
import { useToolboxSearch } from "../../useToolboxSearch.ts";
import {
  matchesSearch,
  setSelection,
  showSkillDialog,
  toggleSelected,
  uninstallSkills,
  useSkillsTab,
} from "../skillsTab.ts";

export function InstalledSkills() {
  const texts = useTexts(skillTexts);
  const skills = useDiscoveryStore((state) => state.skills);
  const isLoaded = useDiscoveryStore((state) => state.workspace !== undefined);
  const query = useToolboxSearch();
  // Skills that are switched on come first. The order changes only when the skills are read again, not with each
  // switch: a card must not jump away from under the pointer.
  const ordered = useMemo(
    () => skills.toSorted((a, b) => Number(isSkillEnabled(b)) - Number(isSkillEnabled(a))),
    [skills],
  );
  const shown = ordered.filter((skill) => matchesSearch(skill, query));
  const mine = shown.filter(({ source }) => source !== "builtin");
  const groups = [
    [texts.mine, mine],
    [texts.builtin, shown.filter(({ source }) => source === "builtin")],
  ] as const;
  return (
    <>
      <DiscoveryStatus />
      {isLoaded && !query && mine.length === 0 && (
        <EmptyState
          className="rounded-card border border-border border-dashed py-8"
          icon={<Zap size={24} />}
          title={texts.empty}
          hint={texts.emptyHint}
        />
      )}
      {groups.map(([title, members]) => (
        <CardGroup key={title} title={title} count={members.length} className={cardGrid}>
          {members.map((skill) => (
            <SkillCard key={skill.name} skill={skill} />
          ))}
        </CardGroup>
      ))}
      {query && shown.length === 0 && <EmptyState icon={<SearchX size={24} />} title={texts.noSkillsFound} />}
      <BatchBar shown={shown} />
    </>
  );
}

export function useSkillEnabled(skill: SkillDefinition): boolean {
  return useSettingsStore((settings) => skillActivationPolicy.isEnabled(skill, settings));
}

export function SkillSwitch({ skill, className }: { skill: SkillDefinition; className?: string }) {
  const texts = useTexts(skillTexts);
  const isOn = useSkillEnabled(skill);
  return (
    <Toggle
      aria-label={format(texts.enableNamed, { name: skill.name })}
      checked={isOn}
      onChange={() => switchSkill(skill, !isOn)}
      className={className}
    />
  );
}

const SOURCE_TONES: Partial<Record<SkillSource, Tone>> = {
  builtin: "neutral",
  "workspace-auto": "clay",
  procedural: "clay",
  project: "accent",
  "project-standard": "accent",
  standard: "neutral",
};

export function SourceBadge({ skill: { source = "user" } }: { skill: SkillDefinition }) {
  const { sources } = useTexts(skillTexts);
  const tone = SOURCE_TONES[source];
  return tone && <Badge tone={tone}>{sources[source]}</Badge>;
}

const SkillCard = memo(function SkillCard({ skill }: { skill: SkillDefinition }) {
  const texts = useTexts(skillTexts);
  const { name } = skill;
  const isOn = useSkillEnabled(skill);
  const isSelected = useSkillsTab(({ selection }) => selection?.has(name));
  const isBatch = isSelected !== undefined;
  const icon = isBatch ? (
    <span className="grid size-10 shrink-0 place-items-center">
      <button
        type="button"
        aria-label={isSelected ? texts.deselect : texts.select}
        onClick={() => toggleSelected(name)}
        className={classNames(
          "relative z-1 grid size-5 place-items-center rounded-badge border",
          isSelected ? "border-accent bg-accent text-on-accent" : "border-border-strong",
        )}
      >
        {isSelected && <Check size={14} />}
      </button>
    </span>
  ) : (
    <IconTile isOff={!isOn}>
      <FileText size={18} />
    </IconTile>
  );
  return (
    <ItemCard
      icon={icon}
      name={name}
      description={describeSkill(skill)}
      tags={<SourceBadge skill={skill} />}
      isOff={!isOn}
      className={classNames(isSelected && "border-accent hover:border-accent")}
      onOpen={() => (isBatch ? toggleSelected(name) : showSkillDialog({ kind: "detail", skill }))}
      control={
        <SkillSwitch
          skill={skill}
          className={classNames(isOn && "opacity-0 group-focus-within:opacity-100 group-hover:opacity-100")}
        />
      }
    />
  );
});

function BatchBar({ shown }: { shown: SkillDefinition[] }) {
  const texts = useTexts(skillTexts);
  const skills = useDiscoveryStore((state) => state.skills);
  const selection = useSkillsTab((state) => state.selection);
  if (!selection) return null;
  const chosen = skills.filter(({ name }) => selection.has(name));
  // Selected skills that the search hides are not uninstalled.
  const removable = shown.filter(({ name, source }) => selection.has(name) && source !== "builtin");
  const switchAll = (enabled: boolean) => {
    for (const skill of chosen) switchSkill(skill, enabled);
  };
  return (
    <div className="sticky bottom-0 z-2 mx-auto flex w-fit items-center gap-1 rounded-card border border-border-strong bg-card py-1.5 pr-1.5 pl-4 shadow-menu">
      <span role="status" className="mr-2 text-list tabular-nums">
        {format(texts.selectedCount, { count: chosen.length })}
      </span>
      <Button variant="ghost" onClick={() => setSelection(shown.map(({ name }) => name))}>
        {texts.selectAll}
      </Button>
      <Button variant="ghost" disabled={chosen.length === 0} onClick={() => switchAll(true)}>
        {texts.enable}
      </Button>
      <Button variant="ghost" disabled={chosen.length === 0} onClick={() => switchAll(false)}>
        {texts.disable}
      </Button>
      <Button
        variant="ghost"
        className="text-danger hover:text-danger"
        disabled={removable.length === 0}
        onClick={() => uninstallSkills(removable)}
      >
        {texts.uninstall}
      </Button>
      <Button onClick={() => setSelection(undefined)}>{texts.done}</Button>
    </div>
  );
}
