/** A program of Windows by its full path: by its name alone, one in the working folder would be taken first. */
export function windowsProgram(env: Record<string, string | undefined>, ...path: string[]): string {
  return [env.SystemRoot || "C:\\Windows", "System32", ...path].join("\\");
}
