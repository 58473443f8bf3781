/** The line below each answer and message that the program sends into a chat. */
export function messageFooter(): string {
  return `Tavo AI · ${localDateTime(Date.now())}`;
}

/** Gives a time in the form "2025/3/7 09:05:02". */
export function localDateTime(time: number): string {
  return new Date(time).toLocaleString("zh-CN", { hourCycle: "h23" });
}
