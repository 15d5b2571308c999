import { access } from 'node:fs/promises';
import { dirname, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { ShellOpener } from '../system';
import { handOver } from './hand-over';
import { openMessageBus } from './message-bus';

const OPENERS: Partial<Record<NodeJS.Platform, [program: string, ...parameters: string[]]>> = {
  darwin: ['open'],
  // The shell's own "start" would read "&" and "%" in an address as its own signs.
  win32: ['rundll32', 'url.dll,FileProtocolHandler'],
};

const open = (address: string) => {
  const [program, ...parameters] = OPENERS[process.platform] ?? ['xdg-open'];
  const what = /^https?:/.test(address) ? 'your browser' : undefined;
  return handOver(program, [...parameters, address], what);
};

/** Asks the desktop's file manager; not every desktop has one that listens. */
async function selectInFileManager(path: string): Promise<void> {
  const bus = await openMessageBus('session');
  try {
    await bus.call({
      destination: 'org.freedesktop.FileManager1',
      path: '/org/freedesktop/FileManager1',
      interface: 'org.freedesktop.FileManager1',
      member: 'ShowItems',
      signature: 'ass',
      body: [[pathToFileURL(path).href], ''],
    });
  } finally {
    bus.close();
  }
}

export function createOpener(): ShellOpener {
  return {
    async openUrl(url) {
      // An address always begins with its scheme, never with the dash of an option.
      await open(new URL(url).href);
    },

    async openPath(path) {
      const absolute = resolve(path);
      await access(absolute);
      await open(absolute);
    },

    async revealPath(path) {
      const absolute = resolve(path);
      await access(absolute);
      if (process.platform === 'darwin') return handOver('open', ['-R', absolute]);
      if (process.platform === 'win32') {
        // It answers 1 even when all is well.
        return handOver('explorer', [`/select,${absolute}`]).catch(() => {});
      }
      return selectInFileManager(absolute).catch(() => open(dirname(absolute)));
    },
  };
}
