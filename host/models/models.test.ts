/*
 * Tests the model domain against real files in a temporary folder, a map in place of the secret
 * store and a local server in place of the vendor. The first tests cover `auth.json` and
 * `models.json`: what is moved, kept, rewritten or forgotten. The last group runs the commands
 * from `createModels` through whole sign-ins, with the `openAddress` callback playing the user in
 * the browser. Files, secrets and server are made anew before each test that uses them.
 */
import { createHash } from "node:crypto";
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, test } from "vitest";
import { freePort } from "../../e2e/support/freePort.ts";
import type { ProviderCredential } from "../../runtime/models/types.ts";
import { reportOf } from "../../shared/failures/Failure.ts";
import { ChatGptSignIn } from "./ChatGptSignIn.ts";
import { configureRuntimeCredentialStore, createModels, type ModelsContext } from "./createModels.ts";
import type { OpenAddress } from "./ProviderSignInService.ts";
import type { Secrets } from "./Secrets.ts";

let folder: string;
let authPath: string;
/**
 * The content behind `secrets`, which tests fill and inspect directly.
 */
let kept: Map<string, string>;
let secrets: Secrets;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "tavo-models-"));
  authPath = join(folder, "agent", "auth.json");
  kept = new Map();
  secrets = {
    list: () => [...kept.keys()],
    get: (name) => kept.get(name),
    set: (name, value) => kept.set(name, value),
    delete: (name) => kept.delete(name),
  };
});
afterEach(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));

const key = (text: string): ProviderCredential => ({ type: "api_key", key: text });
/**
 * Also runs the move out of the secret store, so legacy secrets must be in `kept` before this is
 * called.
 */
const openStore = () => configureRuntimeCredentialStore(secrets, join(folder, "agent"));
/**
 * Reads the file itself, past the store, to show what is really on disk.
 */
const stored = () => JSON.parse(readFileSync(authPath, "utf8"));

describe("the credential file", () => {
  test("takes over what the secret store held, but for what it has itself or cannot read", async () => {
    mkdirSync(join(folder, "agent"));
    writeFileSync(authPath, JSON.stringify({ openai: key("new") }));
    // One legacy secret for each case: already in the file, new, not JSON, and JSON of an unknown
    // type. The fifth secret lacks the prefix and is not a candidate at all.
    kept.set("runtime:credential:openai", JSON.stringify(key("old")));
    kept.set("runtime:credential:deepseek", JSON.stringify(key("d")));
    kept.set("runtime:credential:xai", "no JSON");
    kept.set("runtime:credential:groq", '{"type":"cookie"}');
    kept.set("provider:openai", "other");
    await openStore();
    expect(stored()).toEqual({ openai: key("new"), deepseek: key("d") });
    expect([...kept.keys()]).not.toContain("runtime:credential:deepseek");
    // Five secrets went in and just that of deepseek was moved, so four remain. The outdated one
    // of openai is left too, since it was skipped and not moved.
    expect(kept.size).toBe(4);
  });

  test("makes changes to one provider in turn, and none without need", async () => {
    const store = await openStore();
    // Appends to the key it finds. If two changes overlapped, one letter would be lost.
    const add = (letter: string) =>
      store.modify("openai", async (current) =>
        key((current?.type === "api_key" ? current.key : "") + letter),
      );
    // The changes of openai run in the order of their calls: nothing becomes "a", then "ab". The
    // change of xai has its own queue but writes to the same file, and neither may undo the other.
    await Promise.all([add("a"), store.modify("xai", async () => key("x")), add("b")]);
    expect(stored()).toEqual({ openai: key("ab"), xai: key("x") });
    // The mask removes the file type from the mode, which leaves the permissions: access for the
    // owner alone.
    expect(statSync(authPath).mode & 0o777).toBe(0o600);
    expect(statSync(join(folder, "agent")).mode & 0o777).toBe(0o700);

    // A file replaced by a new one would have another inode number, so an equal number shows that
    // nothing was replaced.
    const before = statSync(authPath).ino;
    // A callback that returns undefined asks for no change, and `modify` then returns the current
    // credential.
    expect(await store.modify("openai", async () => undefined)).toEqual(key("ab"));
    await store.delete("nobody");
    expect(statSync(authPath).ino).toBe(before);
    await store.delete("openai");
    expect(await store.list()).toEqual([{ providerId: "xai", type: "api_key" }]);
  });

  test("keeps a damaged file aside, and changes nothing that it cannot read", async () => {
    // A folder in the place of the file makes reading fail for a reason other than bad JSON.
    // Opening the store still works, because without legacy secrets the move does not touch the
    // file.
    mkdirSync(authPath, { recursive: true });
    const store = await openStore();
    // `modify` passes the read error on, or it would write over content it has not seen. `read`
    // takes the same error as an empty file.
    await expect(store.modify("openai", async () => key("a"))).rejects.toThrow("EISDIR");
    expect(await store.read("openai")).toBeUndefined();
    rmSync(authPath, { recursive: true, maxRetries: 5 });

    // Broken JSON is treated differently: the change succeeds, and the old text is kept under
    // another name.
    writeFileSync(authPath, '{"openai":');
    await store.modify("xai", async () => key("x"));
    // If no such file exists, the path below is the folder itself, and reading it fails the test.
    const aside = readdirSync(join(folder, "agent")).find((name) => name.includes("damaged")) ?? "";
    expect(readFileSync(join(folder, "agent", aside), "utf8")).toBe('{"openai":');
    expect(stored()).toEqual({ xai: key("x") });
  });
});

test("models.json keeps what others wrote, and is written only for a change", async () => {
  const path = join(folder, "agent", "models.json");
  mkdirSync(join(folder, "agent"));
  // Neither the member `theme` nor the provider `other` comes from the program, so both must
  // survive a save.
  writeFileSync(path, '{"theme":1,"providers":{"other":{"name":"Other"}}}');
  const { definitions } = await createModels(context({}));
  const definition = {
    name: "Mine",
    baseUrl: "u",
    api: "openai-completions",
    apiKey: undefined,
    models: [],
  } as const;
  // `as const` makes the array of the definition readonly, so the call passes a fresh one.
  await definitions.save("tavo-mine", { ...definition, models: [] });
  // Taken after the first save: the second one brings an equal entry and must not replace the
  // file.
  const file = statSync(path).ino;
  await definitions.save("tavo-mine", { ...definition, models: [] });
  expect(statSync(path).ino).toBe(file);
  expect(JSON.parse(readFileSync(path, "utf8"))).toEqual({
    theme: 1,
    providers: {
      other: { name: "Other" },
      "tavo-mine": { name: "Mine", baseUrl: "u", api: "openai-completions", models: [] },
    },
  });
});

test("keys lie beside models.json, not in it, and go with their provider", async () => {
  const path = join(folder, "agent", "models.json");
  mkdirSync(join(folder, "agent"));
  // Entries with their keys in the file and no `configuredAs`, so they can't be traced to a
  // provider by id.
  const earlier = { openai: { apiKey: "sk-old" }, "tavo-relay": { apiKey: "sk-older" } };
  writeFileSync(path, JSON.stringify({ providers: { ...earlier, theirs: { apiKey: "sk-theirs" } } }));
  // The same key as in the entry `openai`. This equality is the one link from p1 to that entry.
  kept.set("provider:p1", "sk-old");
  const { definitions, commands } = await createModels(context({}));
  // Entries without a key give an empty array and so drop out of the list.
  const keys = async () => Object.values(await definitions.read()).flatMap(({ apiKey }) => apiKey ?? []);
  const entry = { name: "", baseUrl: "", api: "openai-completions" as const, models: [] };
  await definitions.save("deepseek", { ...entry, apiKey: "sk-2", configuredAs: "p2" });
  await definitions.save("tavo-p3", { ...entry, apiKey: "sk-3", configuredAs: "p3" });
  // The hosted provider: its key is not stored, which is why "sk-4" is absent from the list below.
  await definitions.save("tavo-enterprise", { ...entry, apiKey: "sk-4", configuredAs: "enterprise" });
  // The pattern needs a digit after "sk-", so it finds the keys saved here but not "sk-old",
  // "sk-older" or "sk-theirs", which were in the file before.
  expect(readFileSync(path, "utf8")).not.toMatch(/sk-\d/);
  expect(await keys()).toEqual(["sk-old", "sk-older", "sk-theirs", "sk-2", "sk-3"]);

  // "sk-old" goes because it equals the key of p1, and "sk-2" because its entry names p2 in
  // `configuredAs`.
  for (const providerId of ["p1", "p2"]) await commands?.tavo_provider_forget_keys?.({ providerId });
  expect(await keys()).toEqual(["sk-older", "sk-theirs", "sk-3"]);
  // A second store on the same file puts in a sign-in that the command must find there.
  const signIns = await openStore();
  await signIns.modify("openai-codex", async () => key("a sign-in"));
  // Without an id, all of our own keys go: "sk-older" and "sk-3" by the prefix of their entries,
  // and the sign-in because its provider is built in. "sk-theirs" stays.
  await commands?.tavo_provider_forget_keys?.({});
  expect(await keys()).toEqual(["sk-theirs"]);
  expect(await signIns.list()).toEqual([]);
});

/**
 * `rest` is spread last, so a test can replace any default.
 */
function context(rest: Partial<ModelsContext>): ModelsContext {
  return {
    dataDirectory: folder,
    agentDirectory: join(folder, "agent"),
    secrets,
    version: "1.2.3",
    fetch,
    publish: () => {},
    openAddress: async () => true,
    ...rest,
  };
}

/**
 * Port 0 lets the system choose a free port. `portOf` can tell it once the server listens, not
 * before.
 */
const listen = (server: Server): Promise<Server> =>
  new Promise((resolve) => server.listen(0, "127.0.0.1", () => resolve(server)));
const portOf = (server: Server) => (server.address() as AddressInfo).port;

describe("the ChatGPT subscription", () => {
  const claims = { "https://api.openai.com/auth": { chatgpt_account_id: "account-1" } };
  // Shaped like a JWT, of which just the middle part has content: the account id that must come
  // back in a header when the models are listed.
  const accessToken = `a.${Buffer.from(JSON.stringify(claims)).toString("base64url")}.c`;
  let vendor: Server;
  let url: string;
  // Taken from the address that a test "opens"; the server checks the code verifier against it.
  let challenge: string | null;
  let events: unknown[];
  // False until the first poll of the device sign-in, as if the user had yet to type the code.
  let typedCode: boolean;

  beforeEach(async () => {
    typedCode = false;
    events = [];
    // Plays the token endpoint, the device sign-in and the model list, told apart by path and, for
    // the list, by the account header.
    vendor = createServer(async (request, response) => {
      let body = "";
      for await (const piece of request) body += piece;
      const path = new URL(request.url ?? "", url).pathname;
      const answer = (status: number, data: object) => response.writeHead(status).end(JSON.stringify(data));
      if (path === "/oauth/token") {
        const form = new URLSearchParams(body);
        // The PKCE check: the hash of the verifier must equal the challenge from the opened
        // address. The code "typed" comes from the device sign-in, where no address carried a
        // challenge, and is exempt.
        const proof = createHash("sha256")
          .update(form.get("code_verifier") ?? "")
          .digest("base64url");
        const isKnown = form.get("code") === "typed" || (form.get("code") === "c0de" && proof === challenge);
        answer(isKnown ? 200 : 400, { access_token: accessToken, refresh_token: "r", expires_in: 3600 });
      } else if (path.endsWith("/usercode"))
        answer(200, { device_auth_id: "d", user_code: "AB-12", interval: "0.01" });
      else if (path.endsWith("/deviceauth/token")) {
        // The first poll gets 403, for "not yet", and the next one 200, so the sign-in has to ask
        // again.
        answer(typedCode ? 200 : 403, { authorization_code: "typed", code_verifier: "v" });
        typedCode = true;
      } else if (request.headers["chatgpt-account-id"] === "account-1") {
        // Five models, of which two may appear in the catalogue. The others are hidden, not
        // supported or without a `slug`.
        answer(200, {
          models: [
            {
              slug: "gpt-9",
              display_name: "GPT-9",
              max_context_window: 512_000,
              input_modalities: ["text", "image"],
              supported_reasoning_levels: [{}],
            },
            { slug: "small", context_window: 1000 },
            { slug: "hidden", visibility: "hide" },
            { slug: "not-here", supported_in_api: false },
            { display_name: "Nameless" },
          ],
        });
      } else answer(404, {});
    });
    await listen(vendor);
    url = `http://127.0.0.1:${portOf(vendor)}`;
  });
  afterEach(() => vendor.close());

  // Returns a function that runs a command by the end of its name: "auth_login" calls
  // `tavo_provider_auth_login`.
  async function subscription(port: number, openAddress: OpenAddress | undefined) {
    const { commands = {} } = await createModels(
      context({
        publish: (_, data) => events.push(data),
        openAddress,
        signIn: { issuer: url, port },
        // The model list is asked for at the provider's real address, which is replaced here. The
        // sign-in reaches the local server through `issuer`.
        fetch: (input, init) => fetch(String(input).replace("https://chatgpt.com", url), init),
      }),
    );
    return (
      name: "auth_status" | "auth_login" | "auth_logout" | "fetch_models",
      providerId = "openai-codex",
    ) => commands[`tavo_provider_${name}`]?.({ providerId });
  }

  test("is opened in the browser, lists its models, and is closed again", async () => {
    let visits = 0;
    // On the first visit the browser opens but nobody signs in, so that login stays pending until
    // the second one takes its place.
    const run = await subscription(await freePort(), async (address) => {
      // The user closes the first page and begins anew.
      if (++visits === 1) return true;
      const query = new URL(address).searchParams;
      challenge = query.get("code_challenge");
      const back = query.get("redirect_uri") ?? "";
      // A callback with a wrong state is refused, and must not end the sign-in that is still
      // waiting.
      expect((await fetch(`${back}?code=stolen&state=guessed`)).status).toBe(404);
      const headers = { "accept-language": "zh-CN,zh;q=0.9" };
      const page = await fetch(`${back}?code=c0de&state=${query.get("state")}`, { headers });
      expect(await page.text()).toContain("授权完成");
      return true;
    });
    expect(await run("auth_status")).toEqual({ authenticated: false });
    await expect(run("fetch_models")).rejects.toMatchObject({
      code: "TAVO_MODEL_FETCH_ERROR",
      failure: { code: "models.signInNeeded" },
    });
    // The expectation is attached at once and awaited later. Otherwise the rejection, which comes
    // during the second login, would have no handler.
    const givenUp = expect(run("auth_login")).rejects.toMatchObject({ code: "TAVO_AUTH_ERROR" });
    // Makes sure that the first login has opened its page before the second begins; the visits are
    // told apart by their count.
    await expect.poll(() => visits).toBe(1);
    expect(await run("auth_login")).toEqual({ authenticated: true });
    await givenUp;
    const asked = { providerId: "openai-codex", event: { type: "auth_url" } };
    expect(events).toMatchObject([asked, asked]);
    // "small" has no display name, so its id is the label, and its window of 1000 is too short for
    // the long context tag.
    expect(await run("fetch_models")).toEqual({
      providerId: "openai-codex",
      models: [
        {
          id: "gpt-9",
          label: "GPT-9",
          contextWindow: 512_000,
          inputModalities: ["text", "image"],
          capabilities: ["vision", "tool_use", "thinking", "long_context"],
        },
        { id: "small", label: "small", contextWindow: 1000, capabilities: ["tool_use"] },
      ],
    });
    expect(await run("auth_logout")).toEqual({ authenticated: false });
    // Refused before a browser opens, because this provider has no browser sign-in.
    await expect(run("auth_login", "deepseek")).rejects.toMatchObject({
      failure: { code: "models.noBrowserSignIn" },
    });
  });

  test("is opened by the last of several quick tries", async () => {
    const run = await subscription(0, async (address) => {
      const query = new URL(address).searchParams;
      challenge = query.get("code_challenge");
      await fetch(`${query.get("redirect_uri")}?code=c0de&state=${query.get("state")}`);
      return true;
    });
    // Unlike in the test above, nothing waits between the two logins. The first is given up before
    // it publishes an address, hence the single event at the end.
    const givenUp = expect(run("auth_login")).rejects.toMatchObject({ code: "TAVO_AUTH_ERROR" });
    expect(await run("auth_login")).toEqual({ authenticated: true });
    await givenUp;
    expect(events).toHaveLength(1);
  });

  test("is opened with a code where another program holds the port", async () => {
    const opened: string[] = [];
    // The port for the callback is the one on which the vendor's server listens, so it is taken.
    // `push` returns the new length, here 1, so the callback reports an opened browser.
    const run = await subscription(portOf(vendor), async (address) => opened.push(address) > 0);
    expect(await run("auth_login")).toEqual({ authenticated: true });
    expect(events).toMatchObject([{ event: { type: "device_code", userCode: "AB-12" } }]);
    expect(opened).toEqual([`${url}/codex/device`]);
  });

  test.each([
    [400, "models.signInNeeded"],
    [401, "models.signInNeeded"],
    [429, "models.signInUnavailable"],
    [503, "models.signInUnavailable"],
  ])("whose renewal is answered with %i says %s", async (status, code) => {
    // The answers have no body, so the status alone decides: 400 and 401 ask for a new sign-in,
    // 429 and 503 do not.
    const signIn = new ChatGptSignIn({ fetch: async () => new Response("", { status }) });
    const credential = { type: "oauth", accessToken, refreshToken: "r", expiresAt: 0 } as const;
    // `catch` turns the rejection into a value for `reportOf`.
    expect(reportOf(await signIn.refresh(credential).catch((error) => error))).toMatchObject({ code });
  });

  test.each<[string, OpenAddress | undefined]>([
    ["models.signInNeedsDesktop", undefined],
    ["models.browserNotOpened", async () => false],
  ])("needs a browser: %s", async (code, openAddress) => {
    // Without `openAddress` the login stops before it begins. With one that returns false it has
    // begun, and fails as soon as the address can't be opened.
    const run = await subscription(0, openAddress);
    await expect(run("auth_login")).rejects.toMatchObject({ failure: { code } });
  });
});
