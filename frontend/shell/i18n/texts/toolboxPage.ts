import { defineTexts } from "../language.ts";

export const toolboxPageTexts = defineTexts(
  {
    clearSearch: "清空搜索",
    tabs: {
      mcp: {
        label: "MCP 服务器",
        description: "连接外部数据与业务系统，为专家和技能扩展可调用工具",
        search: "搜索服务器",
      },
    },
  },
  {
    clearSearch: "Clear search",
    tabs: {
      mcp: {
        label: "MCP servers",
        description:
          "Connect external data and business systems to extend the tools available to experts and skills",
        search: "Search servers",
      },
    },
  },
);
