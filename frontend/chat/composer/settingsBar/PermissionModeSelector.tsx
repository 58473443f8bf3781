import { ChevronDown, Shield, ShieldCheck } from "lucide-react";
import type { PermissionMode } from "../../../settings/settingsState.ts";
import { useSettingsStore } from "../../../settings/settingsStore.ts";
import { classNames } from "../../../shell/classNames.ts";
import { useI18n } from "../../../shell/i18n/language.ts";
import { Menu, MenuChoice, MenuLabel } from "../../../shell/ui/Menu.tsx";
import { settingsBarButton } from "./settingsBarButton.ts";

/** Lets the user choose how freely the agent may act. */
export function PermissionModeSelector() {
  const { t } = useI18n();
  const texts = t.settings;
  const mode = useSettingsStore(({ permissionMode }) => permissionMode);
  const options = [
    {
      value: "smart" as const,
      label: texts.permissionModeSmart,
      hint: texts.permissionModeSmartDesc,
      Icon: ShieldCheck,
    },
    {
      value: "autonomous" as const,
      label: texts.permissionModeAutonomous,
      hint: texts.permissionModeAutonomousDesc,
      Icon: Shield,
    },
  ];
  const { label, hint, Icon } =
    options.find(({ value }) => value === mode) ?? (options[0] as (typeof options)[0]);
  return (
    <Menu
      side="top"
      className="w-72"
      trigger={
        <button type="button" title={hint} className={classNames(settingsBarButton, "shrink-0")}>
          <Icon size={14} className="shrink-0 text-muted" />
          <span className="@max-[530px]:hidden">{label}</span>
          <ChevronDown size={13} className="shrink-0 text-faint @max-[530px]:hidden" />
        </button>
      }
    >
      <MenuLabel>{texts.permissionMode}</MenuLabel>
      <MenuChoice<PermissionMode>
        value={mode}
        onChange={(chosen) => useSettingsStore.getState().setPermissionMode(chosen)}
        options={options.map(({ Icon: OptionIcon, ...option }) => ({
          ...option,
          icon: <OptionIcon size={15} className="shrink-0 self-start text-muted" />,
        }))}
      />
    </Menu>
  );
}
