import { type ReactNode, useState } from "react";

interface ActionsOnHoverProps {
  children: ReactNode;
  /** Absent while there is nothing to do with the message; their place stays free. */
  actions?: () => ReactNode;
  className?: string;
}

/**
 * Shows the actions of a message below it while the pointer or the focus is in it. They are made only then: a
 * long conversation has thousands.
 */
export function ActionsOnHover({ children, actions, className }: ActionsOnHoverProps) {
  const [isOver, setIsOver] = useState(false);
  const [hasFocus, setHasFocus] = useState(false);
  const isShown = isOver || hasFocus;
  // With the keyboard, the row itself is reached first, and then holds the actions.
  const tabIndex = isShown ? -1 : 0;
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only watches; the controls are inside
    <div
      className={className}
      onPointerEnter={() => setIsOver(true)}
      onPointerLeave={() => setIsOver(false)}
      onFocus={() => setHasFocus(true)}
      onBlur={(event) => setHasFocus(event.currentTarget.contains(event.relatedTarget))}
    >
      {children}
      <div className="message-actions" tabIndex={actions && tabIndex}>
        {isShown && actions?.()}
      </div>
    </div>
  );
}
