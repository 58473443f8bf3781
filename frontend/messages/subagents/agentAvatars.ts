/** Whether an avatar is the address of a picture. Any other avatar is a short text, mostly one emoji. */
export function isImageAvatar(avatar: string): boolean {
  return /^(\/|https?:\/\/|file:\/\/|data:image\/|blob:)|\.(png|jpe?g|webp|gif|svg)(\?.*)?$/i.test(avatar);
}

/** The full address of an avatar's picture. A path such as "/icon.svg" starts at the folder of the pages. */
export function resolveAgentAvatar(avatar: string, moduleUrl = import.meta.url): string {
  if (!avatar.startsWith("/")) return avatar;
  const assets = moduleUrl.lastIndexOf("/assets/");
  const base = moduleUrl.slice(0, assets < 0 ? moduleUrl.lastIndexOf("/") : assets);
  return base + avatar.toWellFormed().split("/").map(encodeURIComponent).join("/");
}
