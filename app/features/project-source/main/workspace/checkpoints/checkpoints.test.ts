/*
 * Runs createCheckpoint with real git against temporary folders and then inspects the private
 * repository it writes to. A fresh project folder and an empty checkpoint repository are made
 * before each test; a test changes files in the project, takes a checkpoint, and reads commits,
 * trees or raw objects back through git. Failures and races are simulated by passing a wrapper
 * around the normal git runner, or by tampering with the repository's files between checkpoints.
 * The first suite covers what is saved and what is left out, the second covers recovery from
 * failures, damage and stale locks.
 */
import { randomBytes } from 'node:crypto';
import { existsSync } from 'node:fs';
import {
  chmod,
  mkdir,
  readdir,
  rename,
  rm,
  stat,
  symlink,
  truncate,
  utimes,
  writeFile,
} from 'node:fs/promises';
import { hostname } from 'node:os';
import { join } from 'node:path';
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { resolvedGitPath, runCommand, withGitSettings } from '../../../../../../base/node/git';
import { runGit } from '../../../../../../base/node/git/run-git-fixture';
import { commitFile, createTemporaryFolder, makeRepository } from '../../project-fixture';
import { type CheckpointGit, runGitForCheckpoint } from './checkpoint-git';
import { ensureCheckpointRepository } from './checkpoint-repository';
import { createCheckpoint } from './create-checkpoint';

/**
 * The helpers read these variables when they are called, so a test can point them at another
 * repository by assigning `store`, as the power cut test does.
 */
let folder: string;
let project: string;
let store: string;

// The project starts as a plain folder without a `.git` entry. Tests that need a repository there
// call `makeRepository` themselves.
beforeEach(async () => {
  folder = await createTemporaryFolder(onTestFinished);
  project = join(folder, 'shop');
  store = join(folder, 'accounts/a/checkpoints/p.git');
  await mkdir(project);
  await ensureCheckpointRepository(store);
});

/**
 * By default a file contains its own path, so distinct names also give distinct contents.
 */
const write = async (path: string, text = path) => {
  await mkdir(join(project, path, '..'), { recursive: true });
  await writeFile(join(project, path), text);
};
const inStore = (...args: string[]) => runGit(['--git-dir', store, ...args], folder);
const request = () => ({
  projectPath: project,
  repositoryPath: store,
  identity: { name: 'V', email: 'v@x' },
});
/**
 * Without an argument, `git` is undefined, which makes createCheckpoint fall back to its default
 * runner.
 */
const checkpoint = (git?: CheckpointGit) => createCheckpoint(request(), git);

/**
 * Returns a function that runs git without root privileges, because root can read files regardless of their
 * permissions.
 */
async function asOrdinaryUser(): Promise<CheckpointGit> {
  // `getuid` doesn't exist on Windows, where the comparison is true and the normal runner is used.
  if (process.getuid?.() !== 0) return runGitForCheckpoint;
  const somebody = ['--reuid=65534', '--clear-groups', 'env', `HOME=${folder}`];
  const trusting = [{ key: 'safe.directory', value: '*' }];
  return async (args, cwd, { env = process.env, stdin } = {}) => {
    // Runs before every command, because the test and createCheckpoint create files as root in
    // between, for example the work folder in which git has to write its index.
    await runCommand('chown', ['-R', '65534', folder], folder);
    return runCommand('setpriv', [...somebody, resolvedGitPath, ...args], cwd, {
      env: withGitSettings(env, trusting),
      stdin,
      encoding: 'latin1',
    });
  };
}
/**
 * Accepts a commit or a tree. Git puts paths with unusual characters in quotes and escapes them,
 * so they appear in that form in the result.
 */
const filesOf = async (commit: string) =>
  (await inStore('ls-tree', '-r', '--name-only', commit)).split('\n').filter(Boolean);
/** Returns all content in the repository of checkpoints, whether it is reachable or not. */
const contents = () => inStore('cat-file', '--batch', '--batch-all-objects');

describe('createCheckpoint', () => {
  it("works even if the user's git template folder has no “info” subfolder", async () => {
    await write('a.txt');
    await mkdir(join(folder, 'template/hooks'), { recursive: true });
    const template = { key: 'init.templateDir', value: join(folder, 'template') };
    for (const [name, value] of Object.entries(withGitSettings({}, [template]))) {
      vi.stubEnv(name, value);
    }
    // The repository from `beforeEach` has to go first, because ensureCheckpointRepository returns
    // early if it finds a `HEAD` file and would never run `git init` with the stubbed template
    // setting.
    await rm(store, { recursive: true });
    await ensureCheckpointRepository(store).finally(() => vi.unstubAllEnvs());
    expect(await filesOf((await checkpoint()).commit)).toEqual(['a.txt']);
  });

  it('works even if git is configured to refuse files with certain line endings', async () => {
    await write('a.txt', 'one\ntwo\n');
    // With `autocrlf`, these LF line endings would come back as CRLF after a checkout. `safecrlf`
    // makes `git add` fail on such an irreversible conversion.
    const settings = { 'core.autocrlf': 'true', 'core.safecrlf': 'true' };
    const refusing = Object.entries(settings).map(([key, value]) => ({ key, value }));
    for (const [name, value] of Object.entries(withGitSettings({}, refusing))) {
      vi.stubEnv(name, value);
    }
    const { commit } = await checkpoint().finally(() => vi.unstubAllEnvs());
    expect(await filesOf(commit)).toEqual(['a.txt']);
  });

  it('saves all files that are not ignored, on top of the previous checkpoint', async () => {
    for (const name of ['a.txt', 'ä/b "c".txt', 'gone.txt', 'dist/out.js']) await write(name);
    await write('.gitignore', 'dist\n');
    await symlink('a.txt', join(project, 'link'));
    const first = await checkpoint();
    expect(first).toMatchObject({
      parent: null,
      excluded: [],
      conflicted: false,
      pruneError: null,
    });
    // The five entries are `.gitignore`, `a.txt`, the file in `ä`, `gone.txt` and the symbolic
    // link. `dist/out.js` is ignored.
    expect(await filesOf(`${first.commit}^{tree}`)).toHaveLength(5);

    await write('a.txt', 'two');
    await rm(join(project, 'gone.txt'));
    await write('.gitignore', 'dist\nlink\n');
    // Both calls start at once, but the queue runs them one after the other for the same
    // repository. The third checkpoint therefore builds on the second, and has the same tree
    // because no file changed in between.
    const [second, third] = await Promise.all([checkpoint(), checkpoint()]);
    expect([second.parent, third.parent]).toEqual([first.commit, second.commit]);
    expect(third.tree).toBe(second.tree);
    // `gone.txt` was deleted and `link` is now ignored, so both are dropped although the first
    // checkpoint has them. `\303\244` is git's octal form of the two UTF-8 bytes of “ä”.
    expect(await filesOf(third.commit)).toEqual([
      '.gitignore',
      'a.txt',
      '"\\303\\244/b \\"c\\".txt"',
    ]);
    expect(await inStore('show', `${third.commit}:a.txt`)).toBe('two');
    expect(existsSync(join(project, '.git'))).toBe(false);
  });

  it('never saves secrets or nested repositories', async () => {
    await makeRepository(project);
    // Committing the file shows that a secret is left out even if the project itself tracks it.
    await commitFile(project, '.env', 'PASSWORD=tracked');
    await write('keys/server.pem', 'PRIVATE');
    // The name of this folder isn't valid UTF-8.
    await mkdir(Buffer.from(join(project, 'caf\xe9'), 'latin1'));
    await writeFile(Buffer.from(join(project, 'caf\xe9/.env'), 'latin1'), 'PASSWORD=hidden');
    await mkdir(join(project, 'clone'));
    await makeRepository(join(project, 'clone'));
    await mkdir(join(project, 'begun'));
    // This nested repository has no commit yet, unlike `clone`, and must be recognized all the
    // same.
    await runGit(['init'], join(project, 'begun'));
    await write('begun/x');
    // The second round starts from the index and commit of the first, so it checks that the
    // exclusions also hold when an index is reused.
    for (const round of ['first', 'second']) {
      await write('a.txt', round);
      const { commit, excluded } = await checkpoint();
      expect(excluded.map(({ path, reason }) => `${reason} ${path}`).sort()).toEqual([
        'nested-repository begun',
        'nested-repository clone',
        'sensitive .env',
        'sensitive caf\ufffd/.env',
        'sensitive keys/server.pem',
      ]);
      expect(await filesOf(commit)).toEqual(['a.txt', 'readme.md']);
    }
    // Searches unreachable objects too, so a secret that was stored and then merely left out of
    // the commit would be found.
    expect(await contents()).not.toMatch(/PASSWORD|PRIVATE/);
  });

  it('saves source files with suspicious names, but no files with secrets', async () => {
    await write('src/tokens/colors.ts');
    await write('src/styles/tokens.json', 'committed');
    await write('config/secrets.json', 'PASSWORD');
    const source = 'src/tokens/colors.ts';
    expect(await filesOf((await checkpoint()).commit)).toEqual([source]);
    await makeRepository(project);
    await write('tokens/session.json', 'PASSWORD');
    // Once the project is a repository, `tokens.json` is saved, including a later change to it.
    // `config/secrets.json` and the newly added `tokens/session.json` still stay out.
    for (const round of ['committed', 'changed since']) {
      await write('src/styles/tokens.json', round);
      const { commit } = await checkpoint();
      expect(await filesOf(commit)).toEqual(['readme.md', 'src/styles/tokens.json', source]);
      expect(await inStore('show', `${commit}:src/styles/tokens.json`)).toBe(round);
    }
    expect(await contents()).not.toContain('PASSWORD');
  });

  it('removes a secret that appeared while the files were being staged', async () => {
    await write('a.txt');
    const late: CheckpointGit = async (args, ...rest) => {
      // Creates the secret immediately before `git add` runs, when any check made earlier has
      // already missed it.
      if (args.includes('add')) {
        await write('.env', 'PASSWORD=late');
      }
      return runGitForCheckpoint(args, ...rest);
    };
    const { commit, excluded } = await checkpoint(late);
    expect(excluded).toEqual([{ path: '.env', reason: 'sensitive' }]);
    expect(await filesOf(commit)).toEqual(['a.txt']);
    expect(await contents()).not.toContain('PASSWORD');
  });

  it("applies the ignore rules of the project, but not the user's global ones", async () => {
    await makeRepository(project);
    // Git expands `~` with `HOME`, which is stubbed below. If this global rule applied, `a.txt`
    // would be missing from the checkpoint.
    await writeFile(join(folder, 'global'), '[core]\n\texcludesFile = ~/ignored\n');
    await writeFile(join(folder, 'ignored'), '*.txt\n');
    vi.stubEnv('HOME', folder);
    vi.stubEnv('GIT_CONFIG_GLOBAL', join(folder, 'global'));
    vi.stubEnv('GIT_DIR', join(folder, 'elsewhere'));
    onTestFinished(() => void vi.unstubAllEnvs());
    await write('.git/info/exclude', 'excluded\n');
    await write('rules', 'by-rules\n');
    // `GIT_DIR` takes precedence over the repository in the working directory, so it is unset for
    // the test's own git commands and set again for the checkpoint, which must not be misled by
    // it.
    vi.stubEnv('GIT_DIR', undefined);
    await commitFile(project, 'tracked.log', 'log');
    await runGit(['config', 'core.excludesFile', 'rules'], project);
    vi.stubEnv('GIT_DIR', join(folder, 'elsewhere'));
    await write('.gitignore', '*.log\n');
    // Each ignored name is matched by a different source: `excluded` by `info/exclude`, `by-rules`
    // by the configured excludes file, and `b.log` by `.gitignore`. `tracked.log` also matches
    // `*.log`, but is saved because the project tracks it.
    for (const name of ['a.txt', 'excluded', 'by-rules', 'b.log']) await write(name);
    const { commit } = await checkpoint();
    vi.stubEnv('GIT_DIR', undefined);
    expect(await filesOf(commit)).toEqual([
      '.gitignore',
      'a.txt',
      'readme.md',
      'rules',
      'tracked.log',
    ]);

    // Git can no longer tell from the project's index that `tracked.log` is tracked, yet its new
    // content must be saved despite the ignore rule.
    await write('.git/index', 'broken');
    await write('tracked.log', 'longer log');
    const { commit: next } = await checkpoint();
    expect(await filesOf(next)).toEqual(await filesOf(commit));
    expect(await inStore('show', `${next}:tracked.log`)).toBe('longer log');
  });

  it('saves the original contents of files that a git filter would replace', async () => {
    // Defines a clean filter through the environment that would store “pointer” instead of the
    // file. The repository's `info/attributes` file outranks the project's `.gitattributes` and
    // switches filters off.
    vi.stubEnv('GIT_CONFIG_COUNT', '1');
    vi.stubEnv('GIT_CONFIG_KEY_0', 'filter.large.clean');
    vi.stubEnv('GIT_CONFIG_VALUE_0', 'echo pointer');
    onTestFinished(() => void vi.unstubAllEnvs());
    await write('.gitattributes', '* filter=large\n');
    await write('film', 'moving pictures');
    const { commit } = await checkpoint();
    expect(await inStore('show', `${commit}:film`)).toBe('moving pictures');
  });

  it('stores photos without delta compression', async () => {
    // The two photos differ only in their last characters, which would make one an ideal delta of
    // the other. The uppercase extension checks that the attribute patterns match both cases.
    const photo = randomBytes(9000).toString('base64');
    for (const name of ['1.JPG', '2.JPG']) await write(name, photo + name);
    await checkpoint();
    await inStore('repack', '-adq');
    const packs = join(store, 'objects/pack');
    const index = (await readdir(packs)).find((name) => name.endsWith('.idx')) ?? '';
    // `verify-pack -v` prints a “chain length” line only if the pack contains deltas.
    expect(await inStore('verify-pack', '-v', join(packs, index))).not.toContain('chain length');
  });

  it('compresses texts, but not photos', async () => {
    const text = 'long '.repeat(10_000);
    const sizeOf = async (name: string) => {
      await write(name, text + name);
      const { commit } = await checkpoint();
      const id = await inStore('rev-parse', `${commit}:${name}`);
      // A loose object lies in a folder named after the first two digits of its id, so this is its
      // size on disk. The text has 50,000 characters: the photo must take up more than that, the
      // text file less than 5,000 bytes.
      return (await stat(join(store, 'objects', id.slice(0, 2), id.slice(2)))).size;
    };
    expect(await sizeOf('1.JPG')).toBeGreaterThan(text.length);
    expect(await sizeOf('a.txt')).toBeLessThan(text.length / 10);
  });

  it('keeps a separate history for each chat', async () => {
    await write('a.txt', 'project');
    const { commit } = await checkpoint();
    const [ref, worktree] = ['refs/vostrel/chats/c', join(folder, 'worktree')];
    await mkdir(worktree);
    await writeFile(join(worktree, 'a.txt'), 'chat');
    const saveChat = () =>
      createCheckpoint({ ...request(), projectPath: worktree, ref }).then(({ parent }) => parent);
    // A chat's first checkpoint has no parent, even though the project folder already has a
    // history in the same repository.
    expect(await saveChat()).toBeNull();
    expect(await saveChat()).not.toBeNull();
    expect(await inStore('show', `${ref}:a.txt`)).toBe('chat');
    expect((await checkpoint()).parent).toBe(commit);
  });

  it('keeps the last saved state of unreadable files, and lists them', async () => {
    for (const name of ['data/a', 'key.txt', 'b.txt']) await write(name, 'old');
    const unread = [join(project, 'data'), join(project, 'key.txt')];
    // Restores access at the end, because an ordinary user can't list or empty a folder with mode
    // 0.
    onTestFinished(async () => {
      for (const path of unread) await chmod(path, 0o700);
    });
    const git = await asOrdinaryUser();
    for (const [place, round] of ['first', 'second', 'without its index'].entries()) {
      await checkpoint(git);
      await write('b.txt', round);
      // Changes the file's modification time. Otherwise, git would consider the file unchanged and not read it again.
      await utimes(join(project, 'key.txt'), 1e9 + place, 1e9 + place);
      for (const path of unread) await chmod(path, 0);
      // Without the previous index, stageFromLast has to fill a new one from the last checkpoint
      // with `read-tree`. Otherwise the unreadable files would have no saved version to keep.
      if (round === 'without its index') await rm(join(store, 'index'));
      const { commit, excluded } = await checkpoint(git);
      expect(excluded).toEqual([
        { path: 'data', reason: 'unreadable' },
        { path: 'key.txt', reason: 'unreadable' },
      ]);
      expect(await filesOf(commit)).toEqual(['b.txt', 'data/a', 'key.txt']);
      expect(await inStore('show', `${commit}:b.txt`)).toBe(round);
      // Lets the second round's opening checkpoint read the files again. In the third round they
      // are unreadable from the start.
      if (round === 'first') for (const path of unread) await chmod(path, 0o700);
    }
  });

  it('reports an unfinished merge', async () => {
    await makeRepository(project);
    await runGit(['switch', '-qc', 'other'], project);
    await commitFile(project, 'readme.md', 'theirs');
    await runGit(['switch', '-q', 'main'], project);
    await commitFile(project, 'readme.md', 'ours');
    // The merge exits with an error because both branches changed `readme.md`, and that conflict
    // is what the test needs.
    await runGit(['merge', 'other'], project).catch(() => {});
    expect((await checkpoint()).conflicted).toBe(true);
  });
});

describe('createCheckpoint after a problem', () => {
  it('keeps the previous checkpoint if it fails, and succeeds the next time', async () => {
    await write('a.txt');
    const { commit } = await checkpoint();
    await write('b.txt', 'new content');
    // Runs the real command before reporting a failure, so the new content has already reached the
    // repository. Every `add` fails, including the one in the second attempt that stageFromLast
    // makes without the old index.
    const isFull: CheckpointGit = async (args, ...rest) => {
      const result = await runGitForCheckpoint(args, ...rest);
      const stderr = 'error: unable to write file: No space left on device';
      return args.includes('add') ? { ...result, code: 1, stderr } : result;
    };
    await expect(checkpoint(isFull)).rejects.toThrow('No space left on device');
    expect(await inStore('rev-parse', 'refs/vostrel/checkpoints')).toBe(commit);
    // The content is gone because createCheckpoint prunes the repository when it fails after
    // staging has begun.
    expect(await contents()).not.toContain('new content');
    expect((await checkpoint()).parent).toBe(commit);
    expect((await readdir(store)).filter((name) => name.startsWith('vostrel'))).toEqual([]);
  });

  it('starts a new history if a power cut has damaged the repository', async () => {
    await write('a.txt');
    await checkpoint();
    const blob = await inStore('rev-parse', 'refs/vostrel/checkpoints:a.txt');
    // Empties the stored object of `a.txt`, which is the kind of damage ensureCheckpointRepository
    // looks for.
    await truncate(join(store, 'objects', blob.slice(0, 2), blob.slice(2)));
    // The application checks each repository path for damage only once, so the test moves the repository to a new path.
    const found = join(folder, 'accounts/a/checkpoints/found.git');
    await rename(store, found);
    store = found;
    await ensureCheckpointRepository(store);
    await checkpoint();
    // Reading the file back shows that its object was written anew, since the same content had
    // been emptied above.
    expect(await inStore('show', 'refs/vostrel/checkpoints:a.txt')).toBe('a.txt');
  });

  it("throws if git refuses to read the project's repository", async () => {
    await makeRepository(project);
    // Git can't open a repository with this format version. The error must surface instead of the
    // project being saved as if it had no repository.
    await runGit(['config', 'core.repositoryFormatVersion', '99'], project);
    await expect(checkpoint()).rejects.toThrow('Expected git repo version');
  });

  // Each row gives the lock file's text, its age in minutes and whether the checkpoint may replace
  // it. A lock from this computer depends on whether its process is running, one from another
  // computer on its age (0 is refused, 31 accepted), and unrecognizable text is refused even after
  // 31 minutes.
  it.each([
    ['of a process that was ended', `999999999 now x ${hostname()}\n`, 0, true],
    ["of another computer's process", '999999999 now x elsewhere\n', 0, false],
    ["of another computer's process long ago", '999999999 now x elsewhere\n', 31, true],
    ['of a running process', `${process.pid} now x ${hostname()}\n`, 0, false],
    ['that nobody can read', 'x\n', 31, false],
  ])(
    'replaces a lock only if it was certainly abandoned: a lock %s',
    async (_name, token, ageInMinutes, isTaken) => {
      await write('a.txt');
      const lock = join(store, 'vostrel-checkpoint.lock');
      await writeFile(lock, token);
      // `utimes` expects seconds, so an age of 31 minutes sets the time 1,860 seconds back.
      const then = Date.now() / 1000 - ageInMinutes * 60;
      await utimes(lock, then, then);
      // Files that an interrupted checkpoint can leave behind.
      await mkdir(join(store, 'vostrel-checkpoint-x'));
      await mkdir(join(store, 'refs/vostrel'), { recursive: true });
      // Git refuses to update a ref while its `.lock` file exists, so a checkpoint that takes over
      // the lock succeeds only if removeLeftovers deletes this file first.
      await writeFile(join(store, 'refs/vostrel/checkpoints.lock'), '');
      if (isTaken) await expect(checkpoint()).resolves.toMatchObject({ parent: null });
      else await expect(checkpoint()).rejects.toThrow('Another checkpoint is already running');
    },
  );

  // The first case is a folder made 10 seconds ago. The second lies an hour in the future, as can
  // happen when the clock is set back, so its computed age is negative.
  it.each([-10, 3600])(
    'deletes a lock folder that an ended process has left behind (timestamp of the lock folder: %d seconds from now)',
    async (seconds) => {
      const guard = join(store, 'vostrel-checkpoint.lock.transition');
      await mkdir(guard);
      const then = Date.now() / 1000 + seconds;
      await utimes(guard, then, then);
      await expect(checkpoint()).resolves.toMatchObject({ parent: null });
    },
  );
});
