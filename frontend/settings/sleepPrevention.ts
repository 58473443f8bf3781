import type { AnswerOf } from "../../shared/api/route.ts";
import type { setPreventSleep } from "../../shared/api/system.ts";
import { invoke } from "../shell/api/invoke.ts";
import { createLogger } from "../shell/logging/logger.ts";
import { useSettingsStore } from "./settingsStore.ts";

const log = createLogger("settings");

/** Has the host keep the computer awake, or let it sleep again. The setting is changed only after that has worked. */
export async function setSleepPrevention(enabled: boolean): Promise<void> {
  const { active } = await invoke<AnswerOf<typeof setPreventSleep>>("set_prevent_sleep", { enabled });
  if (active !== enabled) throw new Error("Sleep prevention state mismatch");
  useSettingsStore.getState().setPreventSleep(active);
}

/** Called when the page starts. If the computer can't be kept awake, the setting must not claim that it is. */
export async function restoreSleepPrevention(): Promise<void> {
  const { preventSleep, setPreventSleep } = useSettingsStore.getState();
  if (!preventSleep) return;
  try {
    await setSleepPrevention(true);
  } catch (error) {
    log.warn("sleep prevention failed", error);
    setPreventSleep(false);
  }
}
