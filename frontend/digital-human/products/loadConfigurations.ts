/** Brings what the configuration files say into the settings. */
export async function loadConfigurations(): Promise<void> {}
