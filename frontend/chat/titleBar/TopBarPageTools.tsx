import { ChevronDown, CircleHelp } from "lucide-react";
import { useSettingsStore } from "../../settings/settingsStore.ts";
import { openUrl } from "../../shell/desktopBridge/shell.ts";
import { useI18n } from "../../shell/i18n/language.ts";
import { serviceAddress } from "../../shell/services.ts";
import { Button } from "../../shell/ui/Button.tsx";
import { IconButton } from "../../shell/ui/IconButton.tsx";
import { Menu, MenuChoice } from "../../shell/ui/Menu.tsx";

export function TopBarPageTools() {
  const { t, locale } = useI18n();
  const language = useSettingsStore((state) => state.language);
  const { pageTools, languageChinese, languageEnglish } = t.shellExtras.topBar;
  const guide = serviceAddress("site", "/help/guide");
  return (
    <nav aria-label={pageTools} className="flex shrink-0 items-center">
      {guide && (
        <IconButton label={t.sidebar.helpGuide} onClick={() => void openUrl(guide).catch(() => {})}>
          <CircleHelp size={16} />
        </IconButton>
      )}
      <Menu
        align="end"
        trigger={
          <Button variant="ghost" className="group gap-1 px-2 font-normal text-muted">
            {locale.startsWith("zh") ? languageChinese : languageEnglish}
            <ChevronDown
              size={13}
              className="transition-transform duration-120 group-data-[state=open]:rotate-180"
            />
          </Button>
        }
      >
        <MenuChoice
          value={language}
          onChange={(value) => useSettingsStore.getState().setLanguage(value)}
          options={[
            { value: "system", label: t.settings.followSystem },
            { value: "zh-CN", label: languageChinese },
            { value: "en-US", label: languageEnglish },
          ]}
        />
      </Menu>
    </nav>
  );
}
