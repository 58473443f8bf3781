// What the page of every window does for it. A child frame has the channel alone.
import type { PageWindowState } from "../shared/bridge.ts";
import { desktop } from "./channel.ts";
import type { LayerAccess } from "./layers/LayerAccess.ts";

const media = {
  dark: matchMedia("(prefers-color-scheme: dark)"),
  fullScreen: matchMedia("(display-mode: fullscreen)"),
  reducedTransparency: matchMedia("(prefers-reduced-transparency: reduce)"),
  forcedColors: matchMedia("(forced-colors: active)"),
};

function reportState(): void {
  const state: PageWindowState = {
    focused: document.hasFocus(),
    hidden: document.hidden,
    scale: devicePixelRatio,
    fullScreen: media.fullScreen.matches,
    dark: media.dark.matches,
    reducedTransparency: media.reducedTransparency.matches,
    forcedColors: media.forcedColors.matches,
    width: outerWidth,
    height: outerHeight,
  };
  desktop.post("desktop:state", state);
}

for (const query of Object.values(media)) query.addEventListener("change", reportState);
for (const event of ["focus", "blur", "resize", "visibilitychange"]) addEventListener(event, reportState);
// While a child frame has the keyboard, only that frame learns that the window gains or loses it.
desktop.on("desktop:report-state", reportState);
reportState();

/** A move to a screen of another density changes no size. */
function watchScale(): void {
  const changed = () => {
    reportState();
    watchScale();
  };
  matchMedia(`(resolution: ${devicePixelRatio}dppx)`).addEventListener("change", changed, { once: true });
}
watchScale();

// The layers' script comes when it is needed, by when the page's own listeners would hear every key before it.
const layerAccess: LayerAccess = { desktop };
Object.defineProperty(globalThis, "tavoDesktopLayerAccess", { value: layerAccess });
for (const type of ["keydown", "keyup", "paste", "dragenter", "dragover", "dragleave", "drop"]) {
  addEventListener(type, (event) => layerAccess.hearFirst?.(event), { capture: true });
}

// Closing the window only hides it: the page goes on working. The host answers the browser's question.
// Reloads and links announce themselves as a navigation first and are let through; where a link leads, the
// host decides.
let navigating = false;
(window as { navigation?: EventTarget }).navigation?.addEventListener("navigate", (event) => {
  const { destination, downloadRequest } = event as Event & {
    destination: { sameDocument: boolean };
    downloadRequest: string | null;
  };
  navigating = !destination.sameDocument && downloadRequest === null;
  // The question follows at once, or never.
  setTimeout(() => {
    navigating = false;
  });
});
addEventListener("beforeunload", (event) => {
  if (!navigating) event.preventDefault();
});
