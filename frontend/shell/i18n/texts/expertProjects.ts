import type { Translated } from "../Translated.ts";

export const expertProjectsZhCN = {
  project: {
    expertCreateTitle: "创建行业专家",
    expertCreateDesc: "创建一个拥有独立指令、资料和任务记录的专家工作空间",
    expertModeScratch: "创建新的专家空间",
    expertModeScratchDesc: "创建独立目录，并配置专家的工作职责",
    expertModeExistingFolder: "绑定已有资料目录",
    expertModeExistingFolderDesc: "使用现有文件夹作为专家工作空间",
    expertConflictUpgrade: "此目录已属于项目“{name}”，创建后将升级为专家工作空间。",
  },
} as const;

export const expertProjectsEnUS: Translated<typeof expertProjectsZhCN> = {
  project: {
    expertCreateTitle: "New industry expert",
    expertCreateDesc: "Create an expert workspace with its own instructions, materials, and task history",
    expertModeScratch: "Create a new expert workspace",
    expertModeScratchDesc: "Create a dedicated folder and define the expert’s responsibilities",
    expertModeExistingFolder: "Use an existing folder",
    expertModeExistingFolderDesc: "Use an existing folder as the expert workspace",
    expertConflictUpgrade:
      "This folder already belongs to the project “{name}”. Creating the expert will upgrade it to an expert workspace.",
  },
};
