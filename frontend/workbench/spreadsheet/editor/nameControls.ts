/** The names of the editor's controls, by command or component. They are Chinese, as all texts of the editor are. */
const NAMES: Record<string, string> = {
  "univer.command.undo": "撤销",
  "univer.command.redo": "重做",
  "sheet.command.set-once-format-painter": "格式刷",
  "sheet.command.clear-selection-all": "清除",
  "sheet.command.set-range-font-family": "字体",
  "sheet.command.set-range-fontsize": "字号",
  "sheet.command.set-range-font-increase": "增大字号",
  "sheet.command.set-range-font-decrease": "减小字号",
  "sheet.command.set-range-bold": "粗体",
  "sheet.command.set-range-italic": "斜体",
  "sheet.command.set-range-underline": "下划线",
  "sheet.command.set-range-stroke": "删除线",
  "sheet.command.numfmt.set.percent": "百分比",
  "sheet.command.numfmt.set.currency": "货币",
  "sheet.command.numfmt.add.decimal.command": "增加小数位数",
  "sheet.command.numfmt.subtract.decimal.command": "减少小数位数",
  "sheet.command.add-range-protection-from-toolbar": "保护区域",
  "base-ui.operation.toggle-shortcut-panel": "快捷键",
  "sheet.operation.insert-hyper-link-toolbar": "链接",
  "sheet.operation.toggle-comment-panel": "评论",
  "sheet.operation.open-table-selector": "表格",
  "ui.operation.open-find-dialog": "查找",
  "defined-name": "名称框",
  "formula-bar": "展开编辑栏",
  "sheet-bar-append-button": "全部工作表",
};

/**
 * Makes the editor usable with a screen reader and the keyboard. Its buttons are pictures without names, so they get
 * some. Its canvases come before everything else in the window when the user presses Tab, so they are put in their
 * natural place. Gives the function that ends this.
 */
export function nameControls(editor: HTMLElement): () => void {
  const mend = () => {
    for (const control of editor.querySelectorAll("button:not([aria-label]), input:not([aria-label])")) {
      const known = control.closest("[data-u-command], [data-u-comp]:not([data-u-comp=input])");
      const name = NAMES[known?.getAttribute("data-u-command") ?? known?.getAttribute("data-u-comp") ?? ""];
      if (name && !control.textContent) control.setAttribute("aria-label", name);
    }
    for (const canvas of editor.querySelectorAll("canvas[tabindex='1']"))
      canvas.setAttribute("tabindex", "0");
    // The attribute means nothing on an element that is no control.
    for (const element of editor.querySelectorAll("[aria-expanded]:not(button, [role])"))
      element.removeAttribute("aria-expanded");
    for (const [at, notices] of editor.querySelectorAll("section[aria-live]").entries())
      notices.setAttribute("aria-label", `通知 ${at + 1}`);
  };
  mend();
  const observer = new MutationObserver(mend);
  observer.observe(editor, { childList: true, subtree: true });
  return () => observer.disconnect();
}
