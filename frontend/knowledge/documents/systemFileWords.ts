type Words = readonly (readonly [RegExp, string])[];

/**
 * The knowledge base stores its table of contents in Chinese and its log in English, since the agent and older versions
 * of the program expect these words. For the user they are translated.
 */
const WORDS: Record<string, Words> = {
  "en-US": [
    [/^知识库目录$/, "Contents"],
    [/^> 更新于 (.+?) · (\d+) 篇$/m, "> Updated $1 · Pages: $2"],
    [/^> 更新于 (.+)$/m, "> Updated $1"],
    [/^共 (\d+) 篇知识页面。$/m, "Pages: $1"],
    [/^(## .+)（(\d+)）$/gm, "$1 ($2)"],
    [/^- 其余 (\d+) 篇请在左侧展开此分类查看。$/gm, "- $1 more: open the category on the left"],
  ],
  "zh-CN": [
    [/^Wiki Log$/, "更新记录"],
    [/^- Created (.+) in (.+)$/gm, "- 新建了 $1（$2）"],
    [/^- Updated (.+) in (.+)$/gm, "- 更新了 $1（$2）"],
    [
      /^- Renamed (.+) to (.+); rewrote (\d+) linked pages$/gm,
      "- $1 改名为 $2，同时更新了 $3 个页面里的链接",
    ],
    [/^- Archived raw source (.+)$/gm, "- 归档了原始资料 $1"],
  ],
};

/** Translates what the knowledge base writes about itself into the user's language. */
export function inUsersLanguage(text: string, locale: string): string {
  return (WORDS[locale] ?? []).reduce((told, [stored, shown]) => told.replace(stored, shown), text);
}
