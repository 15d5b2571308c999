/*
 * Kills a program with SIGKILL while its commit is held up in a pre-commit hook, then checks which
 * files restoreStagedFilesAfterCrash stages. The hook and the test signal each other through two
 * files in `.git`: `waits` says that the hook has begun, and `ends` lets it finish. Restoring is
 * requested through the worktree `chat`, although the notes belong to the main checkout. The
 * second round needs the index that the first one leaves.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { build } from 'esbuild';
import { expect, it, onTestFinished, vi } from 'vitest';
import { removeFolderWithRetries } from '../remove-folder-fixture';
import { restoreStagedFilesAfterCrash } from './restage-files';
import { runGit } from './run-git-fixture';

const COMMIT = `
  import { runGit, commitWithoutNewEnvFiles } from './index';
  const folder = process.cwd();
  commitWithoutNewEnvFiles(folder, () => runGit(['commit', '-qm', 'Page'], folder));`;
const HOOK = '#!/bin/sh\ntouch .git/waits; while [ ! -e .git/ends ]; do sleep 0.1; done\n';

it('if a commit is interrupted, the files that were temporarily unstaged for it are staged again', async () => {
  const home = await mkdtemp(join(tmpdir(), 'staged-again-'));
  onTestFinished(() => removeFolderWithRetries(home));
  const [folder, chat, program] = [
    join(home, 'shop'),
    join(home, 'chat'),
    join(home, 'commit.mjs'),
  ];
  const git = (...args: string[]) => runGit(args, folder);
  const write = (name: string, text: string) => writeFile(join(folder, name), text);
  await runGit(['init', '-q', folder], home);
  await git('config', 'user.name', 'Ada');
  await git('config', 'user.email', 'ada@example.com');
  // A worktree needs a commit to check out. This one must come before the hook is installed, or it
  // would wait for `ends`.
  await git('commit', '-qm', 'Begin', '--allow-empty');
  await git('worktree', 'add', '-q', chat);
  await writeFile(join(folder, '.git/hooks/pre-commit'), HOOK, { mode: 0o755 });
  await build({
    stdin: { contents: COMMIT, resolveDir: import.meta.dirname },
    outfile: program,
    bundle: true,
    platform: 'node',
    format: 'esm',
  });
  const commitAndKill = async (page: string) => {
    // With files left from the first round, the second would kill the child too early, and the
    // hook would not wait.
    for (const name of ['waits', 'ends']) await rm(join(folder, '.git', name), { force: true });
    await write(page, '');
    await git('add', page);
    const child = spawn(process.execPath, [program], { cwd: folder, stdio: 'inherit' });
    await vi.waitFor(() => expect(existsSync(join(folder, '.git/waits'))).toBe(true), 20_000);
    const ended = once(child, 'exit');
    // Only the Node process dies, without running any `finally` block. Its git child goes on
    // waiting in the hook.
    child.kill('SIGKILL');
    await ended;
    // The commit is still running, so this must stage nothing. Otherwise the commit would include
    // the env files, which the last check here would notice.
    await restoreStagedFilesAfterCrash(chat);
    await write('.git/ends', '');
    await vi.waitFor(async () => expect(await git('ls-tree', 'HEAD', page)).toBeTruthy(), 20_000);
    expect(await git('show', '--name-only', '--format=')).toBe(page);
  };

  for (const name of ['.env', '.env.newer', '.env.removed']) {
    await write(name, 'staged');
    await git('add', name);
    await write(name, 'newer');
  }
  await commitAndKill('page.html');
  await git('add', '--force', '.env.removed');
  await git('commit', '-qm', 'By mistake');
  await git('rm', '-q', '--cached', '.env.removed');
  await git('commit', '-qm', 'Removed');
  await git('add', '--force', '.env.newer');
  const staged = async () =>
    (await git('ls-files', '.env*'))
      .split('\n')
      .filter(Boolean)
      .map((name) => git('show', `:${name}`));
  // `.env` comes back from the note, `.env.newer` keeps the text added after the crash, and
  // `.env.removed` stays away because it was committed in between. Retries, because git may still
  // be exiting after its commit has become visible.
  await vi.waitFor(async () => {
    await restoreStagedFilesAfterCrash(chat);
    expect(await Promise.all(await staged())).toEqual(['staged', 'newer']);
  });

  await commitAndKill('other.html');
  // The time that git records for the `git reset` must be later than that of the file that lists the temporarily
  // unstaged files. Git records only whole seconds, so the time is set to one or two seconds from now.
  const later = `${Math.ceil(Date.now() / 1000) + 1} +0000`;
  await runGit(['reset', '-q'], folder, { env: { ...process.env, GIT_COMMITTER_DATE: later } });
  await restoreStagedFilesAfterCrash(chat);
  expect(await staged()).toEqual([]);
}, 60_000);
