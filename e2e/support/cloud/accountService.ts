/*
 * Puts the routes for sign-in, hosted models, advisors and dictation on a `StandIn`, with handlers
 * that read and change the shared `CloudState`. The `StandIn` checks the names and order of a
 * request's members before a handler runs, so handlers judge only the values. Signing in hands out
 * a token, and routes for a known account are wrapped in `signedIn`. A `failure` is an ordinary
 * answer and leaves no line in `refusals`; dictation adds its own.
 */
import { randomInt } from "node:crypto";
import type { CloudAccount, CloudState } from "./cloudState.ts";
import { CREDENTIALS, failure, signedIn, success } from "./envelopes.ts";
import { Reply, type StandIn } from "./StandIn.ts";
import { serveCaptcha } from "./sliderCaptcha.ts";

export function serveAccounts(service: StandIn, state: CloudState): void {
  serveSignIn(service, state);
  serveHostedModels(service, state);
  serveAdvisors(service, state);
  serveDictation(service, state);
  service.route("GET", "/api/expert/list", { query: ["AccountCode?"], optionalHeaders: CREDENTIALS }, () =>
    success(state.experts),
  );
}

function serveSignIn(service: StandIn, state: CloudState): void {
  const useCaptchaToken = serveCaptcha(service);
  // Every way of signing in ends here, so each success calls `state.signIn` and sends the token it
  // returns.
  const enter = (account: CloudAccount) =>
    success({
      LoginName: account.loginName,
      AccountName: account.name,
      AccountCode: account.code,
      TokenValue: state.signIn(account),
      WebCode: account.advisor ?? "",
      MainAccountCode: "",
      DigitalHumanStatus: "",
      KbStatus: "",
    });
  // Spread at the end of the lists below, because the order of names is checked: these two may be
  // missing but cannot come before the others.
  const origin = ["webCode?", "machineCode?"];

  service.route("GET", "/api/login", { query: ["loginName", "loginPassword", ...origin] }, ({ query }) => {
    const account = state.accounts.find(({ loginName }) => loginName === query.loginName);
    return account && account.password === query.loginPassword
      ? enter(account)
      : failure("用户名或密码不正确");
  });
  service.route("GET", "/api/loginByToken", { query: ["token", "webCode?"] }, ({ query }) => {
    const account = state.accounts.find(({ token }) => token === query.token);
    return account ? enter(account) : failure("");
  });
  service.route("POST", "/api/sendPhoneCode", { form: ["phone", "captchaToken"] }, ({ body }) => {
    if (!useCaptchaToken(body.captchaToken)) return failure("请先完成安全验证");
    // The upper bound is excluded, so codes run from 100000 to 999999 and always have six digits.
    const sms = { phone: String(body.phone), code: String(randomInt(100_000, 1_000_000)) };
    // Stored before the event, so that a listener can sign in with the code right away.
    state.smsCodes.set(sms.phone, sms.code);
    state.smsSent.emit(sms);
    return success();
  });
  service.route("GET", "/api/phoneLogin", { query: ["phone", "code", ...origin] }, ({ query }) => {
    const { phone = "", code } = query;
    // A phone that was sent no code gives undefined, which no request can match, as the rules
    // demand a `code`. A wrong code leaves the stored one valid; the right one is deleted and
    // works once.
    if (state.smsCodes.get(phone) !== code) return failure("短信验证码不正确");
    state.smsCodes.delete(phone);
    const known = state.accounts.find((account) => account.phone === phone);
    // An unknown phone gets a new account, with its number as the login name.
    return enter(known ?? state.addAccount({ loginName: phone, name: "", phone }));
  });
  service.route(
    "GET",
    "/api/authToken",
    { query: CREDENTIALS },
    signedIn(state, "query", () => success()),
  );
  service.route(
    "GET",
    "/api/skill/getSkillKey",
    { query: ["AccountCode"], headers: CREDENTIALS },
    signedIn(state, "headers", ({ code, skillKey }, { query }) =>
      skillKey && code === query.AccountCode ? success({ SkillKey: skillKey }) : failure("未开通技能权限"),
    ),
  );
}

function serveHostedModels(service: StandIn, state: CloudState): void {
  service.route(
    "GET",
    "/api/modelConfig/get",
    { query: ["MainAccountCode"], headers: CREDENTIALS },
    signedIn(state, "headers", ({ code, wallet }, { query }) => {
      // Being signed in is not enough: the code in the query must be the account's own.
      if (code !== query.MainAccountCode) return new Reply(403);
      // An account without a wallet still gets a success, only without a configuration.
      return success(
        wallet && { Domain: `${state.modelAddress}/`, TokenKey: wallet.key, Models: wallet.models },
      );
    }),
  );
  service.route(
    "POST",
    "/api/modelConfig/bind",
    { json: ["MainAccountCode", "TokenKey"], headers: CREDENTIALS },
    signedIn(state, "headers", (account, { body }) => {
      const wallet = state.wallets.get(String(body.TokenKey));
      if (!wallet || account.code !== body.MainAccountCode) return failure("令牌不存在");
      // Compares the wallet objects and includes the account itself, so binding the same key a
      // second time fails too. Binding another free wallet replaces the present one.
      if (state.accounts.some((other) => other.wallet === wallet)) return failure("该令牌已被绑定");
      account.wallet = wallet;
      return success();
    }),
  );
  service.route(
    "GET",
    "/api/modelConfig/rechargeDetail",
    { query: ["PageNum", "PageSize", "TokenKey?"], headers: CREDENTIALS },
    signedIn(state, "headers", ({ wallet }, { query }) => {
      const all = wallet?.recharges ?? [];
      // `Total` counts all recharges, `List` only those sent: with five recharges and a `PageSize`
      // of 2 they are 5 and the first two. Without a wallet they are 0 and empty.
      return success({ Total: all.length, List: all.slice(0, Number(query.PageSize)) });
    }),
  );
}

function serveAdvisors(service: StandIn, state: CloudState): void {
  service.route(
    "GET",
    "/api/checkHavaEmployee",
    { query: CREDENTIALS },
    signedIn(state, "query", ({ advisor }) => ({
      ...success({ mCode: advisor }),
      BindingStatus: advisor ? 1 : 0,
    })),
  );
  service.route(
    "POST",
    "/api/bindEmployee",
    { form: [...CREDENTIALS, "webCode"] },
    signedIn(state, "body", (account, { body }) => {
      if (!state.advisors.has(String(body.webCode))) return failure("邀请码不存在");
      account.advisor = body.webCode;
      return success();
    }),
  );
  // Needs no credentials. `_t` has to be sent, but its value is not used.
  service.route("GET", "/api/getEmployeeContact", { query: ["mCode", "_t"] }, ({ query }) => {
    const advisor = state.advisors.get(String(query.mCode));
    return advisor ? success({ ...advisor, QrCodeUrl: `${service.url}/qr.svg` }) : failure("没有这位业务员");
  });
  service.route("GET", "/qr.svg", {}, () => {
    // A fixed pattern of 21 by 21 cells, the same at each request. Cell 23 lies in column 2 of row
    // 1 and is drawn, since 23 ** 3 % 23 is 0; cell 22 leaves 22 and stays blank.
    const dots = Array.from({ length: 441 }, (_, at) =>
      at ** 3 % 23 < 11 ? `M${at % 21} ${Math.floor(at / 21)}h1v1h-1z` : "",
    );
    const picture = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 21 21"><path d="${dots.join("")}"/></svg>`;
    return new Reply(200, picture, { "Content-Type": "image/svg+xml" });
  });
}

/**
 * `dictation` is taken from the state once, when the routes are made: teach sentences to that
 * object, since putting another in its place would not reach this handler.
 */
function serveDictation(service: StandIn, { dictation }: CloudState): void {
  service.route(
    "POST",
    "/api/speech/asr",
    { multipart: ["file", "format", "rate"] },
    async ({ body, files }) => {
      // For a file, `body` holds its name, and the content is in `files`.
      const isAnnounced = body.file === "voice.wav" && body.format === "wav" && body.rate === "16000";
      const wav = isAnnounced ? await files.file?.arrayBuffer() : undefined;
      // An upload announced in another way becomes an empty buffer, which counts as 0 seconds of
      // speech.
      const recognition = dictation.recognize(Buffer.from(wav ?? new ArrayBuffer()));
      if ("text" in recognition) return success({ Text: recognition.text });
      // The request itself kept the rules, so the `StandIn` has noted nothing. This line makes
      // unknown speech show up in the `refusals` of the cloud.
      service.refusals.push(recognition.fault);
      return failure("没有听清");
    },
  );
}
