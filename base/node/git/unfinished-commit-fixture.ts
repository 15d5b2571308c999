import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { mkdtemp, rm, utimes, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished, vi } from 'vitest';
import { getIndexLockPath } from './git-folder';

/**
 * Starts a commit that waits for its message, so that the checkout's index is locked. Returns a function that kills
 * git, as a crash of the computer would.
 */
export async function startCommitThatKeepsIndexLocked(
  checkout: string,
  ...gitOptions: string[]
): Promise<() => Promise<void>> {
  const folder = await mkdtemp(join(tmpdir(), 'editor-'));
  const [editor, isOpen] = [join(folder, 'editor'), join(folder, 'is-open')];
  await writeFile(editor, `#!/bin/sh\ntouch '${isOpen}'\nexec sleep 600\n`, { mode: 0o755 });
  const identity = ['-c', 'user.name=A', '-c', 'user.email=a@b'];
  const args = [...gitOptions, ...identity, 'commit', '-a', '--allow-empty'];
  const env = { ...process.env, GIT_EDITOR: editor };
  const child = spawn('git', args, { cwd: checkout, env, detached: true, stdio: 'ignore' });
  const kill = async () => {
    if (child.exitCode !== null || child.signalCode !== null) return;
    const isOver = once(child, 'exit');
    process.kill(-(child.pid as number), 'SIGKILL');
    await isOver;
    await rm(folder, { recursive: true });
  };
  // Ends git even if the test fails.
  onTestFinished(kill);
  await vi.waitUntil(() => existsSync(isOpen));
  return kill;
}

/**
 * Gives the lock file of a killed commit an old modification time. Otherwise, the lock file could seem to belong to a
 * git process that is still running, and wouldn't be deleted.
 */
export const makeIndexLockLookStale = (checkout: string): Promise<void> =>
  utimes(getIndexLockPath(checkout), 1e9, 1e9);
