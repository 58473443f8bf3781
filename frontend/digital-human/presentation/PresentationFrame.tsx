/*
 * Wraps the view of a product in a dark layer that covers the window, and adds the ways to end it:
 * Escape and a close button. `isShown` governs visibility, the focus trap and the hold on
 * confirmations, while the product's view stays mounted throughout. The pointer and the button
 * fade out together when the pointer rests.
 */
import { X } from "lucide-react";
import { FocusScope } from "radix-ui/internal";
import { useEffect, useEffectEvent, useRef } from "react";
import { holdConfirms } from "../../run/confirmations/pendingConfirmations.ts";
import { classNames } from "../../shell/classNames.ts";
import { FeatureView } from "../../shell/features/FeatureView.tsx";
import { useTexts } from "../../shell/i18n/language.ts";
import { marlunTexts } from "../../shell/i18n/texts/marlun.ts";
import type { MainViewProps } from "../products/DigitalHumanProduct.ts";
import { usePointerStirs } from "./usePointerStirs.ts";

/**
 * Shows one of the digital human's screens over the whole window, always dark. Outside full screen it is hidden but
 * stays mounted.
 */
export default function PresentationFrame(presented: MainViewProps) {
  // The props are also passed on whole to the product's view, which therefore sees `isShown` and
  // can stop its own work while hidden.
  const { product, isShown, onClose } = presented;
  const { product: texts, view } = useTexts(marlunTexts);
  // Lets the key listener, which is registered once, call the newest `onClose` without being
  // registered again.
  const close = useEffectEvent(onClose);
  useEffect(() => {
    // If a dialog is open above the product, Escape closes only the dialog, which marks the event as handled.
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.key === "Escape" && !event.defaultPrevented) close();
    };
    document.addEventListener("keydown", onKeyDown);
    return () => document.removeEventListener("keydown", onKeyDown);
  }, []);
  // False at first, so the button starts out transparent. Moving the pointer shows it until 3
  // seconds have passed without movement, and keyboard focus shows it as well.
  const stirs = usePointerStirs();
  const frame = useRef<HTMLElement>(null);
  useEffect(() => {
    if (!isShown) return;
    // Has to wait for `isShown`, because a hidden element cannot take the focus. The `tabIndex` of
    // -1 makes the section focusable from code without making it a tab stop.
    frame.current?.focus();
    // What `holdConfirms` returns becomes the effect's cleanup, so React runs it when the frame is
    // hidden or unmounted.
    return holdConfirms();
  }, [isShown]);
  return (
    <FocusScope.Root trapped={isShown} loop asChild>
      <section
        ref={frame}
        tabIndex={-1}
        data-presentation
        aria-label={texts.names[product.id]}
        hidden={!isShown}
        className={classNames(
          "dark fixed inset-0 z-(--tavo-layer-panel) select-text bg-[#1a1a2e] text-primary outline-none",
          !isShown && "hidden",
          !stirs && "cursor-none **:cursor-none!",
        )}
      >
        <FeatureView load={product.MainView} props={presented} />
        <button
          type="button"
          onClick={onClose}
          className={classNames(
            "absolute top-4 left-1/2 flex h-11 -translate-x-1/2 items-center gap-2 rounded-full border border-border bg-card px-5 text-h2 transition-opacity duration-120 focus-visible:opacity-100",
            !stirs && "opacity-0",
          )}
        >
          <X size={20} />
          {view.closeDemo}
        </button>
      </section>
    </FocusScope.Root>
  );
}
