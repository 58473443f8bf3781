/** Shows only so much of a secret that its owner can recognise it. */
export function masked(value: string | undefined): string {
  if (!value) return "";
  const shown = value.length <= 8 ? 1 : 4;
  return `${value.slice(0, shown)}****${value.slice(-shown)}`;
}
