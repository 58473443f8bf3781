import { LoaderCircle } from "lucide-react";
import { classNames } from "../shell/classNames.ts";

/** Says what the page is waiting for. */
export function Spinner({ label, className }: { label: string; className?: string }) {
  return (
    <p
      role="status"
      className={classNames("flex items-center justify-center gap-2 text-list text-muted", className)}
    >
      <LoaderCircle size={14} className="animate-spin" />
      {label}
    </p>
  );
}
