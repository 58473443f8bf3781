import type { ExpertPackage } from "./experts.ts";

/** Tells the experts that came with the program or the account from those that the user may change. */
export const BuiltinAgentProtection = {
  isBuiltin({ filePath = "" }: Pick<ExpertPackage, "filePath">): boolean {
    return filePath === "__builtin__" || /[\\/]builtin-agents[\\/]/i.test(filePath);
  },

  isProtectedName(name: string, names: readonly string[] = []): boolean {
    return names.includes(name);
  },
};
