import type { ReactNode } from "react";
import { classNames } from "../../../shell/classNames.ts";
import { FieldLabel } from "../../../shell/ui/FieldLabel.tsx";

interface FieldProps {
  label: string;
  /** The id of the input that the label belongs to. */
  htmlFor: string;
  /** Shown at the right end of the label's line. */
  aside?: ReactNode;
  className?: string;
  children: ReactNode;
}

export function Field({ label, htmlFor, aside, className, children }: FieldProps) {
  return (
    <div className={classNames("min-w-0", className)}>
      <div className="mb-1 flex h-7 items-center justify-between gap-2">
        <FieldLabel htmlFor={htmlFor} className="mb-0">
          {label}
        </FieldLabel>
        {aside}
      </div>
      {children}
    </div>
  );
}
