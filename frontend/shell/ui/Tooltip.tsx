/*
 * Shows a short text beside a control, built on Radix's tooltip. `Tooltip` joins a control to its
 * label and hands the drawing to `TooltipContent`, which can also be used alone within a Radix
 * tooltip root. Both need a `TooltipProvider` further up the tree.
 */
import { Tooltip as Primitive } from "radix-ui";
import type { ComponentProps, ReactElement } from "react";
import { classNames } from "../classNames.ts";

/** Needed once around a page. While one tooltip is shown, the next control's tooltip appears without a delay. */
export function TooltipProvider(properties: ComponentProps<typeof Primitive.Provider>) {
  // The spread comes last, so a caller can replace the delay of 400 ms.
  return <Primitive.Provider delayDuration={400} {...properties} />;
}

interface TooltipProps
  extends Pick<ComponentProps<typeof Primitive.Content>, "side" | "align" | "className"> {
  label: string;
  /** The control that it explains. */
  children: ReactElement;
}

/**
 * With `asChild`, Radix adds its handlers and ref to the child instead of a button of its own, so
 * the child has to pass both on to a DOM element.
 */
export function Tooltip({ label, children, ...properties }: TooltipProps) {
  return (
    <Primitive.Root>
      <Primitive.Trigger asChild>{children}</Primitive.Trigger>
      <TooltipContent sideOffset={4} {...properties}>
        {label}
      </TooltipContent>
    </Primitive.Root>
  );
}

export function TooltipContent({
  sideOffset = 0,
  className,
  ...properties
}: ComponentProps<typeof Primitive.Content>) {
  return (
    <Primitive.Portal>
      <Primitive.Content
        data-slot="tooltip-content"
        sideOffset={sideOffset}
        collisionPadding={8}
        className={classNames(
          "anchored-layer z-(--tavo-layer-menu) w-fit max-w-80 text-balance rounded-badge bg-primary px-2 py-1 text-canvas text-note",
          className,
        )}
        {...properties}
      />
    </Primitive.Portal>
  );
}
