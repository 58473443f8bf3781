import { TriangleAlert } from "lucide-react";

export function Warning({ children }: { children: string }) {
  return (
    <p className="flex gap-2 rounded-row bg-warning-soft px-3 py-2 text-list text-warning">
      <TriangleAlert size={15} className="mt-0.5 shrink-0" />
      {children}
    </p>
  );
}
