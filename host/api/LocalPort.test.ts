import { once } from "node:events";
import { type AddressInfo, createServer } from "node:net";
import { networkInterfaces } from "node:os";
import { expect, test } from "vitest";
import { LocalPort } from "./LocalPort.ts";

const hasSecondAddress = Object.values(networkInterfaces()).some((each) =>
  each?.some(({ address }) => address === "::1"),
);

test.skipIf(!hasSecondAddress)("the port is ours on both loopback addresses, or on none", async () => {
  // Port 0 lets the system choose a free one, which `number` then tells.
  const port = await LocalPort.take(0, "127.0.0.1");
  port.serve((_, response) => response.end("ours"));
  expect(await (await fetch(`http://[::1]:${port.number}/`)).text()).toBe("ours");
  await port.release();

  const stranger = createServer().listen(0, "::1");
  await once(stranger, "listening");
  // The stranger listens only on "::1", so it is the second server that can't listen.
  const taking = LocalPort.take((stranger.address() as AddressInfo).port, "127.0.0.1");
  await expect(taking).rejects.toMatchObject({ code: "EADDRINUSE" });
  stranger.close();
});
