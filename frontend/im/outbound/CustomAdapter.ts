import { BaseAdapter } from "./BaseAdapter.ts";
import type { IMAdapterConfig, TavoMessage } from "./IMAdapter.ts";

/** Posts messages as JSON to an HTTP address that the user has entered. */
export class CustomAdapter extends BaseAdapter {
  readonly config: IMAdapterConfig = {
    platform: "custom",
    displayName: "自定义 HTTP",
    maxLength: 100_000,
    chunkMode: "length",
    supportsMarkdown: true,
    supportsCard: false,
  };

  formatOutbound({ title, content, color, footer }: TavoMessage): object {
    return { title, content, color, footer, timestamp: new Date().toISOString() };
  }
}
