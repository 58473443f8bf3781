import { cva, type VariantProps } from "class-variance-authority";
import { Slot } from "radix-ui";
import type { ComponentProps } from "react";
import { classNames } from "../classNames.ts";

const looks = cva(
  "inline-flex shrink-0 items-center justify-center gap-1.5 whitespace-nowrap rounded-row font-medium transition-colors duration-120 disabled:pointer-events-none disabled:opacity-(--tavo-disabled-opacity)",
  {
    variants: {
      variant: {
        default: "bg-accent text-on-accent hover:bg-accent-hover",
        destructive: "bg-danger text-on-accent hover:bg-danger-hover",
        outline: "border border-border-strong bg-card text-primary hover:bg-hover",
        ghost: "text-secondary hover:bg-hover hover:text-primary",
      },
      size: {
        default: "h-8 px-3.5 text-list",
        sm: "h-7 px-2.5 text-note",
        icon: "size-8",
        "icon-xs": "size-7",
      },
    },
  },
);

export type ButtonProps = ComponentProps<"button"> &
  VariantProps<typeof looks> & {
    /** Draws no `<button>`: the only child, for example a link, gets the button's look and properties. */
    asChild?: boolean;
  };

export function Button({
  variant = "default",
  size = "default",
  asChild = false,
  className,
  ...properties
}: ButtonProps) {
  const Element = asChild ? Slot.Root : "button";
  return (
    <Element
      {...(!asChild && { type: "button" })}
      data-slot="button"
      data-variant={variant}
      data-size={size}
      className={classNames(looks({ variant, size }), className)}
      {...properties}
    />
  );
}
