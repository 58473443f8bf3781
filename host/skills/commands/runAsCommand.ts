/** For commands of the agent: a failure is told in its own words alone. */
export async function runAsCommand(work: (...given: string[]) => Promise<void>): Promise<void> {
  try {
    await work(...process.argv.slice(2));
  } catch (error) {
    console.error((error as Error).message);
    process.exitCode = 1;
  }
}
