// The messages between a page of the program and the host.
import type { PageChannel } from "../shared/bridge.ts";
import "./browserShortcuts.ts";

/**
 * An answer carries the id of its call, an event carries a channel instead.
 */
type HostMessage =
  { id: number; value: unknown } | { id: number; error: string } | { channel: string; payload: unknown };

declare const tavoDesktopCall: (text: string) => void;

const callHost = tavoDesktopCall;
const calls = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>();
const listeners = new Map<string, Set<(payload: never) => void>>();
const files = new Map<number, object>();
/**
 * Shared by calls and files: `pathOf` may take 1 as the file's key, and its call then takes 2.
 */
let nextId = 1;

function call(message: { channel: string; args: unknown[] }): Promise<unknown> {
  const id = nextId++;
  return new Promise((resolve, reject) => {
    // Entered before sending, so that even an immediate answer finds its call.
    calls.set(id, { resolve, reject });
    callHost(JSON.stringify({ id, ...message }));
  });
}

export const desktop: PageChannel = {
  invoke: (channel, ...args) => call({ channel, args }) as Promise<never>,
  // Has no id, so the host can't answer and the caller learns of no failure.
  post: (channel, ...args) => callHost(JSON.stringify({ channel, args })),
  on(channel, listener) {
    // A wrapper of its own for each registration, so that a listener added twice is called twice
    // and removed one at a time.
    const entry = (payload: never) => listener(payload);
    const entries = listeners.get(channel) ?? new Set();
    listeners.set(channel, entries);
    entries.add(entry);
    return () => {
      entries.delete(entry);
    };
  },
  // A file can't travel as JSON. The host gets a number and can fetch the object with
  // `tavoDesktopFile` until the call has settled.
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
        // Goes through a copy, because listeners may add or remove others while they run.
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

addEventListener("focus", () => desktop.post("desktop:focus", true));
addEventListener("blur", () => desktop.post("desktop:focus", false));
