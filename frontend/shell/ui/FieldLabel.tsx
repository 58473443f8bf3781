import type { ReactNode } from "react";
import { classNames } from "../classNames.ts";

/** The look of a label above a control or a group of controls. */
export const fieldLabelLook = "mb-1 block font-medium text-list text-secondary";

interface FieldLabelProps {
  htmlFor: string;
  isRequired?: boolean | undefined;
  className?: string;
  children: ReactNode;
}

export function FieldLabel({ htmlFor, isRequired, className, children }: FieldLabelProps) {
  return (
    <label
      htmlFor={htmlFor}
      className={classNames(
        fieldLabelLook,
        isRequired && "after:ml-0.5 after:text-danger after:content-['*'/'']",
        className,
      )}
    >
      {children}
    </label>
  );
}

/** Puts a label above a control without needing an id for it. Use `FieldLabel` where the control has one. */
export function Labelled({
  label,
  className,
  children,
}: {
  label: string;
  className?: string;
  children: ReactNode;
}) {
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: the child is the control
    <label className={classNames("block min-w-0", className)}>
      <span className={fieldLabelLook}>{label}</span>
      {children}
    </label>
  );
}
