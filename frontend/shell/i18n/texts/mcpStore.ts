import { defineTexts } from "../language.ts";

/** Messages about MCP servers that may appear while the toolbox is closed. The toolbox's own are in `mcp.ts`. */
export const mcpStoreTexts = defineTexts(
  {
    serverNotFound: "找不到这个服务器",
    serverConnectFailed: "连接失败。请检查配置；对话中的调用记录写有原因。",
    serverNeedsAuth: "服务器拒绝了访问。请检查请求头中的令牌。",
    secretsNotSaved: "MCP 服务器的密钥没有保存",
    secretsUnread: "暂时读不到已保存的密钥。请解锁系统钥匙串后重启，或重新填写全部的值。",
  },
  {
    serverNotFound: "There is no such server",
    serverConnectFailed: "Could not connect. Check its settings; the call in the chat gives the reason.",
    serverNeedsAuth: "The server refused access. Check the token in its headers.",
    secretsNotSaved: "The MCP server's keys were not saved",
    secretsUnread:
      "Its saved keys cannot be read now. Unlock the system's keyring and restart, or enter all values again.",
  },
);
