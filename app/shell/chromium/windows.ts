/*
 * Creates the application's windows and keeps track of them until they close. Each new window gets
 * its own endpoint on the shared loopback server, its scripts and its icon. Its `closed` event
 * releases the endpoint and, after the last window, calls `onAllClosed`.
 */
import { readFile } from 'node:fs/promises';
import type { InterfaceSource, ShellWindows, WindowOptions } from '../window';
import { INTERFACE_ORIGIN, type InterfaceServer } from './interface-server';
import type { LoopbackServer } from './loopback-server';
import type { ReadPageScript } from './page-script';
import { ChromiumWindow, type WindowParts } from './window';

export interface WindowsParts extends Omit<WindowParts, 'scripts' | 'page'> {
  /**
   * `create` adds `road` and `icon`, because they differ for each window.
   */
  page: Omit<WindowParts['page'], 'road' | 'icon'>;
  interfaceServer: InterfaceServer;
  road: LoopbackServer;
  readPageScript: ReadPageScript;
  onAllClosed: () => void;
}

export class ChromiumWindows implements ShellWindows {
  readonly interfaceUrl = `${INTERFACE_ORIGIN}/`;
  private readonly open = new Set<ChromiumWindow>();

  constructor(private readonly parts: WindowsParts) {}

  get count(): number {
    return this.open.size;
  }

  create(options: WindowOptions): ChromiumWindow {
    const { page, road: server, readPageScript, onAllClosed, ...parts } = this.parts;
    const endpoint = server.addPage((text) => page.channels.warnOnce(text));
    const window = new ChromiumWindow(options, {
      ...parts,
      page: { ...page, road: endpoint, icon: readIcon(options.icon) },
      scripts: readScripts(options, readPageScript),
    });
    this.open.add(window);
    // The constructor has already begun to open the window, but a failure there destroys it
    // asynchronously, so this listener is added in time.
    window.on('closed', () => {
      this.open.delete(window);
      server.dismiss(endpoint);
      // The window must be deleted from the set first, or the size would never be 0 here.
      if (this.open.size === 0) onAllClosed();
    });
    return window;
  }

  fromContents(contentsId: number): ChromiumWindow | undefined {
    return [...this.open].find(({ contents }) => contents.holds(contentsId));
  }

  serveInterface(source: InterfaceSource): void {
    this.parts.interfaceServer.serve(source);
  }

  /** Closes all windows without asking, because the application is exiting. */
  destroyAll(): void {
    // Iterates over a copy, because destroying a window removes it from the set.
    for (const window of Array.from(this.open)) window.destroy();
  }
}

function readScripts(
  { bridgeScript, allowsGuests }: WindowOptions,
  readPageScript: ReadPageScript,
): Promise<string[]> {
  // The array keeps this order, whichever file is read first. An unreadable bridge script rejects
  // the whole promise, whereas a missing guest script only becomes an empty string.
  const scripts = Promise.all([
    readPageScript('window'),
    ...(bridgeScript ? [readFile(bridgeScript, 'utf8')] : []),
    ...(allowsGuests ? [readPageScript('guest-element').catch(() => '')] : []),
  ]);
  // Avoids an unhandled rejection. If the scripts fail, opening the window reports the error.
  scripts.catch(() => {});
  return scripts;
}

/**
 * Never rejects: without a path or a readable file, the result is null and the window opens
 * without an icon.
 */
async function readIcon(path: string | undefined): Promise<string | null> {
  if (!path) return null;
  try {
    return `data:image/png;base64,${await readFile(path, 'base64')}`;
  } catch (error) {
    console.warn('[shell] The window has no icon:', error);
    return null;
  }
}
