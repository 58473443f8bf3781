import type { Translated } from "../Translated.ts";

export const sidebarZhCN = {
  knowledgeBase: "知识库",
  mail: "邮件",
} as const;

export const sidebarEnUS: Translated<typeof sidebarZhCN> = {
  knowledgeBase: "Knowledge base",
  mail: "Mail",
};
