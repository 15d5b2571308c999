import { realpath } from 'node:fs/promises';
import { getErrorMessage } from '../../../../../base/common/message-of';
import {
  assertNoGitOperationInProgress,
  ensureProjectGitRepository,
  resolvedGitPath,
  runGit,
} from '../../../../../base/node/git';
import type { GitPublishState } from '../../contract/publish-state';
import { ensureStarterBaseline } from '../starters/starter-baseline';
import { readCheckoutStateForCommit } from './publish-state';

/** Functions that create the errors for the different reasons why a checkout can't be committed. */
export interface CommitErrors {
  notRoot(): Error;
  operationInProgress(): Error;
  detached(): Error;
}

/** Checks that all changes of a checkout can be committed, and returns its state. */
export async function assertCommittableAndReadState(
  root: string,
  errors: CommitErrors,
  gitPath = resolvedGitPath,
): Promise<GitPublishState> {
  await ensureStarterBaseline(root);
  await ensureProjectGitRepository(root, gitPath);
  const topLevel = await realpath(
    await runGit(['rev-parse', '--show-toplevel'], root, { gitPath }),
  );
  if (topLevel !== root) throw errors.notRoot();
  // Passes this message to `assertNoGitOperationInProgress`, so that the function's error can be recognized and
  // replaced with the caller's own type of error.
  const { message } = errors.operationInProgress();
  try {
    await assertNoGitOperationInProgress(root, message, gitPath);
  } catch (error) {
    throw getErrorMessage(error) === message ? errors.operationInProgress() : error;
  }
  const state = await readCheckoutStateForCommit(root, { gitPath });
  if (state.branch === 'HEAD') throw errors.detached();
  return state;
}
