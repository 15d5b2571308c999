/*
 * Adds creating, editing, commenting and merging to the reads of the base class, for pull requests
 * on the managed host. Writes pass through `confirmWrite`, which takes a request, a way to read
 * the outcome and a test of whether that outcome is the requested one; merging is left to
 * `mergeManaged`. Operations on an existing pull request read it before they write, so that an
 * unreadable one fails before anything changes. Creation first looks for an open pull request with
 * the same branches, so that repeating the call reuses it.
 */
import { confirmWrite } from './confirm-write';
import { type MergedPullRequest, mergeManaged } from './managed-merge';
import { ManagedRepositoryReader, type SeenPullRequest, textOrNothing } from './managed-reader';
import { validateProductInput } from './product-input';
import { record } from './provider-answer';
import {
  type NormalizedComment,
  normalizeRestComment,
  type RepositoryOperationResult,
} from './pull-request-records';
import { RepositoryFailure, unknownWrite } from './repository-failure';

export interface CreatePullRequest {
  head: string;
  base: string;
  title: string;
  body: string;
  /**
   * True is refused with NOT_SUPPORTED. False has the same effect as leaving it out.
   */
  draft?: boolean;
}

/**
 * The branches repeat the request, while the number, URL and head commit come from the host's
 * record.
 */
export interface CreatedPullRequest {
  pr_number: number;
  url: string;
  head: string;
  base: string;
  head_sha: string;
  /** "reused" when there was one already. */
  disposition: 'created' | 'reused';
}

/** The comment in which Vostrel itself writes what its review has found. */
const FINDINGS_MARKER = '<!-- vostrel-post-code-findings:v1 -->';

const unsupportedDraft = () =>
  new RepositoryFailure('NOT_SUPPORTED', 'Managed drafts are not implemented.');

/**
 * Wraps a result that is not shortened, which is the case for all operations in this class.
 */
const whole = <Data>(data: Data): RepositoryOperationResult<Data> => ({ data, truncated: false });

/** Reads and changes the pull requests of one repository on Vostrel's own host. */
export class ForgeRepositoryAdapter extends ManagedRepositoryReader {
  async createPullRequest({
    draft,
    ...input
  }: CreatePullRequest): Promise<RepositoryOperationResult<CreatedPullRequest>> {
    // Comes before validation and before any request. `draft` is also separated from `input`, so
    // neither the validation nor the host receives it.
    if (draft) throw unsupportedDraft();
    validateProductInput(input);
    const { head, base, title, body } = input;
    // Compares the host's record with the request instead of relying on the lookup to have
    // filtered by branch.
    const isAsked = ({ summary }: SeenPullRequest) =>
      summary.head === head && summary.base === base;
    const answerWith = ({ summary }: SeenPullRequest, disposition: 'created' | 'reused') => {
      const { pr_number, url, head_sha } = summary;
      return whole({ pr_number, url, head, base, head_sha, disposition });
    };

    // Without this lookup, a second call with the same branches would send another create request.
    const open = await this.findOpen(head, base);
    if (open) {
      if (isAsked(open)) return answerWith(open, 'reused');
      const message = 'The matching PR has different branches.';
      throw new RepositoryFailure('REMOTE_MISMATCH', message);
    }
    const { seen, disposition } = await confirmWrite({
      write: () => this.session.call({ action: 'create', head, base, title, body }),
      // If there is an answer, the pull request is read under the number it contains and counts as
      // created. If there is none, or that read fails, the open pull requests are searched
      // instead. For example, if number 7 was created but the response was lost, the search finds
      // 7 and reports it as "reused", because nothing shows which call created it.
      readBack: async (answer) => {
        const created = answer === undefined ? null : await this.readCreated(answer);
        return created
          ? { seen: created, disposition: 'created' as const }
          : { seen: await this.findOpen(head, base), disposition: 'reused' as const };
      },
      isDone: ({ seen }) => seen !== null && isAsked(seen),
    });
    // `isDone` requires a pull request, but the type still allows null.
    if (!seen) throw unknownWrite();
    return answerWith(seen, disposition);
  }

  /**
   * Being async, it rejects its promise instead of throwing at the call.
   */
  async setPullRequestDraft(_input: { pr_number: number; draft: boolean }): Promise<never> {
    throw unsupportedDraft();
  }

  async updatePullRequest(input: {
    pr_number: number;
    title?: string;
    body?: string;
  }): Promise<RepositoryOperationResult<{ pr_number: number; title: string; body: string }>> {
    validateProductInput(input);
    const { pr_number: number, title, body } = input;
    await this.readPullRequest(number);
    const seen = await confirmWrite({
      // Sends only the fields that were given. An empty string counts as given, so a body can be
      // cleared, whereas undefined leaves it as it is.
      write: () =>
        this.session.call({
          ...{ action: 'edit', number },
          ...(title !== undefined && { title }),
          ...(body !== undefined && { body }),
        }),
      readBack: async () => {
        const { raw } = await this.readPullRequest(number);
        return { title: textOrNothing(raw.title), body: textOrNothing(raw.body) };
      },
      // Ignores a field that wasn't part of the edit, so its current value can't make the edit
      // look unfinished.
      isDone: (now) =>
        (title === undefined || now.title === title) && (body === undefined || now.body === body),
    });
    // Returns the title and body as read from the host, even if only one of them was edited.
    return whole({ pr_number: number, ...seen });
  }

  async commentPullRequest(input: {
    pr_number: number;
    body: string;
  }): Promise<RepositoryOperationResult<{ pr_number: number; comment: NormalizedComment }>> {
    validateProductInput(input);
    const { pr_number: number, body } = input;
    await this.readPullRequest(number);
    const comment = await confirmWrite({
      // Normalizes the answer here so that `readBack` receives the new comment's ID and author.
      write: async () => {
        const answer = await this.session.call({ action: 'comments.create', number, body });
        return normalizeRestComment(answer, true);
      },
      readBack: async (posted) => {
        // Without its id nobody can tell it from one that says the same.
        if (!posted) throw unknownWrite();
        const { comment_id } = posted;
        const answer = await this.session.call({ action: 'comments.get', number, comment_id });
        // Carries `posted` along because `isDone` sees nothing but this result and needs the
        // original ID and author for its comparison.
        return { posted, ...normalizeRestComment(answer, true) };
      },
      isDone: ({ posted, ...now }) =>
        now.comment_id === posted.comment_id && now.body === body && now.author === posted.author,
    });
    // Removes the helper value, so the caller receives just the comment as it was read back.
    const { posted: _, ...seen } = comment;
    return whole({ pr_number: number, comment: seen });
  }

  /** Writes the review's comment, or replaces the earlier one. */
  async writeFindings(number: number, body: string, comment_id?: number): Promise<unknown> {
    // The marker must be at the very beginning. It is what identifies the comment as a findings
    // comment when it is to be replaced later.
    if (!body.startsWith(FINDINGS_MARKER)) {
      throw new RepositoryFailure('INVALID_ARGUMENT', 'A system findings comment is required.');
    }
    await this.readPullRequest(number);
    // Reads the comment that would be replaced, so that an ID pointing to somebody's ordinary
    // comment can't cause it to be overwritten.
    if (comment_id !== undefined) {
      const earlier = record(
        await this.session.call({ action: 'comments.get', number, comment_id }),
      );
      if (!textOrNothing(earlier.body).startsWith(FINDINGS_MARKER)) {
        const message = 'The existing findings comment is unavailable.';
        throw new RepositoryFailure('ACCESS_DENIED', message);
      }
    }
    return confirmWrite({
      write: () =>
        this.session.call({
          ...{ action: 'comments.upsert', number, body },
          ...(comment_id !== undefined && { comment_id }),
        }),
      // Doesn't read the comment again: the host's answer is the confirmation. Without an answer,
      // the write doesn't count as done.
      readBack: async (answer) => answer,
      isDone: (answer) => answer !== undefined,
    });
  }

  async mergePullRequest(
    input: { pr_number: number; expected_head: string },
    { ciCondition }: { ciCondition?: 'required' | 'overall' } = {},
  ): Promise<RepositoryOperationResult<MergedPullRequest>> {
    validateProductInput(input);
    const { pr_number: number, expected_head: expectedHead } = input;
    const { session } = this;
    // Passed as a function so that the merge can read the pull request's current state whenever it
    // needs to.
    const read = () => this.readPullRequest(number);
    return whole(await mergeManaged({ session, number, expectedHead, ciCondition, read }));
  }

  /** Null when it can't be read under the number that was answered. */
  private async readCreated(answer: unknown): Promise<SeenPullRequest | null> {
    // Failures are swallowed on purpose, including an answer without a usable number, because
    // `createPullRequest` then searches by branch.
    try {
      return await this.readPullRequest(this.see(answer).summary.pr_number);
    } catch {
      return null;
    }
  }

  /** Null for none; more than one is a fault of the host. */
  private async findOpen(head: string, base: string): Promise<SeenPullRequest | null> {
    const answer = await this.session.call({ action: 'find', head, base, state: 'open' });
    // With two matches, choosing one could return the wrong pull request, so this throws an error
    // instead.
    if (!Array.isArray(answer) || answer.length > 1) {
      const message = 'The matching PR lookup is incomplete or ambiguous.';
      throw new RepositoryFailure('REPOSITORY_UNAVAILABLE', message);
    }
    return answer.length === 0 ? null : this.see(answer[0]);
  }
}
