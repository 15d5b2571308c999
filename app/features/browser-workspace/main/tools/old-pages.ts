import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { checkPortReady } from '../../../../../base/node/check-port-ready';
import { gitFolderOf, listWithGit } from '../../../../../base/node/git';
import { statusOf } from '../../../../../base/node/status-of';
import { portOf } from '../../../../shared/loopback-url';
import type { GuestContents, GuestDebugger } from '../../../../shell';
import { GUEST_WORLD } from '../../contract/page-tools';
import type { BrowserTabRecord, BrowserWorkspaceRecord } from '../browser-workspace-types';
import type { WorkspaceGuests } from '../guest-contract';
import { previewAddressesOf } from '../preview-addresses';
import { pageInspectionWithTimeout } from './action-time';
import type { BrowserPageRuntime } from './page-runtime';

/** Some servers start anew with each change, a moment after it. */
const RESTART_MS = 1500;
const LONGEST_START_MS = 10_000;
/** Others build the change before that, and show the old page meanwhile. */
const LONGEST_BUILD_MS = 30_000;
const LOOK_EVERY_MS = 100;
const LONGEST_LOAD_MS = 10_000;
/** File systems note the time of the last tick. */
const TICK_MS = 10;

interface Change {
  at: number;
  /** A command may have changed files since then, or not; undefined where some have changed. */
  perhapsSince: number | undefined;
}

interface Page {
  tab: BrowserTabRecord;
  guest: GuestContents;
}

/** Whether the page hears from its own server, which then tells it of changes. */
async function hearsFromServer(link: GuestDebugger): Promise<boolean> {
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
  const looks = await Promise.all(paths.map(statusOf));
  return looks.some((status) => status !== null && status.mtimeMs >= since - TICK_MS);
}

function isServed({ previewRuntime }: BrowserWorkspaceRecord, signal: AbortSignal) {
  const url = new URL(previewRuntime.expectedUrl ?? '');
  return checkPortReady(portOf(url), url.hostname.replace(/^\[|\]$/g, ''), signal);
}

/** Loads pages of a preview anew that still show its files as they were before an agent changed them. */
export class OldPages {
  /** In which the user has done something. */
  private readonly used = new WeakSet<GuestContents>();
  /** Documents that stay, since he has written in them. */
  private readonly kept = new WeakMap<GuestContents, number>();
  /** The last one of each workspace whose pages were not looked at since. */
  private readonly changes = new Map<string, Change>();
  /** Until when the server of a workspace may be building its last change. */
  private readonly building = new Map<string, number>();

  constructor(
    private readonly guests: WorkspaceGuests,
    private readonly runtime: BrowserPageRuntime,
  ) {}

  follow(guest: GuestContents): void {
    guest.on('input', () => this.used.add(guest));
    guest.on('navigated', ({ isSameDocument }) => {
      if (!isSameDocument) this.used.delete(guest);
    });
  }

  isKept = (guest: GuestContents): boolean => this.kept.get(guest) === this.runtime.revision(guest);

  /** Whether `refresh` has to be called: of many changes in a row, the first one has done that. */
  noteChange(workspace: BrowserWorkspaceRecord, commandBegan?: number): boolean {
    if (this.pagesOf(workspace).length === 0) return false;
    const before = this.changes.get(workspace.workspaceId);
    const perhapsSince = commandBegan && (before ? before.perhapsSince : commandBegan);
    this.changes.set(workspace.workspaceId, { at: Date.now(), perhapsSince });
    return before === undefined;
  }

  /** Answers, where there were such pages, whether they have to be loaded once more: see `startsAnew`. */
  async refresh(workspace: BrowserWorkspaceRecord) {
    const old = await this.findOld(workspace).finally(() =>
      // What changes from here on needs another look.
      this.changes.delete(workspace.workspaceId),
    );
    if (old.length === 0) return null;
    const startsAnew = this.startsAnew(workspace);
    await Promise.all(old.map((page) => this.load(workspace, page)));
    return { startsAnew };
  }

  /** Whether the server ends within a while, after which it shows the change. */
  private async startsAnew(workspace: BrowserWorkspaceRecord): Promise<boolean> {
    const { workspaceId } = workspace;
    const isFollowed = this.building.has(workspaceId);
    this.building.set(workspaceId, Date.now() + LONGEST_BUILD_MS);
    if (isFollowed) return false;
    const limit = new AbortController().signal;
    try {
      while (Date.now() < (this.building.get(workspaceId) ?? 0)) {
        if (workspace.previewRuntime.phase !== 'running') return false;
        if (!(await isServed(workspace, limit))) return true;
        await pause(LOOK_EVERY_MS);
      }
      return false;
    } finally {
      this.building.delete(workspaceId);
    }
  }

  /** Answers once their server shows the change. */
  private async findOld(workspace: BrowserWorkspaceRecord): Promise<Page[]> {
    const { workspaceId, canonicalProjectPath: folder } = workspace;
    const old: Page[] = [];
    for (const page of this.pagesOf(workspace)) {
      if ((await withDebugger(page.guest, hearsFromServer)) === false) old.push(page);
    }
    const since = this.changes.get(workspaceId)?.perhapsSince;
    const isSure = old.length > 0 && (!since || !folder || (await hasNewFiles(folder, since)));
    if (!isSure) return [];
    await this.whenServed(workspace);
    return old;
  }

  private pagesOf(workspace: BrowserWorkspaceRecord): Page[] {
    if (workspace.previewRuntime.phase !== 'running') return [];
    const isOfPreview = previewAddressesOf(workspace);
    return workspace.tabs.flatMap((tab) => {
      const guest = isOfPreview(tab.url) && this.guests.get(workspace.workspaceId, tab.tabId);
      // One that waits for its user answers nobody else.
      return guest && guest.openQuestion() === null ? { tab, guest } : [];
    });
  }

  private async whenServed(workspace: BrowserWorkspaceRecord) {
    const limit = AbortSignal.timeout(LONGEST_START_MS);
    const leftMs = () =>
      (this.changes.get(workspace.workspaceId)?.at ?? 0) + RESTART_MS - Date.now();
    while (!limit.aborted && leftMs() > 0) await pause(leftMs());
    while (!limit.aborted && !(await isServed(workspace, limit))) await pause(LOOK_EVERY_MS);
  }

  private async load(workspace: BrowserWorkspaceRecord, { tab, guest }: Page): Promise<void> {
    await withDebugger(guest, async (link) => {
      const ask = <Result>(script: string) => guest.evaluateIsolated<Result>(GUEST_WORLD, script);
      if (this.used.has(guest) && (await ask('__vostrelHoldsWords()'))) {
        this.kept.set(guest, this.runtime.revision(guest));
        return;
      }
      const place = await ask('[scrollX, scrollY].join()');
      // Of mere files nothing tells the browser that they are new.
      await link.send('Network.enable');
      await link.send('Network.setCacheDisabled', { cacheDisabled: true });
      await this.guests.load(workspace, tab, guest, tab.url);
      await ask(`scrollTo(${place})`);
    });
  }
}
