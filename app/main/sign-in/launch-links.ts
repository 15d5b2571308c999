import type { ShellApplication, Unsubscribe } from '../../shell';
import { resolveAppProtocolScheme } from '../release-configuration';

/** Receives links that open the application, and queues them until the application's services can handle them. */
export interface LaunchLinks {
  /** Calls `handle` once for each link: first for those that are already waiting, then for each new one. */
  take(handle: (link: string) => void): Unsubscribe;
  /** Accepts an invitation's token directly, for systems on which links can't open the application. */
  openInvitation(token: string): void;
}

/**
 * Collects links from the command line, from the operating system, and from further launches of the application. Keeps
 * them until `take` is called.
 */
export function collectLaunchLinks(
  application: Pick<ShellApplication, 'on' | 'isPackaged'>,
  commandLine: string[] = process.argv,
): LaunchLinks {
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
  // If the user opens a link while the application is running, the system may launch the application a second time. The
  // second process then passes the link on to the first one. In development, only Linux does this.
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
