import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { createModels } from "../../models/createModels.ts";
import { SecretStore } from "../../secrets/SecretStore.ts";
import { AcpContentAdmission } from "./AcpContentAdmission.ts";
import { AcpSessionRegistry } from "./AcpSessionRegistry.ts";
import { acpRunConfig } from "./acpRunConfig.ts";

const root = mkdtempSync(join(tmpdir(), "tavo-test-"));
afterAll(() => rmSync(root, { recursive: true, maxRetries: 5 }));

const gateway = {
  name: "Gateway",
  baseUrl: "https://gateway.example/v1",
  api: "openai-responses",
  models: [{ id: "house-model", api: "openai-responses" }],
};
const usedLast = { defaultProvider: "tavo-gw", defaultModel: "house-model" };

test.each([
  [
    "nothing is known",
    {},
    {},
    {
      model: "deepseek-v4-flash",
      provider: { id: "deepseek", apiKey: "sk-deepseek", apiFormat: "openai-compatible" },
    },
  ],
  [
    "the desktop program has used a gateway",
    usedLast,
    {},
    {
      model: "house-model",
      provider: { name: "Gateway", baseUrl: gateway.baseUrl, apiKey: "sk-gw", apiFormat: "openai-responses" },
    },
  ],
  [
    "the environment knows better",
    usedLast,
    {
      TAVOAGENT_ACP_API_FORMAT: "other",
      TAVOAGENT_ACP_BASE_URL: "http://127.0.0.1:1",
      TAVOAGENT_ACP_API_KEY: "sk-env",
    },
    { provider: { baseUrl: "http://127.0.0.1:1", apiKey: "sk-env", apiFormat: "openai-compatible" } },
  ],
  [
    "the provider is set to nothing",
    usedLast,
    { TAVOAGENT_ACP_PROVIDER: "" },
    { provider: { id: "", apiKey: undefined } },
  ],
  [
    "a provider does not list the model: its key stays with it",
    {},
    { TAVOAGENT_ACP_PROVIDER: "openai", TAVOAGENT_ACP_MODEL: "unheard-of" },
    { provider: { apiKey: "sk-openai", baseUrl: expect.stringContaining("openai.com") } },
  ],
])("the model when %s", async (_, settings, env, expected) => {
  const agentDirectory = mkdtempSync(join(root, "agent-"));
  writeFileSync(join(agentDirectory, "settings.json"), JSON.stringify(settings));
  writeFileSync(join(agentDirectory, "models.json"), JSON.stringify({ providers: { "tavo-gw": gateway } }));
  const secrets = SecretStore.load(join(agentDirectory, "secrets.json"));
  for (const id of ["deepseek", "openai", "gw"]) secrets.set(`provider:${id}`, `sk-${id}`);
  const sources = { agentDirectory, secrets };
  const models = await createModels({
    ...sources,
    dataDirectory: root,
    version: "1",
    fetch,
    publish() {},
    openAddress: undefined,
  });
  expect(await acpRunConfig({ ...sources, models }, env)).toMatchObject(expected);
});

test("a record that names a file outside the attachments does not bring it to the model", async () => {
  const filePath = join(root, "conversations", "id_rsa");
  mkdirSync(join(root, "conversations"));
  writeFileSync(filePath, "the private key");
  const source = { type: "base64", media_type: "image/png", data: "" } as const;
  const history = await new AcpContentAdmission(root).hydrateHistory([
    { role: "user", content: [{ type: "image", filePath, source }] },
  ]);
  expect(history[0]?.content).toEqual([{ type: "text", text: "[图片附件已不可用，无法恢复图片内容。]" }]);
});

test.each([{ version: 2 }, { sessionId: "another" }, { history: null }])(
  "a record with %o is not loaded",
  async (change) => {
    const content = new AcpContentAdmission(root);
    mkdirSync(join(root, "acp-sessions"), { recursive: true });
    writeFileSync(
      content.recordPath("a"),
      JSON.stringify({ version: 1, sessionId: "a", history: [], ...change }),
    );
    const loading = new AcpSessionRegistry(content, async () => {}).load(
      { sessionId: "a", cwd: root, mcpServers: [] },
      {},
    );
    await expect(loading).rejects.toThrow("unknown ACP session: a");
  },
);

test("an empty session id names no folder to delete", async () => {
  const registry = new AcpSessionRegistry(new AcpContentAdmission(root), async () => {});
  await expect(registry.close("")).rejects.toThrow("invalid ACP session id");
});
