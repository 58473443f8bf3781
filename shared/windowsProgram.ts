/**
 * The full path of a program that belongs to Windows. With its name alone, Windows would start a program of the same
 * name from the working folder.
 */
export function windowsProgram(env: Record<string, string | undefined>, ...path: string[]): string {
  return [env.SystemRoot || "C:\\Windows", "System32", ...path].join("\\");
}
