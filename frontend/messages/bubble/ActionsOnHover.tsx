import { type ReactNode, useState } from "react";

interface ActionsOnHoverProps {
  children: ReactNode;
  /** Draws the buttons. Absent while nothing can be done with the message; the space for the buttons stays reserved. */
  actions?: () => ReactNode;
  className?: string;
}

/**
 * Shows the buttons below a message while the pointer or the focus is in it. They are made only then: a long
 * conversation would have thousands.
 */
export function ActionsOnHover({ children, actions, className }: ActionsOnHoverProps) {
  const [isOver, setIsOver] = useState(false);
  const [hasFocus, setHasFocus] = useState(false);
  const isShown = isOver || hasFocus;
  // The Tab key can reach the row itself, since the buttons exist only once the focus is in it.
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
