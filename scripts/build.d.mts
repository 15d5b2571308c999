/** Writes "page-tools.js" into the folder. */
export function bundlePageTools(folder: string): Promise<void>;
