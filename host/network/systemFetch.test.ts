import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, onTestFinished, test } from "vitest";
import {
  type ProxySettings,
  parseMacSettings,
  parseWindowsSettings,
  readProxySettings,
} from "./proxySettings.ts";
import { systemFetch } from "./systemFetch.ts";

const windows = (values: Record<string, string>) =>
  `\r\nHKEY_CURRENT_USER\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings\r\n    User Agent    REG_SZ    Mozilla/4.0\r\n${Object.entries(
    values,
  )
    .map(
      ([name, value]) => `    ${name}    ${value.startsWith("0x") ? "REG_DWORD" : "REG_SZ"}    ${value}\r\n`,
    )
    .join("")}`;

const mac = `<dictionary> {
  ExceptionsList : <array> {
    0 : *.local
    1 : 169.254/16
  }
  FTPPassive : 1
  HTTPEnable : 0
  HTTPPort : 8080
  HTTPProxy : old.example
  HTTPSEnable : 1
  HTTPSPort : 7890
  HTTPSProxy : 127.0.0.1
}
`;

test.each<[what: string, settings: ProxySettings | Promise<ProxySettings>, expected: ProxySettings]>([
  [
    "Windows, one for everything",
    parseWindowsSettings(
      windows({ ProxyEnable: "0x1", ProxyServer: "127.0.0.1:7890", ProxyOverride: "localhost;10.*;<local>" }),
    ),
    {
      http: "http://127.0.0.1:7890",
      https: "http://127.0.0.1:7890",
      exceptions: ["localhost", "10.*", "<local>"],
    },
  ],
  [
    "Windows, one for each protocol",
    parseWindowsSettings(
      windows({ ProxyEnable: "0x1", ProxyServer: "https=gate.example:3128;socks=1.2.3.4:1080" }),
    ),
    { https: "http://gate.example:3128", exceptions: [] },
  ],
  [
    "Windows, switched off",
    parseWindowsSettings(windows({ ProxyEnable: "0x0", ProxyServer: "127.0.0.1:7890" })),
    { exceptions: [] },
  ],
  ["macOS", parseMacSettings(mac), { https: "http://127.0.0.1:7890", exceptions: ["*.local", "169.254/16"] }],
  [
    "variables",
    readProxySettings({
      https_proxy: "http://gate.example:3128",
      ALL_PROXY: "socks5://x:1",
      NO_PROXY: ".corp.example",
    }),
    { https: "http://gate.example:3128", exceptions: [".corp.example", "*.corp.example"] },
  ],
])("the proxy is read from the settings: %s", async (_, settings, expected) => {
  expect(await settings).toEqual(expected);
});

test("requests take the proxy while it is switched on, and those to this computer never do", async () => {
  const listen = async (answer: string) => {
    const server = createServer((request, response) => response.end(`${answer} ${request.url}`));
    await new Promise<void>((resolve) => server.listen(0, resolve));
    onTestFinished(() => void server.close());
    return (server.address() as AddressInfo).port;
  };
  const [proxy, local] = [await listen("proxy"), await listen("local")];
  let settings: ProxySettings = { http: `http://127.0.0.1:${proxy}`, exceptions: ["*.corp.invalid"] };
  const fetchFrom = systemFetch(async () => settings, 0);
  const ask = (url: string) =>
    fetchFrom(url).then(
      (answer) => answer.text(),
      () => "failed",
    );

  expect(await ask("http://model.invalid/v1")).toBe("proxy http://model.invalid/v1");
  for (const host of ["127.0.0.1", "localhost", "r1.localhost", "[::1]", "127.0.0.2"]) {
    expect([host, await ask(`http://${host}:${local}/`)]).toEqual([
      host,
      expect.stringMatching(/^local|failed/),
    ]);
  }
  expect(await ask("http://wiki.corp.invalid/")).toBe("failed");
  settings = { exceptions: [] };
  expect(await ask("http://model.invalid/v1")).toBe("failed");
});
