import { open, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { refuse } from './handoff-error';
import { commonGitFolder, type HandoffWorkspace } from './workspace';

/** Keeps every other move away from the repository and all its worktrees; whoever comes second fails. */
export async function exclusive<Result>(
  workspace: HandoffWorkspace,
  operation: () => Promise<Result>,
): Promise<Result> {
  const path = join(await commonGitFolder(workspace), 'vostrel-handoff.lock');
  const lock = await open(path, 'wx', 0o600).catch((error: NodeJS.ErrnoException) => {
    if (error.code !== 'EEXIST') throw error;
    return refuse(
      'Another handoff is using this repository. Wait for it to finish. If it was interrupted, remove .git/vostrel-handoff.lock only after confirming no handoff is running.',
    );
  });
  try {
    return await operation();
  } finally {
    await lock.close();
    await rm(path, { force: true });
  }
}
