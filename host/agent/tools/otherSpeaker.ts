import { mainT } from "../../system/mainT.ts";
import type { BackendChatRequest } from "../contract/BackendChatRequest.ts";

/**
 * The name of the person who has the agent send a message to the user, if it is not the user himself. Without the name,
 * he would take the message for his own, or would not know whom to answer.
 */
export function otherSpeaker({
  origin,
  chatPlatform,
}: Pick<BackendChatRequest, "origin" | "chatPlatform">): string | undefined {
  if (origin?.kind === "visitor" || origin?.kind === "screen") return mainT().saidAtScreen;
  const isHimself = origin?.kind !== "channel" || origin.speaker === "owner";
  return isHimself ? undefined : `${origin.name} (${chatPlatform})`;
}
