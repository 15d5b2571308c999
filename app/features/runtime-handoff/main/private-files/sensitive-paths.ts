import {
  isSensitiveProjectPath,
  SENSITIVE_STAGED_PATH_PATTERNS,
} from '../../../../../base/common/sensitive-project-path';
import { splitList } from '../../../../../base/node/git';
import { KNOWN_AND_NEW } from '../source/checkout-checks';
import { refuse } from '../source/handoff-error';
import { gitWithPaths, type HandoffWorkspace } from '../source/workspace';
import { preservePrivatePaths } from './private-exclusions';

const SOURCE_CODE =
  /\.(?:[cm]?[jt]sx?|vue|svelte|astro|html?|css|scss|less|py|rb|php|go|rs|java|kt|swift|dart|cs|cc?|cpp|hh?|hpp|exs?|scala|sql|md|mdx)$/i;

/** Code is none for being kept under "tokens", say: without it the branch would be broken. */
function assertNoSourceCode(sensitive: readonly string[]): void {
  const path = sensitive.find(
    (one) =>
      SOURCE_CODE.test(one) && !SENSITIVE_STAGED_PATH_PATTERNS.some((pattern) => pattern.test(one)),
  );
  if (path === undefined) return;
  refuse(
    `The name of its folder makes ${path} look like a secret, and the move would take it out of Git. Rename the folder before moving this chat. No files were changed.`,
  );
}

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
  assertNoSourceCode(sensitive);
  await preservePrivatePaths(workspace, sensitive);
  await untrackSensitivePaths(workspace);
  return true;
}
