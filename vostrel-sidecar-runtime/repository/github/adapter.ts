/*
 * Carries out changes to the pull requests of one GitHub repository and builds on the inherited
 * reader for everything it has to look up. Most operations validate their input and then run
 * inside `write`, which first confirms the repository's identity. Around that,
 * `reportUnknownOutcome` compares the client's write counter before and after, to tell a harmless
 * failure from one that may have left a change behind. Where an operation can be confirmed, it
 * reads the pull request or comment again instead of relying on the response to the change.
 */
import { isSameRepositoryName } from '../../../base/common/repository-name';
import { createOrReusePullRequest } from '../create-pull-request';
import {
  assertCommentContainsReviewFindings,
  assertCommentMayBeReplaced,
} from '../findings-comment';
import { LARGEST_GH_INPUT_BYTES } from '../gh/command-line';
import {
  createUntruncatedResult,
  type NormalizedComment,
  type NormalizedPullRequest,
  normalizeRestComment,
  normalizeRestPr,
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
import { isOperationRefusedError, RepositoryFailure, unknownWrite } from '../repository-failure';
import { record, string, unavailable } from '../response-validation';
import { findLongestPrefix, getJsonSizeInBytes } from '../result-size-limit';
import { updatePullRequestAndConfirm } from '../update-pull-request';
import { validateProductInput } from '../validate-pull-request-input';
import { writeAndConfirm } from '../write-and-confirm';
import { mergePullRequestOnGitHub } from './merge';
import { GitHubRepositoryReader } from './reader';

/**
 * Builds the mutation for one direction, since GitHub has separate mutations for them: `true`
 * converts to a draft and `false` marks the pull request as ready for review. Both take the
 * GraphQL node id, not the pull request number.
 */
const toDraft = (isDraft: boolean) => {
  const [name, mutation] = isDraft
    ? ['RepositoryDraft', 'convertPullRequestToDraft']
    : ['RepositoryReady', 'markPullRequestReadyForReview'];
  return `mutation ${name}($id: ID!) {
  ${mutation}(input: { pullRequestId: $id }) { pullRequest { id isDraft } }
}`;
};

/** Reads and changes the pull requests of one repository on GitHub. */
export class GitHubRepositoryAdapter extends GitHubRepositoryReader implements RepositoryAdapter {
  /**
   * Opens a pull request or returns the open one for the same branches. `draft` is split from the
   * other input because it isn't used to find a match. It goes into the creation request and is
   * compared with the result at the end.
   */
  createPullRequest({
    draft = false,
    ...input
  }: CreatePullRequest): Promise<RepositoryOperationResult<CreatedPullRequest>> {
    validateProductInput(input);
    return this.write(async () => {
      const { head, base } = input;
      const path = `${this.http.repositoryPath}/pulls`;
      const { pr, created } = await createOrReusePullRequest(input, {
        findOpen: () => this.findOpen(head, base),
        create: () => this.http.json(path, 'POST', { ...input, draft }),
        // Takes just the number from the response and reads the pull request anew, so the result
        // describes what GitHub has stored.
        readPullRequestFromResponse: async (response) => {
          const { pr_number } = normalizeRestPr(response, 'github', this.http.session.repositoryId);
          return (await this.readPullRequest(pr_number)).summary;
        },
      });
      // A reused pull request may have the other draft state. If an open one is ready for review
      // and the request asks for a draft, the call fails rather than returning something that
      // wasn't asked for. It also fails if the metadata is unavailable, because the draft state
      // can't be compared then.
      if (pr.metadata.availability === 'supported' && pr.metadata.draft === draft) {
        return createUntruncatedResult(created);
      }
      const message =
        'The matching PR draft state differs from the request; change it through a separately authorized task.';
      throw new RepositoryFailure('REPOSITORY_UNAVAILABLE', message);
    });
  }

  updatePullRequest(
    input: UpdatePullRequest,
  ): Promise<RepositoryOperationResult<UpdatedPullRequest>> {
    validateProductInput(input);
    const { pr_number: number } = input;
    // Supplies the read and the write separately, so the outcome can be checked by reading even if
    // the answer to the PATCH request gets lost.
    return this.write(() =>
      updatePullRequestAndConfirm(input, {
        read: () => this.readPullRequest(number),
        write: (change) => this.http.json(this.pathOf(number), 'PATCH', change),
      }),
    );
  }

  setPullRequestDraft(input: {
    pr_number: number;
    draft: boolean;
  }): Promise<RepositoryOperationResult<{ pr_number: number; draft: boolean }>> {
    validateProductInput(input);
    const { pr_number: number, draft } = input;
    return this.write(async () => {
      // The raw response is needed for its `node_id`, which the mutation requires.
      const { raw } = await this.readPullRequest(number);
      const id = string(raw.node_id);
      await writeAndConfirm({
        write: () => this.http.graphql(toDraft(draft), { id }, true),
        // Compares with `true`, so a response without a draft field counts as not being a draft.
        readBack: async () => (await this.readPullRequest(number)).raw.draft === true,
        isDone: (isDraft) => isDraft === draft,
      });
      return createUntruncatedResult({ pr_number: number, draft });
    });
  }

  commentPullRequest(input: {
    pr_number: number;
    body: string;
  }): Promise<RepositoryOperationResult<{ pr_number: number; comment: NormalizedComment }>> {
    validateProductInput(input);
    const { pr_number: number, body } = input;
    // In GitHub's REST API, the general comments of a pull request belong to the issue with the
    // same number. This is the full URL that such a comment names as its issue.
    const issue = this.http.apiUrl + this.issueOf(number);
    // Checks both the response to the POST request and the later read. By then a comment may
    // exist, so a wrong issue or a different text means an unknown outcome, not a refusal.
    const read = (response: unknown) => {
      const comment = normalizeRestComment(response);
      const isOnPullRequest = isSameRepositoryName(string(record(response).issue_url), issue);
      if (!isOnPullRequest || comment.body !== body) throw unknownWrite();
      return comment;
    };
    return this.write(async () => {
      // The comment endpoint accepts plain issues as well, so the pull request is read first.
      await this.readPullRequest(number);
      const posted = read(
        await this.http.json(`${this.issueOf(number)}/comments`, 'POST', { body }),
      );
      const path = `${this.http.repositoryPath}/issues/comments/${posted.comment_id}`;
      // Fetches the comment by its new id, to confirm that it was stored with the same id, author
      // and text.
      const comment = read(await this.http.json(path));
      const isSame = comment.comment_id === posted.comment_id && comment.author === posted.author;
      if (!isSame) throw unknownWrite();
      return createUntruncatedResult({ pr_number: number, comment });
    });
  }

  /**
   * Posts the findings as a new comment, or replaces the comment with the given id. The body must
   * be recognizable as review findings, and so must a comment that is to be replaced.
   */
  async writeFindings(number: number, body: string, commentId?: number): Promise<unknown> {
    assertCommentContainsReviewFindings(body);
    // Comments are loaded only if one of them is to be replaced.
    const include_comments = commentId !== undefined;
    const { data } = await this.getPullRequest({ pr_number: number, include_comments });
    if (commentId !== undefined) {
      const { providerLogin } = this.http.session;
      // Finds nothing if the id isn't among the comments or the author is empty or someone else.
      // The assertion below then gets `undefined` in place of a text.
      const earlier = data.comments?.find(
        ({ comment_id, author }) =>
          comment_id === commentId && author !== '' && isSameRepositoryName(author, providerLogin),
      );
      assertCommentMayBeReplaced(earlier?.body);
    }
    // The limit applies to the whole JSON request in bytes, not to the number of characters. A
    // line break takes two bytes there because it is escaped, and so does a Cyrillic letter in
    // UTF-8. The end of an overlong text is dropped.
    const text = findLongestPrefix(
      body,
      (beginning) => getJsonSizeInBytes({ body: beginning }) <= LARGEST_GH_INPUT_BYTES,
    );
    return this.reportUnknownOutcome(() =>
      commentId === undefined
        ? this.http.json(`${this.issueOf(number)}/comments`, 'POST', { body: text })
        : this.http.json(`${this.http.repositoryPath}/issues/comments/${commentId}`, 'PATCH', {
            body: text,
          }),
    );
  }

  /**
   * Merges only the commit that the caller has seen. The steps are passed on as functions, so the
   * merge decides when to read and can read the pull request more than once.
   */
  mergePullRequest(
    input: { pr_number: number; expected_head: string },
    { ciCondition }: { ciCondition?: 'required' | 'overall' } = {},
  ): Promise<RepositoryOperationResult<MergedPullRequest>> {
    validateProductInput(input);
    const { pr_number: number, expected_head: expectedHead } = input;
    return this.write(async () =>
      createUntruncatedResult(
        await mergePullRequestOnGitHub({
          number,
          expectedHead,
          ciCondition,
          http: this.http,
          read: () => this.readPullRequest(number),
          readPolicy: this.policy.mergePolicy,
          // Asks for the checks of the expected head, not of whatever head the pull request has by
          // then.
          readCi: () => this.readCi(number, expectedHead),
        }),
      ),
    );
  }

  /** Returns the open pull request between these branches, or null. Throws an error if there are several. */
  private async findOpen(head: string, base: string): Promise<NormalizedPullRequest | null> {
    const { pull_requests, truncated } = await this.list({ head, base, limit: 200 });
    // A match could be in the part that is cut off. Returning null here could lead to a second
    // pull request for the same branches.
    if (truncated) throw unavailable('The existing PR lookup is incomplete.');
    // An empty list gives null. With two or more matches, choosing one would be arbitrary, so the
    // lookup fails.
    const [pullRequest = null, ...more] = pull_requests;
    if (more.length === 0) return pullRequest;
    const message = 'Multiple pull requests match these branches.';
    throw new RepositoryFailure('REPOSITORY_UNAVAILABLE', message);
  }

  /**
   * Throws an error if the repository has been renamed or transferred. GitHub still accepts requests with the former
   * name, so a change could affect the wrong repository.
   */
  private async checkIdentity(): Promise<void> {
    const { repositoryPath, session, webUrl } = this.http;
    const { id, full_name, html_url } = record(await this.http.json(repositoryPath));
    // The id alone isn't enough because it survives a rename, and the name alone isn't enough
    // because another repository can take it over. The web address must match as well.
    const isSameRepository =
      String(id) === session.repositoryId &&
      isSameRepositoryName(string(full_name), session.fullName) &&
      isSameRepositoryName(string(html_url), `${webUrl}/${session.fullName}`);
    if (isSameRepository) return;
    const message = 'The canonical repository was renamed or transferred.';
    throw new RepositoryFailure('REMOTE_MISMATCH', message);
  }

  /**
   * Runs `work` only after the identity check has passed. If that check fails, its own error
   * reaches the caller, since nothing has been changed yet.
   */
  private write<Result>(work: () => Promise<Result>): Promise<Result> {
    return this.reportUnknownOutcome(async () => {
      await this.checkIdentity();
      return work();
    });
  }

  /**
   * Runs an operation that changes something. If it fails and GitHub hasn't refused it, the error says that the change
   * may have been made anyway.
   */
  private async reportUnknownOutcome<Result>(work: () => Promise<Result>): Promise<Result> {
    // Remembered before the work starts, so that earlier changes by the same client don't count.
    const previousCount = this.http.writeCount;
    try {
      // The `await` is necessary: without it, a rejected promise would leave the function without
      // passing through the catch block.
      return await work();
    } catch (error) {
      // If the counter was 3 and is still 3, nothing was sent and the original error stands. If it
      // is now 4, the original error stands only if GitHub refused the operation. Otherwise the
      // caller learns that the outcome is unknown.
      throw this.http.writeCount > previousCount && !isOperationRefusedError(error)
        ? unknownWrite()
        : error;
    }
  }
}
