/// <reference path="../shell/globals.d.ts" />
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setImmediate as nextTurn } from "node:timers/promises";
import { afterEach, describe, expect, test, vi } from "vitest";
import { pageInNode } from "../../e2e/account/pageInNode.ts";
import type { CloudAccount } from "../../e2e/support/cloud/cloudState.ts";
import { Reply } from "../../e2e/support/cloud/StandIn.ts";
import { until } from "../../e2e/support/TestHost.ts";
import { accountSecrets } from "./accountSecrets.ts";
import { formatAdvisorDisplayName } from "./advisor/advisorName.ts";
import { findAdvisor } from "./advisor/advisorPhases.ts";
import { type AuthUser, useAuthStore } from "./authStore.ts";
import { getInviteCode, legacyFolders } from "./inviteCode.ts";
import { checkAuth } from "./session/checkAuth.ts";
import { logout } from "./session/logout.ts";
import { passwordLoginCredentialRepository } from "./signIn/PasswordLoginCredentialRepository.ts";
import { login, loginByToken } from "./signIn/signIn.ts";
import { extractSkillKey, getSkillKeyStatus } from "./skillKey.ts";

/**
 * One simulated page with its cloud and host serves all tests here, so request logs and stored
 * secrets carry over from test to test.
 */
const world = pageInNode();
const SKILL_KEY_PATH = "/api/skill/getSkillKey";

const signOut = () => logout({ skipReload: true });
const signIn = ({ loginName, password }: CloudAccount) => login(loginName, password);
/**
 * The cast hides that the store holds null while nobody is signed in; the refusal tests rely on
 * exactly that null.
 */
const user = () => useAuthStore.getState().user as AuthUser;
const skillKey = () => accountSecrets.get("account:skill-key");

// Without this, a signed-in user would leak into the next test through the shared store.
afterEach(signOut);

describe("signing in", () => {
  test("fills in what the answer leaves empty, and saves the password as it was typed", async () => {
    // Outer spaces, an ampersand and Chinese characters would each expose trimming or faulty form
    // encoding.
    const account = world.cloud.state.addAccount({ password: "  & 密码 " });
    expect(await login(account.loginName, account.password, { webCode: "W100" })).toEqual({ success: true });
    expect(user()).toMatchObject({ webCode: "W100", mainAccountCode: account.code, kbStatus: "未开通" });
    await signOut();
    // Signing out drops the token but keeps the saved password, so the login form can still be
    // filled in.
    expect(await accountSecrets.get("account:token")).toBeNull();
    expect(await passwordLoginCredentialRepository.load()).toEqual({
      username: account.loginName,
      password: "  & 密码 ",
    });
    expect(await loginByToken(String(account.token))).toEqual({ success: true });
    expect(await accountSecrets.get("account:token")).toBe(account.token);
  });

  // Covers three kinds of failure: success without data, a refusal whose own message must survive
  // the 403 status, and a 200 whose body is no JSON.
  test.each([
    ["no account", { Result: true, Data: null }, "登录失败，请检查账号密码"],
    [
      "a refusal under another status",
      new Reply(403, '{"Result":false,"MessageText":"账号已停用"}'),
      "账号已停用",
    ],
    ["HTML", new Reply(200, "<html>"), "网络错误，请稍后重试"],
  ])("an answer with %s signs nobody in", async (_, answer, error) => {
    world.cloud.account.disturb("/api/login", answer);
    expect(await login("ann", "secret")).toEqual({ success: false, error });
    expect(user()).toBeNull();
  });

  test("succeeds with a name that no header can carry", async () => {
    // Header values cannot hold Chinese characters, and fetch throws on them. The name therefore
    // has to be converted before it goes into a header.
    expect(await signIn(world.cloud.state.addAccount({ loginName: "张三" }))).toEqual({ success: true });
  });

  test("a check that gets no answer says so, and nothing about the sign-in", async () => {
    await signIn(world.cloud.state.addAccount());
    world.cloud.account.hangs = true;
    const verdict = await checkAuth(50);
    // Reset before the assertion, so that a failing expectation doesn't leave the service hanging
    // for the sign-out and the later tests.
    world.cloud.account.hangs = false;
    expect(verdict).toEqual({
      valid: false,
      reason: "network_error",
      message: "鉴权请求超时，当前登录状态保持不变",
    });
  });

  // Changes the page's config object in place, so code that reads the config afterwards sees the
  // new token.
  const setApiToken = (apiToken: string) => Object.assign(window.__TAVOAGENT_CONFIG__ ?? {}, { apiToken });

  // A missing token and an unreadable store must lead to different results: the first is proof
  // that the sign-in is gone, the second says nothing about it.
  test.each([
    ["has lost the token, the sign-in has expired", () => accountSecrets.delete("account:token"), false],
    ["cannot be read, nobody is signed out", () => setApiToken("wrong"), true],
  ])("when at the next start the secret store %s", async (_, damage, isLoggedIn) => {
    await signIn(world.cloud.state.addAccount());
    await damage();
    // Clears the module cache so that the import below builds a new store, as a page start would.
    // The store imported at the top remains the old one, which is why the assertion goes through
    // nextStart.
    vi.resetModules();
    const nextStart = await import("./authStore.ts");
    await nextStart.signInRestored();
    // Restored only after the sign-in has been read back. The guard and the sign-out after the
    // test need the host again.
    setApiToken(world.host.apiToken);
    const stopGuard = (await import("./session/authGuard.ts")).startAuthGuard();
    // Without a token the verdict takes no request.
    await nextTurn();
    stopGuard();
    expect(nextStart.useAuthStore.getState()).toMatchObject({
      isLoggedIn,
      kickMessage: isLoggedIn ? null : expect.any(String),
    });
  });
});

describe("the skill key", () => {
  test("is fetched once for an account, and never stays in force for another", async () => {
    const { state, account: service } = world.cloud;
    // The second account has no key, so anything found after its sign-in must be left over from
    // the first.
    const [first, second] = [state.addAccount(), state.addAccount({ skillKey: undefined })];
    await signIn(first);
    // Earlier tests have already asked for keys, so the count is compared with this baseline and
    // not with a fixed number.
    const fetches = service.requestsTo(SKILL_KEY_PATH).length;
    await signIn(first);
    expect(service.requestsTo(SKILL_KEY_PATH)).toHaveLength(fetches);
    expect([await skillKey(), await getSkillKeyStatus(first.code)]).toEqual([
      first.skillKey,
      { matched: true },
    ]);
    // Switches accounts without signing out in between, so the sign-in itself has to remove the
    // foreign key.
    await signIn(second);
    expect([await skillKey(), await getSkillKeyStatus(second.code)]).toEqual([null, { matched: false }]);
  });

  test("that nobody is known to own stays until the service gives another", async () => {
    // Written straight to the store, so no owner is recorded for this key.
    await accountSecrets.set("account:skill-key", "installed");
    await signIn(world.cloud.state.addAccount({ skillKey: undefined }));
    expect(await skillKey()).toBe("installed");
  });

  test("that arrives after the sign-out is not stored", async () => {
    const { state, account: service } = world.cloud;
    const account = state.addAccount();
    // Holds back the answer to the key request until release is called.
    const release = service.hold(SKILL_KEY_PATH);
    const signingIn = signIn(account);
    // Waits until this account's request is out, so that the sign-out falls between request and
    // answer. The filter by account code skips requests of earlier tests.
    await until(() =>
      service.requestsTo(SKILL_KEY_PATH).some(({ query }) => query.AccountCode === account.code),
    );
    await signOut();
    release();
    // Lets the late answer be processed first; otherwise the null below would prove nothing.
    await signingIn;
    expect(await skillKey()).toBeNull();
  });

  // A blank or non-string key is passed over and the search goes on. In the second row a named key
  // inside data wins over the bare string in Data.
  test.each([
    [{ SkillKey: " ", Data: { TAVO_API_KEY: "k" } }, "k"],
    [{ Data: "late", data: { tavoApiKey: "k" } }, "k"],
    [{ Data: { SkillKey: 7 }, data: "k" }, "k"],
    [{ Data: {} }, null],
  ])("is found in %j", (answer, key) => {
    expect(extractSkillKey(answer)).toBe(key);
  });
});

test("an invite code in an old place is found and moved", async () => {
  const { home, dataDirectory } = world.host;
  // The file has a byte order mark, a comment, a blank line, padding and two codes. The first
  // code, W100, wins and is written to the new place alone with a plain line feed.
  writeFileSync(join(dataDirectory, "invite_code.txt"), "\ufeff# 业务员\r\n\r\n W100 \r\nL200\r\n");
  expect(await getInviteCode()).toBe("W100");
  expect(readFileSync(join(home, ".tavo", "invite_code.txt"), "utf8")).toBe("W100\n");
  // Backslashes become slashes, the trailing one goes, and ProgramData is looked for on drive D:
  // as well.
  expect(legacyFolders("D:/Users/ann", "D:\\Data\\")).toEqual([
    "D:/Data",
    "D:/Users/ann/AppData/Roaming/tavoagent",
    "D:/ProgramData/tavoagent",
  ]);
});

describe("the advisor", () => {
  const contact = (name: string) => ({ phase: "contact", contact: { name } });
  const broken = new Reply(502);

  // Each row gives the setup, the expected phase and the user's webCode afterwards. In the first,
  // the binding L200 replaces the W100 given at sign-in.
  test.each([
    [
      "is the bound one, whatever the user's code",
      { advisor: "L200", webCode: "W100" },
      contact("李晓雯"),
      "L200",
    ],
    ["is the local code's for an unbound account", { localCode: "W100" }, contact("王建国"), "W100"],
    ["is asked for when that code is unknown", { localCode: "X" }, { phase: "bind" }, "X"],
    [
      "is the user's code's when the check fails",
      { webCode: "W100", check: broken },
      contact("王建国"),
      "W100",
    ],
    [
      "is missing when the binding names nobody",
      { check: { Result: true, BindingStatus: 1 } },
      { message: "未找到业务员信息" },
      undefined,
    ],
  ])(
    "%s",
    async (_, given: {
      advisor?: string;
      webCode?: string;
      localCode?: string;
      check?: object;
    }, shown, code) => {
      const account = world.cloud.state.addAccount();
      await login(account.loginName, account.password, { webCode: given.webCode });
      // Set after the sign-in, so findAdvisor has to learn of the binding itself.
      account.advisor = given.advisor;
      if (given.check) world.cloud.account.disturb("/api/checkHavaEmployee", given.check);
      expect(await findAdvisor(user(), given.localCode ?? "")).toMatchObject(shown);
      // The second value shows that looking for an advisor binds nobody at the service.
      expect([user().webCode, account.advisor]).toEqual([code, given.advisor]);
    },
  );

  // A name starting with a Chinese character is cut to that character plus a title when the gender
  // is known. Latin names stay whole, outer spaces go, and a blank name gets a general title.
  test.each([
    ["王建国", "male", "王先生"],
    ["李 Lily", "female", "李小姐"],
    ["Lily Li", "female", "Lily Li"],
    [" 王建国", "unknown", "王建国"],
    [" ", "male", "专属顾问"],
  ] as const)("%j, %s, is shown as %s", (name, gender, shown) => {
    expect(formatAdvisorDisplayName(name, gender)).toBe(shown);
  });
});
