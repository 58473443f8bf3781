/** The first letter of a provider's name, to find it in a list. */
export function ProviderMark({ name }: { name: string }) {
  return (
    <span
      aria-hidden
      className="grid size-9 shrink-0 place-items-center rounded-row bg-accent-soft font-semibold text-accent text-h3"
    >
      {[...name.trim()][0]?.toUpperCase()}
    </span>
  );
}
