import { afterEach, beforeEach, expect, test } from "vitest";
import { callModel } from "../../shared/api/models.ts";
import type { ApiFormat } from "../../shared/providers.ts";
import { ModelServer } from "../support/modelServer/ModelServer.ts";
import { TestHost } from "../support/TestHost.ts";

const apiKey = "sk-secret-4711";
const messages = [{ role: "user" as const, content: "Hi" }];
let vendor: ModelServer;
let host: TestHost;

beforeEach(async () => {
  vendor = await ModelServer.start();
  const env = { TAVOAGENT_VENDOR_HOSTS: `api.openai.com=${vendor.url}` };
  host = await TestHost.start({ env });
});
afterEach(async () => {
  await host.dispose();
  await vendor.stop();
});

test("the host completes a text with whichever API the provider speaks, and tells nobody the key", async () => {
  vendor.play(["Hello ", "there"], ["你好"], ["Hallo"], { status: 401, message: `Wrong key ${apiKey}` });
  const call = (baseUrl: string, model: string, apiFormat?: ApiFormat) =>
    host.call(callModel, { provider: { baseUrl, apiFormat }, apiKey, model, system: "Be kind", messages });

  expect(await call(`${vendor.url}//`, "m")).toMatchObject({ success: true, data: { text: "Hello there" } });
  expect(await call("https://api.openai.com", "gpt-5")).toMatchObject({ data: { text: "你好" } });
  // A relay that knows only this format: nothing but the provider's own setting tells.
  expect(await call(vendor.url, "m", "openai-responses")).toMatchObject({ data: { text: "Hallo" } });
  expect(vendor.requests).toMatchObject([
    { path: "/v1/chat/completions", body: { max_tokens: 4096, temperature: 0.3 } },
    {
      path: "/v1/responses",
      body: { max_output_tokens: 4096, input: [{ content: "Be kind" }, messages[0]] },
    },
    { path: "/v1/responses", body: { model: "m" } },
  ]);
  expect(vendor.requests[1]?.body).not.toHaveProperty("temperature");

  const refused = await call(vendor.url, "m");
  expect(refused).toMatchObject({
    success: false,
    error: { code: "LLM_CALL_FAILED", message: "401 Wrong key ***" },
  });
  expect(await call("", "m")).toMatchObject({ error: { code: "INVALID_PARAMS" } });
  expect(host.output).not.toContain(apiKey);
});
