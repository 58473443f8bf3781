#!/usr/bin/env node
// Runs Node.js for Windows under Wine. In tests, the agent's commands start this as their Node.js.
import { spawnSync } from "node:child_process";
import { mkdtempSync, openSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { folder, wine } from "./wine.mjs";

const [command, args, options] = wine([join(folder, "node.exe"), ...process.argv.slice(2)]);
// Under Wine, Node.js can read its input only from a file, and write its output only to one.
const place = mkdtempSync(join(tmpdir(), "windows-node-"));
const [input, output] = ["input", "output"].map((name) => join(place, name));
writeFileSync(input, readFileSync(0));
const written = openSync(output, "w");
const { status } = spawnSync(command, args, { ...options, stdio: [openSync(input), written, written] });
process.stdout.write(readFileSync(output));
rmSync(place, { recursive: true });
process.exitCode = status ?? 1;
