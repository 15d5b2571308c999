import type { DesktopShell, GuestRequest, ShellWindow } from '../../shell';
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

export interface NavigationGuardOptions {
  shell: Pick<DesktopShell, 'opener' | 'windows'>;
  window: ShellWindow;
  /** Knows the partitions that may be shown; without it no guest is. */
  acceptsPartition?: (partition: string) => boolean;
  onRendererReloading?: () => void;
}

export function setupMainWindowNavigationGuards({
  shell: { opener, windows },
  window: { contents },
  acceptsPartition = () => false,
  onRendererReloading = () => {},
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
    if (target && isWebAddress(target) && !isInnerAddress(windows, url)) {
      openOutside(target.href, 'windowOpenHandler');
    }
  });

  contents.on('guest-requested', (attachment, request) => {
    if (!isGuestRequestWellFormed(request) || !acceptsPartition(request.partition)) {
      attachment.preventDefault();
    }
  });
  // Until the in-app browser takes a guest over, it opens nothing.
  contents.on('guest-attached', (guest) => guest.onNewWindow(() => {}));

  contents.on('navigated', ({ isSameDocument }) => {
    if (!isSameDocument) onRendererReloading();
  });
  contents.on('process-gone', onRendererReloading);
}
