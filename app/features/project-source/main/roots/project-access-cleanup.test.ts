/*
 * Checks how folders lose their trust when an account loses access to a project. Each test gets a
 * real registry with the two folders `lost` and `kept`, and a cleanup whose account and project
 * list come from variables that the test can change. The project list contains only `kept`, so a
 * request for `lost` normally removes the other folder. `duringList` lets a test change the
 * situation in the middle of a cleanup, after the list has been requested.
 */
import { mkdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { runGit } from '../../../../../base/node/git/run-git-fixture';
import { createFakeDesktopShell } from '../../../../shell/fake';
import { PROJECT_SOURCE_IPC } from '../../contract';
import { createTemporaryFolder, makeRepository } from '../project-fixture';
import {
  type ListedProject,
  ProjectAccessCleanup,
  setupProjectAccessCleanupIpc,
} from './project-access-cleanup';
import { createProjectRootRegistry, type ProjectRootRegistry } from './project-root-registry';

let registry: ProjectRootRegistry;
let account: string | null;
let projects: ListedProject[];
let cleanup: ProjectAccessCleanup;
let duringList: () => void;
let replacePaths: ReturnType<typeof vi.fn<(paths: string[]) => Promise<void>>>;
let lost: string;
let kept: string;

beforeEach(async () => {
  const folder = await createTemporaryFolder(onTestFinished);
  [lost, kept] = [join(folder, 'lost'), join(folder, 'kept')];
  registry = createProjectRootRegistry();
  // The folders are remembered in this order, and the expectations below compare the trusted
  // folders in the same order.
  for (const path of [lost, kept]) {
    await mkdir(path);
    await registry.remember(path);
  }
  account = 'ada';
  // The second project has no folder on this computer, so the cleanup also has to cope with a null
  // path.
  projects = [
    { id: 'kept', path: kept },
    { id: 'elsewhere', path: null },
  ];
  duringList = () => {};
  replacePaths = vi.fn(async () => {});
  cleanup = new ProjectAccessCleanup({
    getAccountId: () => account,
    listProjects: async () => {
      // The array is picked up before the hook runs. A hook that pushes into it still changes this
      // answer, while one that assigns a new array affects only the next listing. The tests below
      // rely on both.
      const listed = projects;
      duringList();
      return listed;
    },
    registry,
    replacePaths,
  });
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(() => {
  cleanup.dispose();
  // Restores the real clock even if a test with fake timers fails halfway.
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const trusted = () => [...registry.values()];

it("a project's folders are no longer trusted after the account has lost access to the project", async () => {
  const generation = registry.generation();
  cleanup.onProjectLost = vi.fn();
  // Not awaited yet: the next two checks show that registration is blocked and the generation has
  // moved on as soon as the request is made, before any folder is removed.
  const running = cleanup.request('lost');
  expect(cleanup.isRegistrationAllowed()).toBe(false);
  expect(registry.generation()).toBeGreaterThan(generation);
  expect(await running).toEqual({ success: true });
  expect(trusted()).toEqual([kept]);
  expect(cleanup.onProjectLost).toHaveBeenCalledExactlyOnceWith('lost', [lost]);
  expect(replacePaths).toHaveBeenCalledWith([kept]);
  expect(cleanup.isRegistrationAllowed()).toBe(true);
});

it('new worktrees of a project stay trusted if the account loses access to another project', async () => {
  await makeRepository(kept);
  await registry.rememberWorktrees(kept);
  // Both worktrees are created with git, but only the first is remembered as trusted. The second
  // one's folder is deleted while git still has it on record, and it must neither disturb the
  // cleanup nor appear among the trusted folders.
  const [worktree, gone] = [`${kept}-new`, `${kept}-gone`];
  for (const path of [worktree, gone]) await runGit(['worktree', 'add', path], kept);
  await registry.remember(worktree);
  await rm(gone, { recursive: true });
  cleanup.onProjectLost = vi.fn();
  // Two requests at once must not cost the other project's new worktree its trust.
  await Promise.all([cleanup.request('lost'), cleanup.request('also lost')]);
  expect(cleanup.onProjectLost).toHaveBeenCalledWith('lost', [lost]);
  expect(trusted()).toEqual([kept, worktree]);
});

it.each<[string, () => void]>([
  ['the account still has the project', () => projects.push({ id: 'lost', path: lost })],
  [
    'another account has signed in',
    () => {
      account = 'eve';
    },
  ],
])('a cleanup keeps all folders trusted if %s', async (_name, change) => {
  // The change takes effect while the projects are being listed. The request still reports
  // success, although no folder is removed.
  duringList = change;
  expect(await cleanup.request('lost')).toEqual({ success: true });
  expect(trusted()).toEqual([lost, kept]);
});

it('the cleanup of trusted folders is repeated if the account loses access to a project during the cleanup', async () => {
  projects = [...projects, { id: 'lost', path: lost }];
  let again: Promise<unknown> | undefined;
  duringList = () => {
    duringList = () => {};
    // Assigns a new array, so the listing in progress still returns `lost`. Only a second pass can
    // notice the loss; without it, the folder would stay trusted.
    projects = projects.filter(({ id }) => id !== 'lost');
    again = cleanup.request('lost');
  };
  const first = await cleanup.request('lost');
  // Both requests get the very same result object, so the later one joins the cleanup that is
  // already running.
  expect(await again).toBe(first);
  expect(trusted()).toEqual([kept]);
});

it('if the cleanup of trusted folders fails, no folder can become trusted until a retry succeeds', async () => {
  // Only these two functions are faked, so the other timer functions and the clock stay real.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  // Only the first call fails, so the retry can succeed.
  replacePaths.mockRejectedValueOnce(new Error('Local runtime is unavailable'));
  expect(await cleanup.request('lost')).toEqual({
    success: false,
    error: 'Local project cleanup is pending. Vostrel will retry.',
  });
  expect(cleanup.isRegistrationAllowed()).toBe(false);
  // The block applies to the account whose cleanup is pending. Another account isn't held up, but
  // the block is back in force for the first one when the retry comes due.
  account = 'eve';
  expect(cleanup.isRegistrationAllowed()).toBe(true);
  account = 'ada';
  // Five seconds are enough for the retry to start. It may still be working afterwards, so the
  // test goes back to real timers and polls for the end.
  await vi.advanceTimersByTimeAsync(5000);
  vi.useRealTimers();
  await vi.waitFor(() => expect(cleanup.isRegistrationAllowed()).toBe(true));
  expect(trusted()).toEqual([kept]);
});

it('a cleanup of trusted folders keeps the missing folder of an existing project trusted', async () => {
  // The folder is gone from the disk, but its project is still listed, and that is what counts for
  // trust.
  await rm(kept, { recursive: true });
  const retain = vi.spyOn(registry, 'retain');
  await cleanup.request('lost');
  // The cleanup runs in the background: its second check of the folders only happens after the request has returned.
  await vi.waitFor(() => expect(retain).toHaveBeenCalledTimes(2));
  expect(trusted()).toEqual([kept]);
});

it('the window can request the removal of a project, but only while signed in', async () => {
  const shell = createFakeDesktopShell();
  // The setup returns a function that undoes it, which runs when the test is over.
  onTestFinished(setupProjectAccessCleanupIpc(shell.channels, cleanup));
  const disconnect = (id: string) => shell.call(PROJECT_SOURCE_IPC.disconnectProject, id);
  expect(await disconnect(' ')).toEqual({ success: false, error: 'projectId is required' });
  expect(await disconnect('lost')).toEqual({ success: true });
  // The cleanup asks for the account again at each request, so this has the effect of signing out.
  account = null;
  expect(await disconnect('lost')).toEqual({ success: false, error: 'Authentication required' });
});
