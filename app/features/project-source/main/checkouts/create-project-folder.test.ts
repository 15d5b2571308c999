/*
 * Checks how project folders come into being: created empty, created from a starter, or picked by
 * the user, with or without a new git repository. The tests run against real folders and real git,
 * and compare the returned answer with what is on disk and in `desktop.registry`. `beforeEach`
 * gives each test its own home folder and desktop, so `projects` doesn't exist until a test or the
 * code creates it. The cloud service is shared, so simulated answers must be removed after the
 * test that sets them. Many tests also check that a refused or failed attempt leaves no traces.
 */
import {
  chmod,
  mkdir,
  readdir,
  readFile,
  rm,
  rmdir,
  stat,
  symlink,
  utimes,
  writeFile,
} from 'node:fs/promises';
import { basename, join } from 'node:path';
import { afterAll, beforeAll, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { runGit } from '../../../../../base/node/git/run-git-fixture';
import { startTestService, type TestService } from '../../../../../local/cloud/test-service';
import type { KnownFolder } from '../../../../shared/channels/session';
import { createTemporaryFolder, makeRepository } from '../project-fixture';
import { ensureStarterBaseline, prepareStarterBaseline } from '../starters/starter-baseline';
import { StarterGitError } from '../starters/starter-git';
import { createProjectFolder } from './create-project-folder';
import { createRepositoryInChosenFolder } from './create-repository-in-folder';
import { TestDesktop } from './desktop-fixture';
import { letUserChooseProjectFolder } from './pick-project-folder';

let cloud: TestService;
let desktop: TestDesktop;
let projects: string;
let folder: string;

beforeAll(async () => {
  cloud = await startTestService();
});
afterAll(() => cloud.close());
beforeEach(async () => {
  const home = await createTemporaryFolder(onTestFinished);
  desktop = new TestDesktop(cloud, await cloud.signIn('host'), home);
  projects = join(home, 'vostrel-projects');
  folder = join(projects, 'shop');
});

/**
 * Without a starter, an empty project is created. The name `Shop` leads to the folder `shop`.
 */
const create = (starter?: string) =>
  createProjectFolder('Shop', starter, desktop.services, desktop.origins);
/**
 * Returns one line per commit, so comparing it with a single message also proves that there is
 * exactly one commit.
 */
const historyOf = (path: string) => runGit(['log', '--format=%s'], path);

describe('creating an empty project', () => {
  it('creates the folder only once for two requests at the same time', async () => {
    const answer = { success: true, path: folder };
    // At least one of the simultaneous requests must succeed. The other may fail because the folder exists.
    expect(await Promise.all([create(), create()])).toContainEqual(answer);
    expect(await historyOf(folder)).toBe('Initialize project starter');
    // Other users of the computer can't open the folder.
    expect((await stat(projects)).mode & 0o777).toBe(0o700);
    // Git ignores `.env`, because this file may contain secrets. Git doesn't ignore `.env.example`.
    expect(await runGit(['check-ignore', '.env', '.env.example'], folder)).toBe('.env');
    expect(desktop.registry.isRegistered(folder)).toBe(true);
    expect(desktop.origins.isCreatedIn(folder, desktop.registry.generation())).toBe(true);
    // The registry still knows the path when the folder is deleted. That must not prevent creating
    // the project again.
    await rm(folder, { recursive: true });
    expect(await create()).toEqual(answer);
    expect(desktop.registry.isRegistered(folder)).toBe(true);
  });

  // Each entry recreates by hand what an attempt leaves behind if it ends at that moment. None of
  // these folders contains anything of the user's, so creating the project again may finish them.
  const INTERRUPTIONS: [string, () => Promise<unknown>][] = [
    ['after creating the folder', async () => {}],
    ['while creating the repository', () => mkdir(join(folder, '.git'))],
    [
      'before running git',
      async () => {
        await mkdir(join(folder, '.git'));
        await writeFile(join(folder, '.git/vostrel-starter-pending'), '');
      },
    ],
    ['before the first commit', () => prepareStarterBaseline(folder)],
  ];

  it.each(INTERRUPTIONS)(
    'finishes the folder if an earlier attempt ended %s',
    async (_moment, interrupt) => {
      await mkdir(folder, { recursive: true });
      await interrupt();
      expect(await create()).toEqual({ success: true, path: folder });
      expect(await historyOf(folder)).toBe('Initialize project starter');
      // Empty output means that every file is either committed or ignored.
      expect(await runGit(['status', '--porcelain'], folder)).toBe('');
    },
  );

  // In contrast to the interrupted attempts, these folders contain something that the user may
  // have put there. The last one has neither files nor commits, so only its remote sets it apart
  // from an unfinished folder.
  const OWNED: [string, () => Promise<unknown>][] = [
    ['a file', () => writeFile(join(folder, 'a.txt'), 'a')],
    ['a repository with commits', () => makeRepository(folder)],
    [
      'a repository with a remote',
      async () => {
        await runGit(['init', '-q'], folder);
        await runGit(['remote', 'add', 'origin', '/x'], folder);
      },
    ],
  ];

  it.each(OWNED)('refuses a folder that already contains %s', async (_what, fill) => {
    await mkdir(folder, { recursive: true });
    await fill();
    // Includes the names inside `.git`, so a commit or a marker file added by the refused attempt
    // would be noticed.
    const before = await readdir(folder, { recursive: true });
    expect(await create()).toEqual({
      success: false,
      code: 'EEXIST',
      error:
        'A project with that name already exists in ~/vostrel-projects. Open the existing folder instead.',
      path: null,
    });
    expect(await readdir(folder, { recursive: true })).toEqual(before);
    expect(desktop.registry.isRegistered(folder)).toBe(false);
  });

  it('explains what is wrong if a file is in the way or the name is invalid', async () => {
    await writeFile(projects, 'a file');
    expect(await create()).toMatchObject({ error: expect.stringContaining('vostrel-projects') });
    // The file stands where the parent folder should be, so the answer must not claim that a
    // project with this name exists.
    expect(await create()).not.toMatchObject({ code: 'EEXIST' });
    expect(await createProjectFolder('a/b', 'scratch', desktop.services, desktop.origins)).toEqual({
      success: false,
      code: 'invalid_name',
      error: expect.stringContaining('Choose a shorter name'),
      path: null,
    });
  });
});

describe('creating a project from a starter', () => {
  beforeEach(async () => {
    // Stands in for the real starter and writes into the staging folder, from which the files
    // reach the project folder.
    desktop.services.materializeStarter = async (_starter, staging) => {
      await mkdir(join(staging, 'src'));
      await writeFile(join(staging, 'src/page.txt'), 'Hello');
    };
    await answerCapabilities({ lean_publish_enabled: true });
    // The service outlives the test, so the simulated answer would otherwise affect later tests.
    onTestFinished(() => void fetch(`${cloud.address}/test/faults`, { method: 'DELETE' }));
  });

  const answerCapabilities = (body: object) =>
    fetch(`${cloud.address}/test/faults`, {
      method: 'POST',
      body: JSON.stringify({
        kind: 'status',
        status: 200,
        path: '/deployments/capabilities',
        body,
      }),
    });

  it('copies the starter files, and commits them in the background', async () => {
    // Two staging folders of other attempts. The first gets a modification time in 1970 and counts
    // as abandoned, so it is deleted. The second is new and could belong to an attempt that is
    // still running, so it must stay.
    const ofKilled = join(projects, '.vostrel-starter-killed');
    await mkdir(join(ofKilled, 'src'), { recursive: true });
    await utimes(ofKilled, 0, 0);
    const ofAnother = join(projects, '.vostrel-starter-another');
    await mkdir(ofAnother);
    expect(await create('nextjs')).toEqual({ success: true, path: folder });
    expect(await readFile(join(folder, 'src/page.txt'), 'utf8')).toBe('Hello');
    // `create` returns before the commit exists. Until then `git log` fails or shows no commit,
    // and `waitFor` tries again.
    await vi.waitFor(async () =>
      expect(await historyOf(folder)).toBe('Initialize project starter'),
    );
    expect(await readdir(projects)).toEqual([basename(ofAnother), 'shop']);
    await rmdir(ofAnother);
    expect(await create('nextjs')).toMatchObject({ code: 'EEXIST', path: null });
    expect(await create('rails')).toMatchObject({ code: 'invalid_starter' });
    // Neither the refusal for the existing folder nor the one for the unknown starter leaves a
    // staging folder behind.
    expect(await readdir(projects)).toEqual(['shop']);
  });

  it.each([
    ['fatal: cannot store pack file: No space left on device', 'The disk is full.'],
    ['Git is not installed. Install it, then try again.', 'Git is not installed.'],
  ])('tells the user what to do about the error "%s"', async (reason, said) => {
    desktop.services.materializeStarter = async () => {
      throw new StarterGitError(new Error(reason));
    };
    expect(await create('nextjs')).toMatchObject({
      success: false,
      error: expect.stringContaining(`project starter. ${said}`),
    });
  });

  it('if copying the files to the project folder fails, leaves a git repository from which the files can be restored', async () => {
    // Copying fails, because this long name makes the paths in the project folder too long.
    const name = 'n'.repeat(200);
    desktop.services.materializeStarter = async (_starter, staging) => {
      await writeFile(join(staging, 'a.txt'), 'a');
      // Each level adds 101 characters, a slash and a name of 100. For a staging path of 60
      // characters, 3990 / 101 gives 39 levels and a deepest path of 60 + 3 + 3939 = 4002
      // characters. This fits into the 4096 bytes that Linux allows, but the same path below the
      // 200-character project name doesn't.
      const depth = Math.floor((4050 - staging.length) / 101);
      await mkdir(join(staging, '.a', ...Array(depth).fill('d'.repeat(100))), { recursive: true });
    };
    const place = join(projects, name);
    expect(
      await createProjectFolder(name, 'nextjs', desktop.services, desktop.origins),
    ).toMatchObject({
      code: 'starter_copy_failed',
      error: expect.stringContaining(place),
      path: place,
    });
    await ensureStarterBaseline(place);
    // Git writes the files back from its index, so this works only if the starter's content got
    // into the repository although copying failed.
    await runGit(['checkout', '.'], place);
    expect(await readFile(join(place, 'a.txt'), 'utf8')).toBe('a');
    expect(await readdir(projects)).toEqual([name]);
  });

  it("creates no project if the user's access to projects changes in the meantime", async () => {
    // Invalidates the registrations while the starter is being prepared, that is, after the
    // request has begun but before the project folder is in place.
    desktop.services.materializeStarter = async () => desktop.registry.invalidateRegistrations();
    expect(await create('nextjs')).toMatchObject({ code: 'project_access_changed', path: null });
    expect(await readdir(projects)).toEqual([]);
  });
});

describe('picking a project folder', () => {
  // With `known`, the folder comes from a project name or from the repository around a folder,
  // instead of from the dialog.
  const pick = (known?: KnownFolder) =>
    letUserChooseProjectFolder(desktop.services, desktop.origins, known);

  it('trusts a folder that has a repository of its own', async () => {
    const own = await desktop.folder('own');
    await makeRepository(own);
    // Notes the folder as created by Vostrel. Picking it must remove this note, as the last
    // expectation of this block shows.
    desktop.origins.noteCreated(own, desktop.registry.generation());
    // The answer keeps the chosen path in `path`, but the registry uses the real folder behind the
    // link.
    const link = join(desktop.home, 'link');
    await symlink(own, link);
    desktop.choose = async () => link;
    expect(await pick()).toMatchObject({ success: true, path: link, realPath: own, hasGit: true });
    expect(desktop.registry.isRegistered(own)).toBe(true);
    expect(desktop.origins.isCreatedIn(own, desktop.registry.generation())).toBe(false);

    // A worktree leads to the main folder of its repository, so `realPath` is `own` and not the
    // worktree.
    const worktree = join(`${own}-vostrel-worktrees`, 'amber');
    await runGit(['worktree', 'add', '-q', worktree], own);
    desktop.choose = async () => worktree;
    expect(await pick()).toMatchObject({ realPath: own, hasGit: true });
    desktop.choose = async () => join(own, '.git');
    expect(await pick()).toMatchObject({ error: expect.stringContaining('has no working files') });

    const inner = await desktop.folder('own', 'inner');
    desktop.choose = async () => inner;
    expect(await pick()).toMatchObject({ hasGit: false, isEmpty: true });
    // An empty `.git` folder is not a valid repository. Picking must report an error instead of
    // treating the folder as one without git, and `canceled: false` distinguishes this from a
    // closed dialog.
    await mkdir(join(inner, '.git'));
    expect(await pick()).toMatchObject({ success: false, canceled: false });
    expect(desktop.registry.isRegistered(inner)).toBe(false);
  });

  it('opens the existing folder if creating a project with the same name has failed', async () => {
    await mkdir(folder, { recursive: true });
    await makeRepository(folder);
    expect(await create()).toMatchObject({ code: 'EEXIST' });
    expect(await pick({ projectName: 'Shop' })).toMatchObject({
      success: true,
      path: folder,
      hasGit: true,
    });
    expect(desktop.registry.isRegistered(folder)).toBe(true);
    // The first two names would lead out of the projects folder, and no folder exists for the
    // third. The name is part of the comparison so that a failed test shows which one was
    // accepted.
    for (const name of ['..', '../own', 'Other']) {
      expect([name, await pick({ projectName: name })]).toMatchObject([
        name,
        { success: false, canceled: false },
      ]);
    }
  });

  it('creates a git repository if the user asks for it, unless the folder is part of another repository', async () => {
    const make = (path: string) =>
      createRepositoryInChosenFolder(path, desktop.services, desktop.origins);
    const plain = await desktop.folder('plain');
    await writeFile(join(plain, 'notes.txt'), 'mine');
    await mkdir(join(plain, 'node_modules'));
    await writeFile(join(plain, 'node_modules/a.js'), '');
    // A repository is created only in a folder that the user has picked before, so the same call
    // succeeds after `pick()`.
    expect(await make(plain)).toEqual({ success: false, error: 'Choose the folder again.' });
    await makeRepository(await desktop.folder('plain', 'apps', 'web'));
    desktop.choose = async () => plain;
    expect(await pick()).toMatchObject({ hasGit: false, repositoriesInside: ['apps/web'] });
    expect(desktop.registry.isRegistered(plain)).toBe(false);
    expect(await make(plain)).toMatchObject({ context: { branch: 'main', repoRoot: plain } });
    expect(desktop.registry.isRegistered(plain)).toBe(true);
    // The user's files stay uncommitted. `node_modules` is missing from the list because git
    // ignores it in the new repository.
    expect(await runGit(['status', '--porcelain'], plain)).toBe('?? apps/\n?? notes.txt');
    // Otherwise `git add .` below would record the inner repository `apps/web` as a link to its
    // commit.
    await rm(join(plain, 'apps'), { recursive: true });

    const inner = await desktop.folder('plain', 'inner');
    await writeFile(join(inner, 'a.txt'), 'a');
    // Makes `inner` a part of the repository in `plain`. A repository of its own is then refused,
    // and `around` opens the outer one instead.
    await runGit(['add', '.'], plain);
    desktop.choose = async () => inner;
    expect(await pick()).toMatchObject({ hasGit: false, repositoryAround: plain });
    await expect(make(inner)).rejects.toThrow(`is part of the Git repository in ${plain}`);
    expect(await pick({ around: inner })).toMatchObject({ realPath: plain, hasGit: true });

    desktop.choose = async () => join(inner, 'a.txt');
    expect(await pick()).toMatchObject({ error: expect.stringContaining('This is a file.') });

    desktop.choose = async () => desktop.home;
    expect(await pick()).toMatchObject({ isHome: true });
    await expect(make(desktop.home)).rejects.toThrow('all your personal files');
    expect(await readdir(desktop.home)).not.toContain('.git');

    // Skips the test for root, who can write to every folder.
    if (process.getuid?.() === 0) return;
    const closed = await desktop.folder('closed');
    desktop.choose = async () => closed;
    // Picks the folder while it is still writable. Without this step, `make` would only ask to
    // choose the folder again and never reach the missing permission.
    await pick();
    await chmod(closed, 0o555);
    await expect(make(closed)).rejects.toMatchObject({ code: 'EACCES', path: closed });
  });

  it('does not trust the folder if another account signs in during the dialog', async () => {
    const own = await desktop.folder('own');
    await makeRepository(own);
    // Switches the account while the dialog is open. The choice was made for the previous account,
    // so it must not register the folder for the new one.
    desktop.choose = async () => {
      desktop.caller = await cloud.signIn('collaborator');
      return own;
    };
    expect(await pick()).toMatchObject({
      success: false,
      error: expect.stringContaining('access'),
    });
    expect(desktop.registry.isRegistered(own)).toBe(false);
  });
});
