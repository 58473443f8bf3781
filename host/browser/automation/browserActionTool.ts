import { makeRawSchema } from "../../../runtime/loop/inputSchema.ts";
import { BROWSER_ACTION_PROPERTIES } from "./browserActions.ts";

export const BROWSER_ACTION_TOOL = "browser_action";

export const BROWSER_ACTION_DESCRIPTION = `在当前对话自己的浏览器标签中操作网页，用户能看到过程，并沿用他已登录的网站。一次调用可执行一个动作，也可用 actions 按顺序执行多个。

- 先 open 打开网页，再 snapshot 取得元素及其 @eN 引用，然后用 click、fill、type、select、check、press、upload 等操作。页面变化后引用失效，需重新 snapshot。
- open 在你自己的标签中进行，用户的标签保持原样。用户说的是他正在看的页面时，不要 open，直接 snapshot 或 read；换标签用 tab_list 和 tab_switch。
- 不依赖引用时，用 getbyrole、getbytext、getbylabel、getbyplaceholder、getbytestid 加 subaction 定位并操作元素。
- 页面需要时间时用 wait_for_selector、wait_for_text、waitforurl 或 wait_for_load，不要反复截图。
- 阅读正文用 read；下载用 download（点击会触发下载的元素）；截图、PDF 和下载的文件会保存到本机并返回路径。
- 提交订单、付款、发送、删除等不可逆的操作，先得到用户明确同意；结果不确定时先检查页面，不要重复提交。`;

export const BROWSER_ACTION_SCHEMA = makeRawSchema({
  ...BROWSER_ACTION_PROPERTIES,
  actions: {
    type: "array",
    description: "按顺序执行的动作列表；只执行一个动作时可以省略，直接填写动作的属性。",
    items: { type: "object", properties: BROWSER_ACTION_PROPERTIES, required: ["action"] },
  },
  bail: { type: "boolean", description: "默认在动作失败时停止；设为 false 则继续执行后面的动作。" },
});
