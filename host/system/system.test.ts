import { expect, test } from "vitest";
import { type Computer, machineIdOf } from "./machineId.ts";
import { ShellOpenTargetResolver } from "./ShellOpenTargetResolver.ts";

test.each([
  ["  '/home/li/my offer.pdf' ", "path", "/home/li/my offer.pdf"],
  ["/home/li/../wang//a", "path", "/home/wang/a"],
  ["offers/a.pdf", "path", "offers/a.pdf"],
  ["c:/Users/li/./a.txt", "path", "c:\\Users\\li\\a.txt"],
  ["//server/share/a", "path", "\\\\server\\share\\a"],
  ["C:", "url", "C:"],
  ["file:///C:/my%20files/a.txt", "path", "C:\\my files\\a.txt"],
  ["file://C:\\my%20files", "path", "C:\\my%20files"],
  ["FILE://localhost/home/li/%E4%BB%B7", "path", "/home/li/价"],
  ["file://server/share/a.txt", "path", "\\\\server\\share\\a.txt"],
  ["mailto:li@example.com", "url", "mailto:li@example.com"],
  ["https://example.com/?q=a b", "url", "https://example.com/?q=a b"],
])("%j is a %s", (text, kind, value) => {
  expect(new ShellOpenTargetResolver("linux").resolve(text)).toEqual({ kind, value });
});

test("a computer keeps its identifier, whatever its name is worth", async () => {
  const computer = (answer: string | undefined, changes: Partial<Computer> = {}): Computer => ({
    platform: "win32",
    hostName: "desk",
    processor: "cpu",
    memory: 8,
    ask: async () => answer,
    ...changes,
  });
  const registry = "    machineguid    REG_SZ    1f-2e\r\n";
  const id = await machineIdOf(computer(registry));
  expect(id).toMatch(/^[0-9a-f]{64}$/);
  expect(await machineIdOf(computer(registry, { memory: 16 }))).toBe(id);
  const others = [
    computer(registry, { hostName: "other" }),
    computer(undefined),
    computer(" \n", { platform: "linux" }),
    computer("1f-2e\n", { platform: "linux" }),
  ];
  expect(new Set([id, ...(await Promise.all(others.map(machineIdOf)))]).size).toBe(5);
});
