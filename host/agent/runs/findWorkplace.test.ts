import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import type { ChatMessage } from "../../../shared/conversation.ts";
import type { RunOrigin } from "../../../shared/RunOrigin.ts";
import { rightsOf } from "../../../shared/runRights.ts";
import { findWorkplace } from "./findWorkplace.ts";

const STRANGER: RunOrigin = { kind: "channel", speaker: "stranger", name: "Marco" };
const OWNER: RunOrigin = { kind: "channel", speaker: "owner", name: "Lena" };
const VISITOR: RunOrigin = { kind: "visitor" };

let home: string;
let chosen: string;
let own: string;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "workplace-"));
  chosen = join(home, "chosen");
  own = join(home, "own");
  mkdirSync(chosen);
  writeFileSync(join(chosen, "catalogue.csv"), "SL-100");
});
afterEach(() => rmSync(home, { recursive: true, maxRetries: 5 }));

const find = (origin: RunOrigin | undefined, messages: Partial<ChatMessage>[], chatPlatform?: string) =>
  findWorkplace({
    request: { workspacePath: chosen, chatPlatform },
    rights: rightsOf(origin),
    own,
    readMessages: async () => messages as ChatMessage[],
  });

test("a stranger's conversation has a folder of its own, and keeps it when the user goes on there", async () => {
  expect(await find(OWNER, [], "slack")).toEqual({ workspacePath: chosen });
  expect(await find(STRANGER, [], "slack")).toEqual({ workspacePath: own });
  expect(await find(undefined, [{ role: "user", origin: STRANGER }], "slack")).toEqual({
    workspacePath: own,
  });
  // A stranger has joined him there.
  expect(await find(OWNER, [{ role: "user", origin: OWNER }], "slack")).toEqual({ workspacePath: chosen });
});

test("a visitor's run may read the chosen folder, unless it is empty", async () => {
  expect(await find(VISITOR, [])).toEqual({ workspacePath: own, materials: chosen });
  rmSync(join(chosen, "catalogue.csv"));
  expect(await find(VISITOR, [])).toEqual({ workspacePath: own });
});
