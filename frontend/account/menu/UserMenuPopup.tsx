/*
 * Renders one button from the sign-in state and the local profile, and uses it in two ways: alone,
 * where a click opens the sign-in, or as the trigger of the account menu. The menu leads to the
 * profile editor, the help guide and signing out. Name and picture are subscribed to in their
 * stores, so a saved profile or a new sign-in shows up here without further wiring.
 */
import { CircleHelp, LogOut, Pencil } from "lucide-react";
import { useEffect, useState } from "react";
import { useSettingsStore } from "../../settings/settingsStore.ts";
import { frontendConfirmationService } from "../../shell/confirmation/FrontendConfirmationService.ts";
import { openUrl } from "../../shell/desktopBridge/shell.ts";
import { FeatureView } from "../../shell/features/FeatureView.tsx";
import { getTexts, useI18n, useTexts } from "../../shell/i18n/language.ts";
import { accountMenuTexts } from "../../shell/i18n/texts/accountMenu.ts";
import { serviceAddress } from "../../shell/services.ts";
import { Button } from "../../shell/ui/Button.tsx";
import { Menu, MenuItem, MenuSeparator } from "../../shell/ui/Menu.tsx";
import { openLogin } from "../accountDialogs.ts";
import { signInRestored, useAuthStore } from "../authStore.ts";
import { logout } from "../session/logout.ts";
import { UserAvatar } from "./UserAvatar.tsx";

/**
 * The import runs when FeatureView calls this, so the editor's code is not loaded until it is
 * first opened. Keeping the function outside the component gives FeatureView the same one on each
 * render.
 */
const loadProfileEditor = () => import("./ProfileEditModal.tsx");

/** The sidebar's button with the user's name, which opens the account's menu. When signed out, it opens the sign-in. */
export default function UserMenuPopup() {
  const { t } = useI18n();
  const texts = useTexts(accountMenuTexts);
  const user = useAuthStore((state) => state.user);
  const nickname = useSettingsStore((state) => state.userNickname);
  const picture = useSettingsStore((state) => state.userAvatar);
  const [isEditing, setEditing] = useState(false);
  // Does not wait for `startAccount`, so that the user's name is already there when the splash screen disappears.
  useEffect(() => void signInRestored(), []);
  // Empty names are skipped like missing ones. The local nickname therefore appears only for an
  // account that has neither an account name nor a login name.
  const name = user
    ? user.accountName || user.loginName || nickname || texts.defaultNickname
    : texts.quickLogin;
  // With a user the button has no click handler of its own, because the menu that it triggers
  // handles the press. Signed out, it passes an empty picture, so the avatar stored on this
  // computer is not shown.
  const strip = (
    <Button
      variant="ghost"
      className="h-9 min-w-0 flex-1 justify-start gap-2 px-1.5 font-normal"
      onClick={user ? undefined : openLogin}
    >
      <UserAvatar picture={user ? picture : ""} className="size-7" />
      <span className="truncate">{name}</span>
    </Button>
  );
  // This return must stay below all the hooks: React needs them called in the same order whether
  // or not somebody is signed in.
  if (!user) return strip;
  // When there is no address for the guide, the menu drops the entry together with its separator,
  // so two separators do not end up next to each other.
  const guide = serviceAddress("site", "/help/guide");
  return (
    <>
      <Menu trigger={strip} side="top" className="w-60">
        <MenuItem className="gap-2.5 py-2" onSelect={() => setEditing(true)}>
          <UserAvatar picture={picture} className="size-9" />
          <span className="min-w-0 flex-1">
            <span className="block truncate font-medium">{name}</span>
            <span className="block text-note text-secondary">{texts.regularUser}</span>
          </span>
          <Pencil size={14} role="img" aria-label={texts.editProfile} className="text-muted" />
        </MenuItem>
        <MenuSeparator />
        {guide && (
          <>
            <MenuItem icon={<CircleHelp size={15} />} onSelect={() => void openUrl(guide).catch(() => {})}>
              {t.sidebar.helpGuide}
            </MenuItem>
            <MenuSeparator />
          </>
        )}
        <MenuItem icon={<LogOut size={15} />} onSelect={() => void confirmLogout()}>
          {texts.logout}
        </MenuItem>
      </Menu>
      {isEditing && (
        <FeatureView quiet load={loadProfileEditor} props={{ onClose: () => setEditing(false) }} />
      )}
    </>
  );
}

/**
 * Runs from an event handler, where hooks are not allowed, so it takes the texts through getTexts.
 * Declining leaves everything as it was. After a confirmation, logout is called without options
 * and therefore also reloads the page, in contrast to a sign-out by the guard, which skips that.
 */
async function confirmLogout(): Promise<void> {
  const texts = getTexts(accountMenuTexts);
  const { logoutTitle: title, logoutMessage: message, logout: confirmText } = texts;
  if (await frontendConfirmationService.confirm({ variant: "danger", title, message, confirmText }))
    await logout();
}
