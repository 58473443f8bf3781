import { randomBytes } from "node:crypto";
import { setTimeout as delay } from "node:timers/promises";
import { Variant } from "@jellybrick/dbus-next";
import { type BusCall, SessionBus } from "./SessionBus.ts";

const SERVICE = "org.freedesktop.secrets";
const SERVICE_PATH = "/org/freedesktop/secrets";
/** The keyring service answers with this path if there is no such object, or if the user need not be asked. */
const NONE = "/";

/** How long the keyring may wait for the user's password. He may be away, and the host starts without the key then. */
const PROMPT_LIMIT_MS = 60 * 60_000;

/**
 * Returns the application's key from the Linux desktop's keyring. The first call creates it. Resolves with undefined if
 * no keyring runs or the user doesn't unlock it.
 */
export async function secretServiceKey(application: string): Promise<Buffer | undefined> {
  const bus = await SessionBus.connect();
  if (!bus) return undefined;
  try {
    return await new Keyring(bus).key(application);
  } finally {
    bus.close();
  }
}

/** A secret as the keyring service transfers it. */
type Secret = [session: string, parameters: Buffer, value: Buffer, contentType: string];

class Keyring {
  readonly #bus: SessionBus;

  constructor(bus: SessionBus) {
    this.#bus = bus;
  }

  async key(application: string): Promise<Buffer | undefined> {
    // "plain" means that the key is transferred unencrypted. That is safe, since no other user can read this bus.
    const [, session] = (await this.#service("OpenSession", "sv", ["plain", new Variant("s", "")])) as [
      unknown,
      string,
    ];
    const attributes = { application, purpose: "string-encryption" };
    const [open, locked] = (await this.#service("SearchItems", "a{ss}", [attributes])) as [
      string[],
      string[],
    ];
    const item = open[0] ?? locked[0];
    if (item) {
      if (open.length === 0 && !(await this.#unlock(item))) return undefined;
      const [secret] = await this.#call(item, "Item", "GetSecret", "o", [session]);
      return (secret as Secret)[2];
    }

    const [collection] = (await this.#service("ReadAlias", "s", ["default"])) as [string];
    if (collection === NONE || !(await this.#unlock(collection))) return undefined;
    const key = randomBytes(32);
    const properties = {
      "org.freedesktop.Secret.Item.Label": new Variant("s", application),
      "org.freedesktop.Secret.Item.Attributes": new Variant("a{ss}", attributes),
    };
    const secret: Secret = [session, Buffer.alloc(0), key, "application/octet-stream"];
    const created = await this.#call(collection, "Collection", "CreateItem", "a{sv}(oayays)b", [
      properties,
      secret,
      false,
    ]);
    return (await this.#allowed(created[1] as string)) ? key : undefined;
  }

  async #unlock(path: string): Promise<boolean> {
    const [, prompt] = (await this.#service("Unlock", "ao", [[path]])) as [string[], string];
    return this.#allowed(prompt);
  }

  /** Lets the keyring ask the user for his permission, if it wants to, and returns whether he gave it. */
  async #allowed(prompt: string): Promise<boolean> {
    if (prompt === NONE) return true;
    const completed = { interface: "org.freedesktop.Secret.Prompt", member: "Completed", path: prompt };
    const answer = Promise.withResolvers<boolean>();
    const stop = await this.#bus.onSignal(completed, ([dismissed]) => answer.resolve(!dismissed));
    try {
      await this.#call(prompt, "Prompt", "Prompt", "s", [""]);
      return await Promise.race([answer.promise, delay(PROMPT_LIMIT_MS, false, { ref: false })]);
    } finally {
      stop();
    }
  }

  #service(member: string, signature: string, body: unknown[]): Promise<unknown[]> {
    return this.#call(SERVICE_PATH, "Service", member, signature, body);
  }

  #call(path: string, name: string, member: string, signature: string, body: unknown[]): Promise<unknown[]> {
    const call: BusCall = {
      destination: SERVICE,
      path,
      interface: `org.freedesktop.Secret.${name}`,
      member,
      signature,
      body,
    };
    return this.#bus.call(call);
  }
}
