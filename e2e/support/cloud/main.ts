// Runs the stand-ins by themselves, for looking at the account's screens: node e2e/support/cloud/main.ts
import { ModelServer } from "../modelServer/ModelServer.ts";
import { TestCloud } from "./TestCloud.ts";
import { TestSpeech } from "./TestSpeech.ts";
import { someCalls } from "./tokenService.ts";

/**
 * The model server comes first because the cloud is started with it.
 */
const model = await ModelServer.start();
model.otherwise = () => ["你好，我是测试用的模型。"];
const { state, env } = await TestCloud.start(model);
const models = ["deepseek-v4", "qwen3.6-plus", "glm-5", "kimi-k2.6", "MiniMax-M2.7"];
/**
 * The account below holds this same object, which `addWallet` has also filed under its key. A
 * payment by the account therefore shows in what the token service answers for the key.
 */
const wallet = state.addWallet({ models, used: 1_800_000, calls: someCalls(500, models) });
const demo = state.addAccount({
  loginName: "demo",
  password: "demo",
  name: "宁波海拓进出口",
  advisor: "L200",
  wallet,
  digitalHuman: {
    status: "已开通",
    expireTime: "2030-12-31 23:59:59",
    products: [
      {
        Id: "dh-1",
        ProductType: "velmo",
        Name: "展厅讲解员小维",
        WakeWord: "小维小维",
        SdkShareCode: "demo-share-code",
        SdkDisplayInstanceID: "demo-instance",
      },
    ],
  },
});
// The wallet already exists, so this is recorded as an "Increase": 5,000,000 granted less
// 1,800,000 used makes an OldQuota of 3,200,000, and NewQuota becomes 8,200,000.
state.pay(demo);
// Has neither wallet, advisor nor digital humans, which shows the screens before anything is
// activated.
state.addAccount({ loginName: "new", password: "new", name: "新用户" });

const knowledge = state.knowledgeOf(demo);
const catalogue = knowledge.addBase("LED 灯具产品资料", "给销售团队使用");
knowledge.addTexts(catalogue, "常见问题", [
  "户外投光灯的起订量是 500 只，交货期 25 天。",
  "质保五年，防护等级 IP66。",
]);

const speech = await TestSpeech.start();
speech.sentences.otherwise = "帮我找德国的灯具客户";
state.dictation.otherwise = "帮我写一封给德国客户的开发信";

/**
 * Written as assignments in front of the command, so the printed line can be pasted into a shell.
 * If both sets hold a name, the speech one wins.
 */
const variables = Object.entries({ ...env, ...speech.env }).map(([name, value]) => `${name}=${value}`);
console.log(`${variables.join(" ")} npm start`);
console.log(
  'Sign in as "demo" or, without hosted models, as "new"; the name is the password. Advisors: W100, L200.',
);
console.log(`The voice panel's key: ${speech.key}`);
// No message really goes out, so the console is where the code can be read.
state.smsSent.on(({ phone, code }) => console.log(`SMS to ${phone}: ${code}`));
