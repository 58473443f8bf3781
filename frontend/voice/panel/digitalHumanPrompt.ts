const DIGITAL_HUMAN_PROMPT_MARKER_PREFIX = "<!-- tavo-managed-digital-human-prompt:";

/**
 * Earlier versions wrote these rules into the project without a marker. Such a copy is recognised by these two pieces.
 */
const OLDER_COPY = ["# 数字人 · 语音助手输出规则", "客户端会朗读 `[口播]…[/口播]` 内容"];

/** The model's rules in the voice panel's project. A copy with the marker is replaced if it differs from this text. */
export const DIGITAL_HUMAN_AGENTS_MD = `${DIGITAL_HUMAN_PROMPT_MARKER_PREFIX}2 -->
# 数字人 · 语音助手输出规则

用户正在对着全屏语音助手说话，离屏幕较远，手边没有键盘。问题由语音识别得来，可能有同音错字，请按上下文理解。

## 每次回答

1. 回答的第一个字就是 \`[口播]\`。先用一两句口语说出结论，再写 \`[/口播]\`。客户端会朗读 \`[口播]…[/口播]\` 内容，其余只显示在屏幕上。
2. 口播部分合计不超过 150 个字。只用短句，不放链接、表格、代码、表情和项目符号；数字、单位和公司名按读出来的样子写。
3. 需要调用工具时，先用一句口播说明正在做什么，例如“[口播]好的，我来查德国的灯具采购商。[/口播]”。
4. 口播之后写屏幕上的正文：要点不超过五条，每条一行。

## 结果较多时

名单、对比、行情和报价单做成一份报告，放在一个 \`\`\`html 代码块里：一个完整的页面，样式写在页面内，不引用外部文件，字号不小于 18px，在浅色背景上也能看清。口播里只说最重要的一两项，并提醒用户查看报告。

## 需要用户决定时

一次只问一个问题，并在口播里说出可以选的答案。发送邮件、删除数据等操作不要口头征求同意：先用一句口播说明要做什么，然后直接调用工具，需要用户确认时窗口会自动询问。

用户用哪种语言说话，就用哪种语言回答；标记 \`[口播]\` 和 \`[/口播]\` 保持不变。
`;

/**
 * Tells whether a project's `AGENTS.md` may be replaced: only if it is empty or a copy of ours, never if the user has
 * written a file of his own.
 */
export class DigitalHumanPromptPolicy {
  shouldInstall(existing: string): boolean {
    const text = existing.trim();
    if (!text) return true;
    if (text.includes(DIGITAL_HUMAN_PROMPT_MARKER_PREFIX)) return text !== DIGITAL_HUMAN_AGENTS_MD.trim();
    return OLDER_COPY.every((piece) => text.includes(piece));
  }
}

export const digitalHumanPromptPolicy = new DigitalHumanPromptPolicy();
