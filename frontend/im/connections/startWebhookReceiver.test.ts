import { expect, test } from "vitest";
import { useIMChannelStore } from "../store/channelStore.ts";
import { startWebhookReceiver } from "./startWebhookReceiver.ts";

test("the receiver opens when the first channel that needs it is switched on", () => {
  const { addChannel, updateChannel, removeChannel } = useIMChannelStore.getState();
  const add = (platform: string) => addChannel({ platform, name: platform, appId: "", appSecret: "" });
  const ids = [add("dingtalk"), add("feishu")];
  const [dingtalk = ""] = ids;
  updateChannel(dingtalk, { enabled: false });
  let opened = 0;
  const stop = startWebhookReceiver(async () => opened++);
  expect(opened).toBe(0);
  updateChannel(dingtalk, { enabled: true });
  updateChannel(dingtalk, { name: "销售" });
  expect(opened).toBe(1);
  stop();
  for (const id of ids) removeChannel(id);
});
