import { access } from 'node:fs/promises';
import { dirname, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import { getErrorMessage } from '../../../base/common/message-of';
import type { ShellOpener } from '../system';
import { connectToMessageBus } from './dbus';
import { openWithProgram } from './open-with-program';

const OPENERS: Partial<Record<NodeJS.Platform, [program: string, ...parameters: string[]]>> = {
  darwin: ['open'],
  // Doesn't use the usual command `start`, which would interpret "&" and "%" in a URL as shell syntax.
  win32: ['rundll32', 'url.dll,FileProtocolHandler'],
};

const isWebAddress = (address: string) => /^https?:/.test(address);

const open = (address: string, onLateFailure?: () => void) => {
  const [program, ...parameters] = OPENERS[process.platform] ?? ['xdg-open'];
  const target = isWebAddress(address) ? 'your browser' : undefined;
  return openWithProgram(program, [...parameters, address], target, {}, onLateFailure);
};

/** Selects a file in the desktop's file manager through D-Bus. Rejects if the file manager doesn't support that. */
async function selectInFileManager(path: string): Promise<void> {
  const bus = await connectToMessageBus('session');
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

/** Creates the opener. It uses `openInBrowser` to open web addresses if the system fails to open them. */
export function createUrlAndFileOpener(
  openInFallbackBrowser: (url: string) => Promise<void>,
): ShellOpener {
  return {
    async openUrl(url) {
      // Checks that the address is a valid URL. Every valid URL begins with its scheme, so the program that receives it
      // can't mistake it for a command-line option.
      const { href } = new URL(url);
      const openAfterLateFailure = () => {
        if (isWebAddress(href)) openInFallbackBrowser(href).catch(() => {});
      };
      try {
        await open(href, openAfterLateFailure);
      } catch (error) {
        if (!isWebAddress(href)) throw error;
        await openInFallbackBrowser(href).catch(() => {
          throw new Error(
            `${getErrorMessage(error)} Open this address in a browser yourself: ${href}`,
          );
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
      if (process.platform === 'darwin') return openWithProgram('open', ['-R', absolute]);
      if (process.platform === 'win32') {
        // Ignores the error, because the Explorer exits with code 1 even if it succeeds.
        return openWithProgram('explorer', [`/select,${absolute}`]).catch(() => {});
      }
      return selectInFileManager(absolute).catch(() => open(dirname(absolute)));
    },
  };
}
