/*
 * Converts one long answer and compares the whole result, so that signs with a meaning, line
 * breaks and the inside of a code block are covered together.
 */
import { expect, test } from "vitest";
import { plainTextOf } from "./plainTextOf.ts";

test("an answer loses the signs of Markdown, and nothing else", () => {
  const answer = `## 报价
**FOB 宁波**，*不含税*，见 [目录](https://a.example/c_1)

| 型号 | 尺寸 |
|:---|---:|
| **A1** | 20*30*40 cm |
| A2 | - |

- 交期 3~5 天，旺季 7~10 天
  - ~~9.5~~ \`9.2\` 美元
> 500 件再议

\`\`\`
# **原样**
\`\`\`
* 附注`;
  expect(plainTextOf(answer)).toBe(`报价
FOB 宁波，不含税，见 目录 (https://a.example/c_1)

型号 | 尺寸
A1 | 20*30*40 cm
A2 | -

• 交期 3~5 天，旺季 7~10 天
  • ~~9.5~~ 9.2 美元
> 500 件再议

# **原样**
• 附注`);
});
