/*
 * Asks the desktop portal for a file dialog over the session bus. The call itself doesn't bring
 * the choice: that comes later as a signal on a request path, which is worked out beforehand from
 * the connection's name and a random token. Any failure gives undefined, and `showFileDialog` then
 * tries the command-line programs.
 */
import { randomBytes } from "node:crypto";
import { fileURLToPath } from "node:url";
import { Variant } from "@jellybrick/dbus-next";
import { type FileDialog, filePatterns } from "./fileDialogCommands.ts";
import { SessionBus } from "./SessionBus.ts";

const PORTAL_PATH = "/org/freedesktop/portal/desktop";

/** Shows the file dialog of the Linux desktop. Resolves with undefined if the desktop doesn't offer it to programs. */
export async function showPortalDialog(dialog: FileDialog): Promise<string[] | undefined> {
  const bus = await SessionBus.connect();
  if (!bus) return undefined;
  try {
    const token = `dialog${randomBytes(8).toString("hex")}`;
    // The connection name ":1.42" becomes "1_42", the form in which it appears in the request
    // path.
    const sender = bus.raw.name?.slice(1).replaceAll(".", "_");
    const answer = Promise.withResolvers<unknown[]>();
    const response = {
      interface: "org.freedesktop.portal.Request",
      member: "Response",
      path: `${PORTAL_PATH}/request/${sender}/${token}`,
    };
    // Listening starts before the call, or a quick answer could be missed and the promise would
    // never settle.
    await bus.onSignal(response, answer.resolve);
    await bus.call({
      destination: "org.freedesktop.portal.Desktop",
      path: PORTAL_PATH,
      interface: "org.freedesktop.portal.FileChooser",
      member: dialog.save ? "SaveFile" : "OpenFile",
      signature: "ssa{sv}",
      body: ["", dialog.title ?? "", portalOptions(dialog, token)],
    });
    const [code, results] = (await answer.promise) as [number, { uris?: Variant<string[]> }];
    // Any other code gives an empty list, not undefined, so that a cancelled dialog isn't followed
    // by another one.
    return code === 0 ? (results.uris?.value ?? []).map((uri) => fileURLToPath(uri)) : [];
  } catch {
    return undefined;
  } finally {
    bus.close();
  }
}

function portalOptions({ save, folder, name, multiple, directory, filters }: FileDialog, token: string) {
  const options: Record<string, Variant> = { handle_token: new Variant("s", token) };
  if (multiple) options.multiple = new Variant("b", true);
  if (directory) options.directory = new Variant("b", true);
  if (save && name) options.current_name = new Variant("s", name);
  // The portal takes the folder as bytes that end with a zero byte, not as a string.
  if (folder) options.current_folder = new Variant("ay", Buffer.from(`${folder}\0`));
  if (filters.length > 0) {
    const patterns = (filter: (typeof filters)[number]) =>
      filePatterns(filter).map((pattern) => [0, pattern]);
    // A filter "PDF" for "pdf" becomes ["PDF", [[0, "*.pdf"], [0, "*.PDF"]]].
    options.filters = new Variant(
      "a(sa(us))",
      filters.map((filter) => [filter.name, patterns(filter)]),
    );
  }
  return options;
}
