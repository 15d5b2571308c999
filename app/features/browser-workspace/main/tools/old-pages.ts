import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { checkPortReady } from '../../../../../base/node/check-port-ready';
import { readFileStatus } from '../../../../../base/node/file-status';
import { gitFolderOf, listWithGit } from '../../../../../base/node/git';
import { portOf } from '../../../../shared/loopback-url';
import type { GuestContents, GuestDebugger } from '../../../../shell';
import { GUEST_WORLD } from '../../contract/page-tools';
import type { BrowserTabRecord, BrowserWorkspaceRecord } from '../browser-workspace-types';
import { PAGE_ASKS } from '../guest/page-use';
import type { WorkspaceGuests } from '../guest-contract';
import { previewAddressesOf } from '../preview-addresses';
import { pageInspectionWithTimeout } from './action-time';
import type { BrowserPageRuntime } from './page-runtime';

/** Some servers start anew with each change, a moment after it. Pages hear of changes a moment after they came. */
const MOMENT_MS = 1500;
const LONGEST_START_MS = 10_000;
/** Others build the change before that, and show the old page meanwhile. */
const LONGEST_BUILD_MS = 30_000;
const LOOK_EVERY_MS = 100;
const LONGEST_LOAD_MS = 10_000;
/** File systems note the time of the last tick. */
const TICK_MS = 10;
/** What servers answer while they start or end; none where nobody answers. */
const NOT_READY = [0, 502, 503, 504];

interface Change {
  since: number;
  /** Otherwise it was a command, which may have changed files or not. */
  isSure: boolean;
}

interface Page {
  tab: BrowserTabRecord;
  guest: GuestContents;
  /** Where its user has scrolled to. */
  place?: string;
}

/** Whether the page has heard from its own server since then, which tells it of changes. */
async function hearsFromServer(link: GuestDebugger, since: number): Promise<boolean> {
  const { result: loaded } = await link.send('Runtime.evaluate', {
    expression: 'performance.timing.loadEventEnd || Infinity',
  });
  if (((loaded as { value?: number }).value ?? Infinity) > since - MOMENT_MS) return false;
  for (const kind of ['WebSocket', 'EventSource']) {
    const { result } = await link.send('Runtime.evaluate', { expression: `${kind}.prototype` });
    const { objectId: prototypeObjectId } = result as { objectId: string };
    const { objects } = await link.send('Runtime.queryObjects', { prototypeObjectId });
    const { result: answer } = await link.send('Runtime.callFunctionOn', {
      objectId: (objects as { objectId: string }).objectId,
      functionDeclaration: `function () {
        return this.some(({ readyState, url }) =>
          readyState < 2 && new URL(url).hostname === location.hostname);
      }`,
      returnByValue: true,
    });
    if ((answer as { value?: unknown }).value === true) return true;
  }
  return false;
}

/** In a debugging session of its own; undefined where somebody else has one, or the page does not answer. */
async function withDebugger<Result>(
  { debugger: link }: GuestContents,
  work: (link: GuestDebugger) => Promise<Result>,
): Promise<Result | undefined> {
  if (link.isAttached()) return undefined;
  try {
    await link.attach();
    return await pageInspectionWithTimeout(work(link), LONGEST_LOAD_MS);
  } catch {
    return undefined;
  } finally {
    link.detach();
  }
}

/** Whether files of the folder, other than ignored ones, were written since, or came from another commit. */
async function hasNewFiles(folder: string, since: number): Promise<boolean> {
  const ask = ['ls-files', '--modified', '--others', '--exclude-standard', '-z'];
  const files = await listWithGit(ask, folder).catch(() => null);
  const gitFolder = gitFolderOf(folder);
  if (!files || !gitFolder) return true;
  const paths = [...files.map((file) => join(folder, file)), join(gitFolder, 'logs', 'HEAD')];
  const looks = await Promise.all(paths.map(readFileStatus));
  return looks.some((status) => status !== null && status.mtimeMs >= since - TICK_MS);
}

function isServed({ previewRuntime }: BrowserWorkspaceRecord) {
  const url = new URL(previewRuntime.expectedUrl ?? '');
  const limit = AbortSignal.timeout(LONGEST_START_MS);
  return checkPortReady(portOf(url), url.hostname.replace(/^\[|\]$/g, ''), limit);
}

/** Loads pages of a preview anew that still show its files as they were before an agent changed them. */
export class OldPages {
  /** Documents that stay, since he has written in them. */
  private readonly kept = new WeakMap<GuestContents, number>();
  /** Those of each workspace whose pages were not looked at since. */
  private readonly changes = new Map<string, Change>();
  private readonly lastChange = new WeakMap<BrowserWorkspaceRecord, number>();
  /** The newest load of each workspace's pages. */
  private readonly loads = new WeakMap<BrowserWorkspaceRecord, object>();

  constructor(
    private readonly guests: WorkspaceGuests,
    private readonly runtime: BrowserPageRuntime,
  ) {}

  isKept = (guest: GuestContents): boolean => this.kept.get(guest) === this.runtime.revision(guest);

  /** Whether `refresh` has to be called: of many changes in a row, the first one has done that. */
  noteChange(workspace: BrowserWorkspaceRecord, commandBegan?: number): boolean {
    if (this.pagesOf(workspace).length === 0) return false;
    const before = this.changes.get(workspace.workspaceId);
    const now = Date.now();
    this.lastChange.set(workspace, now);
    this.changes.set(workspace.workspaceId, {
      since: before?.since ?? commandBegan ?? now,
      isSure: before?.isSure || commandBegan === undefined,
    });
    return before === undefined;
  }

  /** Answers, where there were such pages, whether they have to be loaded once more: see `startsAnew`. */
  async refresh(workspace: BrowserWorkspaceRecord) {
    const old = await this.findOld(workspace).finally(() =>
      // What changes from here on needs another look.
      this.changes.delete(workspace.workspaceId),
    );
    if (old.length === 0) return null;
    const limit = AbortSignal.timeout(LONGEST_START_MS);
    for (;;) {
      while (!limit.aborted && !(await isServed(workspace))) await pause(LOOK_EVERY_MS);
      const startsAnew = this.startsAnew(workspace);
      const areAnswered = await Promise.all(old.map((page) => this.load(workspace, page)));
      if (limit.aborted || !areAnswered.includes(false)) return { startsAnew };
      await pause(LOOK_EVERY_MS);
    }
  }

  /** Whether the server ends within a while after the last change, which it shows from then on. */
  private async startsAnew(workspace: BrowserWorkspaceRecord): Promise<boolean> {
    const load = {};
    this.loads.set(workspace, load);
    const endsAt = () => (this.lastChange.get(workspace) ?? 0) + LONGEST_BUILD_MS;
    while (this.loads.get(workspace) === load && Date.now() < endsAt()) {
      if (workspace.previewRuntime.phase !== 'running') return false;
      if (!(await isServed(workspace))) return this.loads.get(workspace) === load;
      await pause(LOOK_EVERY_MS);
    }
    return false;
  }

  /** Answers once servers that start anew with each change have ended. */
  private async findOld(workspace: BrowserWorkspaceRecord): Promise<Page[]> {
    const { workspaceId, canonicalProjectPath: folder } = workspace;
    const since = this.changes.get(workspaceId)?.since ?? Date.now();
    const old: Page[] = [];
    for (const page of this.pagesOf(workspace)) {
      const hears = await withDebugger(page.guest, (link) => hearsFromServer(link, since));
      if (!hears) old.push(page);
    }
    const isSure = this.changes.get(workspaceId)?.isSure ?? true;
    if (old.length === 0 || !(isSure || !folder || (await hasNewFiles(folder, since)))) return [];
    const limit = Date.now() + LONGEST_START_MS;
    const leftMs = () =>
      Math.min(limit, (this.lastChange.get(workspace) ?? 0) + MOMENT_MS) - Date.now();
    while (leftMs() > 0) await pause(leftMs());
    return old;
  }

  private pagesOf(workspace: BrowserWorkspaceRecord): Page[] {
    if (workspace.previewRuntime.phase !== 'running') return [];
    const isOfPreview = previewAddressesOf(workspace);
    return workspace.tabs.flatMap((tab) => {
      const guest = isOfPreview(tab.url) && this.guests.get(workspace.workspaceId, tab.tabId);
      // One that waits for its user answers nobody else.
      return guest && guest.getDialogText() === null ? { tab, guest } : [];
    });
  }

  /** Answers false where the server was not ready. */
  private async load(workspace: BrowserWorkspaceRecord, page: Page): Promise<boolean | undefined> {
    const { tab, guest } = page;
    return withDebugger(guest, async (link) => {
      const ask = <Result>(script: string) => guest.evaluateIsolated<Result>(GUEST_WORLD, script);
      page.place ??= await ask<string>('[scrollX, scrollY].join()');
      // Of mere files nothing tells the browser that they are new.
      await link.send('Network.enable');
      await link.send('Network.setCacheDisabled', { cacheDisabled: true });
      const loaded = await this.guests.load(workspace, tab, guest, tab.url, 'nobody');
      if (!loaded.ok && loaded.error === PAGE_ASKS) {
        this.kept.set(guest, this.runtime.revision(guest));
        return true;
      }
      await ask(`scrollTo(${page.place})`);
      const status = 'performance.getEntriesByType("navigation")[0]?.responseStatus ?? 0';
      return !NOT_READY.includes(await ask<number>(status));
    });
  }
}
