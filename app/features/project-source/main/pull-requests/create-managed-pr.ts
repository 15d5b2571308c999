import { setTimeout } from 'node:timers/promises';
import type { ProviderRecord } from 'vostrel-sidecar-runtime/repository/provider-answer';
import type { IpcResult } from '../../../../shared/ipc-result';
import type { GitPublishState } from '../../contract/publish-state';
import type { PullRequestInfo } from '../../contract/pull-requests';
import { managedGit } from '../custody/pinned-remote';
import { readGitPublishState } from '../publishing/publish-state';
import type { CreatePullRequest } from '../workspace/observation/pull-requests';
import type { ManagedHostQuestions } from './ask-managed-host';
import type { ManagedCheckout } from './managed-checkout';
import { infoOfManagedPr, isOpenAt, matchesPr } from './managed-pull-request';
import { type CommitWriting, prepareManagedPr } from './prepare-managed-pr';

export interface PullRequestText {
  title: string;
  body: string;
}

export type CreatedPr = IpcResult<{
  pr: PullRequestInfo;
  existing: boolean;
  metadataUpdated: boolean;
  message: string;
}>;

/** Drafts the text, and writes only if the branch is still what the text speaks of. */
export interface PublishWithDraft {
  branch: string;
  /** Where the branch has to be already. */
  remote: string;
  git: (args: readonly string[]) => Promise<string>;
  readCheckout: () => Promise<GitPublishState>;
  draft: () => Promise<PullRequestText>;
  prepareWrite: (text: PullRequestText, head: string) => Promise<() => Promise<CreatedPr>>;
}

/** Who writes the texts that a user has left empty. */
export interface PullRequestWriting extends CommitWriting {
  draftPullRequest(checkout: ManagedCheckout, request: CreatePullRequest): Promise<PullRequestText>;
  publishPrWithDraft(options: PublishWithDraft): Promise<CreatedPr>;
  /** What may be written anew without touching what people wrote. */
  generatedPrTextUpdate(current: PullRequestText, next: PullRequestText): Partial<PullRequestText>;
}

const HEAD_READS = 3;
const HEAD_PAUSE_MS = 500;

const textOf = ({ title, body }: ProviderRecord): PullRequestText => ({
  title: String(title ?? '').trim(),
  body: String(body ?? '').trim(),
});

/** Opens a pull request for the checkout's branch, or refreshes the one that is open. */
export async function createManagedPr(
  host: ManagedHostQuestions,
  request: CreatePullRequest,
  writing: PullRequestWriting,
): Promise<CreatedPr> {
  const { checkout } = host;
  const { repository, root } = checkout;
  const { branch, baseBranch: base, allowCreateAfterClosed } = request;
  const target = { repository, branch, base };
  await prepareManagedPr(checkout, request, writing);

  /** One that was made although the answer was lost counts as made. */
  const create = (text: PullRequestText) =>
    host.ask({ action: 'create', head: branch, base, ...text }).catch(async (error) => {
      const made = await host.find(target).catch(() => null);
      if (made) return made;
      throw error;
    });

  const ours = (pr: unknown): ProviderRecord => {
    if (matchesPr(pr, target) && pr.draft !== true) return pr;
    throw new Error('Forgejo returned a pull request for a different repository or branch.');
  };

  /** The host may take a moment to notice a push. */
  const confirmHead = async (found: ProviderRecord, head: string): Promise<ProviderRecord> => {
    let pr = found;
    const isBehind = () => infoOfManagedPr(pr, repository).headSha !== head;
    for (let read = 0; read < HEAD_READS && isBehind(); read += 1) {
      await setTimeout(HEAD_PAUSE_MS);
      pr = await host.read(Number(pr.number));
    }
    if (isOpenAt(pr, target, head)) return pr;
    throw new Error('Forgejo has not confirmed the normal PR and pushed head.');
  };

  return writing.publishPrWithDraft({
    branch,
    remote: checkout.remote.url,
    git: (args) => managedGit(root, args),
    readCheckout: () => readGitPublishState(root),
    draft: () => writing.draftPullRequest(checkout, request),
    async prepareWrite({ title, body }, head) {
      const text = { title: title.trim(), body: body.trim() };
      const open = await host.find(target);
      if (open) ours(open);
      if (!open && !allowCreateAfterClosed && (await host.find(target, 'closed'))) {
        throw new Error(
          'A previous PR for this branch is closed. Create a new branch or explicitly allow another PR.',
        );
      }
      return async () => {
        const found = open ? await host.read(Number(open.number)) : await create(text);
        let pr = await confirmHead(ours(found), head);
        const change = open ? writing.generatedPrTextUpdate(textOf(pr), text) : {};
        const metadataUpdated = Object.keys(change).length > 0;
        const number = Number(pr.number);
        if (metadataUpdated) {
          const edited = await host.ask({ action: 'edit', number, ...change });
          if (!isOpenAt(edited, target, head)) {
            throw new Error('The updated PR differs from the bound branch.');
          }
          pr = edited;
        }
        return {
          ...{ success: true, pr: infoOfManagedPr(pr, repository), metadataUpdated },
          existing: open !== null,
          message: `${open ? 'Found existing' : 'Created'} PR #${number}.`,
        };
      };
    },
  });
}
