/** The first task of a project: it turns what the user wrote into the project's rule file. */
export function buildProjectSetupPrompt(name: string, requirements: string): string {
  return `这是刚创建项目后的初始化任务。请直接使用 TavoAgent 当前可用的项目读取和文件编辑能力完成，不要只在回复中给出草稿。

项目名称：${name.trim()}

用户填写的原始项目要求：
<raw_project_requirements>
${requirements.trim()}
</raw_project_requirements>

请完成以下工作：
1. 先检查当前项目根目录及少量必要文件，了解项目实际内容；不要无目的扫描整个磁盘。
2. 检查根目录是否已有 AGENTS.override.md、AGENTS.md、CLAUDE.md、AGENT.md 或 agent.md。已有规则时先读取并保留仍然有效的内容，避免覆盖丢失。
3. 在项目根目录创建或完善标准 AGENTS.md。不要原样复制上面的零散要求，要结合项目实际内容二次整理为简洁、明确、可执行、可检查的项目规则。
4. 可按需要整理工作目标、执行流程、输出要求、事实边界和安全边界；合并重复规则，但不得虚构业务数据、产品参数、认证、价格、路径或用户没有表达的业务事实。
5. 实际写入并重新读取 AGENTS.md 进行检查。完成后告诉我文件路径、主要完善内容，以及是否发现旧规则文件。

这是一项已授权的当前项目文件创建/编辑任务。只修改项目规则文件，不修改其他业务文件。`;
}
