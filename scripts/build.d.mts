/** Writes "page-tools.js" into the folder. */
export function bundlePageTools(folder: string): Promise<void>;
/** Writes "visitor-guard.cjs" into the folder. */
export function bundleVisitorGuard(folder: string): Promise<void>;
