import { PYTHON_PROGRESS, type PythonProgress } from "../../shared/pythonProgress.ts";
import { realtimeClient } from "../shell/api/RealtimeClient.ts";
import type { Feature, Stop } from "../shell/features/Feature.ts";
import { getI18n } from "../shell/i18n/language.ts";
import { useToastStore } from "../shell/toasts/toastStore.ts";

/** Shows a toast when the host begins to install its Python, and another when it has finished or failed. */
function tellPythonProgress(): Stop {
  let isAnnounced = false;
  return realtimeClient.on<PythonProgress>(PYTHON_PROGRESS, ({ phase, message }) => {
    const { addToast } = useToastStore.getState();
    const texts = getI18n().shellExtras.app;
    if (phase === "error") {
      addToast({ type: "error", title: texts.pythonInstallFailed, message, duration: 10_000 });
    } else if (phase === "ready") {
      addToast({ type: "success", title: texts.pythonReady, message, duration: 5000 });
    } else if (!isAnnounced) {
      const title = texts.pythonConfiguring;
      addToast({ type: "info", title, message: message || texts.pythonFirstRunHint, duration: 12_000 });
    }
    isAnnounced = phase !== "error" && phase !== "ready";
  });
}

export const runtimes: Feature = { start: tellPythonProgress };
