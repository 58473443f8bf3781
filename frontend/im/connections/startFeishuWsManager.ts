import { FEISHU_STATUS_EVENT, type FeishuWsStatus } from "../../../shared/im.ts";
import { invoke } from "../../shell/api/invoke.ts";
import { realtimeClient } from "../../shell/api/RealtimeClient.ts";
import type { Stop } from "../../shell/features/Feature.ts";
import { createLogger } from "../../shell/logging/logger.ts";
import { failureText } from "../../shell/toasts/showFailure.ts";
import { useIMChannelStore } from "../store/channelStore.ts";
import type { ChannelStatus, IMChannel } from "../store/IMChannel.ts";

const log = createLogger("FeishuWsManager");

/** Each keystroke in the credentials changes the store. The connection is made when the user has paused this long. */
const SETTLE_MS = 1000;

type Target = Pick<IMChannel, "id" | "appId" | "appSecret">;

/** Keeps the host's single Feishu connection open for the first Feishu channel that is switched on. */
export function startFeishuWsManager(): Stop {
  let wanted: Target | undefined;
  let current: Target | undefined;
  let changes = Promise.resolve();
  let timer: ReturnType<typeof setTimeout> | undefined;

  const connect = async () => {
    const target = wanted;
    if (isSame(target, current)) return;
    const previous = current;
    current = target;
    const { setChannelStatus } = useIMChannelStore.getState();
    if (previous && previous.id !== target?.id) setChannelStatus(previous.id, "disconnected");
    if (!target) {
      await invoke("stop_feishu_ws").catch((error) => log.error("The connection was not closed", error));
      return;
    }
    const { id, appId, appSecret } = target;
    setChannelStatus(id, "connecting");
    try {
      await invoke("start_feishu_ws", { appId, appSecret });
      log.info(`WebSocket started for channel ${id}`);
    } catch (error) {
      log.error(`WebSocket not started for channel ${id}`, error);
      setChannelStatus(id, "error", failureText(error));
    }
  };
  const follow = () => {
    const next = useIMChannelStore
      .getState()
      .getActiveChannels()
      .find(({ platform }) => platform === "feishu");
    if (isSame(next, wanted)) return;
    const isBeingTyped = next !== undefined && next.id === wanted?.id;
    wanted = next;
    clearTimeout(timer);
    timer = setTimeout(
      () => {
        changes = changes.then(connect);
      },
      isBeingTyped ? SETTLE_MS : 0,
    );
  };
  const stops = [
    realtimeClient.on<FeishuWsStatus>(FEISHU_STATUS_EVENT, (status) => {
      if (!current) return;
      const { setChannelStatus } = useIMChannelStore.getState();
      setChannelStatus(current.id, channelStatusOf(status), status.error || undefined);
    }),
    useIMChannelStore.subscribe(follow),
    // The host's Feishu connection stays open: while the page reloads, the host keeps the messages that arrive.
    () => clearTimeout(timer),
  ];
  follow();
  return () => {
    for (const stop of stops) stop();
  };
}

function isSame(one: Target | undefined, other: Target | undefined): boolean {
  return one?.id === other?.id && one?.appId === other?.appId && one?.appSecret === other?.appSecret;
}

function channelStatusOf({ connected, connecting, error }: FeishuWsStatus): ChannelStatus {
  if (connected) return "connected";
  if (connecting) return "connecting";
  return error ? "error" : "disconnected";
}
