import { describe, expect, test } from "vitest";
import { hasDbus, TestBus } from "../support/TestBus.ts";
import { TestKeyring } from "../support/TestKeyring.ts";
import { ChannelWindow } from "./ChannelWindow.ts";

describe.skipIf(!hasDbus)("with a keyring that the user unlocks late", () => {
  const app = new ChannelWindow();

  test("channels connect, and the model's key is back, as soon as it is open", async () => {
    const bus = await TestBus.start();
    const keyring = await TestKeyring.start(bus);
    const { socket } = app.platforms.feishu;
    app.env = { DBUS_SESSION_BUS_ADDRESS: bus.address };
    await app.host.quit();
    await app.open();
    await app.useChannels();
    await expect.poll(() => socket.isConnected).toBe(true);
    await app.host.quit();
    await expect.poll(() => socket.isConnected).toBe(false);

    const unlock = Promise.withResolvers<void>();
    keyring.locked = true;
    keyring.userIsAway = unlock.promise;
    await app.open();
    await app.page.getByText("The stored API key cannot be read").waitFor();
    expect(socket.isConnected).toBe(false);
    unlock.resolve();
    await expect.poll(() => socket.isConnected).toBe(true);
    await app.page.getByText("The stored API key cannot be read").waitFor({ state: "detached" });
    await bus.stop();
  });
});
