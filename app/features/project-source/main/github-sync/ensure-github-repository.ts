/*
 * Gives a checkout an `origin` remote that leads to its GitHub repository, and creates a private
 * repository if none is known. The setup runs under a lock for the Git repository. It notes the
 * requested name and then the created repository in the local Git configuration, so that a later
 * run can continue after an interruption instead of creating another repository. The environment
 * with the GitHub credentials is prepared early in the run, and the steps that talk to GitHub
 * depend on it. They use either the GitHub App's credential or the `gh` command, with direct API
 * calls if `gh` is missing.
 */
import { realpath } from 'node:fs/promises';
import { resolve } from 'node:path';
import { getGitHubAddresses } from '../../../../../base/common/github-addresses';
import { isRecord } from '../../../../../base/common/is-record';
import { getErrorMessage } from '../../../../../base/common/message-of';
import { isSameRepositoryName } from '../../../../../base/common/repository-name';
import {
  hasGitCommandSucceeded,
  resolvedGitPath,
  runGit,
  withProjectGitLock,
} from '../../../../../base/node/git';
import { hasGitHubAppCredential } from '../checkouts/github-connection';
import { suggestedRepositoryName } from '../custody/custody-route';
import {
  GhError,
  type GitHubCommands,
  getHostnameOptionForGitHubCli,
  runGithubCommand,
} from '../custody/github/github-commands';
import { GitHubConnectionError } from '../custody/github-backend-request';
import {
  clearPendingRepositoryCreation,
  forgetRepositoryCreatedOnGitHub,
  type GitHubRepositoryTarget,
  getRepositoryId,
  REPOSITORY_NAME,
  readNameOfRequestedGitHubRepository,
  readRepositoryCreatedOnGitHub,
  recordPendingRepositoryCreation,
  recordRepositoryCreatedOnGitHub,
} from './created-repository-record';
import {
  createGitHubRepository,
  createNameTakenError,
  createNotSignedInError,
  fetchGitHubUsername,
  GithubRepositoryCreationError,
  NAME_TAKEN,
  readGitHubRepository,
} from './github-repository-api';

interface GitHubRepositoryOptions {
  commands: GitHubCommands;
  gitPath?: string;
  /** Cancels requests that only read. The creation of a repository is never canceled. */
  signal?: AbortSignal;
  /** The full name of the repository that the project already has. */
  knownRepository?: string | null;
  /** The name for a new repository; by default, the folder's name. */
  repositoryName?: string;
  /** The GitHub account that the user has confirmed. No repository is created for any other account. */
  expectedAccount?: string;
  /**
   * Has to throw to stop an outdated setup, because its return value is ignored. It is called
   * again after waiting, for example right before a repository is requested or the remote is
   * added.
   */
  assertCurrent: () => void;
}

const REPOSITORY_BASENAME = /^[\w.][\w.-]{0,99}$/;
const GITHUB_OWNER = /^[A-Za-z0-9][\w-]{0,99}$/;
const SAVED = 'Your changes are saved locally.';

const webAddress = (fullName: string) =>
  `https://${getGitHubAddresses(process.env).host}/${fullName}`;

const refuse = (code: string, message: string, fullName?: string, cause?: unknown) =>
  new GithubRepositoryCreationError(code, message, fullName ? { fullName } : undefined, cause);

/** Returns whether GitHub has refused the creation. After any other error, the repository may exist. */
function isRefusal(error: unknown): boolean {
  // An unknown kind of error proves nothing about the outcome, so the requested name stays
  // recorded and the next run looks for that repository.
  if (!(error instanceof GithubRepositoryCreationError)) return false;
  if (error.cause instanceof GhError) {
    // The `m` flag lets `^GraphQL:` match at the start of a later line of the output too. `HTTP
    // 422` counts as a refusal, but `HTTP 502` doesn't, because the server may have failed after
    // creating the repository.
    return /^GraphQL:|already exists|HTTP 4\d\d|scope/im.test(error.cause.message);
  }
  // These codes stand for an unconfirmed creation, or for a repository that exists but couldn't be
  // recorded or linked.
  return !/_UNCONFIRMED$|^GITHUB_REMOTE_LINK_FAILED$/.test(error.code);
}

/** Connects one checkout to a repository on GitHub. */
class RepositorySetup {
  /**
   * Empty until `run` fills it. `gh`, `withoutGh` and the credential checks read it, so they must
   * not be used before that.
   */
  private env: NodeJS.ProcessEnv = {};

  constructor(
    private readonly root: string,
    private readonly options: GitHubRepositoryOptions,
  ) {}

  private git = (...args: string[]) =>
    runGit(args, this.root, { gitPath: this.options.gitPath ?? resolvedGitPath });

  /**
   * Passes on the abort signal, so it is only for commands that read. `createWithGh` calls
   * `runGithubCommand` itself for this reason.
   */
  private gh = (...args: string[]) =>
    runGithubCommand(args, this.root, { env: this.env, signal: this.options.signal });

  private hasOrigin = () => hasGitCommandSucceeded(this.git('remote', 'get-url', 'origin'));

  async run(): Promise<GitHubRepositoryTarget | null> {
    const { assertCurrent, commands, knownRepository, repositoryName } = this.options;
    assertCurrent();
    // An existing origin is left as it is, and its address isn't compared with the known
    // repository. Without a known name, the result is null.
    if (await this.hasOrigin()) return knownRepository ? { fullName: knownRepository } : null;
    const name = repositoryName ?? suggestedRepositoryName(this.root);
    if (!REPOSITORY_BASENAME.test(name)) {
      throw new Error('The project name cannot be used for a GitHub repository.');
    }
    const request = { folder: this.root, purpose: 'setup' as const };
    // The entries after the spread take precedence over the returned environment, so `gh` uses the
    // configured host whatever that environment contains.
    this.env = {
      ...(await commands.githubCommandEnvironment([], request)),
      GH_HOST: getGitHubAddresses(process.env).host,
      GH_REPO: '',
    };
    // A known repository is only verified and linked. This branch returns before the code that can
    // create one.
    if (knownRepository) {
      if (!REPOSITORY_NAME.test(knownRepository)) {
        throw new Error('The project has an invalid GitHub repository link.');
      }
      const target = await this.verifyAccess({ fullName: knownRepository });
      await this.addOrigin(knownRepository);
      return target;
    }

    const owner = await this.findOwner();
    assertCurrent();
    const recordedRepository = await readRepositoryCreatedOnGitHub(this.git);
    // Stops here instead of creating a second repository in the current account, which would leave
    // the recorded one without a link to this checkout.
    if (recordedRepository && !this.isOf(owner, recordedRepository)) {
      throw refuse(
        'GITHUB_REPOSITORY_ACCOUNT_CHANGED',
        'A repository was created using another GitHub account. Reconnect that account before retrying.',
      );
    }
    // Goes from the most certain source to the least. A new repository is requested only if there
    // is neither a record of a created one nor a usable one under the name requested earlier.
    const created =
      recordedRepository ??
      (await this.findRequested(owner)) ??
      (await this.create(`${owner}/${name}`));
    // If this throws, the record stays in the Git configuration, and the next run continues with
    // the same repository.
    const target = await this.verifyAccess(created);
    // An origin that the user has added in the meantime must not be replaced.
    if (await this.hasOrigin()) return target;
    // If the setup is outdated by now, `assertCurrent` throws first, and that error is reported
    // instead of the failed link.
    await this.addOrigin(created.fullName).catch((error) => {
      assertCurrent();
      throw refuse(
        'GITHUB_REMOTE_LINK_FAILED',
        `Created ${webAddress(created.fullName)}, but could not connect it locally. Try again to connect it.`,
        created.fullName,
        error,
      );
    });
    // Comes after the remote is added, because until then the record is what connects this
    // checkout to the new repository.
    await forgetRepositoryCreatedOnGitHub(this.git);
    return target;
  }

  /**
   * Compares only the part before the slash, for example `acme` in `acme/site`. A malformed name
   * belongs to nobody.
   */
  private isOf = (owner: string, { fullName }: GitHubRepositoryTarget) =>
    REPOSITORY_NAME.test(fullName) && isSameRepositoryName(fullName.split('/')[0] ?? '', owner);

  /** Returns the account for which a new repository would be created. */
  private async findOwner(): Promise<string> {
    const { expectedAccount, signal } = this.options;
    const usesApp = hasGitHubAppCredential(this.env);
    const owner = usesApp ? await fetchGitHubUsername(this.env, signal) : await this.loginOfGh();
    // The login comes from a command or a response, so its type and form are checked at runtime
    // before it becomes part of a repository name.
    if (typeof owner !== 'string' || !GITHUB_OWNER.test(owner)) {
      throw refuse(
        'GITHUB_AUTH_REQUIRED',
        'GitHub returned an invalid account. Reconnect the Vostrel GitHub App.',
      );
    }
    // With the App, the confirmed account is compared with `GIT_AUTHOR_NAME` if that is set. The
    // method still returns the login, which is the owner in the repository's full name.
    const currentAccount = (usesApp && this.env.GIT_AUTHOR_NAME) || owner;
    if (expectedAccount && !isSameRepositoryName(expectedAccount, currentAccount)) {
      throw refuse(
        'GITHUB_REPOSITORY_ACCOUNT_CHANGED',
        'The GitHub authorization identity changed. Review repository setup before retrying.',
      );
    }
    return owner;
  }

  private async loginOfGh(): Promise<unknown> {
    try {
      return await this.gh('api', ...getHostnameOptionForGitHubCli(), 'user', '--jq', '.login');
    } catch (error) {
      // Only a missing `gh` leads to the direct request. If `gh` is there but fails, the user is
      // asked to connect or sign in.
      if (error instanceof GhError && error.isMissing) return this.withoutGh(fetchGitHubUsername);
      throw refuse(
        'GITHUB_AUTH_REQUIRED',
        `${SAVED} Connect GitHub in Settings > Code Backup or sign in with gh auth login, then publish again.`,
        undefined,
        error,
      );
    }
  }

  /**
   * Runs a step that calls GitHub's API directly, with the token in the environment. This works even if `gh` isn't
   * installed.
   */
  private withoutGh<Answer>(step: (env: NodeJS.ProcessEnv) => Promise<Answer>): Promise<Answer> {
    if (!this.env.GH_TOKEN && !this.env.GITHUB_TOKEN) throw createNotSignedInError();
    return step(this.env);
  }

  /**
   * Finds a repository that GitHub created for a request whose response never arrived, for example because the
   * application was closed. Ignores a repository with content, because someone must have used it since.
   */
  private async findRequested(owner: string): Promise<GitHubRepositoryTarget | null> {
    const fullName = await readNameOfRequestedGitHubRepository(this.git);
    // A name requested for another account is skipped, not refused, because it isn't known whether
    // that repository was ever created.
    if (!fullName || !this.isOf(owner, { fullName })) return null;
    const readRepository = async (): Promise<unknown> => {
      if (hasGitHubAppCredential(this.env)) {
        return readGitHubRepository(fullName, this.env, this.options.signal);
      }
      const output = await this.gh('api', ...getHostnameOptionForGitHubCli(), `repos/${fullName}`);
      return JSON.parse(output);
    };
    // Any failure counts as not found, including a lost connection. The run then goes on to
    // request a repository.
    const repository = await readRepository().catch(() => null);
    if (!isRecord(repository)) return null;
    // A private repository with a size of 0, or without a size, is taken over. One that is public
    // or has a size of 12 isn't.
    const isUnused = repository.visibility === 'private' && !repository.size;
    return isUnused ? this.note({ fullName, id: getRepositoryId(repository) }) : null;
  }

  /**
   * Saves the created repository before clearing the requested name. If the application stops in
   * between, both entries exist, and `run` prefers the saved repository. In the reverse order,
   * neither might exist.
   */
  private async note(created: GitHubRepositoryTarget): Promise<GitHubRepositoryTarget> {
    const { fullName } = created;
    await recordRepositoryCreatedOnGitHub(this.git, created).catch((error) => {
      throw refuse(
        'GITHUB_REMOTE_LINK_FAILED',
        `Created ${webAddress(fullName)}, but could not save the connection. Connect that repository before retrying.`,
        fullName,
        error,
      );
    });
    await clearPendingRepositoryCreation(this.git);
    return created;
  }

  private async create(fullName: string): Promise<GitHubRepositoryTarget> {
    this.options.assertCurrent();
    // Has to be written before the request is sent. Otherwise, a repository whose response is lost
    // couldn't be found by `findRequested`.
    await recordPendingRepositoryCreation(this.git, fullName);
    try {
      const created = hasGitHubAppCredential(this.env)
        ? await this.createWithApi(fullName, this.env)
        : await this.createWithGh(fullName);
      // The `await` keeps a failure of `note` inside this `try`. Its error code doesn't count as a
      // refusal by itself, so the requested name is kept.
      return await this.note(created);
    } catch (error) {
      // After a refusal there is nothing to look for later. After an uncertain result, the name
      // stays for the next run.
      if (isRefusal(error)) await clearPendingRepositoryCreation(this.git);
      throw error;
    }
  }

  private async createWithApi(
    fullName: string,
    env: NodeJS.ProcessEnv,
  ): Promise<GitHubRepositoryTarget> {
    // Only the name is sent, not the owner, so the full name in the answer is compared below to
    // detect a repository in another account.
    const answer = await createGitHubRepository(fullName.split('/')[1] ?? '', env);
    const id = getRepositoryId(answer);
    // With the App's credential, the answer must also contain a valid ID. With another token, the
    // ID may be missing.
    const isComplete = id !== undefined || !hasGitHubAppCredential(env);
    if (answer.full_name === fullName && isComplete) return { fullName, id };
    throw refuse(
      'GITHUB_REPOSITORY_CREATE_FAILED',
      'GitHub created an unexpected repository. Connect the intended repository before retrying.',
    );
  }

  private async createWithGh(fullName: string): Promise<GitHubRepositoryTarget> {
    try {
      // Creating a repository must not be interrupted, so `runGithubCommand` gets no abort signal.
      const create = ['repo', 'create', fullName, '--private'];
      await runGithubCommand(create, this.root, { env: this.env });
      return { fullName };
    } catch (error) {
      // A missing `gh` can't have sent a request, so trying the API can't create the repository
      // twice.
      if (error instanceof GhError && error.isMissing) {
        return this.withoutGh((env) => this.createWithApi(fullName, env));
      }
      if (NAME_TAKEN.test(getErrorMessage(error))) throw createNameTakenError(error);
      // The original error is passed on as the cause, because `isRefusal` reads the message of a
      // `GhError` there.
      throw refuse(
        'GITHUB_REPOSITORY_CREATE_FAILED',
        `${SAVED} Could not create ${fullName}. Check GitHub permissions and whether that name already exists. If it was created, connect its remote before retrying.`,
        undefined,
        error,
      );
    }
  }

  /** Checks that the GitHub App may use the repository. Without the App, this isn't necessary. */
  private async verifyAccess(target: GitHubRepositoryTarget): Promise<GitHubRepositoryTarget> {
    const { assertCurrent, commands } = this.options;
    assertCurrent();
    const { fullName } = target;
    if (!hasGitHubAppCredential(this.env)) return { fullName };
    try {
      // Requests an environment for this one repository. The ID is taken from the result, so a
      // target without an ID, such as a known repository, gets one here.
      const env = await commands.githubCommandEnvironment([`${webAddress(fullName)}.git`], {
        base: this.env,
        folder: this.root,
        purpose: 'link',
        repositoryId: target.id,
      });
      const id = env.VOSTREL_GITHUB_REPOSITORY_ID;
      if (hasGitHubAppCredential(env) && id) return { fullName, id };
      // Thrown inside the `try`, so that the `catch` below adds the repository's name and keeps
      // this code and message.
      throw new GitHubConnectionError(
        'EXECUTION_UNAVAILABLE',
        'GitHub authorization changed. Refresh Code Backup and retry.',
      );
    } catch (error) {
      assertCurrent();
      let code = 'GITHUB_ACCESS_UNAVAILABLE';
      let reason = 'Repository access could not be verified. Check your connection and retry.';
      if (error instanceof GitHubConnectionError) {
        code = error.code;
        reason = error.message;
      }
      const message = `Created ${webAddress(fullName)}, but setup is incomplete. ${reason}`;
      throw refuse(code, message, fullName, error);
    }
  }

  private async addOrigin(fullName: string): Promise<void> {
    const { host } = getGitHubAddresses(process.env);
    let protocol = 'https';
    if (!hasGitHubAppCredential(this.env)) {
      // Reads which protocol the user has chosen when signing in with `gh`. The address of the new remote must use the
      // same protocol.
      const readProtocol = this.gh('config', 'get', 'git_protocol', '--host', host);
      // If `gh` is missing or has no answer, HTTPS is used.
      protocol = await readProtocol.catch(() => 'https');
    }
    // Reading the protocol may have taken a while, so the setup is checked once more directly
    // before the remote is added.
    this.options.assertCurrent();
    // SSH addresses have a colon between host and owner, and HTTPS addresses have a slash. For
    // `acme/site`, both end in `acme/site.git`.
    const baseAddress = protocol === 'ssh' ? `git@${host}:` : `https://${host}/`;
    await this.git('remote', 'add', 'origin', `${baseAddress}${fullName}.git`);
  }
}

/** Connects a checkout to the project's repository on GitHub. If the project has none, creates a private repository. */
export async function ensureGithubRepository(
  root: string,
  options: GitHubRepositoryOptions,
): Promise<GitHubRepositoryTarget | null> {
  const gitPath = options.gitPath ?? resolvedGitPath;
  const commonFolder = await runGit(['rev-parse', '--git-common-dir'], root, { gitPath });
  // Git may print a relative path such as `.git`, so it is resolved from the checkout. Linked
  // worktrees have the same common folder and therefore share one lock, as they also share remotes
  // and the local configuration.
  const key = await realpath(resolve(root, commonFolder));
  return withProjectGitLock(key, () => new RepositorySetup(root, options).run());
}
