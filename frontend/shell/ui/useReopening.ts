import type { DropdownMenu } from "radix-ui";
import { type ComponentProps, type RefObject, useRef } from "react";

type OutsideHandler = NonNullable<ComponentProps<typeof DropdownMenu.Content>["onInteractOutside"]>;

/**
 * Lets a menu be opened again while it is still fading out. Until it is gone, it takes a press on its own button for a
 * press outside: the menu would open and close at once.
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
