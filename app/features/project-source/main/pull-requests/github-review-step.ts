/*
 * Carries out the GitHub side of a code review: opening a pull request, confirming that a fix was
 * pushed to it, and recording findings in a marked comment or reading them back.
 * `runGitHubReviewAction` finds the repository and the sign-in, then a `GitHubCheckpoint` handles
 * a single request. Before it acts, a step compares the checkout, the branch on `origin` and the
 * pull request, and it throws if they don't fit together. The class sends its own API requests
 * through `ask`, which uses a repository client if there is one and `gh` otherwise. No state is
 * kept between steps except in git and on GitHub.
 */
import { setTimeout } from 'node:timers/promises';
import type { RepositoryClient } from 'vostrel-sidecar-runtime/repository/repository-client';
import type { ProviderRecord } from 'vostrel-sidecar-runtime/repository/response-validation';
import { isRecord } from '../../../../../base/common/is-record';
import { runGit, withProjectGitLock } from '../../../../../base/node/git';
import { readGitHubOrigin } from '../../../../../base/node/github-repository-name';
import { type GitHubCommands, runGithubCommand } from '../custody/github/github-commands';
import { addGhCredentialHelper } from '../custody/github/token-environment';
import { getGitHubRepositoryClient } from '../custody/repository-application';
import { readCheckoutStateForCommit } from '../publishing/publish-state';
import { readRemoteHead } from '../publishing/remote-head';
import type { PullRequestService } from '../workspace/observation/pull-requests';
import {
  assertValidReviewedCommit,
  type CheckpointResult,
  type CodeReviewAction,
  findCommentWithReviewMarker,
  formatReviewComment,
  type ReviewComment,
  truncateCommentToFitRequest,
} from '../workspace/observation/review-step';

interface GitHubReviewServices {
  commands: Pick<GitHubCommands, 'githubCommandEnvironment'>;
  create: PullRequestService['create'];
}

/**
 * Together with the first attempt, this allows four reads and three pauses, so `readUntil` waits
 * at most 1.5 seconds plus the time of the requests.
 */
const MAX_RETRIES = 3;
const PAUSE_MS = 500;
const NO_MATCH = 'The open normal PR no longer matches this branch.';

/**
 * Gives an empty object if the answer lacks this side. Comparisons with a branch name then fail
 * normally instead of throwing a `TypeError`.
 */
const sideOf = (pr: ProviderRecord, name: 'head' | 'base') => (isRecord(pr[name]) ? pr[name] : {});
const headOf = (pr: ProviderRecord) => String(sideOf(pr, 'head').sha ?? '');

/** Runs one step (a "checkpoint") of the cloud service's code review for a pull request on GitHub. */
class GitHubCheckpoint {
  constructor(
    private readonly root: string,
    private readonly request: CodeReviewAction,
    private readonly repository: string,
    private readonly env: NodeJS.ProcessEnv,
    private readonly create: PullRequestService['create'],
  ) {}

  /**
   * Reads the checkout first, so a wrong branch is refused before the remote or the pull request
   * is read. `open` leaves early because it has no pull request number to rely on yet.
   */
  async run(): Promise<CheckpointResult> {
    const { action, number, previousSha } = this.request;
    const state = await this.readState();
    const remoteHead = await this.readRemoteHead();
    // The first condition matters for a checkout without commits: an empty local head would
    // otherwise equal an empty remote head and count as pushed.
    const isPushed = state.localHeadSha && !state.hasChanges && state.localHeadSha === remoteHead;
    const needsPush = action === 'open' || action === 'sync';
    if (needsPush && !isPushed) {
      throw new Error('Commit and push all branch changes before this PR checkpoint.');
    }
    if (action === 'open') return this.open(remoteHead);
    if (!number) throw new Error('PR number is required.');
    // Only `sync` waits here, because GitHub may still show the head from before the push. For the
    // other actions the condition is true at once, so the pull request is read once.
    const pr = await this.readUntil(
      number,
      (currentPr) => action !== 'sync' || headOf(currentPr) === remoteHead,
    );
    if (!this.isOurs(pr)) throw new Error(NO_MATCH);
    if (action === 'sync') {
      // The first condition catches a sync without new commits. The second catches a pull request
      // that still shows another head after the last retry.
      if (previousSha === remoteHead || headOf(pr) !== remoteHead) {
        throw new Error('The remediation has not been pushed to this PR.');
      }
      return { number, url: String(pr.html_url), sha: remoteHead };
    }
    if (action === 'read_findings') {
      // Without a marked comment, the step succeeds with empty findings. The caller can't tell
      // this from a comment with an empty body.
      const comment = findCommentWithReviewMarker(await this.readComments(number));
      return { number, sha: headOf(pr), findings: comment?.body ?? '' };
    }
    return this.record(number, pr, remoteHead, state.localHeadSha ?? '');
  }

  /**
   * Creates the pull request or takes over the open one, makes it ready if it is a draft, and then
   * confirms that the remote branch and the pull request both still have `head`. Success is
   * reported only after both checks.
   */
  private async open(head: string): Promise<CheckpointResult> {
    // `requireAlreadyPushed` keeps the creation from committing or pushing by itself, so that the
    // pull request contains exactly the commit that `run` has checked.
    const created = await this.create(this.root, {
      ...this.request,
      draft: false,
      allowCreateAfterClosed: true,
      requireAlreadyPushed: true,
    });
    if (!created.success || !created.pr) {
      throw new Error((!created.success && created.error) || 'PR creation failed.');
    }
    const { pr, existing = false, metadataUpdated = false } = created;
    const { number, url } = pr;
    const isReady = (currentPr: ProviderRecord) =>
      this.isOurs(currentPr) && headOf(currentPr) === head;
    if (pr.draft) {
      const draft = await this.read(number);
      // `isReady` rejects drafts, so the check gets a copy with `draft` set to false. This tests
      // the state, the branches and the head while the draft flag is checked separately.
      if (draft.draft !== true || !isReady({ ...draft, draft: false })) {
        throw new Error('The draft PR does not match the pushed conversation branch.');
      }
      await this.ask(
        (client) => client.setPullRequestDraft({ pr_number: number, draft: false }),
        ['pr', 'ready', String(number)],
      );
    }
    // Creating the pull request takes time, and someone can push meanwhile. Without this second
    // read, the step could report a commit that is no longer the head of the branch.
    const remoteHead = await this.readRemoteHead();
    if (remoteHead !== head) throw new Error('The remote branch moved while the PR was opened.');
    const openedPr = await this.readUntil(number, isReady);
    // `readUntil` also returns when its retries run out, so the condition must be tested once
    // more.
    if (!isReady(openedPr)) throw new Error('GitHub has not confirmed the pushed PR head.');
    return { number, url, sha: head, reused: existing, metadataUpdated };
  }

  /**
   * Checks the target twice: once before waiting for the lock, to fail early, and once inside it,
   * just before the comment is written. Both checks use the heads that `run` has read.
   */
  private async record(
    number: number,
    seen: ProviderRecord,
    remoteHead: string,
    localHead: string,
  ): Promise<CheckpointResult> {
    const { findings, previousSha, reviewedSha } = this.request;
    assertValidReviewedCommit(this.request);
    this.assertTarget(seen, remoteHead, localHead);
    // Later commits are accepted only on top of the reviewed one. `git merge-base --is-ancestor`
    // reports the result through its exit code, so a rewritten history ends in an error here.
    if (previousSha) {
      await runGit(['merge-base', '--is-ancestor', reviewedSha, remoteHead], this.root);
    }
    return withProjectGitLock(this.root, async () => {
      // A failed read, for example because another branch is now checked out, becomes `null`. It
      // then counts as a moved branch and gives the same error.
      const state = await this.readState().catch(() => null);
      const isUnchanged =
        state?.localHeadSha === localHead && (await this.readRemoteHead()) === remoteHead;
      if (!isUnchanged) {
        throw new Error('The conversation branch moved before findings were recorded.');
      }
      // Reads the pull request again, because `seen` is from before the lock and the pull request
      // may have been closed or updated since.
      this.assertTarget(await this.read(number), remoteHead, localHead);

      const existingComment = findCommentWithReviewMarker(await this.readComments(number));
      const result = { number, sha: remoteHead, recorded: true } as const;
      // An empty list is skipped only if there is no comment yet. An existing comment is still
      // updated, so that it doesn't keep findings from an earlier recording.
      if (findings.length === 0 && !existingComment) {
        return { ...result, updated: false, skipped: true };
      }
      const texts = previousSha
        ? {
            headLine: `Remote branch when recorded: ${remoteHead}`,
            heading:
              'First-review findings from the earlier commit; recheck against the current PR head before acting:',
          }
        : {};
      // Shortening comes last because the limit applies to the finished comment, including its
      // heading and other added text.
      const body = truncateCommentToFitRequest(
        formatReviewComment(this.request, remoteHead, texts),
      );
      await this.writeFindings(number, body, existingComment);
      return { ...result, updated: existingComment !== undefined };
    });
  }

  /**
   * Without `previousSha`, the remote branch, the pull request and the reviewed commit must be the
   * same. With it, the branch may have moved on since the review, so more combinations are
   * accepted.
   */
  private assertTarget(pr: ProviderRecord, remoteHead: string, localHead: string): void {
    const { findings, number, previousSha, reviewedSha } = this.request;
    if (!this.isOurs(pr)) throw new Error(NO_MATCH);
    const head = headOf(pr);
    if (!previousSha) {
      if (remoteHead && head === remoteHead && head === reviewedSha) return;
      throw new Error('The PR head changed before findings were recorded.');
    }
    // Example: A was reviewed and B was pushed afterwards. If the remote is at B, the checkout
    // must be at B too, while GitHub may still show A or already B. If the remote is still at A,
    // the pull request must show A. Another commit C on the remote is refused.
    const isKnown =
      findings.length > 0 &&
      pr.number === number &&
      remoteHead !== '' &&
      [reviewedSha, localHead].includes(remoteHead) &&
      [reviewedSha, remoteHead].includes(head);
    if (!isKnown) throw new Error('The earlier reviewed PR head could not be verified.');
  }

  /**
   * Compares only branch names and state, not commits. Callers that depend on a certain head must
   * check it themselves.
   */
  private isOurs(pr: ProviderRecord): boolean {
    const { branch, baseBranch } = this.request;
    const isBetween = sideOf(pr, 'head').ref === branch && sideOf(pr, 'base').ref === baseBranch;
    return pr.state === 'open' && pr.draft !== true && isBetween;
  }

  private async readState() {
    const state = await readCheckoutStateForCommit(this.root);
    if (state.branch === this.request.branch) return state;
    throw new Error('The active checkout is not the conversation feature branch.');
  }

  /**
   * Passes the sign-in environment on to git, so that reading from `origin` also works if git has
   * no password of its own.
   */
  private readRemoteHead(): Promise<string> {
    const options = { env: this.env };
    const git = (args: readonly string[]) => runGit(args, this.root, options);
    return readRemoteHead(git, 'origin', this.request.branch);
  }

  /** Reads the pull request again until it meets a condition, because GitHub may take a moment to process a push. */
  private async readUntil(
    number: number,
    isDone: (pr: ProviderRecord) => boolean,
  ): Promise<ProviderRecord> {
    let pr = await this.read(number);
    for (let retry = 0; retry < MAX_RETRIES && !isDone(pr); retry += 1) {
      await setTimeout(PAUSE_MS);
      pr = await this.read(number);
    }
    return pr;
  }

  /**
   * The answer is a string if it comes from `gh` and parsed data if it comes from the client.
   * Callers that need the data must handle both.
   */
  private async ask<Answer>(
    byClient: (client: RepositoryClient) => Promise<Answer>,
    args: string[],
  ): Promise<Answer | string> {
    const client = await getGitHubRepositoryClient(this.root, this.repository);
    // Closes the client after a failure too. It is opened anew for each request, so it must not
    // outlive it.
    if (client) return byClient(client).finally(() => client.close());
    return runGithubCommand(args, this.root, { env: this.env });
  }

  private async read(number: number): Promise<ProviderRecord> {
    const path = `repos/${this.repository}/pulls/${number}`;
    const answer = await this.ask((client) => client.raw(number), ['api', path]);
    return typeof answer === 'string' ? JSON.parse(answer) : answer;
  }

  private async readComments(number: number): Promise<ReviewComment[]> {
    const path = `repos/${this.repository}/issues/${number}/comments?per_page=100`;
    // `--jq` prints each comment as JSON on a line of its own, across all pages. Line breaks
    // within a comment are escaped in JSON, so splitting the output at line breaks is possible.
    const answer = await this.ask(
      (client) => client.comments(number),
      ['api', '--paginate', '--jq', '.[] | @json', path],
    );
    if (typeof answer !== 'string') return answer;
    const lines = answer.split('\n').filter(Boolean);
    return lines.map((line) => JSON.parse(line));
  }

  /** Updates the existing comment, or creates a new one. */
  private writeFindings(number: number, body: string, comment: ReviewComment | undefined) {
    const issues = `repos/${this.repository}/issues`;
    const target = comment
      ? ['PATCH', `${issues}/comments/${comment.id}`]
      : ['POST', `${issues}/${number}/comments`];
    // `-f` sends the text unchanged. With `-F`, `gh` would convert values such as `true` and read
    // a file if the text began with `@`.
    return this.ask(
      (client) => client.findings(number, body, comment?.id),
      ['api', '--method', ...target, '-f', `body=${body}`],
    );
  }
}

export async function runGitHubReviewAction(
  root: string,
  request: CodeReviewAction,
  { commands, create }: GitHubReviewServices,
): Promise<CheckpointResult> {
  const { url, repository } = await readGitHubOrigin(root);
  if (!repository) throw new Error('A GitHub origin is required.');
  // One environment serves both git and `gh`, so the branch and the pull request are read with the
  // same sign-in.
  const env = addGhCredentialHelper(
    await commands.githubCommandEnvironment([url], { folder: root }),
  );
  return new GitHubCheckpoint(root, request, repository, env, create).run();
}
