import type { Translated } from "../Translated.ts";

export const workbenchPanelZhCN = {
  panel: {
    imagePreview: "图片预览",
    saveFile: "保存文件",
    editFile: "编辑文件",
    largeFileTitle: "文件较大（{size} MB），仅预览前 512 KB，当前为只读模式。",
    largeFileBanner: "文件较大（{size} MB）· 仅预览前 512 KB，只读",
    noWorkspaceDirectory: "当前会话尚未设置工作目录",
    workspaceEmpty: "工作区为空",
    selectFileToPreview: "从项目目录选择文件以预览",
    filterFilesPlaceholder: "筛选文件…",
    subagentUsingModel: "正在使用 {model}",
    subagentDelegatedTask: "委托任务",
    subagentShowFullTask: "展开全文",
    subagentEarlierOmitted: "较早的活动已省略。",
    subagentStopped: "该子代理已停止（主对话被中断）。",
    subagentWaitingFirstEvent: "正在等待子代理写入第一条对话明细…",
    subagentNoTranscript: "这个子代理没有可显示的对话记录。",
  },
  preview: {
    xlsxTruncated: "仅预览前 1000 行、200 列",
  },
} as const;

export const workbenchPanelEnUS: Translated<typeof workbenchPanelZhCN> = {
  panel: {
    imagePreview: "Image preview",
    saveFile: "Save file",
    editFile: "Edit file",
    largeFileTitle:
      "This file is large ({size} MB). Only the first 512 KB is previewed, and the view is read-only.",
    largeFileBanner: "Large file ({size} MB) · first 512 KB only, read-only",
    noWorkspaceDirectory: "This conversation has no working directory yet",
    workspaceEmpty: "The workspace is empty",
    selectFileToPreview: "Select a file from the project folder to preview it",
    filterFilesPlaceholder: "Filter files…",
    subagentUsingModel: "Using {model}",
    subagentDelegatedTask: "Delegated task",
    subagentShowFullTask: "Show full task",
    subagentEarlierOmitted: "Earlier activity was omitted.",
    subagentStopped: "This subagent was stopped when the main run was interrupted.",
    subagentWaitingFirstEvent: "Waiting for the first transcript event…",
    subagentNoTranscript: "No transcript is available for this subagent.",
  },
  preview: {
    xlsxTruncated: "Previewing only the first 1,000 rows and 200 columns",
  },
};
