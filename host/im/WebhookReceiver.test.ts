import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { freePort } from "../../e2e/support/freePort.ts";
import { RealtimeEventService } from "../api/RealtimeEventService.ts";
import { SecretStore } from "../secrets/SecretStore.ts";
import { InboundMessages } from "./InboundMessages.ts";
import { WebhookReceiver } from "./WebhookReceiver.ts";

function makeReceiver(dataDirectory: string): WebhookReceiver {
  const secrets = SecretStore.load(join(dataDirectory, "secrets.json"));
  const messages = new InboundMessages(new RealtimeEventService());
  const receiver = new WebhookReceiver({ dataDirectory, secrets, messages });
  onTestFinished(() => receiver.close());
  return receiver;
}

/** With the port that an earlier start has chosen. */
function makeFolder(port: number): string {
  const folder = mkdtempSync(join(tmpdir(), "tavo-im-"));
  writeFileSync(join(folder, "webhook-receiver.json"), JSON.stringify({ port }));
  onTestFinished(() => rmSync(folder, { recursive: true, maxRetries: 5 }));
  return folder;
}

test("the address that platforms were given holds from start to start", async () => {
  const ownPort = await freePort();
  const folder = makeFolder(ownPort);
  const other = createServer();
  await new Promise<void>((resolve) => other.listen(ownPort, "127.0.0.1", resolve));
  const displaced = makeReceiver(folder);
  const { port, token } = await displaced.open();
  expect(port).not.toBe(ownPort);
  await displaced.close();
  await new Promise((resolve) => other.close(resolve));
  expect(await makeReceiver(folder).open()).toEqual({ port: ownPort, token });
});

// Only there this computer has a second address that is not its own to a sender.
test.skipIf(process.platform !== "linux")(
  "the local network is heard for a few platforms alone",
  async () => {
    const receiver = makeReceiver(makeFolder(await freePort()));
    const { port, token } = await receiver.open();
    const post = (path: string) =>
      fetch(`http://127.0.0.2:${port}${path}`, { method: "POST", body: "{}" }).then(
        ({ status }) => status,
        () => "unreachable",
      );
    const withToken = (platform: string) => `/im/${platform}/webhook?token=${token}`;
    expect(await post(withToken("fax"))).toBe("unreachable");

    await receiver.open([
      { platform: "fax" },
      { platform: "pager", senderHost: "127.0.0.1" },
      { platform: "telex", senderHost: "192.0.2.1" },
    ]);
    expect([
      await post(withToken("fax")),
      await post("/im/fax/webhook"),
      await post(withToken("slack")),
      await post("/"),
      await post("/im/telex/webhook"),
    ]).toEqual([200, 403, 403, 200, 403]);

    await receiver.open([]);
    expect(await post(withToken("fax"))).toBe("unreachable");
  },
);
