/*
 * Runs the encryption against a test bus, then with a bus address that leads nowhere. The tests in
 * the group share one bus, and the keyring started on it is never stopped here, so the test
 * without a keyring has to come first.
 */
import { afterAll, beforeAll, beforeEach, describe, expect, test } from "vitest";
import { hasDbus, TestBus } from "../../e2e/support/TestBus.ts";
import { TestKeyring } from "../../e2e/support/TestKeyring.ts";
import { openStringEncryption } from "./StringEncryption.ts";

const text = "sk-密钥-1";

describe.skipIf(!hasDbus)("with a desktop session", () => {
  let bus: TestBus;
  beforeAll(async () => {
    bus = await TestBus.start();
  });
  beforeEach(() => {
    process.env.DBUS_SESSION_BUS_ADDRESS = bus.address;
  });
  afterAll(() => bus.stop());

  test("without a keyring there is no encryption", async () => {
    expect(await openStringEncryption("Example")).toBeUndefined();
  });

  test("the keyring keeps one key for each application, through a locked start too", async () => {
    const keyring = await TestKeyring.start(bus);
    const first = await openStringEncryption("Example");
    const stored = first?.encrypt(text) as Buffer;
    expect(stored.includes(text)).toBe(false);
    expect((await openStringEncryption("Example"))?.decrypt(stored)).toBe(text);
    const other = await openStringEncryption("Other");
    expect(() => other?.decrypt(stored)).toThrow();

    keyring.locked = true;
    keyring.userUnlocks = false;
    expect(await openStringEncryption("Example")).toBeUndefined();
    keyring.userUnlocks = true;
    expect((await openStringEncryption("Example"))?.decrypt(stored)).toBe(text);
    // "Example" was opened four times and "Other" once, so two secrets show that neither a
    // repeated nor a refused start stored another key.
    expect(keyring.secrets.size).toBe(2);

    // The stored bytes are 12 for the vector, 16 for the tag and 11 of text, so this flips one bit
    // of the text, and the tag no longer matches.
    stored[stored.length - 1] = (stored.at(-1) as number) ^ 1;
    expect(() => first?.decrypt(stored)).toThrow();
  });
});

test("without a desktop session there is no encryption", async () => {
  process.env.DBUS_SESSION_BUS_ADDRESS = "unix:path=/nowhere/bus";
  expect(await openStringEncryption("Example")).toBeUndefined();
});
