import { flag, lenient, makeSchema, raw } from "../../../runtime/loop/inputSchema.ts";
import { BROWSER_ACTION_SCHEMA } from "./browserActions.ts";

export const BROWSER_ACTION_TOOL = "browser_action";

export const BROWSER_ACTION_DESCRIPTION = `在当前对话自己的浏览器标签中操作网页，用户能看到过程，并沿用他已登录的网站。一次调用可按顺序执行多个动作。

- 先 open 打开网页，再 snapshot 取得元素及其 @eN 引用，然后用 click、fill、type、select、check、press、upload 等操作，结果会说明操作了哪个元素、页面随后有什么变化。元素还在页面上，引用就有效。
- open 在你自己的标签中进行，用户的标签保持原样。用户说的是他正在看的页面时，不要 open，直接 snapshot 或 read；换标签用 tab_list 和 tab_switch。
- 也可用 getbyrole、getbytext、getbylabel 等加 subaction，按名称定位并操作元素。
- 页面需要时间时用 wait_for_selector、wait_for_text、waitforurl 或 wait_for_load，不要反复截图。
- 阅读正文用 read；下载用 download（点击会触发下载的元素）；截图、PDF 和下载的文件会保存到本机并返回路径。
- 提交订单、付款、发送、删除等不可逆的操作，先得到用户明确同意；结果不确定时先检查页面，不要重复提交。`;

/** Each action is checked when its turn comes, so that one mistake takes nothing away from those before it. */
export const BROWSER_ACTIONS_SCHEMA = lenient(
  makeSchema({
    actions: {
      type: "array",
      description: "按顺序执行的动作。",
      items: raw(BROWSER_ACTION_SCHEMA),
    },
    bail: flag("默认在动作失败时停止；设为 false 则继续执行后面的动作。"),
  }),
  {
    read(written) {
      const { bail, ...action } = written as Record<string, unknown>;
      return "action" in action ? { bail, actions: [action] } : written;
    },
  },
);
