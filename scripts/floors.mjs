// Which folders may import which, within `frontend/` and within `host/`. Imports between the top folders are checked by
// the TypeScript projects.

/**
 * `core` lists the floors from the top down, each with its folders and files. Imports may only go to a lower floor. A
 * folder that is not listed anywhere is a feature. Features stand above the core and below the `assembly`.
 */
export const halves = {
  frontend: {
    assembly: ["main.tsx", "app"],
    core: [["chat"], ["messages"], ["run"], ["settings"], ["conversations"], ["shell", "styles"]],
    /** Which other features a feature may import. */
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
    /** Which other features a feature may import, and only their types: `host/app/` passes it the other's service. */
    uses: {
      tools: ["schedules"],
      browser: ["runtimes"],
    },
    usesTypesOnly: true,
  },
};
