import { ScrollArea as Primitive } from "radix-ui";
import type { ComponentProps } from "react";
import { classNames } from "../classNames.ts";

export function ScrollArea({ className, children, ...properties }: ComponentProps<typeof Primitive.Root>) {
  return (
    <Primitive.Root
      data-slot="scroll-area"
      className={classNames("relative overflow-hidden", className)}
      {...properties}
    >
      <Primitive.Viewport
        data-slot="scroll-area-viewport"
        // Radix puts `display: table` on the content's wrapper, which long lines would make wider than the area.
        className="size-full rounded-[inherit] focus-visible:outline-offset-[-2px] [&>div]:block!"
      >
        {children}
      </Primitive.Viewport>
      <ScrollBar />
      <ScrollBar orientation="horizontal" />
      <Primitive.Corner />
    </Primitive.Root>
  );
}

export function ScrollBar({
  className,
  orientation = "vertical",
  ...properties
}: ComponentProps<typeof Primitive.Scrollbar>) {
  return (
    <Primitive.Scrollbar
      data-slot="scroll-area-scrollbar"
      orientation={orientation}
      className={classNames(
        "flex touch-none select-none p-0.5",
        orientation === "vertical" ? "h-full w-2.5" : "h-2.5 flex-col",
        className,
      )}
      {...properties}
    >
      <Primitive.Thumb
        data-slot="scroll-area-thumb"
        className="relative flex-1 rounded-full bg-border-strong"
      />
    </Primitive.Scrollbar>
  );
}
