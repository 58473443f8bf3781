import { useEffect } from "react";
import { useSettingsStore } from "../settings/settingsStore.ts";
import { refreshDiscovery } from "./discovery/discoveryStore.ts";
import { SkillsConnectorsPage } from "./SkillsConnectorsPage.tsx";

/** The page on which the user manages the agent's skills, experts and MCP servers. */
export default function ToolboxView() {
  const tab = useSettingsStore((state) => state.activeToolboxTab);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a search is for the tab that it was typed in
  useEffect(() => useSettingsStore.getState().setToolboxSearchQuery(""), [tab]);
  useEffect(() => void refreshDiscovery(), []);
  return <SkillsConnectorsPage tab={tab} />;
}
