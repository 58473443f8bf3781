import type { Translated } from "../Translated.ts";

export const authZhCN = {
  enterpriseModel: {
    expired: "模型服务已到期",
    insufficientBalance: "模型服务余额不足",
  },
} as const;

export const authEnUS: Translated<typeof authZhCN> = {
  enterpriseModel: {
    expired: "The model service has expired",
    insufficientBalance: "Insufficient model service balance",
  },
};
