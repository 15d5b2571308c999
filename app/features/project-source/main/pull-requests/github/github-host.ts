/*
 * Reads and changes the pull requests of one repository, over a repository session or the `gh`
 * program. Each request hands `ask` two callbacks, one for either route, and `ask` decides which
 * of them runs. An outdated session is replaced once before the request fails, and failures of
 * both routes are turned into messages for the user. The folder, repository name and address are
 * fixed when `open` creates the instance. Responses arrive as unchecked JSON, so the methods that
 * return pull requests parse them or test their shape first.
 */
import { createMergeBlockedFailure } from 'vostrel-sidecar-runtime/repository/github/merge-block';
import type { RepositoryClient } from 'vostrel-sidecar-runtime/repository/repository-client';
import { RepositoryFailure } from 'vostrel-sidecar-runtime/repository/repository-failure';
import type { ProviderRecord } from 'vostrel-sidecar-runtime/repository/response-validation';
import { getGitHubAddresses } from '../../../../../../base/common/github-addresses';
import { isRecord } from '../../../../../../base/common/is-record';
import { getErrorMessage } from '../../../../../../base/common/message-of';
import {
  isSameRepositoryName,
  normalizeSharedProjectRepositoryFullName,
} from '../../../../../../base/common/repository-name';
import { readGitHubOrigin } from '../../../../../../base/node/github-repository-name';
import {
  GhError,
  type GitHubCommands,
  runGithubCommand,
} from '../../custody/github/github-commands';
import type { GitHubCommandPurpose } from '../../custody/github/github-integration';
import { addGhCredentialHelper } from '../../custody/github/token-environment';
import {
  forgetCachedGitHubClient,
  getGitHubRepositoryClient,
  repositoryApplication,
  repositoryApplicationSignal,
} from '../../custody/repository-application';
import type { PullRequestText } from '../../publishing/pull-request-text';
import { BLOCK_FIELDS, findReasonForRefusedMerge } from './find-merge-block';
import { toReadableGitHubError, toReadableSessionError } from './github-failure';
import {
  type GitHubPullRequest,
  getPullRequestUrl,
  getRepositoryName,
  parseGitHubPullRequest,
  withRepositoryNameFromCheckout,
} from './github-pull-request';

export interface GitHubHostOptions {
  /**
   * Supplies the environment for `gh` and, with a credential helper added, for git commands that
   * connect to the repository.
   */
  commands: GitHubCommands;
}

/**
 * Error codes after which a new session is opened. The repository may have been renamed, or the user's permissions may
 * have changed.
 */
const OUTDATES_SESSION = ['REMOTE_MISMATCH', 'ACCESS_DENIED', 'CONNECTION_REQUIRED'];

/**
 * Runs `gh` with the given arguments and resolves to its output. `ask` has already bound the
 * folder, environment, abort signal and size limit.
 */
type Gh = (...args: string[]) => Promise<string>;

/** The maximum size of a response, such as the diff of a long pull request. */
const MAX_RESPONSE_BYTES = 16 * 1024 * 1024;

/**
 * Names for `gh`'s `--json` option. `parseGitHubPullRequest` returns null without `number`, `url`
 * and `state`, so removing one of these would empty every list on this route.
 */
const FIELDS =
  'number,title,body,url,state,isDraft,baseRefName,headRefName,headRefOid,headRepositoryOwner,headRepository';
/**
 * A jq filter for `gh api`, whose response uses names such as `html_url` instead of the `--json`
 * names above. It doesn't affect what a session returns.
 */
const SUMMARY_FIELDS =
  '{number,html_url,title,state,merged_at,updated_at,user:{login:.user.login,avatar_url:.user.avatar_url}}';
/**
 * Nested objects keep the paths of GitHub's own response, such as `head.sha`, and are merely cut
 * down to the listed properties.
 */
const DETAIL_FIELDS =
  '{title,body,state,merged_at,user:{login:.user.login,avatar_url:.user.avatar_url},additions,deletions,changed_files,mergeable,mergeable_state,base:{ref:.base.ref},head:{ref:.head.ref,sha:.head.sha}}';
/**
 * The outer brackets make jq print one array for the page. Without them it would print one object
 * per file, and `JSON.parse` would fail on the second.
 */
const FILE_FIELDS = '[.[] | {filename,status,additions,deletions,patch}]';

/**
 * Also tells the last page from the others: a page with fewer files ends the loop in
 * `readFilesWithGh`.
 */
const FILES_ON_PAGE = 100;
const MAX_PAGES = 10;

/**
 * Collects pages until one isn't full. With 250 files, the pages hold 100, 100 and 50, so the
 * third ends the loop. With exactly 200, a third request returns an empty page and ends it.
 */
async function readFilesWithGh(gh: Gh, path: string) {
  const items: unknown[] = [];
  for (let page = 1; page <= MAX_PAGES; page += 1) {
    const pagePath = `${path}/files?per_page=${FILES_ON_PAGE}&page=${page}`;
    const listedFiles: unknown = JSON.parse(await gh('api', pagePath, '--jq', FILE_FIELDS));
    if (!Array.isArray(listedFiles))
      throw new Error('GitHub returned an invalid list of files. Try again.');
    items.push(...listedFiles);
    if (listedFiles.length < FILES_ON_PAGE) return { items, filesWarning: undefined };
  }
  // Reached after ten full pages. The number in the text is MAX_PAGES × FILES_ON_PAGE, so it has
  // to change together with them.
  return { items, filesWarning: 'Only the first 1,000 changed files are shown.' };
}

/**
 * Sends requests about a repository's pull requests to GitHub. If the cloud service can open a session with access to
 * the repository, uses this session. Otherwise, uses `gh`.
 */
export class GitHubHost {
  private constructor(
    readonly root: string,
    /** The owner and name of the repository, such as “octocat/hello”. */
    readonly repository: string,
    readonly url: string,
    readonly options: GitHubHostOptions,
  ) {}

  /**
   * Opens the authorized repository if one is given, and otherwise the repository to which the checkout's `origin`
   * remote points.
   */
  static async open(
    root: string,
    options: GitHubHostOptions,
    authorized?: string,
  ): Promise<GitHubHost> {
    // Compares with undefined instead of testing for a truthy value, so that an unusable name ends
    // in the error below and doesn't silently select the checkout's origin.
    if (authorized !== undefined) {
      const fullName = normalizeSharedProjectRepositoryFullName(authorized)?.fullName;
      if (!fullName) throw new Error('The authorized project repository is invalid.');
      const { host } = getGitHubAddresses(process.env);
      return new GitHubHost(root, fullName, `https://${host}/${fullName}.git`, options);
    }
    const { url, repository } = await readGitHubOrigin(root);
    if (!repository) throw new Error('No GitHub origin is configured for this repo.');
    return new GitHubHost(root, repository, url, options);
  }

  /** Returns the environment for git commands that connect to the repository. */
  readonly gitEnvironment = async () => addGhCredentialHelper(await this.environment('write'));

  /** Lists a branch's pull requests, starting with the newest. Includes closed ones, but none from forks. */
  async list(branch: string): Promise<GitHubPullRequest[]> {
    const response: unknown = await this.ask<unknown>(
      'read',
      (client) => client.listPullRequests({ head: branch, state: 'all' }),
      async (gh) =>
        JSON.parse(await gh('pr', 'list', '--head', branch, '--state', 'all', ...this.fields())),
    );
    // A response that isn't an array counts as an empty list, and entries that can't be parsed are
    // left out.
    const pullRequests = (Array.isArray(response) ? response : [])
      .map(parseGitHubPullRequest)
      .filter((pr) => pr !== null);
    // Compares the head's owner with the owner in the pull request's own address, not with
    // `this.repository`, which may still be the name from before a rename. A pull request without
    // a known head owner counts as the repository's own.
    const isFromFork = (pr: GitHubPullRequest) => {
      const [owner = ''] = getRepositoryName(pr).split('/');
      return !isSameRepositoryName(pr.headOwner ?? owner, owner);
    };
    return pullRequests
      .filter((pr) => !isFromFork(pr))
      .map((pr) => withRepositoryNameFromCheckout(pr, this.repository));
  }

  async view(number: number): Promise<GitHubPullRequest | null> {
    const response = await this.ask(
      'read',
      (client) => client.viewPullRequest(number),
      async (gh) => JSON.parse(await gh('pr', 'view', String(number), ...this.fields())),
    );
    const pr = parseGitHubPullRequest(response);
    // Returns null if the response can't be parsed or describes another pull request.
    return pr?.number === number ? withRepositoryNameFromCheckout(pr, this.repository) : null;
  }

  /** Creates a pull request, and returns its address. */
  create(
    branch: string,
    base: string,
    { title, body }: PullRequestText,
    draft: boolean,
  ): Promise<string> {
    const text = ['--title', title, '--body', body, ...(draft ? ['--draft'] : [])];
    return this.ask(
      'write',
      async (client) => {
        // `gh pr create` prints the address, whereas a session returns an object. Taking `url`
        // makes both routes resolve to a string.
        const pr = await client.createPullRequest({ head: branch, base, title, body, draft });
        return pr.url;
      },
      (gh) => gh('pr', 'create', '--head', branch, '--base', base, ...text, ...this.here()),
    );
  }

  edit(number: number, change: Partial<PullRequestText>): Promise<unknown> {
    // Property names become flags: `{ title: 'A' }` gives `--title A`. Omit a property to leave
    // that part unchanged; a property set to undefined would still add its flag.
    const parts = Object.entries(change).flatMap(([name, value]) => [`--${name}`, value]);
    return this.ask<unknown>(
      'write',
      (client) => client.updatePullRequest({ pr_number: number, ...change }),
      (gh) => gh('pr', 'edit', String(number), ...parts, ...this.here()),
    );
  }

  merge(number: number, method: string, expectedHead: string): Promise<unknown> {
    // The method becomes a flag, such as `--squash`. With `--match-head-commit`, GitHub refuses
    // the merge if the branch has moved past the commit that the caller expects.
    const mergeOptions = [`--${method}`, '--match-head-commit', expectedHead];
    return this.ask<unknown>(
      'write',
      (client) => client.mergePullRequest(number, expectedHead, method),
      async (gh) => {
        try {
          return await gh('pr', 'merge', String(number), ...mergeOptions, ...this.here());
        } catch (error) {
          // The error text identifies just one reason, a ban on squash merges. The others depend
          // on the pull request's state, which takes a second request.
          const view = ['pr', 'view', String(number), '--json', BLOCK_FIELDS, ...this.here()];
          // If this request fails too, the text 'null' parses to null, and the merge's own error
          // is thrown unless its text gives the reason.
          const pullRequest = await gh(...view).catch(() => 'null');
          const reason = findReasonForRefusedMerge(JSON.parse(pullRequest), getErrorMessage(error));
          throw reason ? createMergeBlockedFailure(reason) : error;
        }
      },
    );
  }

  readSummary = async (number: number) => ({
    ...(await this.read(number, SUMMARY_FIELDS)),
    // If the repository was renamed on GitHub, chats may have stored the pull request's address with the old name.
    url_aliases: [getPullRequestUrl(this.repository, number)],
  });
  readDetails = (number: number) => this.read(number, DETAIL_FIELDS);

  files(number: number): Promise<{ items: unknown[]; filesWarning: string | undefined }> {
    return this.ask(
      'read',
      async (client) => {
        const { items, truncated } = await client.files(number);
        const part = 'Only part of the changed-file list is shown.';
        return { items, filesWarning: truncated ? part : undefined };
      },
      (gh) => readFilesWithGh(gh, this.pathOf(number)),
    );
  }

  /**
   * `fields` narrows the response on the `gh` route alone. A property that callers need must be
   * added to the filter, even if a session already returns it.
   */
  private async read(number: number, fields: string): Promise<ProviderRecord> {
    const response: unknown = await this.ask(
      'read',
      (client) => client.raw(number),
      async (gh) => JSON.parse(await gh('api', this.pathOf(number), '--jq', fields)),
    );
    if (!isRecord(response)) throw new Error('GitHub returned no pull request.');
    return response;
  }

  private pathOf = (number: number) => `repos/${this.repository}/pulls/${number}`;
  /**
   * Names the repository explicitly, because `gh` would otherwise derive it from the checkout's
   * remotes, which can differ from an authorized repository.
   */
  private here = () => ['--repo', this.repository];
  private fields = () => ['--json', FIELDS, ...this.here()];

  private environment = (purpose: GitHubCommandPurpose) =>
    this.options.commands.githubCommandEnvironment([this.url], { folder: this.root, purpose });

  /** If the repository was renamed on GitHub, returns an error that contains the new address. */
  private async findNewName(error: unknown): Promise<Error | null> {
    // Other errors skip the lookup, which would open another session.
    if (!(error instanceof GhError && error.isMissing)) return null;
    // Asks by folder alone, so the session can report a name other than the checkout's. A failure
    // here counts as no session, because the caller still has the first error to report.
    const client = await repositoryApplication(this.root).catch(() => null);
    const currentName = client?.repository;
    // Closes the session before the comparison, so that neither return below leaves it open.
    await client?.close();
    if (!currentName || isSameRepositoryName(currentName, this.repository)) return null;
    const address = `https://${getGitHubAddresses(process.env).host}/${currentName}.git`;
    return new Error(
      `This repository is now named ${currentName} on GitHub. Run git remote set-url origin ${address}, then try again.`,
    );
  }

  /** Sends a request through the checkout's repository session, or with `gh` if there is none. */
  private async ask<Answer>(
    purpose: GitHubCommandPurpose,
    byClient: (client: RepositoryClient) => Promise<Answer>,
    byGh: (gh: Gh) => Promise<Answer>,
    isSecondTry = false,
  ): Promise<Answer> {
    const signal = repositoryApplicationSignal();
    signal?.throwIfAborted();
    const client = await getGitHubRepositoryClient(this.root, this.repository);
    if (client) {
      try {
        // The `await` keeps a rejection inside this `try`. The session is closed in either case,
        // and before a second try opens another.
        return await byClient(client).finally(() => client.close());
      } catch (error) {
        const isSessionOutdated =
          error instanceof RepositoryFailure && OUTDATES_SESSION.includes(error.code);
        // The second try can't start a third. Other codes aren't repeated, notably
        // OUTCOME_UNKNOWN, after which a repeated write could take effect twice.
        if (!isSessionOutdated || isSecondTry) throw toReadableSessionError(error);
        // Must come before the second try, which could otherwise receive the same cached session.
        // If no session opens then, the request continues with `gh`.
        forgetCachedGitHubClient(this.root);
        return this.ask(purpose, byClient, byGh, true);
      }
    }

    const env = await this.environment(purpose);
    const gh: Gh = (...args) =>
      runGithubCommand(args, this.root, { env, signal, maxOutputBytes: MAX_RESPONSE_BYTES });
    try {
      return await byGh(gh);
    } catch (error) {
      // A rename is checked first, because `toReadableGitHubError` would answer the same error
      // with advice to sign in.
      throw (await this.findNewName(error)) ?? toReadableGitHubError(error);
    }
  }
}
