#!/usr/bin/env node
// The Node.js for Windows that the agent's commands start.
import { spawnSync } from "node:child_process";
import { mkdtempSync, openSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { folder, wine } from "./wine.mjs";

const [command, args, options] = wine([join(folder, "node.exe"), ...process.argv.slice(2)]);
// Wine reads and writes files alone.
const place = mkdtempSync(join(tmpdir(), "windows-node-"));
const [input, output] = ["input", "output"].map((name) => join(place, name));
writeFileSync(input, readFileSync(0));
const written = openSync(output, "w");
const { status } = spawnSync(command, args, { ...options, stdio: [openSync(input), written, written] });
process.stdout.write(readFileSync(output));
rmSync(place, { recursive: true });
process.exitCode = status ?? 1;
