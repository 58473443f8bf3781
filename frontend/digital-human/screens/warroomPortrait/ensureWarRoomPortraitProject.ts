import { joinPath } from "../../../../shared/skills/skillFolders.ts";
import { useChatStore } from "../../../conversations/chat/chatStore.ts";
import { useProjectStore } from "../../../conversations/projects/projectStore.ts";
import { appDataDir } from "../../../shell/desktopBridge/paths.ts";
import { getTexts } from "../../../shell/i18n/language.ts";
import { marlunTexts } from "../../../shell/i18n/texts/marlun.ts";
import { createLogger } from "../../../shell/logging/logger.ts";
import type { DigitalHumanProduct } from "../../products/DigitalHumanProduct.ts";

/** In whatever language it was made. */
const PROJECT_NAMES = Object.values(marlunTexts).map(({ product }) => product.names.warroomPortrait);
const WAR_ROOM_PORTRAIT_PRODUCT_ID: DigitalHumanProduct["id"] = "warroomPortrait";

const log = createLogger("WarRoom");

/** The project of everything that was asked at this screen; nothing when there can be none. */
export async function ensureWarRoomPortraitProject(): Promise<string | undefined> {
  try {
    const { getActiveProjects, createProject } = useProjectStore.getState();
    const projectId =
      getActiveProjects().find(({ name }) => PROJECT_NAMES.includes(name))?.id ??
      createProject({
        name: getTexts(marlunTexts).product.names.warroomPortrait,
        workspacePath: joinPath(await appDataDir(), "digital-human", "warroom-portrait"),
      });
    adoptConversations(projectId);
    return projectId;
  } catch (error) {
    log.warn("确保竖屏版专属项目失败:", error);
    return undefined;
  }
}

function adoptConversations(projectId: string): void {
  const { conversationIndex, setConversationProject } = useChatStore.getState();
  for (const entry of conversationIndex.values()) {
    const isLeftOver = entry.digitalHumanProductId === WAR_ROOM_PORTRAIT_PRODUCT_ID && !entry.projectId;
    // One that the user has taken out of the project stays out.
    if (isLeftOver && !entry.removedFromProject) setConversationProject(entry.id, projectId);
  }
}
