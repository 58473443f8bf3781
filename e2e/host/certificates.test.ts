import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { createServer } from "node:https";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { fetchOutside } from "../../shared/api/outsideFetch.ts";
import { makeCertificate } from "../support/mail/TestCertificate.ts";
import { lacks } from "../support/systemPackages.ts";
import { TestHost } from "../support/TestHost.ts";

test.skipIf(process.platform !== "linux" || lacks("openssl"))(
  "a host behind a company's gateway is trusted as the system trusts it, and no other",
  async () => {
    const folder = mkdtempSync(join(tmpdir(), "tavo-gateway-"));
    onTestFinished(() => rmSync(folder, { recursive: true, maxRetries: 5 }));
    const certificate = makeCertificate(folder, "gateway");
    const gateway = createServer(certificate, (_, answer) => answer.end("through")).listen(0, "127.0.0.1");
    await once(gateway, "listening");
    onTestFinished(() => void gateway.close());
    const url = `https://127.0.0.1:${(gateway.address() as AddressInfo).port}/`;
    for (const [store, expected] of [
      [certificate.certPath, { success: true, data: { body: "through" } }],
      ["/nowhere", { success: false }],
    ] as const) {
      const host = await TestHost.start({ env: { SSL_CERT_FILE: store } });
      expect(await host.call(fetchOutside, { url })).toMatchObject(expected);
      await host.dispose();
    }
  },
);
