/** Stands below what the program writes into chats. */
export function messageFooter(): string {
  return `Tavo AI · ${localDateTime(Date.now())}`;
}

/** "2025/3/7 09:05:02" */
export function localDateTime(time: number): string {
  return new Date(time).toLocaleString("zh-CN", { hourCycle: "h23" });
}
