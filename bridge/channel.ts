// The wire between a page of ours and the host.
import type { PageChannel, PageWindowState } from "../shared/bridge.ts";

type HostMessage =
  { id: number; value: unknown } | { id: number; error: string } | { channel: string; payload: unknown };

declare const tavoDesktopCall: (text: string) => void;

const callHost = tavoDesktopCall;
const calls = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>();
const listeners = new Map<string, Set<(payload: never) => void>>();
const files = new Map<number, object>();
let nextId = 1;

function call(message: { channel: string; args: unknown[] }): Promise<unknown> {
  const id = nextId++;
  return new Promise((resolve, reject) => {
    calls.set(id, { resolve, reject });
    callHost(JSON.stringify({ id, ...message }));
  });
}

export const desktop: PageChannel = {
  invoke: (channel, ...args) => call({ channel, args }) as Promise<never>,
  on(channel, listener) {
    const entry = (payload: never) => listener(payload);
    const entries = listeners.get(channel) ?? new Set();
    listeners.set(channel, entries);
    entries.add(entry);
    return () => {
      entries.delete(entry);
    };
  },
  async pathOf(file) {
    const key = nextId++;
    files.set(key, file);
    try {
      return (await call({ channel: "desktop:file-path", args: [key] })) as string;
    } finally {
      files.delete(key);
    }
  },
};

Object.defineProperties(globalThis, {
  tavoDesktopReceive: {
    value: (message: HostMessage) => {
      if ("channel" in message) {
        for (const listener of [...(listeners.get(message.channel) ?? [])])
          listener(message.payload as never);
        return;
      }
      const waiting = calls.get(message.id);
      calls.delete(message.id);
      if ("error" in message) waiting?.reject(new Error(message.error));
      else waiting?.resolve(message.value);
    },
  },
  tavoDesktopFile: { value: (key: number) => files.get(key) },
});

const media = {
  dark: matchMedia("(prefers-color-scheme: dark)"),
  fullScreen: matchMedia("(display-mode: fullscreen)"),
  reducedTransparency: matchMedia("(prefers-reduced-transparency: reduce)"),
  forcedColors: matchMedia("(forced-colors: active)"),
};

function reportState(): void {
  const state: PageWindowState = {
    focused: document.hasFocus(),
    fullScreen: media.fullScreen.matches,
    dark: media.dark.matches,
    reducedTransparency: media.reducedTransparency.matches,
    forcedColors: media.forcedColors.matches,
    width: outerWidth,
    height: outerHeight,
  };
  callHost(JSON.stringify({ state }));
}

for (const query of Object.values(media)) query.addEventListener("change", reportState);
for (const event of ["focus", "blur", "resize"]) addEventListener(event, reportState);
reportState();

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

// Browser shortcuts that open another window, close this one, or reload, save or print its page.
addEventListener(
  "keydown",
  (event) => {
    const control = (event.ctrlKey || event.metaKey) && !event.altKey;
    const key = event.key.toLowerCase();
    if (key === "f5" || (control && ["n", "p", "r", "s", "t", "w"].includes(key))) event.preventDefault();
  },
  { capture: true },
);

// The browser's own menu offers to reload, print or translate the page, except where there is text to work with.
addEventListener("contextmenu", (event) => {
  const field = event.target instanceof Element && event.target.closest("input, textarea, [contenteditable]");
  if (!field && getSelection()?.isCollapsed !== false) event.preventDefault();
});
