// Runs among the scripts of every frame of a web view. A headless browser refuses each permission without a word,
// so the functions that need one ask the host first. A page that goes round them is refused as before.
import type { SitePermission } from "../../shared/webViews.ts";
import { WRAPPER_EVENTS } from "./events.ts";

let nextId = 1;

/** Resolves when the host has decided: with the clipboard's text, where that was asked for and allowed. */
function ask(...permissions: SitePermission[]): Promise<string | null> {
  const id = nextId++;
  return new Promise((resolve) => {
    addEventListener(`${WRAPPER_EVENTS.answer}-${id}`, (event) => resolve((event as CustomEvent).detail), {
      once: true,
    });
    dispatchEvent(new CustomEvent(WRAPPER_EVENTS.ask, { detail: [id, ...permissions].join(" ") }));
  });
}

/** A proxy keeps the function's name and text. Several of these exist on encrypted sites alone. */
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

/** The page needs a number at once; the browser gives its own after the answer. */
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
// The browser's dialog for choosing a screen would open where nobody sees it.
wrap(mediaDevices, "getDisplayMedia", () => Promise.reject(refusal()));

// The view browser has a clipboard of its own; the user's is the window's.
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

// The choice of a passkey would wait where nobody sees it. Refused, a site offers its password.
for (const name of ["get", "create"] as const) {
  wrap(globalThis.CredentialsContainer?.prototype, name, (real, _, args) =>
    (args[0] as CredentialRequestOptions | undefined)?.publicKey ? Promise.reject(refusal()) : real(...args),
  );
}

// The preview would open where nobody sees it, and hold the page until it is closed.
wrap(window, "print", () => dispatchEvent(new Event(WRAPPER_EVENTS.print)));
