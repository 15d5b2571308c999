/** Writes "page-tools.js" into the folder. */
export function bundlePageScriptForAgentTools(outputFolder: string): Promise<void>;
/** Writes "visitor-guard.cjs" into the folder. */
export function bundleScriptThatRestrictsServersToCurrentUser(outputFolder: string): Promise<void>;
/** Writes "send-file.cjs" into the folder. */
export function bundleScriptThatMakesExpressSendFiles(outputFolder: string): Promise<void>;
