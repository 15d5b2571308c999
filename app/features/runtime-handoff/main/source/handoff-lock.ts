import { join } from 'node:path';
import { acquireProcessLock } from '../../../../../base/node/process-lock';
import { commonGitFolder, type HandoffWorkspace } from './workspace';

/**
 * Runs an operation while no other handoff can use the repository and its worktrees. Throws if another one is already
 * using them.
 */
export async function exclusive<Result>(
  workspace: HandoffWorkspace,
  operation: () => Promise<Result>,
): Promise<Result> {
  const release = await acquireProcessLock(
    join(await commonGitFolder(workspace), 'vostrel-handoff.lock'),
    {
      timeoutMs: 0,
      busy: 'Another handoff is using this repository. Wait for it to finish. If it was interrupted, remove .git/vostrel-handoff.lock only after confirming no handoff is running.',
      stuck: 'The handoff lock of this repository could not be released. Restart Vostrel.',
    },
  );
  try {
    return await operation();
  } finally {
    await release();
  }
}
