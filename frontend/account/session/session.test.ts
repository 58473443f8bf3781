/*
 * Pins down how the text of a refused check becomes a verdict, and when the guard starts, shares
 * or ignores checks. The guard tests replace clock, server and sign-in state by a `world` object.
 * Each `checkAuth` call leaves an open promise in `world.checks`, so a test decides when and in
 * which order the answers arrive, and `world.kicks` collects the messages passed to `onKicked`.
 */
import { expect, test } from "vitest";
import { setLanguage } from "../../shell/i18n/language.ts";
import { AuthGuardCoordinator } from "./AuthGuardCoordinator.ts";
import { type AuthCheckResult, AuthResponsePolicy } from "./AuthResponsePolicy.ts";

setLanguage("zh-CN");

const otherDevice = { reason: "kicked", message: "您的账号可能已在其他设备登录，当前登录已失效" };
const ended = { reason: "kicked", message: "登录状态已失效，请重新登录" };

// The certificate row also speaks of a sign-in and of something expired, yet must not count as a
// lost sign-in: its own text is kept.
test.each([
  ["鉴权失效", otherDevice],
  ["账号在其它设备上登录，token 已过期", otherDevice],
  ["TOKEN 已经过期", ended],
  ["登录状态已失效", ended],
  ["登录过期", ended],
  ["登录服务的证书已过期", { reason: "server_error", message: "登录服务的证书已过期" }],
  ["无效的 token", { reason: "server_error", message: "无效的 token" }],
  [" ", { reason: "server_error", message: "鉴权服务返回了无法识别的响应" }],
])("the check is refused with %j", (MessageText, verdict) => {
  expect(AuthResponsePolicy.evaluate({ Result: false, MessageText })).toEqual({ valid: false, ...verdict });
});

function startedGuard() {
  const world = { now: 0, checks: [] as PromiseWithResolvers<AuthCheckResult>[], kicks: [] as string[] };
  const guard = new AuthGuardCoordinator({
    isLoggedIn: () => true,
    now: () => world.now,
    onKicked: (message) => world.kicks.push(message),
    checkAuth() {
      const check = Promise.withResolvers<AuthCheckResult>();
      world.checks.push(check);
      return check.promise;
    },
  });
  guard.start();
  return { guard, world };
}

const kicked: AuthCheckResult = { valid: false, reason: "kicked", message: "gone" };

test("navigations share a check on its way, and use its verdict for a minute", async () => {
  const { guard, world } = startedGuard();
  const shared = guard.check();
  world.checks[0]?.resolve({ valid: true });
  expect(await shared).toBe(true);
  // The verdict came at 0, so it still serves at 59,999 ms and a new check starts at 60,000.
  world.now = 59_999;
  guard.onNavigate();
  expect(world.checks).toHaveLength(1);
  world.now = 60_000;
  guard.onNavigate();
  expect(world.checks).toHaveLength(2);
});

test("a verdict on an earlier sign-in ends nothing; one on this sign-in ends it and the guard", async () => {
  const { guard, world } = startedGuard();
  const earlier = guard.check();
  guard.stop();
  guard.start();
  const current = guard.check();
  world.checks[0]?.resolve(kicked);
  await earlier;
  expect(world.kicks).toEqual([]);
  world.checks[1]?.resolve(kicked);
  await current;
  // The verdict has ended the guard, so even `check(true)` asks nothing and the count stays at 2.
  await guard.check(true);
  expect(world.kicks).toEqual(["gone"]);
  expect(world.checks).toHaveLength(2);
});
