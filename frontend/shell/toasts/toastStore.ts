import { create } from "zustand";
import { immer } from "zustand/middleware/immer";
import { generateId } from "../../../shared/generateId.ts";

export const TOAST_PLACEMENTS = [
  "top start",
  "top",
  "top end",
  "bottom start",
  "bottom",
  "bottom end",
] as const;

export interface Toast {
  id: string;
  type: "success" | "error" | "warning" | "info";
  title: string;
  message?: string;
  /** Milliseconds; 0 keeps the toast until it is closed. */
  duration: number;
  /** The toast's buttons. Only the first one is shown. */
  actions?: { label: string; onClick: () => void; takesFocus?: boolean }[];
  dismissable?: boolean;
  placement?: (typeof TOAST_PLACEMENTS)[number];
}

interface ToastStore {
  toasts: Toast[];
  /** Gives the toast's id. */
  addToast(toast: Omit<Toast, "id" | "duration"> & { duration?: number }): string;
  removeToast(id: string): void;
  /** Stops the toast's countdown while the pointer is on it, so that the user can read it. */
  holdToast(id: string): void;
  releaseToast(id: string): void;
}

interface Countdown {
  leftMs: number;
  startedAt: number;
  timer: ReturnType<typeof setTimeout> | undefined;
}

const countdowns = new Map<string, Countdown>();

export const useToastStore = create<ToastStore>()(
  immer((set, get) => ({
    toasts: [],

    addToast(toast) {
      const id = generateId();
      const duration = toast.duration ?? (toast.actions ? 10_000 : 3000);
      set((state) => {
        state.toasts.push({ ...toast, id, duration });
      });
      if (duration > 0) countdowns.set(id, { leftMs: duration, startedAt: 0, timer: undefined });
      get().releaseToast(id);
      return id;
    },

    removeToast(id) {
      clearTimeout(countdowns.get(id)?.timer);
      countdowns.delete(id);
      set((state) => {
        state.toasts = state.toasts.filter((toast) => toast.id !== id);
      });
    },

    holdToast(id) {
      const countdown = countdowns.get(id);
      if (!countdown?.timer) return;
      clearTimeout(countdown.timer);
      countdown.timer = undefined;
      countdown.leftMs -= performance.now() - countdown.startedAt;
    },

    releaseToast(id) {
      const countdown = countdowns.get(id);
      if (!countdown || countdown.timer) return;
      countdown.startedAt = performance.now();
      countdown.timer = setTimeout(() => get().removeToast(id), countdown.leftMs);
    },
  })),
);
