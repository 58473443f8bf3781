/** Any other avatar is a short text, mostly one emoji. */
export function isImageAvatar(avatar: string): boolean {
  return /^(\/|https?:\/\/|file:\/\/|data:image\/|blob:)|\.(png|jpe?g|webp|gif|svg)(\?.*)?$/i.test(avatar);
}

/** The address of a picture; a path counts from where the pages lie. */
export function resolveAgentAvatar(avatar: string, moduleUrl = import.meta.url): string {
  if (!avatar.startsWith("/")) return avatar;
  const assets = moduleUrl.lastIndexOf("/assets/");
  const base = moduleUrl.slice(0, assets < 0 ? moduleUrl.lastIndexOf("/") : assets);
  return base + avatar.toWellFormed().split("/").map(encodeURIComponent).join("/");
}
