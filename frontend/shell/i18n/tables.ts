import type { Translated } from "./Translated.ts";
import { approvalEnUS, approvalZhCN } from "./texts/approval.ts";
import { appShellEnUS, appShellZhCN } from "./texts/appShell.ts";
import { authEnUS, authZhCN } from "./texts/auth.ts";
import { chatEnUS, chatZhCN } from "./texts/chat.ts";
import { commonEnUS, commonZhCN } from "./texts/common.ts";
import { composerEnUS, composerZhCN } from "./texts/composer.ts";
import { conversationListEnUS, conversationListZhCN } from "./texts/conversationList.ts";
import { conversationViewEnUS, conversationViewZhCN } from "./texts/conversationView.ts";
import { domesticGuideEnUS, domesticGuideZhCN } from "./texts/domesticGuide.ts";
import { errorBoundaryEnUS, errorBoundaryZhCN } from "./texts/errorBoundary.ts";
import { expertProjectsEnUS, expertProjectsZhCN } from "./texts/expertProjects.ts";
import { folderEnUS, folderZhCN } from "./texts/folder.ts";
import { messageViewsEnUS, messageViewsZhCN } from "./texts/messageViews.ts";
import { migratedModelsEnUS, migratedModelsZhCN } from "./texts/migratedModels.ts";
import { modelMenuEnUS, modelMenuZhCN } from "./texts/modelMenu.ts";
import { modelServicesEnUS, modelServicesZhCN } from "./texts/modelServices.ts";
import { projectEnUS, projectZhCN } from "./texts/project.ts";
import { quickBusinessEnUS, quickBusinessZhCN } from "./texts/quickBusiness.ts";
import { runtimeEnUS, runtimeZhCN } from "./texts/runtime.ts";
import { savingEnUS, savingZhCN } from "./texts/saving.ts";
import { settingsEnUS, settingsZhCN } from "./texts/settings.ts";
import { sidebarEnUS, sidebarZhCN } from "./texts/sidebar.ts";
import { skillKeyEnUS, skillKeyZhCN } from "./texts/skillKey.ts";
import { startUpEnUS, startUpZhCN } from "./texts/startUp.ts";
import { toolboxEnUS, toolboxZhCN } from "./texts/toolbox.ts";
import { topBarEnUS, topBarZhCN } from "./texts/topBar.ts";
import { workbenchPanelEnUS, workbenchPanelZhCN } from "./texts/workbenchPanel.ts";

/** The texts that the start needs. Each part is a file in `texts/`, named after the code that uses it. */
export const zhCN = {
  appShell: appShellZhCN,
  auth: authZhCN,
  common: commonZhCN,
  toolbox: toolboxZhCN,
  sidebar: sidebarZhCN,
  chat: chatZhCN,
  chatExtras: {
    ...messageViewsZhCN,
    quickBusiness: quickBusinessZhCN,
    ...conversationViewZhCN,
    ...composerZhCN,
    ...modelMenuZhCN,
    ...approvalZhCN,
  },
  errorBoundary: errorBoundaryZhCN,
  folder: folderZhCN,
  project: projectZhCN,
  runtime: runtimeZhCN,
  settings: settingsZhCN,
  settingsExtras: modelServicesZhCN,
  shellExtras: {
    ...startUpZhCN,
    ...conversationListZhCN,
    ...workbenchPanelZhCN,
    ...expertProjectsZhCN,
    ...domesticGuideZhCN,
    ...topBarZhCN,
    ...savingZhCN,
    ...migratedModelsZhCN,
    ...skillKeyZhCN,
  },
};

export type TextTable = Translated<typeof zhCN>;

export const enUS: TextTable = {
  appShell: appShellEnUS,
  auth: authEnUS,
  common: commonEnUS,
  toolbox: toolboxEnUS,
  sidebar: sidebarEnUS,
  chat: chatEnUS,
  chatExtras: {
    ...messageViewsEnUS,
    quickBusiness: quickBusinessEnUS,
    ...conversationViewEnUS,
    ...composerEnUS,
    ...modelMenuEnUS,
    ...approvalEnUS,
  },
  errorBoundary: errorBoundaryEnUS,
  folder: folderEnUS,
  project: projectEnUS,
  runtime: runtimeEnUS,
  settings: settingsEnUS,
  settingsExtras: modelServicesEnUS,
  shellExtras: {
    ...startUpEnUS,
    ...conversationListEnUS,
    ...workbenchPanelEnUS,
    ...expertProjectsEnUS,
    ...domesticGuideEnUS,
    ...topBarEnUS,
    ...savingEnUS,
    ...migratedModelsEnUS,
    ...skillKeyEnUS,
  },
};
