// Runs among the page's scripts in every frame of a web view. A headless browser silently refuses every permission, so
// the functions that need one are wrapped to ask the host first. A page that gets round the wrappers is still refused.
import type { SitePermission } from "../../shared/webViews.ts";
import { WRAPPER_EVENTS } from "./events.ts";

let nextId = 1;

/** Resolves when the host has decided: with the clipboard's text if that was asked for and allowed, else with null. */
function ask(...permissions: SitePermission[]): Promise<string | null> {
  const id = nextId++;
  return new Promise((resolve) => {
    addEventListener(`${WRAPPER_EVENTS.answer}-${id}`, (event) => resolve((event as CustomEvent).detail), {
      once: true,
    });
    dispatchEvent(new CustomEvent(WRAPPER_EVENTS.ask, { detail: [id, ...permissions].join(" ") }));
  });
}

/**
 * Replaces a browser function by a proxy, which keeps its name and source text. Does nothing if the function is
 * missing, as several are on unencrypted sites.
 */
function wrap<Owner, Name extends keyof Owner>(
  owner: Owner | undefined,
  name: Name,
  wrapper: (real: (...args: unknown[]) => unknown, self: Owner, args: unknown[]) => unknown,
): void {
  const original = owner?.[name];
  if (!owner || typeof original !== "function") return;
  owner[name] = new Proxy(original, {
    apply: (real, self, args) => wrapper((...given) => Reflect.apply(real, self, given), self, args),
  });
}

const refusal = () => new DOMException("Permission denied", "NotAllowedError");

const geolocation = globalThis.Geolocation?.prototype;
wrap(geolocation, "getCurrentPosition", (real, _, args) => void ask("location").then(() => real(...args)));

/**
 * `watchPosition` must return a number at once, but the browser gives the real one only after the host's answer. Maps
 * the first to the second.
 */
const watches = new Map<unknown, unknown>();
wrap(geolocation, "watchPosition", (real, _, args) => {
  const number = nextId++;
  watches.set(number, undefined);
  void ask("location").then(() => watches.has(number) && watches.set(number, real(...args)));
  return number;
});
wrap(geolocation, "clearWatch", (real, _, [number]) => {
  real(watches.get(number) ?? 0);
  watches.delete(number);
});

wrap(globalThis.Notification, "requestPermission", (real, _, args) =>
  ask("notifications").then(() => real(...args)),
);

const mediaDevices = globalThis.MediaDevices?.prototype;
wrap(mediaDevices, "getUserMedia", async (real, _, args) => {
  const { audio, video } = (args[0] ?? {}) as MediaStreamConstraints;
  await ask(...(audio ? ["microphone" as const] : []), ...(video ? ["camera" as const] : []));
  return real(...args);
});
// The headless browser's dialog for choosing a screen would open where nobody sees it.
wrap(mediaDevices, "getDisplayMedia", () => Promise.reject(refusal()));

// Copying and pasting go through the host, because the headless browser has a clipboard of its own, not the user's.
const clipboard = globalThis.Clipboard?.prototype;
async function readText(): Promise<string> {
  const text = await ask("clipboard");
  if (text === null) throw refusal();
  return text;
}
async function writeText(text: unknown): Promise<void> {
  if (!navigator.userActivation.isActive) throw refusal();
  dispatchEvent(new CustomEvent(WRAPPER_EVENTS.copy, { detail: String(text) }));
}
wrap(clipboard, "readText", readText);
wrap(clipboard, "read", async () => [
  new ClipboardItem({ "text/plain": new Blob([await readText()], { type: "text/plain" }) }),
]);
wrap(clipboard, "writeText", (_, __, [text]) => writeText(text));
wrap(clipboard, "write", async (_, __, [items]) => {
  const blob = await (items as ClipboardItem[])[0]?.getType("text/plain");
  await writeText((await blob?.text()) ?? "");
});

wrap(HTMLInputElement.prototype, "showPicker", (real, field) => {
  real();
  field.dispatchEvent(new Event(WRAPPER_EVENTS.picker, { composed: true }));
});

// The dialog for choosing a passkey would wait where nobody sees it. When passkeys are refused, sites offer to sign in
// with a password.
for (const name of ["get", "create"] as const) {
  wrap(globalThis.CredentialsContainer?.prototype, name, (real, _, args) =>
    (args[0] as CredentialRequestOptions | undefined)?.publicKey ? Promise.reject(refusal()) : real(...args),
  );
}

// The print preview would open where nobody sees it, and block the page until it is closed.
wrap(window, "print", () => dispatchEvent(new Event(WRAPPER_EVENTS.print)));
