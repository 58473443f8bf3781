export function renameWhenFree(from: string, to: string): Promise<void>;
