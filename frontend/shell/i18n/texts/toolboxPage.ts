import { defineTexts } from "../language.ts";

export const toolboxPageTexts = defineTexts(
  {
    tabs: {
      skills: {
        label: "技能",
        description: "发现、安装和管理可复用能力，让 TavoAgent 按你的工作方式完成任务",
        search: "搜索技能",
      },
      agents: {
        description: "请专家直接回答，或让助手把任务交给他们",
        search: "搜索专家名称或能力",
      },
      expertWorkspaces: {
        description: "为每一类工作建立专属的专家，沉淀资料、指令和对话",
        search: "搜索专家",
      },
      mcp: {
        label: "MCP 服务器",
        description: "连接外部数据与业务系统，为专家和技能扩展可调用工具",
        search: "搜索服务器",
      },
    },
  },
  {
    tabs: {
      skills: {
        label: "Skills",
        description: "Discover, install, and manage reusable capabilities so TavoAgent works the way you do",
        search: "Search skills",
      },
      agents: {
        description: "Ask an expert directly, or let the assistant involve one",
        search: "Search experts by name or skill",
      },
      expertWorkspaces: {
        description: "An expert for each line of work, with its own files, instructions and chats",
        search: "Search experts",
      },
      mcp: {
        label: "MCP servers",
        description:
          "Connect external data and business systems to extend the tools available to experts and skills",
        search: "Search servers",
      },
    },
  },
);
