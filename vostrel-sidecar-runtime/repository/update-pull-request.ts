import { confirmWrite } from './confirm-write';
import { textOrNothing } from './provider-answer';
import {
  type RepositoryOperationResult,
  type SeenPullRequest,
  whole,
} from './pull-request-records';
import type { UpdatedPullRequest, UpdatePullRequest } from './repository-adapter';

interface PullRequestUpdate {
  read: () => Promise<SeenPullRequest>;
  write: (change: Omit<UpdatePullRequest, 'pr_number'>) => Promise<unknown>;
}

/** Changes the title, the body or both, and returns their values as read back from the host. */
export async function updateAndConfirm(
  { pr_number, title, body }: UpdatePullRequest,
  { read, write }: PullRequestUpdate,
): Promise<RepositoryOperationResult<UpdatedPullRequest>> {
  await read();
  const change = { ...(title !== undefined && { title }), ...(body !== undefined && { body }) };
  const seen = await confirmWrite({
    write: () => write(change),
    readBack: async () => {
      const { raw } = await read();
      return { title: textOrNothing(raw.title), body: textOrNothing(raw.body) };
    },
    isDone: (now) => now.title === (title ?? now.title) && now.body === (body ?? now.body),
  });
  return whole({ pr_number, ...seen });
}
