import { confirmWrite } from './confirm-write';
import type { NormalizedPullRequest } from './pull-request-records';
import type { CreatedPullRequest, CreatePullRequest } from './repository-adapter';
import { RepositoryFailure, unknownWrite } from './repository-failure';

interface PullRequestCreation {
  /** The open one between these branches; null for none. */
  findOpen: () => Promise<NormalizedPullRequest | null>;
  create: () => Promise<unknown>;
  /** What was answered, as the host has it now. */
  readCreated: (answer: unknown) => Promise<NormalizedPullRequest>;
}

type Found = Pick<CreatedPullRequest, 'disposition'> & { pr: NormalizedPullRequest | null };

/** Two pull requests for the same branches would be one too many, also when an answer is lost. */
export async function createPullRequestOnce(
  { head, base }: CreatePullRequest,
  { findOpen, create, readCreated }: PullRequestCreation,
): Promise<{ created: CreatedPullRequest; pr: NormalizedPullRequest }> {
  const isAsked = (pr: NormalizedPullRequest) => pr.head === head && pr.base === base;
  const open = await findOpen();
  if (open && !isAsked(open)) {
    const message = 'The matching PR has different branches.';
    throw new RepositoryFailure('REMOTE_MISMATCH', message);
  }
  const { pr, disposition }: Found = open
    ? { pr: open, disposition: 'reused' }
    : await confirmWrite<unknown, Found>({
        write: create,
        readBack: async (answer) => {
          const made = answer === undefined ? null : await readCreated(answer).catch(() => null);
          return made
            ? { pr: made, disposition: 'created' }
            : { pr: await findOpen(), disposition: 'reused' };
        },
        isDone: (found) => found.pr !== null && isAsked(found.pr),
      });
  if (!pr) throw unknownWrite();
  const { pr_number, url, head_sha } = pr;
  return { pr, created: { pr_number, url, head, base, head_sha, disposition } };
}
