export function isTestPackageInstalled(name: string): boolean;
