export const fileFailures = {
  "files.unreachable": [
    "无法访问该位置：{path}。如果它在网络盘或移动硬盘上，请检查连接",
    "This place cannot be reached: {path}. If it is on a network drive or a removable disk, check the connection",
  ],
  "files.tooLittleRoom": [
    "磁盘空间不足，需要约 {megabytes} MB。请先腾出一些空间，再试一次。",
    "The disk has too little room: some {megabytes} MB are needed. Make some room, then try again.",
  ],
  "files.diskFull": [
    "磁盘已满。请先腾出一些空间，再试一次。",
    "The disk is full. Make some room, then try again.",
  ],
} as const;
