let script: string | null = null;

/**
 * Other users of this computer reach every port of it. Servers that are started from now on, and run by
 * Node.js, refuse them by this script. Only Linux tells a program who has connected to it.
 */
export function guardVisitorsBy(guardScript: string): void {
  if (process.platform === 'linux') script = guardScript;
}

/** Some programs take these options apart at each blank: quotes are only where the path needs them. */
const quoted = (path: string) =>
  /[\s"\\]/.test(path) ? `"${path.replace(/["\\]/g, '\\$&')}"` : path;

/** NODE_OPTIONS for a server, with those that it has anyway. */
export const guardedNodeOptions = (...own: (string | undefined)[]): string =>
  [script && `--require ${quoted(script)}`, ...own].filter(Boolean).join(' ');
