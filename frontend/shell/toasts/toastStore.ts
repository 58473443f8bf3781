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
  /** Only the first is shown. */
  actions?: { label: string; onClick: () => void; takesFocus?: boolean }[];
  dismissable?: boolean;
  placement?: (typeof TOAST_PLACEMENTS)[number];
}

interface ToastStore {
  toasts: Toast[];
  /** Gives the toast's id. */
  addToast(toast: Omit<Toast, "id" | "duration"> & { duration?: number }): string;
  removeToast(id: string): void;
}

const toastTimeouts = new Map<string, ReturnType<typeof setTimeout>>();

export const useToastStore = create<ToastStore>()(
  immer((set, get) => ({
    toasts: [],

    addToast(toast) {
      const id = generateId();
      const duration = toast.duration ?? (toast.actions ? 10_000 : 3_000);
      set((state) => {
        state.toasts.push({ ...toast, id, duration });
      });
      if (duration > 0)
        toastTimeouts.set(
          id,
          setTimeout(() => get().removeToast(id), duration),
        );
      return id;
    },

    removeToast(id) {
      clearTimeout(toastTimeouts.get(id));
      toastTimeouts.delete(id);
      set((state) => {
        state.toasts = state.toasts.filter((toast) => toast.id !== id);
      });
    },
  })),
);
