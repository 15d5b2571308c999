import type { ShellApplication, Unsubscribe } from '../../shell';
import { resolveAppProtocolScheme } from '../release-configuration';

/** The links that open the application; they come from its first moment on. */
export interface OpeningLinks {
  /** Hears of every link once: of those that wait already, then of each that comes. */
  take(handle: (link: string) => void): Unsubscribe;
  /** As its link does, where the system brings none. */
  openInvitation(token: string): void;
}

export function collectOpeningLinks(
  application: Pick<ShellApplication, 'on' | 'isPackaged'>,
  commandLine: string[] = process.argv,
): OpeningLinks {
  const scheme = resolveAppProtocolScheme();
  const waiting: string[] = [];
  let handler: ((link: string) => void) | null = null;

  const receive = (link: string) => {
    if (handler) handler(link);
    else waiting.push(link);
  };
  const receiveFrom = (parameters: string[]) => {
    const link = parameters.find((parameter) => parameter.startsWith(`${scheme}://`));
    if (link) receive(link);
  };

  receiveFrom(commandLine);
  application.on('open-url', (event, url) => {
    event.preventDefault();
    console.info('[auth-deeplink] open-url event fired');
    receive(url);
  });
  // On Linux no other road brings a link to a running application, packaged or not.
  if (application.isPackaged || process.platform === 'linux') {
    application.on('second-launch', (launch) => receiveFrom(launch.arguments));
  }

  return {
    openInvitation: (token) => receive(`${scheme}://invite/${encodeURIComponent(token)}`),
    take(handle) {
      handler = handle;
      for (const link of waiting.splice(0)) handle(link);
      return () => {
        handler = null;
      };
    },
  };
}
