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

/** Makes the stored settings true for page, window and computer. Nothing else waits for it. */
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

/** Without this the user's passwords and keys would be missing without a word. */
async function tellOfDamagedSecrets(): Promise<void> {
  const files = await takeDamagedFiles();
  if (files.length === 0) return;
  const { providers, updateProvider } = useSettingsStore.getState();
  // The settings, where he is sent to now, must not go on saying that they are connected.
  for (const { id } of providers) updateProvider(id, { status: "unchecked" });
  const { secretsDamagedTitle: title, secretsDamagedDetail } = getI18n().settings;
  // All lie in one folder, so only the first is named with it.
  const names = files.map((path, index) => (index === 0 ? path : baseName(path)));
  const message = format(secretsDamagedDetail, { files: names.join(", ") });
  useToastStore.getState().addToast({ type: "warning", title, message, duration: 0 });
}

/** A damaged file came back from an older copy, or not at all: without a word the user would miss his newest tasks. */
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
