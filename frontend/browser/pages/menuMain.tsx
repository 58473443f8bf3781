/*
 * Draws one of two menus as the query string tells. Any kind but "toolbar" gives the add-tab menu,
 * and the appearance is set before mounting.
 */
import type { PageAppearance } from "../../../shared/browserWindows.ts";
import { AddTabMenu, ToolbarMenu } from "../menus/PopupMenu.tsx";
import { applyAppearance, mountPage } from "./mountPage.tsx";

const query = Object.fromEntries(new URLSearchParams(location.search));
applyAppearance(query as unknown as PageAppearance);
mountPage(
  query.kind === "toolbar" ? (
    <ToolbarMenu zoomPercent={Number(query.zoom)} />
  ) : (
    <AddTabMenu hasFolder={query.kind === "add-tab"} />
  ),
);
