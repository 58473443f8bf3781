import { createServer } from "node:http";
import { expect, onTestFinished, test } from "vitest";
import { startFeishuConnection } from "../../shared/api/im.ts";
import { callModel } from "../../shared/api/models.ts";
import { listenOnFreePort } from "../support/freePort.ts";
import { TestHost, until } from "../support/TestHost.ts";

test("a chat channel's socket goes through the proxy, and a model that the proxy blocks is told as blocked", async () => {
  const asked: (string | undefined)[] = [];
  const URL = "wss://socket.feishu.example/ws?device_id=1&service_id=1";
  const ClientConfig = { PingInterval: 30, ReconnectCount: -1, ReconnectInterval: 1, ReconnectNonce: 0 };
  const office = createServer((_, answer) => {
    answer.setHeader("content-type", "application/json");
    answer.end(JSON.stringify({ code: 0, msg: "ok", data: { URL, ClientConfig } }));
  }).on("connect", ({ url }, socket) => {
    asked.push(url);
    // The program may have hung up already.
    socket.on("error", () => {});
    socket.end("HTTP/1.1 403 Forbidden\r\n\r\n");
  });
  const proxy = `http://127.0.0.1:${await listenOnFreePort(office)}`;
  const host = await TestHost.start({
    env: { HTTPS_PROXY: proxy, TAVOAGENT_VENDOR_HOSTS: `open.feishu.cn=${proxy}` },
  });
  onTestFinished(async () => {
    await host.dispose();
    office.closeAllConnections();
    office.close();
  });

  void host.call(startFeishuConnection, { appId: "cli_0123456789abcdef", appSecret: "secret" });
  await until(() => asked.includes("socket.feishu.example:443"));
  const messages = [{ role: "user" as const, content: "Hi" }];
  const provider = { baseUrl: "https://model.example" };
  expect(await host.call(callModel, { provider, apiKey: "sk-1", model: "m", messages })).toMatchObject({
    error: { key: "network.proxy", values: { reason: expect.stringContaining("403") } },
  });
});
