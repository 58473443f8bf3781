// Runs in the page of every window and reports its state to the host. Child frames only have `bridge/channel.ts`.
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
// While a child frame has the keyboard, only that frame hears that the window gains or loses focus. The host then asks
// this page for its state.
desktop.on("desktop:report-state", reportState);
reportState();

/** Moving the window to a screen with another pixel density fires no `resize`. */
function watchScale(): void {
  const changed = () => {
    reportState();
    watchScale();
  };
  matchMedia(`(resolution: ${devicePixelRatio}dppx)`).addEventListener("change", changed, { once: true });
}
watchScale();

// `bridge/layers/` is loaded only when needed. Listeners added then would get each key after the page's own. So they
// are added now, and call `bridge/layers/` once it is there.
const layerAccess: LayerAccess = { desktop };
Object.defineProperty(globalThis, "tavoDesktopLayerAccess", { value: layerAccess });
for (const type of ["keydown", "keyup", "paste", "dragenter", "dragover", "dragleave", "drop"]) {
  addEventListener(type, (event) => layerAccess.hearFirst?.(event), { capture: true });
}

// Closing the window must only hide it, since the page goes on working. So the page makes the browser ask whether to
// leave, and the host answers that question. Reloads and links fire "navigate" first and are let through here; the host
// decides where a link may lead.
let navigating = false;
(window as { navigation?: EventTarget }).navigation?.addEventListener("navigate", (event) => {
  const { destination, downloadRequest } = event as Event & {
    destination: { sameDocument: boolean };
    downloadRequest: string | null;
  };
  navigating = !destination.sameDocument && downloadRequest === null;
  // When a link or a reload leaves the page, "beforeunload" comes right after "navigate". If it comes later, the window
  // is being closed.
  setTimeout(() => {
    navigating = false;
  });
});
addEventListener("beforeunload", (event) => {
  if (!navigating) event.preventDefault();
});
