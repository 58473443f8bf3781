import type { ReactNode } from "react";
import { classNames } from "../../../shell/classNames.ts";

interface FieldProps {
  label: string;
  /** The control's id. */
  htmlFor: string;
  /** At the right end of the label's line. */
  aside?: ReactNode;
  className?: string;
  children: ReactNode;
}

export function Field({ label, htmlFor, aside, className, children }: FieldProps) {
  return (
    <div className={classNames("min-w-0", className)}>
      <div className="mb-1 flex h-7 items-center justify-between gap-2">
        <label htmlFor={htmlFor} className="font-medium text-list text-secondary">
          {label}
        </label>
        {aside}
      </div>
      {children}
    </div>
  );
}
