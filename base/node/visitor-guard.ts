let script: string | null = null;

/**
 * Sets the script that makes servers refuse connections from other users of this computer, who could otherwise reach
 * every port. All Node.js servers that start from now on load it. Only works on Linux, where a server can find out
 * which user has connected.
 */
export function blockOtherUsersFromNodeServers(guardScriptPath: string): void {
  if (process.platform === 'linux') script = guardScriptPath;
}

/**
 * Returns the option for NODE_OPTIONS that makes Node.js load a script. Puts the path in quotes only if necessary,
 * because some programs don't support quotes in NODE_OPTIONS, but split it at every space.
 */
export const createOptionToLoadScript = (path: string): string =>
  `--require ${/[\s"\\]/.test(path) ? `"${path.replace(/["\\]/g, '\\$&')}"` : path}`;

/**
 * Returns the value of NODE_OPTIONS for a server. It makes Node.js load the script that refuses connections from other
 * users, and also contains the server's own options.
 */
export const createNodeOptionsToBlockOtherUsers = (
  ...additionalOptions: (string | null | undefined)[]
): string =>
  [script && createOptionToLoadScript(script), ...additionalOptions].filter(Boolean).join(' ');
