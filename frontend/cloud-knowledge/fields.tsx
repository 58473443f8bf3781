/*
 * Renders a form label whose asterisk for a required field comes from CSS with empty alternative
 * text, so that screen readers do not read it out.
 */
import type { ReactNode } from "react";
import { classNames } from "../shell/classNames.ts";

interface FieldLabelProps {
  htmlFor: string;
  isRequired?: boolean;
  children: ReactNode;
}

export function FieldLabel({ isRequired, htmlFor, children }: FieldLabelProps) {
  return (
    <label
      htmlFor={htmlFor}
      className={classNames(
        "mb-1.5 block font-medium text-list",
        isRequired && "after:ml-0.5 after:text-danger after:content-['*'/'']",
      )}
    >
      {children}
    </label>
  );
}
