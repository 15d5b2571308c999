export function servePage(root: string): Promise<{ address: string; close(): Promise<void> }>;
