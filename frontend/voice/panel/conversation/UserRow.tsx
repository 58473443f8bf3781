import { User } from "lucide-react";
import { formatTime } from "./formatTime.ts";

export function UserRow({ text, timestamp }: { text: string; timestamp: number }) {
  return (
    <div className="flex items-start justify-end gap-3">
      <div className="flex min-w-0 max-w-[80%] flex-col items-end gap-1">
        <p
          title={text}
          className="select-text whitespace-pre-wrap rounded-[18px] bg-accent-soft px-5 py-3 text-[20px] leading-8 wrap-anywhere"
        >
          {text}
        </p>
        <time className="text-body text-muted tabular-nums">{formatTime(timestamp)}</time>
      </div>
      <span className="mt-1 grid size-11 shrink-0 place-items-center rounded-full bg-accent text-on-accent">
        <User size={22} />
      </span>
    </div>
  );
}
