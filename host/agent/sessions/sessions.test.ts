import { mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { ScriptedModel } from "../../../e2e/support/ScriptedModel.ts";
import { ModelRegistry } from "../../../runtime/models/ModelRegistry.ts";
import { RuntimeSettings } from "../../../runtime/resources/RuntimeSettings.ts";
import { ProviderDefinitionFile } from "../../models/ProviderDefinitionFile.ts";
import { RuntimeAuthFileCredentialStore } from "../../models/RuntimeAuthFileCredentialStore.ts";
import { SecretStore } from "../../secrets/SecretStore.ts";
import { PrivateJsonFile } from "../../storage/PrivateJsonFile.ts";
import { ModelRuntimeBridge } from "./ModelRuntimeBridge.ts";
import { RuntimeAgentSessionHost } from "./RuntimeAgentSessionHost.ts";
import { DefaultRuntimeCodingSessionFactory } from "./RuntimeCodingSessionFactory.ts";
import { todoRuntimeProjection } from "./TodoRuntimeProjection.ts";

let folder: string;
let settings: RuntimeSettings;
const fileOf = (name: string) => new PrivateJsonFile(join(folder, name));

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "agent-sessions-"));
  settings = new RuntimeSettings(fileOf("settings.json"));
});
afterEach(() => rm(folder, { recursive: true, maxRetries: 5 }));

test("a conversation has one session, whoever asks, until it is released", async () => {
  const model = new ScriptedModel();
  const host = new RuntimeAgentSessionHost(new DefaultRuntimeCodingSessionFactory(settings));
  const options = {
    conversationId: "c",
    cwd: folder,
    place: { persistence: "in-memory" as const },
    model: model.model,
    stream: model.stream,
  };
  const [session, same] = await Promise.all([host.acquire(options), host.acquire(options)]);
  expect(same).toBe(session);
  expect(await host.acquire({ ...options, noTools: true })).toBe(session);
  await expect(host.acquire({ ...options, cwd: "/" })).rejects.toThrow("different session options");

  model.play([new Promise(() => {})]);
  const prompt = session.prompt("Work");
  expect(await host.release("c")).toBe(false);
  expect(await host.release("c", { abort: true })).toBe(true);
  await prompt;
  expect(host.get("c")).toBeUndefined();
  expect(await host.release("c")).toBe(false);
  expect(await host.acquire({ ...options, cwd: "/" })).not.toBe(session);
});

function openBridge(ask = fetch): ModelRuntimeBridge {
  const credentials = new RuntimeAuthFileCredentialStore(fileOf("auth.json"));
  const secrets = SecretStore.load(join(folder, "secrets.json"));
  const models = {
    builtin: ModelRegistry.builtin(credentials),
    definitions: new ProviderDefinitionFile(fileOf("models.json"), secrets),
  };
  return new ModelRuntimeBridge({ ownsData: true, models, settings, fetch: ask });
}

test("the runtime's files follow the chosen model and keep everything else", async () => {
  const bridge = openBridge();
  await writeFile(join(folder, "models.json"), '{"providers":{"mine":{"name":"Mine"}},"note":1}');
  await writeFile(join(folder, "settings.json"), '{"shellPath":"/bin/zsh","compaction":{"enabled":false}}');

  const provider = {
    id: "relay",
    name: "Relay",
    baseUrl: "https://relay.example",
    apiFormat: "openai-compatible",
  } as const;
  const { model } = await bridge.create({ provider, model: "nobody-knows-it", maxOutputTokens: 4_000 });
  expect(model).toMatchObject({ contextWindow: 128_000, maxTokens: 4_000, input: ["text"] });
  const written = JSON.parse(await readFile(join(folder, "models.json"), "utf8"));
  expect(written).toMatchObject({
    note: 1,
    providers: {
      mine: { name: "Mine" },
      "tavo-relay": { name: "Relay", baseUrl: "https://relay.example/v1", api: "openai-completions" },
    },
  });
  expect(written.providers["tavo-relay"]).not.toHaveProperty("apiKey");
  expect(written.providers["tavo-relay"].models[0]).not.toHaveProperty("contextWindow");
  expect(JSON.parse(await readFile(join(folder, "settings.json"), "utf8"))).toEqual({
    shellPath: "/bin/zsh",
    defaultProvider: "tavo-relay",
    defaultModel: "nobody-knows-it",
  });
});

test("the context window at Ollama is the one with which it loads the model, not the model's own", async () => {
  const asked: string[] = [];
  const bridge = openBridge(async (input) => {
    asked.push(new URL(String(input)).pathname);
    const isLoaded = asked.includes("/api/generate");
    return Response.json({ models: isLoaded ? [{ model: "qwen3:latest", context_length: 32_768 }] : [] });
  });
  // As the user has typed it.
  const baseUrl = "localhost:11434";
  const provider = { id: "custom-1", baseUrl, apiFormat: "openai-compatible" } as const;
  const windowOf = async (modelId: string) => {
    const { model } = await bridge.create({ provider, model: modelId });
    return model.findWindow?.(new AbortController().signal);
  };
  expect(await windowOf("glm-5:cloud")).toBeUndefined();
  expect(asked).toEqual([]);
  expect(await windowOf("qwen3")).toBe(32_768);
});

test("of equal tasks the open one counts, and only one is in progress", () => {
  const task = (subject: string, status: string) => ({ subject, status });
  const tasks = [
    task("A", "completed"),
    task(" a ", "in_progress"),
    task("B", "in_progress"),
    task("C", "deleted"),
  ];
  expect(todoRuntimeProjection.project({ details: { tasks } })).toEqual([
    { content: "a", status: "in_progress" },
    { content: "B", status: "pending" },
  ]);
  expect(todoRuntimeProjection.project({ details: { tasks: [task("C", "deleted")] } })).toEqual([]);
  expect(todoRuntimeProjection.project({ details: {} })).toBeUndefined();
});
