import { defineTexts } from "../language.ts";

export const commandConfirmTexts = defineTexts(
  {
    cancel: "取消",
    confirm: "执行",
    warn: { title: "执行这条命令？", description: "它可能会修改你的文件或设置。" },
    danger: { title: "这条命令有危险", description: "它造成的改动可能无法撤销。" },
    block: { title: "命令已被阻止", description: "出于安全考虑，它不会被执行。" },
  },
  {
    cancel: "Cancel",
    confirm: "Run",
    warn: { title: "Run this command?", description: "It may change your files or settings." },
    danger: { title: "This command is dangerous", description: "What it does may not be undone." },
    block: { title: "Command blocked", description: "For your safety it will not run." },
  },
);
