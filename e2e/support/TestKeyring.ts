/*
 * Plays a Secret Service on the test's bus, with the items held in memory. The handlers read and
 * write the public fields, so a test can inspect `secrets` or flip `locked` between two calls.
 * Unlocking takes two steps: `Unlock` hands out a prompt, and calling that prompt leads to a
 * `Completed` signal after the user's turn.
 */
import { Message, type MessageBus, Variant } from "@jellybrick/dbus-next";
import type { TestBus } from "./TestBus.ts";

const COLLECTION = "/org/freedesktop/secrets/collection/login";
const PROMPT = "/org/freedesktop/secrets/prompt/1";

/** A desktop's keyring with one collection, as the Secret Service interface describes it. */
export class TestKeyring {
  readonly secrets = new Map<string, { attributes: Record<string, string>; value: Buffer }>();
  locked = false;
  /** What the user does when asked to unlock. */
  userUnlocks = true;
  /** He does it once this has settled. */
  userIsAway: Promise<unknown> = Promise.resolve();
  #service: MessageBus | undefined;

  static async start(bus: TestBus): Promise<TestKeyring> {
    const keyring = new TestKeyring();
    keyring.#service = await bus.play("org.freedesktop.secrets", {
      "Service.OpenSession": () => ["vo", new Variant("s", ""), "/session"],
      "Service.ReadAlias": () => ["o", COLLECTION],
      "Service.SearchItems": ([wanted]) => {
        // Attributes that the search doesn't name are ignored, so an empty search finds every
        // item.
        const found = [...keyring.secrets].filter(([, { attributes }]) =>
          Object.entries(wanted).every(([name, value]) => attributes[name] === value),
        );
        const paths = found.map(([path]) => path);
        // The first list is for unlocked items, the second for locked ones; one lock decides for
        // all.
        return keyring.locked ? ["aoao", [], paths] : ["aoao", paths, []];
      },
      "Service.Unlock": ([paths]) => (keyring.locked ? ["aoo", [], PROMPT] : ["aoo", paths, "/"]),
      "Prompt.Prompt": () => {
        // The reply to this call goes out first; the signal follows in a later turn, even if
        // `userIsAway` settled long ago.
        void keyring.userIsAway.then(() => setImmediate(() => keyring.#answerPrompt()));
        return [""];
      },
      "Collection.CreateItem": ([properties, secret]) => {
        if (keyring.locked) throw new Error("The collection is locked");
        // Counts from 1, so paths stay unique as long as no entry is deleted.
        const path = `${COLLECTION}/${keyring.secrets.size + 1}`;
        const attributes = properties["org.freedesktop.Secret.Item.Attributes"].value;
        // The value is the third part of the secret's struct, as in the answer of `GetSecret`.
        keyring.secrets.set(path, { attributes, value: secret[2] });
        return ["oo", path, "/"];
      },
      "Item.GetSecret": (_, path) => {
        if (keyring.locked) throw new Error("The item is locked");
        return [
          "(oayays)",
          ["/session", Buffer.alloc(0), keyring.secrets.get(path)?.value, "application/octet-stream"],
        ];
      },
    });
    return keyring;
  }

  #answerPrompt(): void {
    if (this.userUnlocks) this.locked = false;
    const result = new Variant("ao", []);
    // The first value says whether the prompt was dismissed, hence the negation.
    this.#service?.send(
      Message.newSignal(PROMPT, "org.freedesktop.Secret.Prompt", "Completed", "bv", [
        !this.userUnlocks,
        result,
      ]),
    );
  }
}
