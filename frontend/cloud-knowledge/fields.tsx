import type { ComponentProps, ReactNode } from "react";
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

export function TextArea({ className, ...properties }: ComponentProps<"textarea">) {
  return (
    <textarea
      className={classNames(
        "block w-full resize-none rounded-card border border-border-strong bg-card px-3 py-2 text-body placeholder:text-muted focus-visible:outline-offset-0",
        className,
      )}
      {...properties}
    />
  );
}
