import type { DropdownMenu } from "radix-ui";
import { type ComponentProps, type RefObject, useRef } from "react";

type OutsideHandler = NonNullable<ComponentProps<typeof DropdownMenu.Content>["onInteractOutside"]>;

/**
 * Lets a menu be opened again while it still fades out. It listens for presses outside until it is gone, and would
 * take the one on its own control for such a press: it opened and closed at once.
 */
export function useReopening(): [RefObject<HTMLButtonElement | null>, OutsideHandler] {
  const trigger = useRef<HTMLButtonElement>(null);
  return [
    trigger,
    (event) => {
      if (trigger.current?.contains(event.target as Node)) event.preventDefault();
    },
  ];
}
