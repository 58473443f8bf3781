// The parts from which the tabs of the company drawer are built.
import type { ReactNode } from "react";
import { isWebLink } from "../../../shared/leads/keys.ts";
import { classNames } from "../../shell/classNames.ts";

export function Section({
  title,
  badge,
  children,
}: {
  title: string;
  badge?: ReactNode;
  children: ReactNode;
}) {
  return (
    <section className="space-y-2 border-border border-b px-5 py-4 last:border-0">
      <h3 className="flex items-center gap-2 font-semibold text-list">
        {title}
        {badge}
      </h3>
      {children}
    </section>
  );
}

/** A value with its label. Without a value nothing is shown. */
export function Fact({ label, narrow, children }: { label: string; narrow?: boolean; children: ReactNode }) {
  if (!children) return null;
  return (
    <div className="flex items-baseline gap-2 text-list">
      <span className={`shrink-0 text-muted ${narrow ? "w-12" : "w-22"}`}>{label}</span>
      <div className="wrap-anywhere grid min-w-0 flex-1 select-text justify-items-start gap-0.5">
        {children}
      </div>
    </div>
  );
}

export function Paragraph({ children }: { children: ReactNode }) {
  return <p className="wrap-anywhere select-text whitespace-pre-line text-list text-secondary">{children}</p>;
}

/** A link that opens in the system's browser. If `href` is not the address of a web page, only the text is shown. */
export function WebLink({
  href,
  className,
  children,
}: {
  href?: string | null;
  className?: string;
  children: ReactNode;
}) {
  if (!href || !isWebLink(href)) return <span className={className}>{children}</span>;
  return (
    <a
      href={href}
      target="_blank"
      rel="noopener noreferrer"
      className={classNames("text-accent hover:underline", className)}
    >
      {children}
    </a>
  );
}
