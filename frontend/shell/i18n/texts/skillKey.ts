import type { Translated } from "../Translated.ts";

export const skillKeyZhCN = {
  skillKey: {
    reasonMissing: "未获取到 SkillKey（后端未返回）",
    reasonCreated: "Key 文件不存在，已创建",
    reasonAccountMismatch: "AccountCode 不匹配（旧:{old}），获取失败，保留旧值",
    accountCodeNone: "无",
    reasonAccountMismatchUpdated: "AccountCode 不匹配，已更新",
    reasonUpToDate: "已是最新，无需同步",
  },
} as const;

export const skillKeyEnUS: Translated<typeof skillKeyZhCN> = {
  skillKey: {
    reasonMissing: "No SkillKey was returned by the server",
    reasonCreated: "Key file was missing; created",
    reasonAccountMismatch: "AccountCode mismatch (was {old}); fetch failed, keeping the previous value",
    accountCodeNone: "none",
    reasonAccountMismatchUpdated: "AccountCode mismatch; updated",
    reasonUpToDate: "Already up to date; no sync needed",
  },
};
