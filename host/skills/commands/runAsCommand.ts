/** Runs one of the agent's commands. If it fails, only the error's message is printed, without a stack trace. */
export async function runAsCommand(work: (...given: string[]) => Promise<void>): Promise<void> {
  try {
    await work(...process.argv.slice(2));
  } catch (error) {
    console.error((error as Error).message);
    process.exitCode = 1;
  }
}
