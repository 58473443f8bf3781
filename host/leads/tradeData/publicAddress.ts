import { isIP } from "node:net";
import { isPrivateAddress } from "../../network/privateAddress.ts";

/** All addresses of a host name. */
export type ResolveHost = (hostname: string) => Promise<string[]>;

/** Answers the addresses that have passed. Only they may be connected to: asked again, a name can answer otherwise. */
export async function validatePublicUrl(url: URL, resolve: ResolveHost): Promise<string[]> {
  const { protocol, hostname } = url;
  if (protocol !== "http:" && protocol !== "https:") throw new Error(`不支持的协议: ${protocol}`);
  if (url.username || url.password) throw new Error("URL 不能包含用户名或密码");
  if (hostname === "localhost" || hostname.endsWith(".local"))
    throw new Error(`不允许访问本机地址: ${hostname}`);
  const host = hostname.replace(/^\[|\]$/g, "");
  const addresses = isIP(host) ? [host] : await resolve(host);
  if (addresses.length === 0 || addresses.some(isPrivateAddress))
    throw new Error(`不允许访问内网地址: ${hostname}`);
  return addresses;
}
