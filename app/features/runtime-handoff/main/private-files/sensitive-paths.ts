import { isSensitiveProjectPath } from '../../../../../base/common/sensitive-project-path';
import { splitList } from '../../../../../base/node/git';
import { KNOWN_AND_NEW } from '../source/checkout-checks';
import { gitWithPaths, type HandoffWorkspace } from '../source/workspace';
import { preservePrivatePaths } from './private-exclusions';

/** Takes files with secrets out of the next commit; they stay on the disk. */
export async function untrackSensitivePaths(workspace: HandoffWorkspace): Promise<void> {
  const tracked = await workspace.list('ls-files', '--cached', '-z');
  const sensitive = tracked.filter(isSensitiveProjectPath);
  await gitWithPaths(workspace, ['update-index', '--force-remove'], sensitive);
}

/** Leaves the project's secrets to this computer, those that git knew included; false for none. */
export async function leaveOutSensitivePaths(workspace: HandoffWorkspace): Promise<boolean> {
  const paths = new Set(splitList(await workspace.git(KNOWN_AND_NEW)));
  const sensitive = [...paths].filter(isSensitiveProjectPath);
  if (sensitive.length === 0) return false;
  await preservePrivatePaths(workspace, sensitive);
  await untrackSensitivePaths(workspace);
  return true;
}
