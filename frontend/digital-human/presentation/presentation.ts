import { create } from "zustand";
import { PanelFullscreenController } from "../../shell/compactPanel/PanelFullscreenController.ts";
import { getTexts } from "../../shell/i18n/language.ts";
import { digitalHumanTexts } from "../../shell/i18n/texts/digitalHuman.ts";
import { useToastStore } from "../../shell/toasts/toastStore.ts";
import type { MainViewProps } from "../products/DigitalHumanProduct.ts";

export type Presented = Pick<MainViewProps, "product" | "config" | "conversationId">;

interface PresentationState {
  current: Presented | undefined;
  /** Rises with each entry. */
  visit: number;
  /** The window is in full screen for it. */
  isShown: boolean;
}

export const loadFrame = () => import("./PresentationFrame.tsx");

/** The one product that is being presented, if any. */
export const usePresentation = create<PresentationState>(() => ({
  current: undefined,
  visit: 0,
  isShown: false,
}));

/**
 * The whole page goes to full screen and the product lies over it: so toasts, and the question whether a tool may run,
 * can still be seen.
 */
const screen = new PanelFullscreenController(document, () => usePresentation.setState({ isShown: false }));

/** Call it within the user's click, or the browser refuses the full screen. */
export async function enterPresentation(presented: Presented): Promise<void> {
  const visit = usePresentation.getState().visit + 1;
  usePresentation.setState({ current: presented, visit, isShown: false });
  const isCurrent = () => usePresentation.getState().visit === visit;
  try {
    await screen.enter();
    if (!isCurrent()) return;
    usePresentation.setState({ isShown: true });
    // Else the browser keeps the key for itself and only ends the full screen.
    await navigator.keyboard?.lock(["Escape"]).catch(() => {});
  } catch {
    if (!isCurrent()) return;
    const { fullscreenRefused: title, fullscreenRefusedHint: message } = getTexts(digitalHumanTexts);
    useToastStore.getState().addToast({ type: "error", title, message, duration: 4000 });
  }
}

export function closePresentation(): void {
  usePresentation.setState(({ visit }) => ({ current: undefined, visit: visit + 1, isShown: false }));
  navigator.keyboard?.unlock();
  screen.close();
}
