import type { DesktopShell, GuestContents, GuestRequest, ShellWindow } from '../../shell';
import { openExternalLink } from '../application/application-channels';
import { redactUrl } from '../release-configuration';
import { isInnerAddress } from './inner-address';

export type NavigationVerdict = 'allow' | 'open-outside' | 'refuse';

const BROWSER_WORKSPACE_PARTITION = /^persist:browser-workspace-bws_[A-Za-z0-9_-]+$/;

const isWebAddress = (url: URL) => url.protocol === 'http:' || url.protocol === 'https:';

const parse = (address: string) => (URL.canParse(address) ? new URL(address) : null);

/** The interface stays on its own page; only its query and fragment may change. */
export function judgeNavigation(current: string, target: string): NavigationVerdict {
  const to = parse(target);
  if (!to) return 'refuse';
  const from = parse(current);
  if (from?.protocol === 'about:') return 'allow';
  if (
    from &&
    from.protocol === to.protocol &&
    from.host === to.host &&
    from.pathname === to.pathname
  ) {
    return 'allow';
  }
  return isWebAddress(to) ? 'open-outside' : 'refuse';
}

/** What a guest must bring before anyone is asked whether its workspace exists. */
export function isGuestRequestWellFormed({
  source,
  partition,
  allowsPopups,
}: GuestRequest): boolean {
  return source === 'about:blank' && allowsPopups && BROWSER_WORKSPACE_PARTITION.test(partition);
}

/** Who looks after the guests in the window's page; without anybody there are none. */
export interface GuestKeeper {
  /** Knows the partitions that may be shown. Asked just before the shell begins a guest. */
  acceptsPartition(partition: string): boolean;
  onGuestAttached(guest: GuestContents): void;
  /** The page that held all guests has gone. */
  onRendererReloading(): void;
}

export interface NavigationGuardOptions {
  shell: Pick<DesktopShell, 'opener' | 'windows'>;
  window: ShellWindow;
  guestKeeper: () => GuestKeeper | null;
}

export function setupMainWindowNavigationGuards({
  shell: { opener, windows },
  window: { contents },
  guestKeeper,
}: NavigationGuardOptions): void {
  const openOutside = (url: string, source: string) => {
    opener.openUrl(url).catch((error) => {
      console.error(`Failed to open external URL from ${source}:`, error);
    });
  };

  contents.on('will-navigate', (navigation, url) => {
    const verdict = judgeNavigation(contents.url(), url);
    if (verdict === 'allow') return;
    navigation.preventDefault();
    if (!URL.canParse(url)) {
      console.warn('Blocked in-window navigation to malformed URL:', url);
    } else if (verdict === 'open-outside' && !isInnerAddress(windows, url)) {
      openOutside(url, 'will-navigate');
    } else {
      console.warn('Blocked in-window navigation to', redactUrl(url));
    }
  });

  contents.onNewWindow(({ url }) => {
    const target = parse(url);
    // PDF files have such links, too.
    if (target?.protocol === 'mailto:') void openExternalLink({ opener, windows }, url);
    if (target && isWebAddress(target) && !isInnerAddress(windows, url)) {
      openOutside(target.href, 'windowOpenHandler');
    }
  });

  contents.on('guest-requested', (attachment, request) => {
    if (!isGuestRequestWellFormed(request) || !guestKeeper()?.acceptsPartition(request.partition)) {
      attachment.preventDefault();
    }
  });
  contents.on('guest-attached', (guest) => guestKeeper()?.onGuestAttached(guest));

  contents.on('navigated', ({ isSameDocument }) => {
    if (!isSameDocument) guestKeeper()?.onRendererReloading();
  });
  contents.on('process-gone', () => guestKeeper()?.onRendererReloading());
}
