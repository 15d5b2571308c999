import { join } from 'node:path';
import { acquireProcessLock } from '../../../../../base/node/process-lock';
import { type HandoffWorkspace, readCommonGitFolder } from './workspace';

/**
 * Runs an operation while no other handoff can use the repository and its worktrees. Throws if another one is already
 * using them.
 */
export async function exclusive<Result>(
  workspace: HandoffWorkspace,
  operation: () => Promise<Result>,
): Promise<Result> {
  const release = await acquireProcessLock(
    join(await readCommonGitFolder(workspace), 'vostrel-handoff.lock'),
    {
      timeoutMs: 0,
      busyMessage:
        'Another handoff is using this repository. Wait for it to finish. If it was interrupted, remove .git/vostrel-handoff.lock only after confirming no handoff is running.',
      releaseFailedMessage:
        'Vostrel locked this repository to move a chat, but could not unlock it. Restart Vostrel.',
    },
  );
  try {
    return await operation();
  } finally {
    await release();
  }
}
