/*
 * Offers pull request operations on Vostrel Git by sending action objects through the session that
 * the class gets from its base reader. Input is checked before the first call, and the methods
 * that comment on an existing pull request read it first, so a failed read stops them before
 * anything is written. Writes go through shared helpers that take callbacks: one sends the change,
 * another obtains the state to judge it by. Merging is handed to a separate function, which
 * receives the session and a callback for reading the pull request. Drafts are refused outright.
 */
import { createOrReusePullRequest } from '../create-pull-request';
import {
  assertCommentContainsReviewFindings,
  assertCommentMayBeReplaced,
} from '../findings-comment';
import {
  createUntruncatedResult,
  type NormalizedComment,
  type NormalizedPullRequest,
  normalizeRestComment,
  type RepositoryOperationResult,
} from '../pull-request-records';
import type {
  CreatedPullRequest,
  CreatePullRequest,
  MergedPullRequest,
  RepositoryAdapter,
  UpdatedPullRequest,
  UpdatePullRequest,
} from '../repository-adapter';
import { RepositoryFailure, unknownWrite } from '../repository-failure';
import { readStringOrEmpty, record } from '../response-validation';
import { updatePullRequestAndConfirm } from '../update-pull-request';
import { validateProductInput } from '../validate-pull-request-input';
import { writeAndConfirm } from '../write-and-confirm';
import { mergePullRequestOnVostrelGit } from './merge';
import { ManagedRepositoryReader } from './reader';

const createUnsupportedDraftFailure = () =>
  new RepositoryFailure('NOT_SUPPORTED', 'Managed drafts are not implemented.');

/** Reads and changes the pull requests of one repository on Vostrel Git. */
export class ForgeRepositoryAdapter extends ManagedRepositoryReader implements RepositoryAdapter {
  async createPullRequest({
    draft,
    ...input
  }: CreatePullRequest): Promise<RepositoryOperationResult<CreatedPullRequest>> {
    // Comes before validation and any call, so a draft request leaves nothing behind. Since
    // `draft` is split off in the parameter list, the `create` action below never carries that
    // key.
    if (draft) throw createUnsupportedDraftFailure();
    validateProductInput(input);
    const { head, base } = input;
    const { created } = await createOrReusePullRequest(input, {
      findOpen: () => this.findOpen(head, base),
      create: () => this.session.call({ action: 'create', ...input }),
      // The creation response supplies just the pull request number. The summary comes from a new
      // read of that number, so it reflects what the host now stores and not what it echoed.
      readPullRequestFromResponse: async (response) =>
        (await this.readPullRequest(this.parsePullRequest(response).summary.pr_number)).summary,
    });
    return createUntruncatedResult(created);
  }

  /**
   * Rejects for `draft: false` as well as `draft: true`, without contacting the host.
   */
  async setPullRequestDraft(_input: { pr_number: number; draft: boolean }): Promise<never> {
    throw createUnsupportedDraftFailure();
  }

  async updatePullRequest(
    input: UpdatePullRequest,
  ): Promise<RepositoryOperationResult<UpdatedPullRequest>> {
    validateProductInput(input);
    const { pr_number: number } = input;
    return updatePullRequestAndConfirm(input, {
      read: () => this.readPullRequest(number),
      write: (change) => this.session.call({ action: 'edit', number, ...change }),
    });
  }

  async commentPullRequest(input: {
    pr_number: number;
    body: string;
  }): Promise<RepositoryOperationResult<{ pr_number: number; comment: NormalizedComment }>> {
    validateProductInput(input);
    const { pr_number: number, body } = input;
    // The result is dropped on purpose: the read is here so that an error stops the method before
    // a comment is posted.
    await this.readPullRequest(number);
    const comment = await writeAndConfirm({
      write: async () => {
        const response = await this.session.call({ action: 'comments.create', number, body });
        return normalizeRestComment(response, true);
      },
      readBack: async (posted) => {
        // Throws an error if the response was lost. Without the new comment's ID, an existing comment with the same
        // text could be mistaken for the new one.
        if (!posted) throw unknownWrite();
        // The ID from the posting response selects the comment to fetch. `posted` is returned
        // beside the fetched fields so that `isDone` can compare both versions.
        const { comment_id } = posted;
        const response = await this.session.call({ action: 'comments.get', number, comment_id });
        return { posted, ...normalizeRestComment(response, true) };
      },
      // The fetched comment must have the posted ID and author, and exactly the text that was
      // sent. If comment 7 comes back with a different body, the write doesn't count as confirmed.
      isDone: ({ posted, ...now }) =>
        now.comment_id === posted.comment_id && now.body === body && now.author === posted.author,
    });
    // Removes the helper field `posted`, leaving just the fetched comment for the caller.
    const { posted: _, ...postedComment } = comment;
    return createUntruncatedResult({ pr_number: number, comment: postedComment });
  }

  /** Posts a comment with the findings of Vostrel's code review, or replaces the earlier one. */
  async writeFindings(number: number, body: string, comment_id?: number): Promise<unknown> {
    // Checks the new text before any call; the earlier comment, if there is one, is checked
    // further down. Both must pass before the upsert, which could otherwise overwrite a comment
    // that has to stay.
    assertCommentContainsReviewFindings(body);
    await this.readPullRequest(number);
    if (comment_id !== undefined) {
      const earlier = record(
        await this.session.call({ action: 'comments.get', number, comment_id }),
      );
      assertCommentMayBeReplaced(readStringOrEmpty(earlier.body));
    }
    // Unlike `commentPullRequest`, this fetches nothing afterwards: the response itself is the
    // evidence, and any value except `undefined` counts as done. Without a `comment_id` the key is
    // left out of the action entirely.
    return writeAndConfirm({
      write: () =>
        this.session.call({
          action: 'comments.upsert',
          number,
          body,
          ...(comment_id !== undefined && { comment_id }),
        }),
      readBack: async (response) => response,
      isDone: (response) => response !== undefined,
    });
  }

  /**
   * The second argument may be omitted, which leaves `ciCondition` undefined, meaning no CI
   * condition. If one is given, the merge function refuses.
   */
  async mergePullRequest(
    input: { pr_number: number; expected_head: string },
    { ciCondition }: { ciCondition?: 'required' | 'overall' } = {},
  ): Promise<RepositoryOperationResult<MergedPullRequest>> {
    validateProductInput(input);
    const { pr_number: number, expected_head: expectedHead } = input;
    const { session } = this;
    const readPullRequest = () => this.readPullRequest(number);
    return createUntruncatedResult(
      await mergePullRequestOnVostrelGit({
        session,
        number,
        expectedHead,
        ciCondition,
        readPullRequest,
      }),
    );
  }

  /** Returns the open pull request between these branches, or null. Throws an error if there are several. */
  private async findOpen(head: string, base: string): Promise<NormalizedPullRequest | null> {
    const response = await this.session.call({ action: 'find', head, base, state: 'open' });
    // An answer that isn't a list is treated like two matches, because neither shows that there is
    // one pull request or none. An empty list gives null, and a list of one gives its summary.
    if (!Array.isArray(response) || response.length > 1) {
      const message = 'The matching PR lookup is incomplete or ambiguous.';
      throw new RepositoryFailure('REPOSITORY_UNAVAILABLE', message);
    }
    return response.length === 0 ? null : this.parsePullRequest(response[0]).summary;
  }
}
