import { create } from "zustand";
import { PanelFullscreenController } from "../../shell/compactPanel/PanelFullscreenController.ts";
import { getTexts } from "../../shell/i18n/language.ts";
import { digitalHumanTexts } from "../../shell/i18n/texts/digitalHuman.ts";
import { useToastStore } from "../../shell/toasts/toastStore.ts";
import type { MainViewProps } from "../products/DigitalHumanProduct.ts";

export type Presented = Pick<MainViewProps, "product" | "config" | "conversationId">;

interface PresentationState {
  current: Presented | undefined;
  /** Changes whenever a presentation begins or ends, so that each one is mounted anew. */
  visit: number;
  /** Whether the window is in full screen for the presentation. */
  isShown: boolean;
}

export const loadFrame = () => import("./PresentationFrame.tsx");

/** The product that is being presented, if there is one. */
export const usePresentation = create<PresentationState>(() => ({
  current: undefined,
  visit: 0,
  isShown: false,
}));

/**
 * The whole page goes to full screen, with the product above it, and not the product alone. Otherwise toasts, and the
 * question whether a tool may run, could not be seen.
 */
const screen = new PanelFullscreenController(document, () => usePresentation.setState({ isShown: false }));

/** Has to be called directly in answer to a click, or the browser refuses full screen. */
export async function enterPresentation(presented: Presented): Promise<void> {
  const visit = usePresentation.getState().visit + 1;
  usePresentation.setState({ current: presented, visit, isShown: false });
  const isCurrent = () => usePresentation.getState().visit === visit;
  try {
    await screen.enter();
    if (!isCurrent()) return;
    usePresentation.setState({ isShown: true });
    // Without this the browser would handle Escape itself: it would leave full screen, but the presentation would not
    // end.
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
