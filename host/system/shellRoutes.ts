import { resolve } from "node:path";
import type { FastifyInstance } from "fastify";
import { showFileDialog } from "../../desktop/system/fileDialogs.ts";
import { openTarget, revealInFolder } from "../../desktop/system/openTarget.ts";
import { exists } from "../../runtime/files/exists.ts";
import * as dialogs from "../../shared/api/dialogs.ts";
import * as shell from "../../shared/api/shell.ts";
import { ApiFailure, failingAs, messageOf, unavailable } from "../api/ApiFailure.ts";
import { handle, type Untrusted } from "../api/handle.ts";
import { checkReachable } from "../storage/checkReachable.ts";
import { ShellOpenTargetResolver } from "./ShellOpenTargetResolver.ts";

const done = { ok: true } as const;
const shellOpenTargetResolver = new ShellOpenTargetResolver(process.platform);

/**
 * Routes by which pages show file dialogs, open files and links in the user's programs, and show files in the file
 * manager.
 */
export function shellRoutes(hasWindow: boolean) {
  const ask = (save: boolean, input: Untrusted<dialogs.OpenDialogOptions>) =>
    failingAs("DIALOG_ERROR", async () =>
      hasWindow ? await showFileDialog(save, dialogOptions(input)) : [],
    );

  return (api: FastifyInstance): void => {
    handle(api, dialogs.showOpenDialog, async (input) => {
      const paths = (await ask(false, input)) ?? [];
      return { paths, canceled: paths.length === 0 };
    });
    handle(api, dialogs.showSaveDialog, async (input) => {
      const [path] = (await ask(true, input)) ?? [];
      return path === undefined ? { canceled: true } : { path, canceled: false };
    });
    handle(api, shell.openExternal, async ({ url }) => {
      await openForUser(url);
      return done;
    });
    handle(api, shell.revealInFolder, async ({ path }) => {
      if (typeof path !== "string" || path === "") throw new ApiFailure("INVALID_PARAMS", "path is required");
      const shown = await failingAs("INTERNAL_ERROR", () => revealInFolder(path));
      if (!shown) throw unavailable("Shell reveal");
      return done;
    });
  };
}

async function openForUser(url: unknown): Promise<void> {
  if (typeof url !== "string" || url.trim() === "") throw new ApiFailure("INVALID_PARAMS", "url is required");
  const target = await failingAs("INTERNAL_ERROR", () => shellOpenTargetResolver.resolve(url));
  const value = target.kind === "path" ? resolve(target.value) : target.value;
  if (target.kind === "path") {
    await checkReachable(value);
    if (!(await exists(value))) {
      throw new ApiFailure("PATH_NOT_FOUND", `Path does not exist: ${target.value}`, 404);
    }
  }
  let opened: boolean;
  try {
    opened = await openTarget(value);
  } catch (error) {
    throw new ApiFailure("INTERNAL_ERROR", `Failed to open: ${messageOf(error)}`, 500);
  }
  if (!opened) throw unavailable("Shell open");
}

/** Takes only values of the right type from what the page has sent. */
function dialogOptions(input: Untrusted<dialogs.OpenDialogOptions>): dialogs.OpenDialogOptions {
  const text = (value: unknown) => (typeof value === "string" ? value : "");
  const list = (value: unknown) => (Array.isArray(value) ? value : []);
  return {
    // Without a title, the dialog would show the name of the helper program that draws it.
    title: text(input.title) || "TavoAgent",
    defaultPath: text(input.defaultPath),
    filters: list(input.filters).map((filter) => ({
      name: text(filter?.name),
      extensions: list(filter?.extensions).filter((extension) => typeof extension === "string"),
    })),
    multiple: Boolean(input.multiple),
    directory: Boolean(input.directory),
  };
}
