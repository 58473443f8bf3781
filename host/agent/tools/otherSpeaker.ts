import { mainT } from "../../system/mainT.ts";
import type { BackendChatRequest } from "../contract/BackendChatRequest.ts";

/**
 * Names the person, other than the user, who has the agent send the user a message. Without the name he would take it for
 * his own note, or not know whom to answer.
 */
export function otherSpeaker({
  origin,
  chatPlatform,
}: Pick<BackendChatRequest, "origin" | "chatPlatform">): string | undefined {
  if (origin?.kind === "visitor" || origin?.kind === "screen") return mainT().saidAtScreen;
  const isHimself = origin?.kind !== "channel" || origin.speaker === "owner";
  return isHimself ? undefined : `${origin.name} (${chatPlatform})`;
}
