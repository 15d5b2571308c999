/*
 * Checks which folders become trusted, stay trusted and lose trust, using real folders, symbolic
 * links and git repositories in a temporary folder. Every test gets an empty `project` folder and
 * a new registry, so no trust carries over from one test to the next. The tests first drive the
 * registry directly, then its worktree lists, and finally the path from the cloud service's list
 * to the registry and the agent runtime. In that last part, a fake fetch answers with `listed`
 * after running `duringRequest`, which lets a test change the state while a request is under way.
 */
import { mkdir, readFile, rename, rm, symlink, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { getWorktreesFolder } from '../../../../../base/node/git';
import { runGit } from '../../../../../base/node/git/run-git-fixture';
import { readRealPathAndInode } from '../files/trusted-project-root';
import { commitFile, createTemporaryFolder, makeRepository } from '../project-fixture';
import { createAccountFolderLoader } from './account-folders';
import {
  createDesktopProjectAuthorization,
  loadInitialProjectPaths,
  registerDesktopProjectPath,
} from './project-root-authorization';
import { createProjectRootRegistry, type ProjectRootRegistry } from './project-root-registry';
import { rememberProjectRootUnderCleanupGuard } from './trust-check';
import { ProjectFolderMissingError } from './worktree-list';

let folder: string;
let project: string;
let registry: ProjectRootRegistry;

beforeEach(async () => {
  folder = await createTemporaryFolder(onTestFinished);
  project = join(folder, 'shop');
  await mkdir(project);
  registry = createProjectRootRegistry();
});
afterEach(() => vi.restoreAllMocks());

const isRegistrationAllowed = () => true;
/**
 * Accepts any value, so that tests can also pass blank text and null.
 */
const trust = (path: unknown) =>
  rememberProjectRootUnderCleanupGuard(path, { registry, isRegistrationAllowed });

/** Replaces the project with another folder. The old one is kept, so that the system can't reuse its inode number. */
async function replaceProject(): Promise<void> {
  await rename(project, join(folder, 'spacer'));
  await mkdir(project);
}

describe('the registry of trusted folders', () => {
  it('recognizes a folder by every spelling of its path, but not a folder that has replaced it', async () => {
    const link = join(folder, 'link');
    await symlink(project, link);
    // The registry stores the real path, so remembering the link with a trailing slash yields
    // `project` itself.
    expect(await registry.remember(`${link}/`)).toBe(true);
    expect([...registry.values()]).toEqual([project]);
    expect([project, link, `${project}/`].map(registry.isRegistered)).toEqual([true, true, true]);
    // Trust applies to exactly one folder: neither its parent nor a path inside it counts.
    expect(registry.isRegistered(folder)).toBe(false);
    expect(registry.isRegistered(join(project, 'src'))).toBe(false);

    await replaceProject();
    // The path still has an entry, but the device and inode numbers stored there belong to the
    // folder that was moved away.
    expect(registry.isRegistered(project)).toBe(false);
    expect(await trust(project)).toBe(true);
    // Needed in addition to the line above: `remember` without an approval would also return true
    // for this path, but would keep the old inode number, and the new folder would stay
    // unregistered.
    expect(registry.isRegistered(project)).toBe(true);

    // The link was recorded as an alias of the project. Now it leads to the parent folder, and
    // `isRegistered` has to follow the link as it is now, not the alias.
    await rm(link);
    await symlink(folder, link);
    expect(registry.isRegistered(link)).toBe(false);
  });

  it("trusts no folder after the account's access has changed, and never trusts a file", async () => {
    // Read before the invalidation: the registry starts at 0 and moves on to 1, so a call that
    // still passes 0 is refused.
    const generation = registry.generation();
    registry.invalidateRegistrations();
    expect(await registry.remember(project, { generation })).toBe(false);
    await writeFile(join(folder, 'file'), '');
    for (const path of [join(folder, 'file'), join(folder, 'missing'), ' ', null]) {
      expect(await trust(path)).toBe(false);
    }
    const root = readRealPathAndInode(project);
    if (!root) throw new Error('The folder is there.');
    // The approval is valid for one check only. `add` asks once at the start (1 > 0) and again
    // after waiting for the exclude file's cleanup (0 > 0), so the folder is refused at the last
    // moment.
    let answers = 1;
    const approval = { root, isCurrent: () => answers-- > 0 };
    expect(await registry.remember(project, { approval })).toBe(false);
    await replaceProject();
    // This approval always claims to be current, so only the inode number of the replaced folder
    // can give it away.
    const stale = { root, isCurrent: () => true };
    expect(await registry.remember(project, { approval: stale })).toBe(false);
    expect([...registry.values()]).toEqual([]);
  });

  it('removes folders that belong to no active project, unless the location of an active project is unknown', async () => {
    const other = join(folder, 'other');
    await mkdir(other);
    await trust(project);
    await trust(other);
    // A path that doesn't exist and was never trusted can't be matched to an entry. `retain` then
    // returns false before it removes anything, although neither trusted folder was named as
    // active.
    expect(registry.retain([join(folder, 'missing')])).toBe(false);
    expect([...registry.values()]).toEqual([project, other]);
    // Unlike the missing folder above, this one was trusted before it vanished. Its recorded alias
    // still identifies it, so it is kept while `project` is removed.
    await rm(other, { recursive: true });
    expect(registry.knownProjectPaths(other)).toEqual([other]);
    expect(registry.retain([other])).toBe(true);
    expect([...registry.values()]).toEqual([other]);
  });

  it("removes the line that earlier Vostrel versions added to git's exclude file, and keeps all others", async () => {
    await makeRepository(project);
    const exclude = join(project, '.git/info/exclude');
    // In Latin-1, the accented letter is a single byte that isn't valid UTF-8 here. Comparing
    // buffers shows whether the other lines survive byte for byte.
    const lines = (...middle: string[]) =>
      Buffer.from(['# caf\u00e9', ...middle, 'dist', ''].join('\n'), 'latin1');
    // The space and the carriage return at the end must not keep the line from being recognized.
    await writeFile(exclude, lines('/.vostrel/ \r'));
    await trust(project);
    expect(await readFile(exclude)).toEqual(lines());
  });
});

describe('worktrees', () => {
  it('are trusted together with their project', async () => {
    await makeRepository(project);
    const worktree = join(folder, 'worktree');
    await runGit(['worktree', 'add', '-q', worktree], project);
    expect(await registry.rememberWorktrees(project)).toEqual([project, worktree]);
    // The project appears twice because its own folder is put in front of git's list, which
    // already contains it.
    expect(registry.knownProjectPaths(project)).toEqual([project, project, worktree]);
  });

  it('of a project with a separate git folder are trusted if Vostrel created them', async () => {
    await runGit(
      ['init', '-q', '-b', 'main', '--separate-git-dir', join(folder, 'history')],
      project,
    );
    await commitFile(project, 'a.txt', 'one');
    const worktree = join(getWorktreesFolder(project), 'chat');
    await runGit(['worktree', 'add', '-q', worktree], project);
    // Belongs to the same repository but lies outside Vostrel's worktrees folder, so it must be
    // missing from both results below.
    await runGit(['worktree', 'add', '-q', join(folder, 'of-others')], project);
    expect(await registry.rememberWorktrees(project)).toEqual([project, worktree]);
    expect(await registry.ownWorktreePaths(worktree)).toEqual([project, worktree]);
  });

  it('of a bare repository are trusted together', async () => {
    const bare = join(folder, 'shop.git');
    await makeRepository(project);
    await runGit(['clone', '-q', '--bare', project, bare], folder);
    const [one, other] = [join(folder, 'one'), join(folder, 'other')];
    for (const worktree of [one, other]) {
      await runGit(['--git-dir', bare, 'worktree', 'add', '-q', worktree], folder);
    }
    // Starts from a worktree, as a bare repository has no working folder of its own. The
    // repository's folder isn't in the result.
    expect(await registry.rememberWorktrees(one)).toEqual([one, other]);
  });

  it('are not trusted if manipulated git files falsely link them to the project', async () => {
    const secret = join(folder, 'secret');
    await mkdir(secret);
    await makeRepository(secret);
    // The project's `.git` file points to another repository.
    await writeFile(join(project, '.git'), `gitdir: ${secret}/.git`);
    // The plain list repeats whatever git reports. Only `ownWorktreePaths`, on which
    // `rememberWorktrees` relies, filters it, and here not even the project is left.
    expect(await registry.listGitWorktreePaths(project)).toEqual([secret]);
    expect(await registry.rememberWorktrees(project)).toEqual([]);
    await rm(join(project, '.git'));
    await makeRepository(project);
    // Imitates the entry git keeps for a linked worktree. `commondir` leads from
    // `.git/worktrees/x` back to `.git`, and `gitdir` names the other repository, so git lists
    // `secret` as a worktree.
    const entry = join(project, '.git/worktrees/x');
    await mkdir(entry, { recursive: true });
    await writeFile(join(entry, 'gitdir'), `${secret}/.git\n`);
    await writeFile(join(entry, 'commondir'), '../..\n');
    await writeFile(join(entry, 'HEAD'), 'ref: refs/heads/x\n');
    expect(await registry.listGitWorktreePaths(project)).toContain(secret);
    expect(await registry.rememberWorktrees(project)).toEqual([project]);
  });

  it("can't be listed if the project folder is missing", async () => {
    // An existing folder without a repository gives an empty list, whereas a missing one is an
    // error of its own type. `ProjectAccessCleanup` relies on that type: a missing folder doesn't
    // make it repeat the reconciliation.
    expect(await registry.listGitWorktreePaths(project)).toEqual([]);
    const missing = registry.listGitWorktreePaths(join(folder, 'missing'));
    await expect(missing).rejects.toThrow(ProjectFolderMissingError);
  });
});

describe("the account's folders on this computer", () => {
  let token: string | null;
  let listed: unknown;
  let duringRequest: () => void;
  const fetchImpl = vi.fn(async (_url: string | URL | Request, _request?: RequestInit) => {
    duringRequest();
    return Response.json(listed);
  });

  beforeEach(() => {
    token = 'ada';
    // Only the first entry has a usable path. The others must not keep it from being trusted.
    listed = [{ local_path: project }, { local_path: ' ' }, { local_path: 5 }, null];
    duringRequest = () => {};
    fetchImpl.mockClear();
    vi.spyOn(console, 'error').mockImplementation(() => {});
  });

  const options = (allowed = isRegistrationAllowed) => ({
    registry,
    apiBaseUrl: 'http://cloud',
    // The slash shows that the ID is encoded in the request's address.
    getDeviceId: () => 'this/computer',
    getAccessToken: () => token,
    // The token doubles as the account ID, so assigning another token switches the account.
    accountId: (value: string | null) => value,
    isRegistrationAllowed: allowed,
    fetchImpl,
  });

  it('are authorized only if the cloud service lists them', async () => {
    const authorize = createDesktopProjectAuthorization(options());
    // Refused, but the check trusts all listed checkouts along the way. That is why the next call
    // succeeds without a second request.
    expect(await authorize(join(project, 'src'))).toBe(false);
    expect(fetchImpl.mock.calls[0]?.[0]).toBe(
      'http://cloud/projects/devices/this%2Fcomputer/checkouts',
    );
    expect(await authorize(project)).toBe(true);
    expect(fetchImpl).toHaveBeenCalledTimes(1);
    await replaceProject();
    // The replaced folder no longer matches its entry, so the list is requested again before the
    // new folder is trusted.
    expect(await authorize(project)).toBe(true);
    expect(fetchImpl).toHaveBeenCalledTimes(2);
  });

  it.each<[string, () => void]>([
    [
      'the account changes',
      () => {
        token = 'eve';
      },
    ],
    [
      'the account changes during the check of the folder',
      () => {
        // Waits until the pending promise callbacks have run, so that the list can already have
        // been accepted when the account changes.
        setImmediate(() => {
          token = 'eve';
        });
      },
    ],
    ['access is lost', () => registry.invalidateRegistrations()],
    [
      'the cloud service returns no list',
      () => {
        listed = { detail: 'no' };
      },
    ],
  ])('are not trusted if %s meanwhile', async (_name, change) => {
    duringRequest = change;
    expect(await createDesktopProjectAuthorization(options())(project)).toBe(false);
    // The first call may have left the other account signed in. The second has to start with the
    // original one, so that the change happens during its request too.
    token = 'ada';
    await loadInitialProjectPaths(options()).catch(() => {});
    expect([...registry.values()]).toEqual([]);
  });

  it('are loaded together with their git worktrees', async () => {
    await makeRepository(project);
    const worktree = join(folder, 'worktree');
    await runGit(['worktree', 'add', '-q', worktree], project);
    await loadInitialProjectPaths(options(() => false));
    expect([...registry.values()]).toEqual([]);
    const paths = await loadInitialProjectPaths(options());
    expect([...(paths ?? [])].sort()).toEqual([project, worktree]);
    const later = join(folder, 'later');
    await mkdir(later);
    await trust(later);
    // The result reads the registry on each iteration. An array copied at loading time would lack
    // this folder.
    expect([...(paths ?? [])]).toContain(later);
  });

  it('are loaded after a start, as soon as there is an access token', async () => {
    token = null;
    const restoreSignIn = vi.fn(async () => {
      token = 'ada';
    });
    const folders = createAccountFolderLoader({ ...options(), restoreSignIn });
    listed = { detail: 'no' };
    expect(await folders.waitUntilLoaded()).toBe(false);
    listed = [{ local_path: project }];
    expect(await Promise.all([folders.waitUntilLoaded(), folders.waitUntilLoaded()])).toEqual([
      true,
      true,
    ]);
    expect(registry.isRegistered(project)).toBe(true);
    await folders.waitUntilLoaded();
    // One request for the failed attempt and one shared by the two simultaneous calls. The call
    // after the success needs none.
    expect(fetchImpl).toHaveBeenCalledTimes(2);
    listed = { detail: 'no' };
    // An unusable answer doesn't take away folders already loaded for the same account. After the
    // switch to another account below, the same answer makes loading fail.
    expect([...(await folders.load())]).toEqual([project]);
    token = 'eve';
    listed = { detail: 'no' };
    expect(await folders.waitUntilLoaded()).toBe(false);
    await expect(folders.load()).rejects.toThrow('an invalid list of project folders');
  });

  it('are registered with the agent runtime if it is available', async () => {
    const register = (
      requireSidecar: boolean,
      backend: { registerSidecarProjectPath: (path: string) => Promise<void> } | null,
    ) =>
      registerDesktopProjectPath({
        projectPath: project,
        rememberProjectRoot: trust,
        getBackend: () => backend,
        requireSidecar,
      });
    const accepting = { registerSidecarProjectPath: vi.fn(async () => {}) };
    const refusing = { registerSidecarProjectPath: () => Promise.reject(new Error('offline')) };
    expect(await register(true, accepting)).toEqual({ remembered: true, sidecarRegistered: true });
    expect(accepting.registerSidecarProjectPath).toHaveBeenCalledWith(project);
    // Without `requireSidecar`, a runtime that is absent or refuses only shows in the result, and
    // the folder remains trusted.
    for (const backend of [null, refusing]) {
      expect(await register(false, backend)).toMatchObject({ sidecarRegistered: false });
    }
    await expect(register(true, null)).rejects.toThrow('Sidecar runtime not ready');
    await expect(register(true, refusing)).rejects.toThrow('offline');
  });
});
