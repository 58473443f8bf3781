// The browser behind the tabs, seen from outside through its debugging port.
import { globSync, readFileSync } from "node:fs";
import { join } from "node:path";
import type { TestHost } from "../../support/TestHost.ts";

/** Port and path of its socket; nothing before it has started. */
export function viewBrowserEndpoint({ dataDirectory: cwd }: TestHost): string[] {
  const file = globSync(["*/DevToolsActivePort", "*/*/DevToolsActivePort"], { cwd }).find(
    (path) => !path.startsWith("window"),
  );
  return file ? readFileSync(join(cwd, file), "utf8").split("\n") : [];
}

export async function livePages(host: TestHost) {
  const [port] = viewBrowserEndpoint(host);
  const answer = await fetch(`http://127.0.0.1:${port}/json/list`);
  return (await answer.json()) as { id: string; url: string }[];
}

/** Ends its processes of one kind as a crash does. */
export async function crashViewProcesses(host: TestHost, kind: "renderer" | "browser"): Promise<void> {
  const [port, path] = viewBrowserEndpoint(host);
  const socket = new WebSocket(`ws://127.0.0.1:${port}${path}`);
  socket.onopen = () => socket.send(JSON.stringify({ id: 1, method: "SystemInfo.getProcessInfo" }));
  const { data } = await new Promise<MessageEvent>((resolve) => socket.addEventListener("message", resolve));
  socket.close();
  for (const { type, id } of JSON.parse(data).result.processInfo) {
    try {
      if (type === kind) process.kill(id, "SIGKILL");
    } catch {
      // It was about to end anyway.
    }
  }
}
