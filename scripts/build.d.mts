/** Writes "page-tools.js" into the folder. */
export function bundleAgentToolsForPages(folder: string): Promise<void>;
/** Writes "visitor-guard.cjs" into the folder. */
export function bundleScriptThatRefusesOtherUsers(folder: string): Promise<void>;
