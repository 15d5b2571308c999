import { access } from 'node:fs/promises';
import { dirname, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import { messageOf } from '../../../base/common/message-of';
import type { ShellOpener } from '../system';
import { handOver } from './hand-over';
import { openMessageBus } from './message-bus';

const OPENERS: Partial<Record<NodeJS.Platform, [program: string, ...parameters: string[]]>> = {
  darwin: ['open'],
  // The shell's own "start" would read "&" and "%" in an address as its own signs.
  win32: ['rundll32', 'url.dll,FileProtocolHandler'],
};

const isOfWeb = (address: string) => /^https?:/.test(address);

const open = (address: string, failLate?: () => void) => {
  const [program, ...parameters] = OPENERS[process.platform] ?? ['xdg-open'];
  const what = isOfWeb(address) ? 'your browser' : undefined;
  return handOver(program, [...parameters, address], what, {}, failLate);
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

/** `browse` opens what lies in the web where the system can't. */
export function createOpener(browse: (url: string) => Promise<void>): ShellOpener {
  return {
    async openUrl(url) {
      // An address always begins with its scheme, never with the dash of an option.
      const { href } = new URL(url);
      try {
        await open(href, () => isOfWeb(href) && void browse(href).catch(() => {}));
      } catch (error) {
        if (!isOfWeb(href)) throw error;
        await browse(href).catch(() => {
          throw new Error(`${messageOf(error)} Open this address in one yourself: ${href}`);
        });
      }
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
