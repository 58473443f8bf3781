// Runs the stand-ins by themselves, for looking at the account's screens: node e2e/support/cloud/main.ts
import { ModelServer } from "../modelServer/ModelServer.ts";
import { TestCloud } from "./TestCloud.ts";
import { TestSpeech } from "./TestSpeech.ts";
import { someCalls } from "./tokenService.ts";

const model = await ModelServer.start();
model.otherwise = () => ["你好，我是测试用的模型。"];
const { state, env } = await TestCloud.start(model);
const models = ["deepseek-v4", "qwen3.6-plus", "glm-5", "kimi-k2.6", "MiniMax-M2.7"];
const wallet = state.addWallet({ models, used: 1_800_000, calls: someCalls(500, models) });
state.pay(
  state.addAccount({ loginName: "demo", password: "demo", name: "宁波海拓进出口", advisor: "L200", wallet }),
);
state.addAccount({ loginName: "new", password: "new", name: "新用户" });

const speech = await TestSpeech.start();
speech.otherwise = "帮我找德国的灯具客户";

const variables = Object.entries({ ...env, ...speech.env }).map(([name, value]) => `${name}=${value}`);
console.log(`${variables.join(" ")} npm start`);
console.log(
  'Sign in as "demo" or, without hosted models, as "new"; the name is the password. Advisors: W100, L200.',
);
console.log(`The voice panel's key: ${speech.key}`);
state.smsSent.on(({ phone, code }) => console.log(`SMS to ${phone}: ${code}`));
