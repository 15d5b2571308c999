/*
 * Tests the git helpers mostly against the real git, in a temporary folder that is created before
 * each test and removed after it. The local `git` helper runs commands in that folder, and
 * `commit` builds on it. Where a test needs a git that is old, hangs, floods its output or gets
 * killed, it writes a small shell script and passes its path as `gitPath`. Tests that change
 * environment variables restore them through onTestFinished, because all tests here share one
 * process.
 */
import { execFile } from 'node:child_process';
import { existsSync } from 'node:fs';
import { chmod, mkdir, mkdtemp, realpath, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { prepareDesktopToolPath, resolveGitBinaryPath } from './git-environment';
import { installGitWrapper } from './git-start-script-fixture';
import {
  assertNoGitOperationInProgress,
  ensureProjectGitRepository,
  GIT_IS_MISSING,
  hasGitCommandSucceeded,
  hasImportableGitRepository,
  initializeGitRepository,
  readCurrentBranch,
  runCommand,
  runGit,
  runGitCommand,
  runWithoutGitHooks,
  withProjectGitLock,
} from './index';
import { runGit as runPatientGit } from './run-git-fixture';

let folder: string;

beforeEach(async () => {
  // The temporary folder can itself be reached through a symbolic link, as on macOS. Resolving it
  // first keeps the paths here equal to those that git reports.
  folder = await realpath(await mkdtemp(join(tmpdir(), 'git-')));
});
afterEach(() => rm(folder, { recursive: true, force: true }));

const git = (...args: string[]) => runPatientGit(args, folder);

/** Makes git use German with the given translations, which are written in gettext's binary format. */
async function useGerman(translations: Record<string, string>): Promise<void> {
  const header = 'Content-Type: text/plain; charset=UTF-8\n';
  // Gettext finds a text by binary search, so the original texts must be in sorted order.
  const entries = Object.entries({ '': header, ...translations }).sort();
  // Seven numbers of four bytes each: the three that start the file and the four in `tables`.
  const HEADER_BYTES = 28;
  const tableBytes = entries.length * 8;
  // The texts follow the header and two tables, which hold a length and an offset of four bytes
  // each per entry. With one translation there are two entries, so a table takes 16 bytes and the
  // first text lies at 28 + 2 * 16 = 60.
  let place = HEADER_BYTES + 2 * tableBytes;
  // All originals come before all translations, in the same order, so that `places` forms the two
  // tables one after the other.
  const texts = [...entries.map(([text]) => text), ...entries.map(([, text]) => text)];
  const places = texts.flatMap((text) => {
    const found = [Buffer.byteLength(text), place];
    // Each text ends with a NUL byte, which the recorded length leaves out but the next offset
    // must skip.
    place += Buffer.byteLength(text) + 1;
    return found;
  });
  const tables = [HEADER_BYTES, HEADER_BYTES + tableBytes, 0, 0];
  // Written in the byte order of this machine. Readers of the format recognize the order from the
  // first number.
  const numbers = Uint32Array.from([0x950412de, 0, entries.length, ...tables, ...places]);
  const target = join(folder, 'locale/de/LC_MESSAGES');
  await mkdir(target, { recursive: true });
  await writeFile(join(target, 'git.mo'), [Buffer.from(numbers.buffer), `${texts.join('\0')}\0`]);
  vi.stubEnv('GIT_TEXTDOMAINDIR', join(folder, 'locale'));
  vi.stubEnv('LANGUAGE', 'de');
  vi.stubEnv('LC_ALL', 'C.UTF-8');
  onTestFinished(() => void vi.unstubAllEnvs());
}

async function commit(name: string, text: string): Promise<void> {
  await writeFile(join(folder, name), text);
  await git('add', '.');
  // The identity is passed along so that commits also work on a computer where git has none
  // configured. The file's name doubles as the commit message.
  await git('-c', 'user.name=A', '-c', 'user.email=a@b', 'commit', '-qm', name);
}

it('runGit reports that git is not installed if its executable was deleted', async () => {
  // The wrapper itself exists and starts, so the missing program shows only once the wrapper tries
  // to run it.
  const gitPath = await installGitWrapper(folder, join(folder, 'removed'));
  await expect(runGit(['init'], folder, { gitPath })).rejects.toThrow(GIT_IS_MISSING);
});

describe('the environment of git', () => {
  const logger = { info: vi.fn(), warn: vi.fn() };
  // `existing` lists the files that are present and `able` those that pass the second check. They
  // are the same unless a case says otherwise, as the one with /old/git does: that file exists but
  // is passed over for /b/git from PATH.
  const choose = (env: Record<string, string>, existing: string[], able = existing) =>
    resolveGitBinaryPath(
      env,
      '/app',
      '/app/resources',
      (path) => existing.includes(path),
      (path) => able.includes(path),
      logger,
    );

  // The calls of `choose` run while the tests are being collected, so an error in one of them
  // would break the whole group and not a single case.
  it.each<[string, ReturnType<typeof choose>, string]>([
    [
      "the user's own choice",
      choose({ VOSTREL_GIT_BIN: ' /mine/git ' }, ['/mine/git', '/usr/local/bin/git']),
      '/mine/git',
    ],
    [
      'not a choice that lacks something',
      choose({ VOSTREL_GIT_BIN: '/old/git', PATH: '/b' }, ['/old/git', '/b/git'], ['/b/git']),
      '/b/git',
    ],
    [
      'not a relative one',
      choose({ VOSTREL_GIT_BIN: 'git' }, ['git', '/usr/local/bin/git']),
      '/usr/local/bin/git',
    ],
    [
      "ours before the system's",
      choose({ PATH: '/usr/bin:/bin' }, ['/usr/bin/git', '/app/dist/release/git/bin/git']),
      '/app/dist/release/git/bin/git',
    ],
    [
      'the packaged one first',
      choose({}, ['/app/resources/git/bin/git', '/app/dist/release/git/bin/git']),
      '/app/resources/git/bin/git',
    ],
    ['at last whatever the path has', choose({ PATH: '/usr/bin' }, ['/usr/bin/git']), 'git'],
  ])(
    'uses the preferred git executable that exists and is recent enough: %s',
    (_name, chosen, expected) => {
      expect(chosen).toBe(expected);
    },
  );

  it("includes the folders of the user's tools in PATH, each folder once", () => {
    // Contains an empty entry, a repeated /x and a tool folder in last place. The tool folder must
    // move to the front, and /usr/bin must directly follow the single /x that is left.
    const env = { PATH: '/x::/usr/bin:/x:/home/me/.cargo/bin' };
    prepareDesktopToolPath(env, '/home/me', 'linux');
    const path = env.PATH.split(':');
    expect(path.slice(0, 2)).toEqual(['/home/me/.local/bin', '/home/me/.cargo/bin']);
    expect(path.slice(5, 8)).toEqual(['/x', '/usr/bin', '/usr/local/bin']);
    expect(new Set(path).size).toBe(path.length);
  });
});

describe('the git wrapper', () => {
  async function install(): Promise<string> {
    const { stdout } = await promisify(execFile)('sh', ['-c', 'command -v git']);
    const old = join(folder, 'old-git');
    // Plays a git that doesn't know --orphan: it exits with 129 when it gets that option, and its
    // help for `add` doesn't mention it. Everything else goes to the real git. The spaces around
    // $* let the patterns match whole words, even at either end.
    await writeFile(
      old,
      `#!/bin/sh
case " $* " in *" add -h "*) echo usage; exit 129;; *" --orphan "*) exit 129;; esac
exec ${stdout.trim()} "$@"
`,
    );
    await chmod(old, 0o755);
    return installGitWrapper(folder, old);
  }

  it('creates a worktree in a repository without a commit, even with an old git', async () => {
    const gitPath = await install();
    // The space and the quotes show whether the wrapper keeps such a path in one piece.
    const project = join(folder, 'a "project"');
    await mkdir(project);
    const ours = (...args: string[]) => runPatientGit(args, project, { gitPath });
    await ours('init', '-q', '-b', 'main');
    await expect(ours('worktree', 'add', '-h')).rejects.toThrow();
    // Asking for help ends with a failure code, for which runGit throws. runCommand returns the
    // output all the same, and there the wrapper must have added the option that the old git
    // leaves out.
    const usage = await runCommand(gitPath, ['worktree', 'add', '-h'], project);
    expect(usage.stdout).toContain('--orphan');

    await ours('worktree', 'add', '--orphan', '-b', 'vostrel/new', '../branch of it');
    const worktree = join(folder, 'branch of it');
    await writeFile(join(worktree, 'a.txt'), 'a');
    expect(await runGit(['status', '--porcelain', '--branch'], worktree, { gitPath })).toBe(
      '## No commits yet on vostrel/new\n?? a.txt',
    );
    // The wrapper has to follow several -C options, of which the last is an absolute path and
    // therefore decides. Without -b, the branch gets the name of the new folder.
    await ours('-C', '..', '-C', project, 'worktree', 'add', '--orphan', '../other');
    expect(await runGit(['symbolic-ref', 'HEAD'], join(folder, 'other'))).toBe('refs/heads/other');
    // Git allows no two dots in a row in a branch name, and the error has to name the rejected
    // one.
    await expect(ours('worktree', 'add', '--orphan', '-b', 'a..b', '../c')).rejects.toThrow('a..b');
  });
});

describe('git commands', () => {
  it('return an exit code and the reason for a failure instead of throwing an error', async () => {
    expect(await runCommand('no-such-program', [], folder)).toMatchObject({
      code: 1,
      spawnError: 'ENOENT',
    });
    expect(await runCommand('cat', [], folder, { stdin: 'in' })).toEqual({
      code: 0,
      stdout: 'in',
      stderr: '',
    });
    const options = { timeoutMs: 50, includeErrorMessage: true };
    expect(await runCommand('sleep', ['9'], folder, options)).toMatchObject({
      code: 1,
      errorMessage: 'sleep took too long and was stopped.',
    });
  });

  it('use exactly the environment that the caller passes', async () => {
    vi.stubEnv('GIT_DIR', '/elsewhere');
    onTestFinished(() => void vi.unstubAllEnvs());
    // Only the copy lacks GIT_DIR, while process.env still has it. If the command mixed in the
    // environment of this process, /elsewhere would show up in the output.
    const { GIT_DIR: _left, ...env } = process.env;
    // Git runs an alias that begins with an exclamation mark as a shell command, so this prints
    // the environment that git hands on to other programs.
    const alias = ['-c', 'alias.show-env=!env', 'show-env'];
    const { stdout } = await runGitCommand(alias, folder, { env });
    expect(stdout).not.toContain('/elsewhere');
  });

  it("print messages in English, but keep the user's character encoding for hooks", async () => {
    await useGerman({ 'not a git repository: %s': 'kein Git-Repository: %s' });
    // A `.git` file that points nowhere makes git fail with exactly the message that is translated
    // above. If the German text were in use, it would begin with "kein Git-Repository".
    await writeFile(join(folder, '.git'), 'gitdir: /nowhere');
    const words = 'fatal: not a git repository: /nowhere';
    await expect(git('status')).rejects.toThrow(words);
    expect((await runGitCommand(['status'], folder)).stderr.trim()).toBe(words);
    await rm(join(folder, '.git'));
    // Where there is no `locale` program, the value of LC_ALL has to show the encoding.
    const alias = ['-c', 'alias.encoding=!locale charmap || echo "$LC_ALL"', 'encoding'];
    expect((await runGitCommand(alias, folder)).stdout).toMatch(/UTF-8/);
  });

  it('print no colors, even if the user has configured git to always use them', async () => {
    await git('init');
    // With this value git colors its output even if it doesn't go to a terminal, and the file name
    // would come back wrapped in escape codes.
    await git('config', 'color.ui', 'always');
    await writeFile(join(folder, 'a.txt'), 'here');
    await git('add', '.');
    expect(await git('grep', '--name-only', 'here')).toBe('a.txt');
  });

  it('write and read commit messages correctly, even if the user has configured another encoding', async () => {
    await git('init');
    const latin = 'ISO-8859-1';
    await git('config', 'i18n.commitEncoding', latin);
    await git('config', 'i18n.logOutputEncoding', latin);
    await commit('Grüße', '');
    // These bytes are not valid UTF-8. The commit below names their encoding in its own options,
    // which must win over what the helper sets, or the second message would be garbled.
    await writeFile(join(folder, 'message'), 'Grüße', 'latin1');
    const byUser = [
      '-c',
      'user.name=A',
      '-c',
      'user.email=a@b',
      '-c',
      `i18n.commitEncoding=${latin}`,
    ];
    await git(...byUser, 'commit', '-q', '--allow-empty', '-F', 'message');
    expect(await git('log', '--format=%s')).toBe('Grüße\nGrüße');
  });

  it("throw an error with git's message, or with the reason for which git was stopped", async () => {
    await expect(git('rev-parse', 'HEAD')).rejects.toThrow('not a git repository');
    const hanging = join(folder, 'git');
    // Overwriting a file keeps its mode, so the scripts that replace this one below remain
    // executable.
    await writeFile(hanging, '#!/bin/sh\nsleep 60');
    await chmod(hanging, 0o755);
    const hang = (options: object) => runGit(['x'], folder, { gitPath: hanging, ...options });
    await expect(hang({ timeoutMs: 50 })).rejects.toThrow('Git command timed out after 50ms.');
    // The first signal is aborted before git starts, the second while it is running.
    for (const signal of [AbortSignal.abort(), AbortSignal.timeout(50)]) {
      await expect(hang({ signal })).rejects.toThrow('Git command was cancelled.');
    }
    await writeFile(hanging, '#!/bin/sh\nyes');
    await expect(hang({})).rejects.toThrow('too much output');
    await writeFile(hanging, '#!/bin/sh\nkill -9 $$');
    // A killed git has given no answer, so this must throw and not count as "no". The plain exit
    // code 1 below does count as one.
    await expect(hasGitCommandSucceeded(hang({}))).rejects.toThrow(
      'stopped by the system or by another program',
    );
    await writeFile(hanging, '#!/bin/sh\nexit 1');
    expect(await hasGitCommandSucceeded(hang({}))).toBe(false);
  });
});

describe('withProjectGitLock', () => {
  it('runs operations on one folder one after the other, even after a failure or with another path to it', async () => {
    // Lies beside the folder and not in it, so the cleanup after each test would miss it. The test
    // removes it itself.
    const alias = `${folder}-alias`;
    await symlink(folder, alias);
    const steps: string[] = [];
    const step = (name: string, path: string, fails = false) =>
      withProjectGitLock(path, async () => {
        steps.push(`${name} begins`);
        // Gives the other steps time to begin in between, which would show in `steps` if the lock
        // failed.
        await new Promise((resolve) => setTimeout(resolve, 10));
        steps.push(`${name} ends`);
        if (fails) throw new Error(name);
        return name;
      });
    // Starts all three at once, and waits for the others even though the first one fails.
    const results = await Promise.allSettled([
      step('a', folder, true),
      step('b', `${folder}/`),
      step('c', alias),
    ]);
    await rm(alias);
    expect(results.map(({ status }) => status)).toEqual(['rejected', 'fulfilled', 'fulfilled']);
    expect(steps).toEqual(['a', 'b', 'c'].flatMap((name) => [`${name} begins`, `${name} ends`]));
  });

  it('throws an error if the same operation already holds the lock, instead of waiting forever', async () => {
    const inner = () => withProjectGitLock(folder, () => 'inner');
    await expect(withProjectGitLock(folder, inner)).rejects.toThrow('already holds the git lock');
    // The failure above must have released the lock, or this call would not get it.
    await expect(inner()).resolves.toBe('inner');
    const other = join(folder, 'other');
    // Holding the lock of another folder is no obstacle, even if that folder doesn't exist.
    await expect(withProjectGitLock(other, inner)).resolves.toBe('inner');
  });
});

describe('repositories', () => {
  it('are created only in folders without one, and are reported if they are damaged', async () => {
    expect(await hasImportableGitRepository(folder)).toBe(false);
    expect(await ensureProjectGitRepository(folder)).toBe(true);
    expect(await git('symbolic-ref', 'HEAD')).toBe('refs/heads/main');
    expect(await ensureProjectGitRepository(folder)).toBe(false);
    expect(await hasImportableGitRepository(folder)).toBe(true);

    const inner = join(folder, 'inner');
    await mkdir(inner);
    // A folder inside a repository counts as having one, so nothing is created.
    expect(await ensureProjectGitRepository(inner)).toBe(false);
    await writeFile(join(inner, '.git'), 'gitdir: /nowhere');
    await expect(hasImportableGitRepository(inner)).rejects.toThrow('not a git repository');
    await expect(ensureProjectGitRepository(inner)).rejects.toThrow('not a git repository');
    expect(await initializeGitRepository(inner)).toEqual({ code: 0, stdout: '', stderr: '' });
  });

  it('report their current branch and its latest commit without running git', async () => {
    // Commits in `folder`, thus on main, even after the worktree exists. The two branches then
    // point to different commits, so that a mix-up between them would be noticed.
    const commit = () =>
      git('-c', 'user.name=A', '-c', 'user.email=a@b', 'commit', '-q', '--allow-empty', '-m', 'A');
    const beside = join(folder, 'beside');
    await git('init', '--quiet', '--initial-branch=main');
    expect(await readCurrentBranch(folder)).toBeNull();
    await commit();
    await git('worktree', 'add', '--quiet', '-b', 'part/one', beside);
    await commit();
    const expectBoth = async () => {
      for (const [checkout, branch] of [
        [folder, 'main'],
        [beside, 'part/one'],
      ] as const) {
        const commit = await git('rev-parse', branch);
        expect(await readCurrentBranch(checkout)).toEqual({ ref: `refs/heads/${branch}`, commit });
      }
    };
    await expectBoth();
    // Ends like the name of the main branch, so a careless search for "main" in the packed file
    // could find this line instead.
    await git('branch', 'also/main');
    await git('pack-refs', '--all');
    // After packing, this commit writes a new file for main while the packed file still has its
    // old commit, so the newer one must win. The branch part/one is now found only in the packed
    // file.
    await commit();
    await expectBoth();
    await git('checkout', '--quiet', '--detach');
    expect(await readCurrentBranch(folder)).toBeNull();
  });

  it('count as busy while a merge is unfinished', async () => {
    await initializeGitRepository(folder);
    await commit('a', 'one');
    await git('checkout', '-qb', 'other');
    await commit('a', 'two');
    await git('checkout', '-q', 'main');
    // Both branches have changed the same line since their common commit, so the merge below must
    // stop at a conflict.
    await commit('a', 'three');
    await assertNoGitOperationInProgress(folder, 'Finish it.');
    await expect(git('merge', 'other')).rejects.toThrow('Git exited with code 1.');
    await expect(assertNoGitOperationInProgress(folder, 'Finish it.')).rejects.toThrow(
      'Finish it.',
    );
  });
});

describe('a folder from an untrusted source', () => {
  /** Creates a program that prints nothing, and creates the file `trace` when it runs. */
  async function trap(name: string): Promise<{ path: string; trace: string }> {
    // The trace is a file next to the program, so its existence tells whether the program ever
    // ran.
    const [path, trace] = [join(folder, name), join(folder, `${name}-ran`)];
    await mkdir(dirname(path), { recursive: true });
    await writeFile(path, `#!/bin/sh\ntouch '${trace}'\n`, { mode: 0o755 });
    return { path, trace };
  }

  it("can't start programs through git's file system monitor or an embedded bare repository", async () => {
    await git('init', '-q');
    const monitor = await trap('monitor');
    // Git would start the program named here to learn which files have changed, for example during
    // `git status`. Both ways of running git below must prevent that.
    await git('config', 'core.fsmonitor', monitor.path);
    await git('status');
    await runCommand('git', ['status'], folder);
    expect(existsSync(monitor.trace)).toBe(false);

    const inner = join(folder, 'docs');
    await git('init', '-q', '--bare', inner);
    await expect(runGit(['rev-parse', '--git-dir'], inner)).rejects.toThrow('bare repository');
  });

  it("can't run its own hooks during runWithoutGitHooks, even if it sets core.hooksPath", async () => {
    await git('init', '-q', '-b', 'main');
    await commit('a.txt', 'a');
    const hook = await trap('.husky/post-checkout');
    await git('config', 'core.hooksPath', '.husky');
    await runWithoutGitHooks(() => git('switch', '-q', '-c', 'guest'));
    expect(existsSync(hook.trace)).toBe(false);
    // The same hook does run outside runWithoutGitHooks. Without this check, a hook that never
    // works would pass the test as well.
    await git('switch', '-q', 'main');
    expect(existsSync(hook.trace)).toBe(true);
  });
});
