export function startOrReuseViteServer(
  projectFolder: string,
): Promise<{ address: string; close(): Promise<void> }>;
