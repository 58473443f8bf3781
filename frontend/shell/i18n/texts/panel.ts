import { defineTexts } from "../language.ts";

export const panelTexts = defineTexts(
  {
    loadingDocument: "正在打开文档…",
    fileNotFound: "找不到文件",
    failedToReadFile: "无法读取文件",
    spreadsheetUnavailable: "无法在这里显示此表格",
    pptxPreviewUnavailable: "无法在这里显示此演示文稿",
    openWithPowerPoint: "用 PowerPoint 打开",
    openWithDefaultApp: "用默认应用打开",
    showInFinder: "在文件夹中显示",
    save: {
      changedTitle: "文件已被其他程序修改",
      changedMessage: "“{name}”在你编辑期间已经改变。保存会覆盖磁盘上的新内容。",
      overwrite: "仍然保存",
      failed: "保存失败",
    },
  },
  {
    loadingDocument: "Opening the document…",
    fileNotFound: "File not found",
    failedToReadFile: "Could not read the file",
    spreadsheetUnavailable: "This spreadsheet cannot be shown here",
    pptxPreviewUnavailable: "This presentation cannot be shown here",
    openWithPowerPoint: "Open with PowerPoint",
    openWithDefaultApp: "Open with the default app",
    showInFinder: "Show in folder",
    save: {
      changedTitle: "The file has changed on disk",
      changedMessage: "“{name}” was changed while you were editing it. Saving replaces what is there now.",
      overwrite: "Save anyway",
      failed: "Could not save",
    },
  },
);
