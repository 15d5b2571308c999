import { realpath } from 'node:fs/promises';
import { resolve } from 'node:path';
import { githubAddresses } from '../../../../../base/common/github-addresses';
import { isRecord } from '../../../../../base/common/is-record';
import { messageOf } from '../../../../../base/common/message-of';
import { isSameRepositoryName } from '../../../../../base/common/repository-name';
import {
  hasGitCommandSucceeded,
  resolvedGitPath,
  runGit,
  withProjectGitLock,
} from '../../../../../base/node/git';
import { isManaged } from '../checkouts/github-connection';
import { suggestedRepositoryName } from '../custody/custody-route';
import {
  atGitHub,
  GhError,
  type GitHubCommands,
  runGithubCommand,
} from '../custody/github/github-commands';
import { GitHubConnectionError } from '../custody/github-backend-request';
import {
  dropOrder,
  dropReceipt,
  type GitHubRepositoryTarget,
  idOfRepository,
  REPOSITORY_NAME,
  readOrder,
  readReceipt,
  writeOrder,
  writeReceipt,
} from './creation-receipt';
import {
  GithubRepositoryCreationError,
  NAME_TAKEN,
  nameTaken,
  notSignedIn,
  postRepository,
  readLogin,
  readRepository,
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
  /** Throws if the repository is no longer wanted, for example because the project or the account has changed. */
  assertCurrent: () => void;
}

const REPOSITORY_BASENAME = /^[\w.][\w.-]{0,99}$/;
const GITHUB_OWNER = /^[A-Za-z0-9][\w-]{0,99}$/;
const SAVED = 'Your changes are saved locally.';

const webAddress = (fullName: string) => `https://${githubAddresses(process.env).host}/${fullName}`;

const refuse = (code: string, message: string, fullName?: string, cause?: unknown) =>
  new GithubRepositoryCreationError(code, message, fullName ? { fullName } : undefined, cause);

/** Returns whether GitHub has refused the creation. After any other error, the repository may exist. */
const isRefusal = (error: unknown): boolean =>
  error instanceof GithubRepositoryCreationError &&
  (error.cause instanceof GhError
    ? /^GraphQL:|already exists|HTTP 4\d\d|scope/im.test(error.cause.message)
    : !/_UNCONFIRMED$|^GITHUB_REMOTE_LINK_FAILED$/.test(error.code));

/** Connects one checkout to a repository on GitHub. */
class RepositorySetup {
  private env: NodeJS.ProcessEnv = {};

  constructor(
    private readonly root: string,
    private readonly options: GitHubRepositoryOptions,
  ) {}

  private git = (...args: string[]) =>
    runGit(args, this.root, { gitPath: this.options.gitPath ?? resolvedGitPath });

  private gh = (...args: string[]) =>
    runGithubCommand(args, this.root, { env: this.env, signal: this.options.signal });

  private hasOrigin = () => hasGitCommandSucceeded(this.git('remote', 'get-url', 'origin'));

  async run(): Promise<GitHubRepositoryTarget | null> {
    const { assertCurrent, commands, knownRepository, repositoryName } = this.options;
    assertCurrent();
    if (await this.hasOrigin()) return knownRepository ? { fullName: knownRepository } : null;
    const name = repositoryName ?? suggestedRepositoryName(this.root);
    if (!REPOSITORY_BASENAME.test(name)) {
      throw new Error('The project name cannot be used for a GitHub repository.');
    }
    const request = { folder: this.root, purpose: 'setup' as const };
    this.env = {
      ...(await commands.githubCommandEnvironment([], request)),
      GH_HOST: githubAddresses(process.env).host,
      GH_REPO: '',
    };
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
    const receipt = await readReceipt(this.git);
    if (receipt && !this.isOf(owner, receipt)) {
      throw refuse(
        'GITHUB_REPOSITORY_ACCOUNT_CHANGED',
        'A repository was created using another GitHub account. Reconnect that account before retrying.',
      );
    }
    const created =
      receipt ?? (await this.findOrdered(owner)) ?? (await this.create(`${owner}/${name}`));
    const target = await this.verifyAccess(created);
    // Someone has added another origin in the meantime, which stays. The new repository stays recorded for a later
    // attempt.
    if (await this.hasOrigin()) return target;
    await this.addOrigin(created.fullName).catch((error) => {
      assertCurrent();
      throw refuse(
        'GITHUB_REMOTE_LINK_FAILED',
        `Created ${webAddress(created.fullName)}, but could not connect it locally. Try again to connect it.`,
        created.fullName,
        error,
      );
    });
    await dropReceipt(this.git);
    return target;
  }

  private isOf = (owner: string, { fullName }: GitHubRepositoryTarget) =>
    REPOSITORY_NAME.test(fullName) && isSameRepositoryName(fullName.split('/')[0] ?? '', owner);

  /** Returns the account for which a new repository would be created. */
  private async findOwner(): Promise<string> {
    const { expectedAccount, signal } = this.options;
    const owner = await (isManaged(this.env) ? readLogin(this.env, signal) : this.loginOfGh());
    if (typeof owner !== 'string' || !GITHUB_OWNER.test(owner)) {
      throw refuse(
        'GITHUB_AUTH_REQUIRED',
        'GitHub returned an invalid account. Reconnect the Vostrel GitHub App.',
      );
    }
    const confirmed = (isManaged(this.env) && this.env.GIT_AUTHOR_NAME) || owner;
    if (expectedAccount && !isSameRepositoryName(expectedAccount, confirmed)) {
      throw refuse(
        'GITHUB_REPOSITORY_ACCOUNT_CHANGED',
        'The GitHub authorization identity changed. Review repository setup before retrying.',
      );
    }
    return owner;
  }

  private async loginOfGh(): Promise<unknown> {
    try {
      return await this.gh('api', ...atGitHub(), 'user', '--jq', '.login');
    } catch (error) {
      if (error instanceof GhError && error.isMissing) return this.withoutGh(readLogin);
      throw refuse(
        'GITHUB_AUTH_REQUIRED',
        `${SAVED} Connect GitHub in Settings > Code Backup or sign in with gh auth login, then publish again.`,
        undefined,
        error,
      );
    }
  }

  /** Calls GitHub's API with the environment's token, in case `gh` isn't installed. */
  private withoutGh<Answer>(step: (env: NodeJS.ProcessEnv) => Promise<Answer>): Promise<Answer> {
    if (!this.env.GH_TOKEN && !this.env.GITHUB_TOKEN) throw notSignedIn();
    return step(this.env);
  }

  /**
   * Finds the repository that GitHub has created if its response never arrived, for example because the application was
   * closed. Ignores a repository with content, because someone must have used it since.
   */
  private async findOrdered(owner: string): Promise<GitHubRepositoryTarget | null> {
    const fullName = await readOrder(this.git);
    if (!fullName || !this.isOf(owner, { fullName })) return null;
    const read = async (): Promise<unknown> =>
      isManaged(this.env)
        ? readRepository(fullName, this.env, this.options.signal)
        : JSON.parse(await this.gh('api', ...atGitHub(), `repos/${fullName}`));
    const repository = await read().catch(() => null);
    if (!isRecord(repository) || repository.visibility !== 'private' || repository.size)
      return null;
    return this.note({ fullName, id: idOfRepository(repository) });
  }

  private async note(created: GitHubRepositoryTarget): Promise<GitHubRepositoryTarget> {
    const { fullName } = created;
    await writeReceipt(this.git, created).catch((error) => {
      throw refuse(
        'GITHUB_REMOTE_LINK_FAILED',
        `Created ${webAddress(fullName)}, but could not save the connection. Connect that repository before retrying.`,
        fullName,
        error,
      );
    });
    await dropOrder(this.git);
    return created;
  }

  private async create(fullName: string): Promise<GitHubRepositoryTarget> {
    this.options.assertCurrent();
    const byApi = async (env: NodeJS.ProcessEnv): Promise<GitHubRepositoryTarget> => {
      const answer = await postRepository(fullName.split('/')[1] ?? '', env);
      const id = idOfRepository(answer);
      if (answer.full_name === fullName && (id || !isManaged(env))) return { fullName, id };
      throw refuse(
        'GITHUB_REPOSITORY_CREATE_FAILED',
        'GitHub created an unexpected repository. Connect the intended repository before retrying.',
      );
    };
    const byGh = () =>
      runGithubCommand(['repo', 'create', fullName, '--private'], this.root, {
        env: this.env,
      }).then(
        () => ({ fullName }),
        (error) => {
          if (error instanceof GhError && error.isMissing) return this.withoutGh(byApi);
          if (NAME_TAKEN.test(messageOf(error))) throw nameTaken(error);
          throw refuse(
            'GITHUB_REPOSITORY_CREATE_FAILED',
            `${SAVED} Could not create ${fullName}. Check GitHub permissions and whether that name already exists. If it was created, connect its remote before retrying.`,
            undefined,
            error,
          );
        },
      );
    await writeOrder(this.git, fullName);
    try {
      return await this.note(await (isManaged(this.env) ? byApi(this.env) : byGh()));
    } catch (error) {
      if (isRefusal(error)) await dropOrder(this.git);
      throw error;
    }
  }

  /** Checks that the GitHub App may use the repository. Without the App, this isn't necessary. */
  private async verifyAccess(target: GitHubRepositoryTarget): Promise<GitHubRepositoryTarget> {
    const { assertCurrent, commands } = this.options;
    assertCurrent();
    const { fullName } = target;
    if (!isManaged(this.env)) return { fullName };
    try {
      const env = await commands.githubCommandEnvironment([`${webAddress(fullName)}.git`], {
        base: this.env,
        folder: this.root,
        purpose: 'link',
        repositoryId: target.id,
      });
      const id = env.VOSTREL_GITHUB_REPOSITORY_ID;
      if (isManaged(env) && id) return { fullName, id };
      throw new GitHubConnectionError(
        'EXECUTION_UNAVAILABLE',
        'GitHub authorization changed. Refresh Code Backup and retry.',
      );
    } catch (error) {
      assertCurrent();
      const [code, reason] =
        error instanceof GitHubConnectionError
          ? [error.code, error.message]
          : [
              'GITHUB_ACCESS_UNAVAILABLE',
              'Repository access could not be verified. Check your connection and retry.',
            ];
      const message = `Created ${webAddress(fullName)}, but setup is incomplete. ${reason}`;
      throw refuse(code, message, fullName, error);
    }
  }

  private async addOrigin(fullName: string): Promise<void> {
    const asksGh = !isManaged(this.env);
    const protocol = asksGh
      ? await this.gh('config', 'get', 'git_protocol', '--host', atGitHub()[1] ?? '').catch(
          () => '',
        )
      : 'https';
    this.options.assertCurrent();
    const { host } = githubAddresses(process.env);
    const start = protocol === 'ssh' ? `git@${host}:` : `https://${host}/`;
    await this.git('remote', 'add', 'origin', `${start}${fullName}.git`);
  }
}

/**
 * Connects a checkout to its repository on GitHub, and creates a private one if the project has none. A new repository
 * is recorded until the checkout has it as its origin, so that no second one is created. Returns null if the checkout
 * already has an origin and the project knows no repository.
 */
export async function ensureGithubRepository(
  root: string,
  options: GitHubRepositoryOptions,
): Promise<GitHubRepositoryTarget | null> {
  const gitPath = options.gitPath ?? resolvedGitPath;
  const commonFolder = await runGit(['rev-parse', '--git-common-dir'], root, { gitPath });
  const key = await realpath(resolve(root, commonFolder));
  return withProjectGitLock(key, () => new RepositorySetup(root, options).run());
}
