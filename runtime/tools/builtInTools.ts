import type { Tool } from "../loop/Tool.ts";
import type { Message } from "../models/types.ts";
import { bashTool } from "./bashTool.ts";
import { editTool } from "./editTool.ts";
import { lsTool } from "./lsTool.ts";
import { readTool, type TextOf } from "./readTool.ts";
import { findTool, grepTool } from "./searchTools.ts";
import { ToolOutput } from "./toolOutput.ts";
import { writeTool } from "./writeTool.ts";

export interface BuiltInToolOptions {
  cwd: string;
  shell: string;
  seesImages: boolean;
  /** The folder for the full output of calls whose output is too long for the model. */
  outputFolder: string | undefined;
  /**
   * The folder for copies of files that the tools replace or delete. Copies are kept for a month. The folder is hidden,
   * so that no search takes an old copy for the present file.
   */
  formerFiles?: string | undefined;
  /**
   * Gives a pattern for the files that a search must not read. It is matched against their real paths, with "/" on
   * every system. Called for each search, because the files may change.
   */
  closedFiles?: (() => Promise<RegExp>) | undefined;
  /** How long a search may take; else ten minutes. */
  searchLimitMs?: number | undefined;
  /** Extracts the text of documents. */
  textOf?: TextOf | undefined;
  /** The session's messages up to now, as far as the model still has them in full. */
  history?: () => readonly Message[];
}

/** The tools that every session has. */
export function builtInTools(options: BuiltInToolOptions): Tool[] {
  const {
    cwd,
    shell,
    seesImages,
    outputFolder,
    formerFiles,
    closedFiles,
    searchLimitMs,
    textOf,
    history = () => [],
  } = options;
  const output = new ToolOutput(outputFolder, formerFiles);
  return [
    readTool(cwd, seesImages, textOf),
    writeTool(cwd, output, history),
    editTool(cwd, history),
    bashTool(cwd, shell, output, formerFiles),
    grepTool(cwd, output, closedFiles, searchLimitMs),
    findTool(cwd, output, closedFiles, searchLimitMs),
    lsTool(cwd, output),
  ];
}
