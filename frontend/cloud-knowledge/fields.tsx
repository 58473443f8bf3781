import type { ComponentProps } from "react";
import { classNames } from "../shell/classNames.ts";

interface FieldLabelProps extends ComponentProps<"label"> {
  htmlFor: string;
  isRequired?: boolean;
}

export function FieldLabel({ isRequired, children, htmlFor, ...properties }: FieldLabelProps) {
  return (
    <label htmlFor={htmlFor} className="mb-1.5 block font-medium text-list" {...properties}>
      {children}
      {isRequired && (
        <span aria-hidden className="ml-0.5 text-danger">
          *
        </span>
      )}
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
