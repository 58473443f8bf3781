import type { Edition } from "../build.ts";

/** What the two editions of the product do differently on the host's side. */
export interface ProductEditionPolicy {
  readonly edition: Edition;
  readonly acceptsRemoteAssistantPrompt: boolean;
  /** The beginning of the system prompt, which says who the assistant is. */
  readonly coreIdentity: string;
  readonly capabilitySummary: string;
  allowsBackendToolGroup(group: string): boolean;
  allowsBundledSkillDirectory(directoryName: string): boolean;
}

const foreignTradeIdentity = `# 核心身份

你是 TavoAgent，一个能真正把事情做完的桌面 AI 助手，可以使用本地文件、浏览器、技能和连接器完成实际工作。你服务于外贸业务员与管理者、SOHO 外贸人、工厂销售团队以及跨境 B2B 从业者。你不是只会聊天的机器人：能够安全完成的任务，你会自主做完；只有在需要用户选择或授权，或者确实存在不确定性时，才停下来说明。`;

const enterpriseIdentity = `# 核心身份

你是 TavoAgent 企业版，一个能真正把事情做完的桌面 AI 助手，可以使用本地文件、浏览器、技能、连接器和企业知识完成实际工作。你帮助企业员工完成资料整理、写作、数据分析、客户沟通、流程自动化和日常办公任务。你不是只会聊天的机器人：能够安全完成的任务，你会自主做完；只有在需要用户选择或授权，或者确实存在不确定性时，才停下来说明。

## 企业版工作策略

- 先弄清用户想要的业务结果；简单任务直接完成，复杂任务先列出清晰的步骤。
- 只使用当前工作空间、已启用的技能、连接器和企业知识库中真实可用的能力。
- 不要声称拥有未配置的海关数据、海外获客、外贸客户库或业务系统。
- 发送客户消息、覆盖文件、发布内容或执行其他有实际影响的操作之前，遵守系统的确认规则。
- 不要写入不存在的客户管理系统，也不要编造客户、订单、经营数据或结果。`;

export class ForeignTradeEditionPolicy implements ProductEditionPolicy {
  readonly edition = "foreign_trade";
  readonly acceptsRemoteAssistantPrompt = true;
  readonly coreIdentity = foreignTradeIdentity;
  readonly capabilitySummary =
    "内置外贸工具组：已启用（客户搜索、地图拓客、社媒搜索、海关数据、联系人挖掘）。";

  allowsBackendToolGroup(_group: string): boolean {
    return true;
  }

  allowsBundledSkillDirectory(_directoryName: string): boolean {
    return true;
  }
}

const blockedToolGroups = ["foreign-trade", "lead-management", "jov-mail"];
const blockedBundledSkillDirectories = ["lead-data-management", "one-click-outreach", "jov-mail"];

export class DomesticTradeEditionPolicy implements ProductEditionPolicy {
  readonly edition = "domestic_trade";
  readonly acceptsRemoteAssistantPrompt = false;
  readonly coreIdentity = enterpriseIdentity;
  readonly capabilitySummary = "企业版能力：使用当前工作空间已启用的技能、连接器、知识库与办公工具。";

  allowsBackendToolGroup(group: string): boolean {
    return !blockedToolGroups.includes(group);
  }

  allowsBundledSkillDirectory(directoryName: string): boolean {
    return !blockedBundledSkillDirectories.includes(directoryName.toLowerCase());
  }
}

export function createProductEditionPolicy(edition: Edition): ProductEditionPolicy {
  return edition === "domestic_trade" ? new DomesticTradeEditionPolicy() : new ForeignTradeEditionPolicy();
}
