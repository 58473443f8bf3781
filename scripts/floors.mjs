// Who may import whom inside the pages and inside the host. Between the top folders the TypeScript projects
// see to that; this table is for what they cannot tell apart.

/**
 * Floors from the top down, each a list of the folders and files that stand on it. An import may only go down.
 * A folder that is named on no floor is a feature: features stand between the assembly and the core.
 */
export const halves = {
  frontend: {
    assembly: ["main.tsx", "app"],
    core: [["chat"], ["messages"], ["run"], ["settings"], ["conversations"], ["shell", "styles"]],
    /** The features that each feature may use. */
    uses: {
      toolbox: ["account"],
      "cloud-knowledge": ["account"],
      "digital-human": ["voice", "account", "cloud-knowledge"],
      mail: ["account"],
      leads: ["mail"],
      update: ["notices"],
      automation: ["im"],
      workbench: ["browser", "grid"],
    },
  },
  host: {
    assembly: ["main.ts", "app"],
    core: [
      ["agent"],
      ["conversations", "models"],
      ["secrets", "files", "network", "notices", "system", "window"],
      ["api"],
      ["edition"],
      ["storage"],
      ["build.ts"],
      ["standstills.ts"],
      ["log.ts"],
    ],
    /** The assembly hands one feature the other's service; the taker imports only types. */
    uses: {
      tools: ["schedules"],
      browser: ["runtimes"],
    },
    usesTypesOnly: true,
  },
};
