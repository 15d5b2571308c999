/*
 * Runs the same scenarios against a real test server for each git host: local work is saved with
 * saveCurrentBranchAndPush, a second clone plays the agent in the cloud, and the checkout function
 * brings its commit back. The server and home live for a whole host suite, while each test gets a
 * new checkout and workspace. The helpers read these from shared variables, so they work only
 * after the hooks have run. Many tests save first, because workElsewhere clones the feature
 * branch, which the host has only after a push.
 */
import { spawnSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { mkdir, readFile, symlink, writeFile } from 'node:fs/promises';
import { hostname } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import { runGit } from '../../../../../base/node/git/run-git-fixture';
import { checkoutFromGitHub } from './github-checkout';
import { checkoutFromVostrelGit } from './managed-checkout';
import { saveCurrentBranchAndPush } from './save-branch';
import {
  createGitCheckoutFactory,
  createTemporaryHome,
  STARTS,
  type TestSource,
  write,
} from './source-fixture';
import { type HandoffWorkspace, openHandoffWorkspace } from './workspace';

let home: string;
let closeHome: () => Promise<void>;
let source: TestSource;
let makeCheckout: (folder: string) => Promise<void>;
let folder: string;
let workspace: HandoffWorkspace;
/**
 * Never reset, not even between the two hosts, so folder names stay unique: shop-0, sandbox-1,
 * shop-2 and so on.
 */
let folders = 0;

const newFolder = (name: string) => join(home, `${name}-${folders++}`);
const git = (...args: string[]) => runGit(args, folder);
/**
 * Reads and changes the bare repository directly on disk, so assertions see what the host has
 * stored without going through its network access.
 */
const remote = (...args: string[]) => runGit([`--git-dir=${source.repository}`, ...args], home);
const filesIn = async (commit: string) =>
  (await remote('ls-tree', '-r', '--name-only', commit)).split('\n');

describe.each(Object.entries(STARTS))('moving a chat to/from the cloud via %s', (name, start) => {
  const checkout = name === 'GitHub' ? checkoutFromGitHub : checkoutFromVostrelGit;

  beforeAll(async () => {
    const opened = await createTemporaryHome();
    home = opened.home;
    closeHome = opened.close;
    source = await start(home);
    makeCheckout = createGitCheckoutFactory(source.host);
  });
  beforeEach(async () => {
    folder = newFolder('shop');
    await mkdir(folder);
    await makeCheckout(folder);
    workspace = openHandoffWorkspace(folder, source.host);
  });
  // Deletes every branch on the shared host. Otherwise the next test's first push to feature could
  // be refused because of commits from an earlier test.
  afterEach(async () => {
    const refs = await remote('for-each-ref', '--format=%(refname)');
    for (const ref of refs.split('\n').filter(Boolean)) await remote('update-ref', '-d', ref);
  });
  afterAll(async () => {
    await source.close();
    await closeHome();
  });

  /** Adds a commit to the branch, as an agent in the cloud does. */
  async function workElsewhere(files: Record<string, string>, more = async (_at: string) => {}) {
    // Clones from the disk path rather than the host's address, so no token is needed. The clone
    // fails if feature has not been pushed yet.
    const there = newFolder('sandbox');
    await runGit(['clone', '-q', '-b', 'feature', source.repository, there], home);
    await write(there, files);
    // Runs before the files are added, so whatever the callback creates becomes part of the
    // commit.
    await more(there);
    // The force flag is needed to commit paths that .gitignore excludes, such as those in
    // node_modules.
    await runGit(['add', '-Af'], there);
    const by = ['-c', 'user.name=Cloud', '-c', 'user.email=cloud@example.com'];
    await runGit([...by, 'commit', '-qm', 'Work'], there);
    await runGit(['push', '-q', 'origin', 'feature'], there);
    return runGit(['rev-parse', 'HEAD'], there);
  }

  it('all changes except secrets are pushed', async () => {
    // Commits one secret before the save, so the test also covers a file that git already tracks,
    // not just new ones.
    await write(folder, { '.env.production': 'KEY=1', 'tokens.json': '{}' });
    await git('add', '-Af');
    await git('commit', '-qm', 'One by mistake, and the tokens of a design');
    await write(folder, {
      'a.txt': 'two',
      'new.txt': 'new',
      '.env': 'KEY=2',
      'token.json': 'KEY=3',
      'tokens.json': '{"red":1}',
    });
    const revision = await saveCurrentBranchAndPush(workspace, { base: 'main' });
    expect(revision).toMatchObject({ branch: 'feature', base_branch: 'main' });
    // The three secrets are missing here, while tokens.json is kept although its name differs from
    // token.json by one letter.
    expect(await filesIn(revision.sha)).toEqual(['.gitignore', 'a.txt', 'new.txt', 'tokens.json']);
    expect(await remote('show', `${revision.sha}:tokens.json`)).toBe('{"red":1}');
    // Naming both branches also proves that main was published as the base, because rev-parse
    // fails if either is unknown.
    expect(await remote('rev-parse', 'feature', 'main^{commit}')).toContain(revision.sha);
    // The secret was removed from git's index only; the user's file must survive on disk.
    expect(await readFile(join(folder, '.env.production'), 'utf8')).toBe('KEY=1');
    expect(await git('status', '--porcelain')).toBe('');
    // Without new changes no commit is made, so saving again must return the very same revision.
    expect(await saveCurrentBranchAndPush(workspace, { base: 'main' })).toEqual(revision);

    const sha = await workElsewhere({ 'a.txt': 'three', 'tokens.json': '{"red":2}' });
    // An unsaved edit to a file that the incoming commit also changes must block the checkout.
    // After the edit is discarded, the same checkout succeeds.
    await write(folder, { 'tokens.json': 'mine' });
    await expect(checkout(workspace, { ...revision, sha })).rejects.toThrow(/changed|unsaved/);
    await git('checkout', '--', 'tokens.json');
    await checkout(workspace, { ...revision, sha });
    expect(await readFile(join(folder, 'a.txt'), 'utf8')).toBe('three');
    expect(await readFile(join(folder, 'tokens.json'), 'utf8')).toBe('{"red":2}');
    expect(await git('rev-parse', 'feature')).toBe(sha);
    expect(await git('status', '--porcelain')).toBe('');
    expect(await readFile(join(folder, '.env'), 'utf8')).toBe('KEY=2');
  });

  it('a push is refused if the git server has newer commits', async () => {
    const revision = await saveCurrentBranchAndPush(workspace, { base: 'main' });
    // Both sides now add b.txt on top of the same commit, so the histories diverge and the push
    // can't fast-forward.
    const sha = await workElsewhere({ 'b.txt': 'theirs' });
    await write(folder, { 'b.txt': 'mine' });
    // The failure messages of both hosts contain this word, so one expectation covers the two.
    await expect(saveCurrentBranchAndPush(workspace)).rejects.toThrow('retained');
    expect(await remote('rev-parse', 'feature')).toBe(sha);
    await expect(checkout(workspace, { ...revision, sha })).rejects.toThrow();
    expect(await readFile(join(folder, 'b.txt'), 'utf8')).toBe('mine');
  });

  it('an ignored local file is never overwritten with one from the cloud', async () => {
    const revision = await saveCurrentBranchAndPush(workspace, { base: 'main' });
    // Creates an ignored file where the incoming commit needs a folder of the same name. Git
    // status doesn't show this file, so a check for changes alone would miss the conflict.
    await write(folder, { node_modules: 'mine' });
    const sha = await workElsewhere({ 'node_modules/deep/a.js': 'theirs' });
    await expect(checkout(workspace, { ...revision, sha })).rejects.toThrow();
    expect(await readFile(join(folder, 'node_modules'), 'utf8')).toBe('mine');
  });

  it('the push fails if the user switches branches meanwhile, but the commit with the changes is kept', async () => {
    await write(folder, { 'a.txt': 'two' });
    let asked = 0;
    const assertCurrent = vi.fn(() => {
      asked += 1;
    });
    const switching = { ...workspace };
    // Switches to main right after the first push. As the host is empty, that push publishes the
    // base branch, so the next branch check fails before feature itself is pushed.
    switching.git = async (args, options) => {
      const answer = await workspace.git(args, options);
      if (args.includes('push')) await git('switch', '-q', 'main');
      return answer;
    };
    await expect(
      saveCurrentBranchAndPush(switching, { base: 'main', assertCurrent }),
    ).rejects.toThrow('The branch changed during handoff');
    // The callback runs at several points of a save, not just at the start: here before the files
    // are added, before the commit and before the push of the base.
    expect(asked).toBeGreaterThan(1);
    // The commit was made before the switch, so feature must still hold the new text.
    expect(await git('show', 'feature:a.txt')).toBe('two');
  });

  it('a commit from the cloud is refused if it contains a secret or a submodule', async () => {
    const revision = await saveCurrentBranchAndPush(workspace, { base: 'main' });
    // A refusal must leave no trace: the current commit stays the saved one and the working tree
    // has no changes.
    const refuses = async (sha: string, reason: RegExp) => {
      await expect(checkout(workspace, { ...revision, sha })).rejects.toThrow(reason);
      expect(await git('rev-parse', 'HEAD')).toBe(revision.sha);
      expect(await git('status', '--porcelain')).toBe('');
    };
    const reason = name === 'GitHub' ? /project secret path/ : /include secrets/;
    await refuses(await workElsewhere({ 'deep/.env': 'KEY=3' }), reason);
    // Moves the host's branch back to the saved commit. Otherwise the next clone would still
    // contain the secret, and the refusal could have the wrong cause.
    await remote('update-ref', 'refs/heads/feature', revision.sha);
    const withSubmodule = await workElsewhere({}, async (there) => {
      // Git records a repository nested in another as a link to a commit with mode 160000, not as
      // an ordinary file.
      await runGit(['clone', '-q', source.repository, 'inner'], there);
    });
    await refuses(withSubmodule, /unsupported (submodule|file)/);
    // This id has the right form but belongs to no commit, so it covers the case that the host
    // can't deliver what was requested.
    await refuses('0'.repeat(40), /Retry the handoff|retry the handoff/);
  });

  it.runIf(name === 'Vostrel Git')(
    'an interrupted checkout of changes from the cloud is completed at the next attempt',
    async () => {
      const revision = await saveCurrentBranchAndPush(workspace, { base: 'main' });
      const sha = await workElsewhere({ 'a.txt': 'three', 'c.txt': 'new' });
      // Simulates a process that dies at a given step: the git command with this exact argument
      // throws instead of running, and every other command goes to the real workspace.
      const breakingAt = (step: string): HandoffWorkspace => ({
        ...workspace,
        git: async (args, options) => {
          if (args.includes(step)) throw new Error('Killed');
          return workspace.git(args, options);
        },
      });
      // The second attempt starts from what the first one left behind, so an interruption during
      // recovery is covered too.
      for (const step of ['-m', 'update-ref']) {
        await expect(checkout(breakingAt(step), { ...revision, sha })).rejects.toThrow('Killed');
      }
      // While a checkout is unfinished, a request for another commit is refused, even for the one
      // that was saved before. Only a retry with the same commit completes it.
      await expect(checkout(workspace, revision)).rejects.toThrow('A different managed checkout');
      await checkout(workspace, { ...revision, sha });
      expect(await git('rev-parse', 'feature')).toBe(sha);
      expect(await git('status', '--porcelain')).toBe('');
      expect(await readFile(join(folder, 'c.txt'), 'utf8')).toBe('new');
    },
  );

  it('the push fails while another handoff of the project is running, but not if that handoff was killed', async () => {
    const place = await git('rev-parse', '--path-format=absolute', '--git-common-dir');
    const lock = join(place, 'vostrel-handoff.lock');
    // An empty file doesn't tell who holds the lock, and the second entry names this test's own
    // process, which is alive. Both must count as held, and the file must stay untouched.
    for (const holder of ['', `${process.pid} now mark ${hostname()}\n`]) {
      await writeFile(lock, holder);
      await expect(saveCurrentBranchAndPush(workspace)).rejects.toThrow('Another handoff is using');
      expect(await readFile(lock, 'utf8')).toBe(holder);
    }
    // spawnSync returns after the child has exited, so its process id belongs to a process that is
    // no longer running.
    const killed = spawnSync(process.execPath, ['-e', '']);
    await writeFile(lock, `${killed.pid} now mark ${hostname()}\n`);
    await saveCurrentBranchAndPush(workspace);
    // The save took over the abandoned lock and must also remove it when it is done.
    expect(existsSync(lock)).toBe(false);
  });

  it.runIf(name === 'Vostrel Git')(
    'a push is refused if the project contains a symbolic link to a folder outside the project',
    async () => {
      // Git stores a symbolic link with mode 120000, but validateTree accepts only 100644 and
      // 100755. The rules for GitHub don't call validateTree, so this test runs for Vostrel Git
      // only.
      await symlink('/etc', join(folder, 'link'));
      await expect(saveCurrentBranchAndPush(workspace)).rejects.toThrow('unsupported file');
    },
  );
});
