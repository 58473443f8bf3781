import type { RestoredFile } from "../../shared/api/commands.ts";
import { KEYRING_OPENED_EVENT } from "../../shared/api/secrets.ts";
import { baseName } from "../../shared/fileNames.ts";
import { invoke } from "../shell/api/invoke.ts";
import { realtimeClient } from "../shell/api/RealtimeClient.ts";
import { parentDirectoryOf } from "../shell/desktopBridge/fsPaths.ts";
import { format, getI18n } from "../shell/i18n/language.ts";
import { createLogger } from "../shell/logging/logger.ts";
import { useToastStore } from "../shell/toasts/toastStore.ts";
import { bootstrapOpenRouterModelCatalog } from "./providers/openRouterModelCatalog.ts";
import { takeDamagedFiles } from "./providers/secretStore.ts";
import { useSettingsStore } from "./settingsStore.ts";
import { restoreSleepPrevention } from "./sleepPrevention.ts";
import { followThemeSettings } from "./theme.ts";

const log = createLogger("App");

/** Applies the stored settings to the page, the window and the computer. Nothing waits for it to finish. */
export function startSettings(): () => void {
  const bootstrapSecrets = () =>
    useSettingsStore
      .getState()
      .bootstrapSecrets()
      .catch((error) => log.warn("Secret bootstrap error", error));
  const stops = [realtimeClient.on(KEYRING_OPENED_EVENT, bootstrapSecrets), followThemeSettings()];
  void bootstrapSecrets();
  tellOfDamagedSecrets().catch((error) => log.warn("Could not ask for damaged secrets", error));
  tellOfRestoredFiles().catch((error) => log.warn("Could not ask for damaged files", error));
  bootstrapOpenRouterModelCatalog();
  void restoreSleepPrevention();
  return () => {
    for (const stop of stops) stop();
  };
}

/** Without this message the user would not know why his passwords and keys are missing. */
async function tellOfDamagedSecrets(): Promise<void> {
  const files = await takeDamagedFiles();
  if (files.length === 0) return;
  const { providers, updateProvider } = useSettingsStore.getState();
  // The toast sends the user to the settings, which must not show a provider as connected when its key is lost.
  for (const { id } of providers) updateProvider(id, { status: "unchecked" });
  const { secretsDamagedTitle: title, secretsDamagedDetail } = getI18n().settings;
  // The damaged files are all in the same folder, so only the first one is shown with its path.
  const names = files.map((path, index) => (index === 0 ? path : baseName(path)));
  const message = format(secretsDamagedDetail, { files: names.join(", ") });
  useToastStore.getState().addToast({ type: "warning", title, message, duration: 0 });
}

/**
 * Tells the user when a damaged file was replaced by an older copy, or is lost. Otherwise he would not know why his
 * newest tasks, for instance, are missing.
 */
async function tellOfRestoredFiles(): Promise<void> {
  const files = await invoke<RestoredFile[]>("restored_files");
  if (files.length === 0) return;
  const t = getI18n().settings;
  const restored = files.flatMap(({ content, copyOf }) =>
    copyOf ? `${t.guardedContents[content]} (${copyOf})` : [],
  );
  const lost = files.flatMap(({ content, copyOf }) => (copyOf ? [] : t.guardedContents[content]));
  const folders = new Set(files.flatMap(({ keptAt }) => (keptAt ? parentDirectoryOf(keptAt) : [])));
  const message = [
    restored.length > 0 && format(t.contentRestored, { contents: restored.join(", ") }),
    lost.length > 0 && format(t.contentLost, { contents: lost.join(", ") }),
    folders.size > 0 && format(t.damagedFilesKept, { folders: [...folders].join(", ") }),
  ];
  const toast = { type: "warning", title: t.filesDamagedTitle, duration: 0 } as const;
  useToastStore.getState().addToast({ ...toast, message: message.filter(Boolean).join(" ") });
}
