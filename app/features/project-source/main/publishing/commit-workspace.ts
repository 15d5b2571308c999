import { realpath } from 'node:fs/promises';
import { messageOf } from '../../../../../base/common/message-of';
import {
  assertNoGitOperationInProgress,
  ensureProjectGitRepository,
  resolvedGitPath,
  runGit,
} from '../../../../../base/node/git';
import type { GitPublishState } from '../../contract/publish-state';
import { ensureStarterBaseline } from '../starters/starter-baseline';
import { readStateForCommit } from './publish-state';

/** Functions that create the errors for a checkout that can't be committed as a whole. */
export interface CommitRefusals {
  notRoot(): Error;
  operationInProgress(): Error;
  detached(): Error;
}

/** Makes sure that a checkout can be committed as a whole, and returns its changes. */
export async function readyWorkspaceForCommit(
  root: string,
  refusals: CommitRefusals,
  gitPath = resolvedGitPath,
): Promise<GitPublishState> {
  await ensureStarterBaseline(root);
  await ensureProjectGitRepository(root, gitPath);
  const topLevel = await realpath(
    await runGit(['rev-parse', '--show-toplevel'], root, { gitPath }),
  );
  if (topLevel !== root) throw refusals.notRoot();
  const { message } = refusals.operationInProgress();
  await assertNoGitOperationInProgress(root, message, gitPath).catch((error) => {
    throw messageOf(error) === message ? refusals.operationInProgress() : error;
  });
  const state = await readStateForCommit(root, { gitPath });
  if (state.branch === 'HEAD') throw refusals.detached();
  return state;
}
