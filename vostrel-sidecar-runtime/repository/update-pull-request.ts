import {
  createUntruncatedResult,
  type FetchedPullRequest,
  type RepositoryOperationResult,
} from './pull-request-records';
import type { UpdatedPullRequest, UpdatePullRequest } from './repository-adapter';
import { readStringOrEmpty } from './response-validation';
import { writeAndConfirm } from './write-and-confirm';

interface PullRequestAccess {
  read: () => Promise<FetchedPullRequest>;
  write: (change: Omit<UpdatePullRequest, 'pr_number'>) => Promise<unknown>;
}

/** Changes the title, the body or both, and returns their values as read back from the host. */
export async function updatePullRequestAndConfirm(
  { pr_number, title: requestedTitle, body }: UpdatePullRequest,
  { read, write }: PullRequestAccess,
): Promise<RepositoryOperationResult<UpdatedPullRequest>> {
  // Reads the pull request before changing it. If it can't be read, it isn't changed, because the result of the change
  // couldn't be checked either.
  await read();
  // Vostrel Git removes spaces around a title, so a title with spaces would differ from the one that is read back.
  const title = requestedTitle?.trim();
  const change = { ...(title !== undefined && { title }), ...(body !== undefined && { body }) };
  const pullRequest = await writeAndConfirm({
    write: () => write(change),
    readBack: async () => {
      const { raw } = await read();
      return { title: readStringOrEmpty(raw.title), body: readStringOrEmpty(raw.body) };
    },
    isDone: (current) => {
      const hasNewTitle = title === undefined || current.title === title;
      const hasNewBody = body === undefined || current.body === body;
      return hasNewTitle && hasNewBody;
    },
  });
  return createUntruncatedResult({ pr_number, ...pullRequest });
}
