import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { checkPortReady } from '../../../../../base/node/check-port-ready';
import { readFileStatus } from '../../../../../base/node/file-status';
import { findGitFolder, runGitAndSplitOutputAtNul } from '../../../../../base/node/git';
import { getPort } from '../../../../shared/loopback-url';
import type { GuestContents, GuestDebugger } from '../../../../shell';
import { GUEST_WORLD_ID } from '../../contract/page-tools';
import type { BrowserTabRecord, BrowserWorkspaceRecord } from '../browser-workspace-types';
import { PAGE_ASKS_TO_STAY } from '../guest/page-use';
import type { GuestPageRegistry } from '../guest-contract';
import { createPreviewUrlMatcher } from '../preview-addresses';
import { pageInspectionWithTimeout } from './action-time';
import type { BrowserPageRuntime } from './page-runtime';

/** The maximum time after a change until a server restarts or notifies its pages. */
const MAX_DELAY_MS = 1500;
const MAX_START_MS = 10_000;
/** The time that some servers need to build a change before they restart. Until then, they return the old page. */
const MAX_BUILD_MS = 30_000;
const CHECK_INTERVAL_MS = 100;
const MAX_LOAD_MS = 10_000;
/** A tolerance, because file systems may record a slightly earlier time for a change. */
const TICK_MS = 10;
/** HTTP status codes of servers that are starting or shutting down. 0 means that there was no response. */
const NOT_READY_STATUSES = [0, 502, 503, 504];

interface Change {
  since: number;
  /** Whether we know that an agent changed a file. False after a shell command, which may not have changed anything. */
  isSure: boolean;
}

interface Page {
  tab: BrowserTabRecord;
  guest: GuestContents;
  /** The scroll position. */
  place?: string;
}

/**
 * Returns whether the page shows changes without a reload, because its server notifies it of them. This requires an
 * open connection to the server. The page must also have been loaded before the change at the time `since`. Otherwise,
 * it may have missed the notification.
 */
async function receivesChangesFromServer(session: GuestDebugger, since: number): Promise<boolean> {
  const { result: loaded } = await session.send('Runtime.evaluate', {
    expression: 'performance.timing.loadEventEnd || Infinity',
  });
  if (((loaded as { value?: number }).value ?? Infinity) > since - MAX_DELAY_MS) return false;
  // Finds the page's connections by their prototype. One with a `readyState` below 2 is open or being opened.
  for (const kind of ['WebSocket', 'EventSource']) {
    const { result } = await session.send('Runtime.evaluate', { expression: `${kind}.prototype` });
    const { objectId: prototypeObjectId } = result as { objectId: string };
    const { objects: connections } = await session.send('Runtime.queryObjects', {
      prototypeObjectId,
    });
    const { result: hasOpenConnection } = await session.send('Runtime.callFunctionOn', {
      objectId: (connections as { objectId: string }).objectId,
      functionDeclaration: `function () {
        return this.some(({ readyState, url }) =>
          readyState < 2 && new URL(url).hostname === location.hostname);
      }`,
      returnByValue: true,
    });
    if ((hasOpenConnection as { value?: unknown }).value === true) return true;
  }
  return false;
}

/**
 * Runs `work` with a new debugging session. Returns undefined if the page already has a debugging session or doesn't
 * respond.
 */
async function withDebugger<Result>(
  { debugger: session }: GuestContents,
  work: (session: GuestDebugger) => Promise<Result>,
): Promise<Result | undefined> {
  if (session.isAttached()) return undefined;
  try {
    await session.attach();
    return await pageInspectionWithTimeout(work(session), MAX_LOAD_MS);
  } catch {
    return undefined;
  } finally {
    session.detach();
  }
}

/**
 * Returns whether a file has changed or another commit has been checked out since the time `since`. Files that git
 * ignores don't count.
 */
async function hasNewFiles(folder: string, since: number): Promise<boolean> {
  const query = ['ls-files', '--modified', '--others', '--exclude-standard', '-z'];
  const files = await runGitAndSplitOutputAtNul(query, folder).catch(() => null);
  const gitFolder = findGitFolder(folder);
  if (!files || !gitFolder) return true;
  const paths = [...files.map((file) => join(folder, file)), join(gitFolder, 'logs', 'HEAD')];
  const statuses = await Promise.all(paths.map(readFileStatus));
  return statuses.some((status) => status !== null && status.mtimeMs >= since - TICK_MS);
}

function isServerListening({ previewRuntime }: BrowserWorkspaceRecord) {
  const url = new URL(previewRuntime.expectedUrl ?? '');
  const limit = AbortSignal.timeout(MAX_START_MS);
  return checkPortReady(getPort(url), url.hostname.replace(/^\[|\]$/g, ''), limit);
}

/** Reloads pages of previews that still show the project as it was before an agent changed its files. */
export class OutdatedPages {
  /**
   * The pages that aren't reloaded, because the user has entered text in them. The value is the revision of the
   * document that contains this text.
   */
  private readonly revisionsWithUserInput = new WeakMap<GuestContents, number>();
  private readonly changes = new Map<string, Change>();
  private readonly lastChange = new WeakMap<BrowserWorkspaceRecord, number>();
  private readonly loads = new WeakMap<BrowserWorkspaceRecord, object>();

  constructor(
    private readonly guests: GuestPageRegistry,
    private readonly runtime: BrowserPageRuntime,
  ) {}

  hasSkippedReload = (guest: GuestContents): boolean =>
    this.revisionsWithUserInput.get(guest) === this.runtime.revision(guest);

  /** Records that project files may have changed. If this returns true, the caller must call `refresh`. */
  recordChange(workspace: BrowserWorkspaceRecord, commandBegan?: number): boolean {
    if (this.pagesOf(workspace).length === 0) return false;
    const pendingChange = this.changes.get(workspace.workspaceId);
    const now = Date.now();
    this.lastChange.set(workspace, now);
    this.changes.set(workspace.workspaceId, {
      since: pendingChange?.since ?? commandBegan ?? now,
      isSure: pendingChange?.isSure || commandBegan === undefined,
    });
    return pendingChange === undefined;
  }

  async refresh(workspace: BrowserWorkspaceRecord) {
    const outdated = await this.findOutdated(workspace).finally(() =>
      this.changes.delete(workspace.workspaceId),
    );
    if (outdated.length === 0) return null;
    const limit = AbortSignal.timeout(MAX_START_MS);
    for (;;) {
      while (!limit.aborted && !(await isServerListening(workspace)))
        await pause(CHECK_INTERVAL_MS);
      const startsAnew = this.startsAnew(workspace);
      const wereReady = await Promise.all(outdated.map((page) => this.load(workspace, page)));
      if (limit.aborted || !wereReady.includes(false)) return { startsAnew };
      await pause(CHECK_INTERVAL_MS);
    }
  }

  private async startsAnew(workspace: BrowserWorkspaceRecord): Promise<boolean> {
    const load = {};
    this.loads.set(workspace, load);
    const endsAt = () => (this.lastChange.get(workspace) ?? 0) + MAX_BUILD_MS;
    while (this.loads.get(workspace) === load && Date.now() < endsAt()) {
      if (workspace.previewRuntime.phase !== 'running') return false;
      if (!(await isServerListening(workspace))) return this.loads.get(workspace) === load;
      await pause(CHECK_INTERVAL_MS);
    }
    return false;
  }

  /**
   * Returns the pages that must be reloaded to show the latest changes. Waits first, because some development servers
   * need time to restart after a change.
   */
  private async findOutdated(workspace: BrowserWorkspaceRecord): Promise<Page[]> {
    const { workspaceId, canonicalProjectPath: folder } = workspace;
    const since = this.changes.get(workspaceId)?.since ?? Date.now();
    const outdated: Page[] = [];
    for (const page of this.pagesOf(workspace)) {
      const isConnected = await withDebugger(page.guest, (session) =>
        receivesChangesFromServer(session, since),
      );
      if (!isConnected) outdated.push(page);
    }
    const isSure = this.changes.get(workspaceId)?.isSure ?? true;
    if (outdated.length === 0 || !(isSure || !folder || (await hasNewFiles(folder, since))))
      return [];
    const limit = Date.now() + MAX_START_MS;
    const leftMs = () =>
      Math.min(limit, (this.lastChange.get(workspace) ?? 0) + MAX_DELAY_MS) - Date.now();
    while (leftMs() > 0) await pause(leftMs());
    return outdated;
  }

  private pagesOf(workspace: BrowserWorkspaceRecord): Page[] {
    if (workspace.previewRuntime.phase !== 'running') return [];
    const isOfPreview = createPreviewUrlMatcher(workspace);
    return workspace.tabs.flatMap((tab) => {
      const guest = isOfPreview(tab.url) && this.guests.get(workspace.workspaceId, tab.tabId);
      // Skips pages that show a dialog, because they can't be reloaded until it is closed.
      return guest && guest.getDialogText() === null ? { tab, guest } : [];
    });
  }

  private async load(workspace: BrowserWorkspaceRecord, page: Page): Promise<boolean | undefined> {
    const { tab, guest } = page;
    return withDebugger(guest, async (session) => {
      const evaluate = <Result>(script: string) =>
        guest.evaluateIsolated<Result>(GUEST_WORLD_ID, script);
      page.place ??= await evaluate<string>('[scrollX, scrollY].join()');
      // Disables the cache, which could contain old versions of changed files. This requires `Network.enable`.
      await session.send('Network.enable');
      await session.send('Network.setCacheDisabled', { cacheDisabled: true });
      const loaded = await this.guests.load(workspace, tab, guest, tab.url, 'nobody');
      if (!loaded.ok && loaded.error === PAGE_ASKS_TO_STAY) {
        this.revisionsWithUserInput.set(guest, this.runtime.revision(guest));
        return true;
      }
      await evaluate(`scrollTo(${page.place})`);
      const status = 'performance.getEntriesByType("navigation")[0]?.responseStatus ?? 0';
      return !NOT_READY_STATUSES.includes(await evaluate<number>(status));
    });
  }
}
