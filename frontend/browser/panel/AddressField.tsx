import { type KeyboardEvent, useEffect, useRef, useState } from "react";
import type { BrowserTabState } from "../../../shared/browserPanel.ts";
import { percentDecoded } from "../../../shared/percentDecoded.ts";
import { useTexts } from "../../shell/i18n/language.ts";
import { browserTexts } from "../../shell/i18n/texts/browser.ts";
import { useBrowserPanelStore } from "../browserPanelStore.ts";
import { command } from "./panelCommands.ts";
import { isBlank } from "./tabLabels.ts";

/**
 * The address field of an empty tab takes the focus only if the tab is younger than this: the user has then just opened
 * it. An older tab has come back with its conversation.
 */
const JUST_OPENED_MS = 2000;

/** Shows a tab's address, and lets the user type another. What he types stays, even if the page moves on meanwhile. */
export function AddressField({ tab }: { tab: BrowserTabState | undefined }) {
  const { panel } = useTexts(browserTexts);
  const field = useRef<HTMLInputElement>(null);
  const [typed, setTyped] = useState<string>();
  const address = !tab || isBlank(tab) ? "" : tab.url;

  const [takesFocus] = useState(() => {
    const byAgent = useBrowserPanelStore.getState().snapshot.agentStatus.busy;
    return tab !== undefined && isBlank(tab) && !byAgent && Date.now() - tab.lastAccessTime < JUST_OPENED_MS;
  });
  useEffect(() => {
    if (takesFocus) field.current?.focus();
  }, [takesFocus]);

  const onKeyDown = ({ key, nativeEvent, currentTarget }: KeyboardEvent<HTMLInputElement>) => {
    if (nativeEvent.isComposing) return;
    if (key === "Escape") setTyped(undefined);
    const text = currentTarget.value.trim();
    if (key !== "Enter" || text === "") return;
    currentTarget.blur();
    command(({ navigate, createTab }) => (tab ? navigate(tab.id, text) : createTab(text)));
  };

  return (
    <div className="browser-address">
      <input
        ref={field}
        aria-label={panel.address}
        placeholder={panel.addressHint}
        spellCheck={false}
        autoComplete="off"
        value={typed ?? address}
        onChange={({ target }) => setTyped(target.value)}
        onFocus={({ target }) => target.select()}
        // Drops what the user has typed, unless he only switches to another window: this field then stays active.
        onBlur={({ target }) => document.activeElement !== target && setTyped(undefined)}
        onKeyDown={onKeyDown}
      />
      <AddressAtRest address={address} />
    </div>
  );
}

/** Makes the site's name stand out. Leaves out a user name and password in front of it, which could pose as a site. */
function AddressAtRest({ address }: { address: string }) {
  const url = URL.parse(address);
  if (!url) return null;
  const rest = url.pathname + url.search + url.hash;
  return (
    <span aria-hidden>
      {url.protocol === "http:" && "http://"}
      <b>{url.host}</b>
      {rest !== "/" && percentDecoded(rest)}
    </span>
  );
}
