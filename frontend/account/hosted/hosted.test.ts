/*
 * Checks how an account gets its hosted models, its balance and its records, against a simulated
 * cloud whose accounts and wallets the tests change directly. Most tests sign in first, then let a
 * service give a prepared answer or hold one back, and compare the state of `provisioning` with
 * the provider that `hostedProvider` returns. Starting and stopping `provisioning` around each
 * test keeps one account's models out of the next test.
 */
import { rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, test } from "vitest";
import { pageInNode } from "../../../e2e/account/pageInNode.ts";
import type { CloudAccount, Wallet } from "../../../e2e/support/cloud/cloudState.ts";
import { Reply } from "../../../e2e/support/cloud/StandIn.ts";
import { until } from "../../../e2e/support/TestHost.ts";
import type { ProviderConfig } from "../../../shared/providers.ts";
import { provideHostedService } from "../../settings/providers/hostedService.ts";
import { refreshModels } from "../../settings/providers/refreshModels.ts";
import { useSettingsStore } from "../../settings/settingsStore.ts";
import { type AuthUser, useAuthStore } from "../authStore.ts";
import { logout } from "../session/logout.ts";
import { login } from "../signIn/signIn.ts";
import {
  hostedProvider,
  enterpriseModelProvisioning as provisioning,
} from "./EnterpriseModelProvisioningService.ts";
import { normalizeEnterpriseConfig } from "./enterpriseConfig.ts";
import { modelUsageService } from "./modelUsageService.ts";

const world = pageInNode();
const CONFIG = "/api/modelConfig/get";
const BALANCE = "/api/usage/token/";

const modelFile = () => join(world.host.dataDirectory, "model.txt");
const signOut = () => logout({ skipReload: true });

/** Resolves once the account's models and their balance have arrived. */
async function signIn(account: CloudAccount): Promise<void> {
  await login(account.loginName, account.password);
  // Without a wallet there is no balance to wait for; with one, the sign-in counts as finished
  // only when the balance is there too.
  await until(
    () =>
      provisioning.getSnapshot().status !== "checking" &&
      (!account.wallet || hostedProvider()?.enterpriseUsage),
  );
}

/**
 * The returned wallet is the cloud's own object: a test that changes it changes what the services
 * answer next.
 */
async function signInWithWallet(details: Partial<Wallet> = {}): Promise<Wallet> {
  const wallet = world.cloud.state.addWallet(details);
  await signIn(world.cloud.state.addAccount({ wallet }));
  return wallet;
}

/**
 * Writes the file as a Windows editor might leave it, with a byte order mark, a comment, a blank
 * line and CRLF. The indent of 1 spreads the JSON over several lines, so that line breaks occur
 * inside it too.
 */
function install({ key }: Wallet): void {
  const config = JSON.stringify(
    { Domain: "https://models.example/v1", TokenKey: key, Models: ["local"] },
    null,
    1,
  );
  writeFileSync(modelFile(), `\ufeff# 预装\n\n${config}`.replaceAll("\n", "\r\n"));
}

let stop: () => void;
provideHostedService(provisioning);
beforeEach(() => {
  stop = provisioning.start();
});
// The file and the sign-in have to go before `bootstrap`, which then finds neither and leaves no
// provider behind. `stop` comes last.
afterEach(async () => {
  rmSync(modelFile(), { force: true });
  await signOut();
  await provisioning.bootstrap();
  stop();
});

describe("the configuration", () => {
  // The first row below changes nothing and shows the cleaning: the slash at the end goes, ` k `
  // becomes `k`, and ` a ` is dropped as a second `a`.
  const whole = { Domain: "http://models.example/v1/", TokenKey: " k ", Models: ["a", "b", " a "] };

  test.each([
    [
      {},
      { Domain: "http://models.example/v1", TokenKey: "k", Models: ["a", "b"], ModelServiceName: "企业模型" },
    ],
    [{ Models: ["a", 7] }, undefined],
    [{ Domain: "https://ann@models.example" }, undefined],
    [{ Domain: "ftp://models.example" }, undefined],
    [{ TokenKey: " " }, undefined],
  ])("with %j is normalised or refused", (change, config) => {
    expect(normalizeEnterpriseConfig({ ...whole, ...change })).toEqual(config);
  });

  test("names the token service's own host with encryption", () => {
    const { url } = world.cloud.token;
    // `replace` changes only the first `http`, the protocol, so the host and the port have to stay
    // as they are.
    expect(normalizeEnterpriseConfig({ ...whole, Domain: url })?.Domain).toBe(url.replace("http", "https"));
  });

  // Each row holds an answer, the state it leads to, and whether the provider from the sign-in
  // survives. An answer that the account has no models or that the sign-in has ended removes it. A
  // passing trouble or an incomplete configuration keeps it, so that the user can go on working.
  test.each([
    [{ Result: true, Data: null }, { status: "not-provisioned", message: "当前账号暂未开通模型服务" }, false],
    [
      { Result: false, MessageText: "未找到令牌信息" },
      { status: "not-provisioned", message: "未找到令牌信息" },
      false,
    ],
    [{ Result: false, MessageText: "登录信息已过期" }, { status: "authentication-required" }, false],
    [new Reply(401), { status: "authentication-required" }, false],
    [
      { Result: true, Data: { Models: ["a"] } },
      { status: "failed", message: "模型配置不完整，请刷新或联系客服" },
      true,
    ],
    [new Reply(429, "", { "Retry-After": "20" }), { status: "failed", retryAfterMs: 20_000 }, true],
    [new Reply(200, "<html>"), { status: "failed", message: "模型服务暂时不可用，请稍后重试" }, true],
  ])("is answered with %j", async (answer, state, keepsModels) => {
    await signInWithWallet();
    // A second request would get the account's real configuration.
    world.cloud.account.disturb(CONFIG, answer);
    expect(await Promise.all([provisioning.refresh(), provisioning.refresh()])).toMatchObject([state, state]);
    expect(hostedProvider() !== undefined).toBe(keepsModels);
  });

  test("stays while a locked keyring keeps the sign-in to itself, and is read again when it opens", async () => {
    await signInWithWallet();
    const user = useAuthStore.getState().user as AuthUser;
    useAuthStore.setState({ user: { ...user, tokenValue: "" }, isTokenUnreadable: true });
    await provisioning.bootstrap();
    expect(provisioning.getSnapshot()).toMatchObject({ status: "failed" });
    expect(hostedProvider()).toBeDefined();
    // Nothing calls `provisioning` after this: the change in the store alone has to start the new
    // reading.
    useAuthStore.setState({ user, isTokenUnreadable: false });
    expect(hostedProvider()).toBeDefined();
    await until(() => provisioning.getSnapshot().status === "configured");
  });

  test("comes for a Chinese login name too, and a service that takes none is named as the reason", async () => {
    const { state, account: service } = world.cloud;
    await signIn(state.addAccount({ loginName: "王老板", wallet: state.addWallet() }));
    expect(provisioning.getSnapshot().status).toBe("configured");
    // For a login name that a header can carry unchanged, a 400 would give only the general
    // message.
    service.disturb(CONFIG, new Reply(400));
    expect(await provisioning.refresh()).toMatchObject({
      status: "failed",
      message: expect.stringContaining("王老板"),
    });
  });

  test("gives the service a name in the language that the user turns to", async () => {
    await signInWithWallet();
    useSettingsStore.getState().setLanguage("en-US");
    await until(() => hostedProvider()?.name === "Enterprise model");
  });

  test("is what the refresh of the provider's models reads", async () => {
    const wallet = await signInWithWallet();
    const provider = hostedProvider() as ProviderConfig;
    // Changed only in the cloud, while `provider` still lists the old models, so `new` in the
    // result proves that the service was asked.
    wallet.models = ["new"];
    expect(await refreshModels(provider, false)).toMatchObject({ success: true, models: [{ id: "new" }] });
    await signOut();
    expect(await refreshModels(provider, false)).toEqual({ success: false, error: "请重新登录后刷新" });
  });

  test("brings the key that has taken another's place before a run fails with the old one", async () => {
    const { state } = world.cloud;
    const old = state.addWallet();
    const account = state.addAccount({ wallet: old });
    await signIn(account);
    state.wallets.delete(old.key);
    account.wallet = state.addWallet();
    // Nothing has told `provisioning` of the exchange; it has to find out from the key that a run
    // is about to use.
    await provisioning.prepareForUse(old.key);
    expect(hostedProvider()?.apiKey).toBe(account.wallet.key);
  });

  test("lets a message go on its last balance while the balance service is silent", async () => {
    const wallet = await signInWithWallet();
    wallet.used++;
    // Holds the answer back until `release` is called. If `prepareForUse` waited for it without a
    // limit, the test would not get past the next line.
    const release = world.cloud.token.hold(BALANCE);
    await provisioning.prepareForUse(wallet.key);
    // The answer is still on its way, and counts for the next message.
    release();
    await until(() => hostedProvider()?.enterpriseUsage?.totalUsed === wallet.used);
  });

  test("and the balance of one account never reach the next", async () => {
    const { account, token } = world.cloud;
    const first = await signInWithWallet({ models: ["first"] });
    // Counts the requests to both services, so that the account changes only when both questions
    // of the first one are under way.
    const asked = () => account.requestsTo(CONFIG).length + token.requests.length;
    const before = asked();
    const releases = [account.hold(CONFIG), token.hold(BALANCE)];
    const late = Promise.all([provisioning.refresh(), provisioning.refreshUsage(first.key)]);
    await until(() => asked() === before + 2);
    const second = await signInWithWallet({ models: ["second"], granted: 42 });
    for (const release of releases) release();
    // The late answers are thrown away, and each caller learns it: `stale` from the one, undefined
    // from the other.
    expect(await late).toEqual([{ status: "stale" }, undefined]);
    expect(hostedProvider()).toMatchObject({
      apiKey: second.key,
      models: [{ id: "second" }],
      enterpriseUsage: { totalGranted: 42 },
    });
  });
});

describe("a model.txt", () => {
  test("serves while nobody is signed in, and goes with its file", async () => {
    const wallet = world.cloud.state.addWallet();
    await provisioning.bootstrap();
    install(wallet);
    await provisioning.bootstrap();
    await provisioning.refresh();
    expect(hostedProvider()).toMatchObject({ apiKey: wallet.key, enterpriseSource: "local" });
    rmSync(modelFile());
    await provisioning.bootstrap();
    expect(useSettingsStore.getState().activeModel.providerId).toBe("");
  });

  test("is bound only when asked, only to an account without models, and counts once the service names it", async () => {
    const { state, account: service } = world.cloud;
    const wallet = state.addWallet();
    install(wallet);
    await signInWithWallet();
    expect((await provisioning.bindLocal()).status).toBe("configured");
    await signIn(state.addAccount());
    // Covers two cases at once: `bindLocal` for an account with its own models, and a plain
    // sign-in to one without. Neither may send a bind request.
    expect(service.requestsTo("/api/modelConfig/bind")).toEqual([]);

    // The answers are used up in order. The second claims success, but the cloud has bound
    // nothing, so the configuration read afterwards still names no models. Only the third call
    // reaches the real binding.
    service.disturb(
      "/api/modelConfig/bind",
      { Result: false, MessageText: "该令牌已被绑定" },
      { Result: true },
    );
    expect(await provisioning.bindLocal()).toEqual({ status: "failed", message: "该令牌已被绑定" });
    expect((await provisioning.bindLocal()).status).toBe("not-provisioned");
    expect(hostedProvider()).toBeUndefined();
    await provisioning.bindLocal();
    expect(hostedProvider()).toMatchObject({ apiKey: wallet.key, enterpriseSource: "account" });
  });
});

describe("the records", () => {
  const recharges = () => modelUsageService.getRechargeTotal(useAuthStore.getState().user as AuthUser);

  test("of calls have defaults for what is missing or unreadable", async () => {
    // The second call has broken JSON in `other`, which may cost only its cache tokens and not the
    // whole list.
    const { key } = world.cloud.state.addWallet({
      calls: [{ other: '{"cache_tokens":12}' }, { model_name: "m", other: "{" }],
    });
    expect(await modelUsageService.getRecords(key)).toMatchObject([
      { id: 0, modelName: "未知模型", cacheTokens: 12 },
      { modelName: "m", cacheTokens: 0 },
    ]);
  });

  // Both forms of the answer occur. The outcome is the total or the message of the error; a total
  // beside the code 500 does not count.
  test.each([
    [{ code: 200, data: { total: 3, list: [] } }, 3],
    [{ code: 200 }, "充值记录查询失败"],
    [{ code: 500, data: { total: 3 }, msg: "维护中" }, "维护中"],
    [{ Result: true, Data: { Total: -1 } }, "充值记录的总数无效"],
    [new Reply(429), "查询太频繁，请稍后重试"],
  ])("of recharges are answered with %j", async (answer, outcome) => {
    await signInWithWallet();
    world.cloud.account.disturb("/api/modelConfig/rechargeDetail", answer);
    expect(await recharges().catch((error) => error.message)).toBe(outcome);
  });
});
