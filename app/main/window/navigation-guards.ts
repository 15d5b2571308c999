import type { DesktopShell, GuestContents, ShellWindow, WebviewRequest } from '../../shell';
import { openExternalLink } from '../application/application-channels';
import { redactUrl } from '../release-configuration';
import { isInterfaceAddress } from './interface-address';

export type NavigationDecision = 'allow' | 'open-outside' | 'refuse';

const BROWSER_WORKSPACE_PARTITION = /^persist:browser-workspace-bws_[A-Za-z0-9_-]+$/;

const isWebAddress = (url: URL) => url.protocol === 'http:' || url.protocol === 'https:';

const parse = (address: string) => (URL.canParse(address) ? new URL(address) : null);

/**
 * Decides whether the window may open an address. The interface stays on its own page: only the query and fragment may
 * change.
 */
export function decideNavigation(currentUrl: string, targetUrl: string): NavigationDecision {
  const target = parse(targetUrl);
  if (!target) return 'refuse';
  const current = parse(currentUrl);
  if (current?.protocol === 'about:') return 'allow';
  const isSamePage =
    current?.protocol === target.protocol &&
    current.host === target.host &&
    current.pathname === target.pathname;
  if (isSamePage) return 'allow';
  return isWebAddress(target) ? 'open-outside' : 'refuse';
}

export function isValidWebviewRequest({
  source,
  partition,
  allowsPopups,
}: WebviewRequest): boolean {
  return source === 'about:blank' && allowsPopups && BROWSER_WORKSPACE_PARTITION.test(partition);
}

/**
 * Manages guest pages, which are the web pages that the built-in browser shows in the application's window. Without
 * this manager, no guest pages are allowed.
 */
export interface GuestPageManager {
  /** Returns whether a guest page may use a partition. Called just before the guest page is created. */
  acceptsPartition(partition: string): boolean;
  onGuestAttached(guest: GuestContents): void;
  onRendererReloading(): void;
}

export interface NavigationGuardOptions {
  shell: Pick<DesktopShell, 'opener' | 'windows'>;
  window: ShellWindow;
  guestKeeper: () => GuestPageManager | null;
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
    const verdict = decideNavigation(contents.url(), url);
    if (verdict === 'allow') return;
    navigation.preventDefault();
    if (!URL.canParse(url)) {
      console.warn('Blocked in-window navigation to malformed URL:', url);
    } else if (verdict === 'open-outside' && !isInterfaceAddress(windows, url)) {
      openOutside(url, 'will-navigate');
    } else {
      console.warn('Blocked in-window navigation to', redactUrl(url));
    }
  });

  contents.onNewWindow(({ url }) => {
    const target = parse(url);
    // Opens `mailto:` links, for example those in PDF files, in the mail program.
    if (target?.protocol === 'mailto:') void openExternalLink({ opener, windows }, url);
    if (target && isWebAddress(target) && !isInterfaceAddress(windows, url)) {
      openOutside(target.href, 'windowOpenHandler');
    }
  });

  contents.on('guest-requested', (attachment, request) => {
    if (!isValidWebviewRequest(request) || !guestKeeper()?.acceptsPartition(request.partition)) {
      attachment.preventDefault();
    }
  });
  contents.on('guest-attached', (guest) => guestKeeper()?.onGuestAttached(guest));

  contents.on('navigated', ({ isSameDocument }) => {
    if (!isSameDocument) guestKeeper()?.onRendererReloading();
  });
  contents.on('process-gone', () => guestKeeper()?.onRendererReloading());
}
