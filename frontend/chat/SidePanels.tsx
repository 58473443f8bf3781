import { classNames } from "../shell/classNames.ts";
import type { SidePanel } from "../shell/features/Feature.ts";
import { FeatureView } from "../shell/features/FeatureView.tsx";
import { contributionsTo } from "../shell/features/places.ts";
import { useI18n } from "../shell/i18n/language.ts";
import { IconButton } from "../shell/ui/IconButton.tsx";
import { focusComposer } from "./composer/editor/useChatComposerAutoFocus.ts";
import { useShownView } from "./mainViews.ts";

/**
 * Draws the features' open side panels, or the buttons that open the closed ones. Both belong to the chat: they are
 * hidden while another screen is shown in its place.
 */
export function SidePanels({ part }: { part: "panels" | "buttons" }) {
  const Part = part === "panels" ? Panel : PanelButton;
  if (useShownView()) return null;
  // biome-ignore lint/suspicious/noArrayIndexKey: the list of features never changes
  return contributionsTo("sidePanel").map((panel, index) => <Part key={index} {...panel} />);
}

function Panel({ useState, load }: SidePanel) {
  return useState() === "open" && <FeatureView load={load} quiet />;
}

function PanelButton({ useState, icon: Icon, label, open }: SidePanel) {
  const { t } = useI18n();
  const state = useState();
  if (state === "open" || state === "unavailable") return null;
  return (
    <IconButton
      label={label(t)}
      className={classNames("-ml-3", state === "starting" && "invisible")}
      onClick={() => {
        open();
        focusComposer();
      }}
    >
      <Icon size={16} />
    </IconButton>
  );
}
