import { joinPath } from "../../../../shared/skills/skillFolders.ts";
import { useChatStore } from "../../../conversations/chat/chatStore.ts";
import { useProjectStore } from "../../../conversations/projects/projectStore.ts";
import { appDataDir } from "../../../shell/desktopBridge/paths.ts";
import { getTexts } from "../../../shell/i18n/language.ts";
import { marlunTexts } from "../../../shell/i18n/texts/marlun.ts";
import { createLogger } from "../../../shell/logging/logger.ts";
import type { DigitalHumanProduct } from "../../products/DigitalHumanProduct.ts";

/** The project's name in every language, because it may have been made while another language was set. */
const PROJECT_NAMES = Object.values(marlunTexts).map(({ product }) => product.names.warroomPortrait);
const WAR_ROOM_PORTRAIT_PRODUCT_ID: DigitalHumanProduct["id"] = "warroomPortrait";

const log = createLogger("WarRoom");

/** Finds or makes the project to which all conversations of this screen belong. Undefined if that fails. */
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
    // A conversation that the user has taken out of the project must not come back.
    if (isLeftOver && !entry.removedFromProject) setConversationProject(entry.id, projectId);
  }
}
