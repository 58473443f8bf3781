/** Such as "08:05". */
export function formatTime(timestamp: number): string {
  const time = new Date(timestamp);
  return [time.getHours(), time.getMinutes()].map((part) => String(part).padStart(2, "0")).join(":");
}
