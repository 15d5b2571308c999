import { spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { appendFile, mkdir, mkdtemp, rename, rm, symlink, writeFile } from 'node:fs/promises';
import type { Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createAdaptorServer, getRequestListener, type HttpBindings } from '@hono/node-server';
import { type Context, Hono, type MiddlewareHandler } from 'hono';
import { GH_HELPER } from '../../app/features/project-source/main/custody/github/token-environment';
import { SETTING } from '../../base/common/setting-names';
import { runGit } from '../../base/node/git/run-git-fixture';
import { removeFolderWithRetries } from '../../base/node/remove-folder-fixture';
import { type GitRequest, type GitServer, startGitServer } from './git-server';
import { apiRoutes, loginRoutes } from './github-routes';
import type { Check, PullRequest } from './pull-requests';

/** Whether `gh` is installed. Tests that need it are skipped otherwise. */
export const isGhInstalled = spawnSync('gh', ['--version']).status === 0;

export interface User {
  id: number;
  login: string;
}

export interface Repository {
  id: number;
  /** The owner and the name, such as "ada/shop". */
  full_name: string;
  visibility: string;
  default_branch: string;
  owner: User;
  permissions: { push: boolean };
}

/** An access token of a user. Tokens of the GitHub App can only access the repositories that were selected for it. */
export interface Token {
  user: User;
  isApps?: boolean;
}

const ADA: User = { id: 7, login: 'ada' };
const GRACE: User = { id: 8, login: 'grace' };

type Requested = { Bindings: HttpBindings };

/**
 * Responds to a request with `answer` instead of the usual response. If `answer` is a network error, closes the
 * connection.
 */
function sendInstead(c: Context<Requested>, answer: Response): Response {
  if (answer.type !== 'error') return answer;
  c.env.incoming.socket.destroy();
  return c.body(null);
}

/**
 * Simulates GitHub for the real `gh` and git: its API, the sign-in of devices, and repositories. The programs use
 * GitHub's own addresses, which `signIn` redirects to this computer.
 */
export class GitHub {
  readonly users = [ADA, GRACE];
  readonly tokens = new Map<string, Token>();
  /** The repositories by their lower-case names. */
  readonly repositories = new Map<string, Repository>();
  readonly pullRequests: PullRequest[] = [];
  readonly checks: Check[] = [];
  /** The merge policy that is returned for every repository. */
  readonly policy = { state: 'CLEAN', reviewDecision: '', allowsSquash: true };
  /** The names of the checks that each branch with classic protection requires, by branch. */
  readonly protectedBranches = new Map<string, string[]>();
  /** The lower-case names of repositories that the GitHub App can't access. */
  readonly withheld = new Set<string>();
  /** The state of each sign-in, keyed by the code that the user enters on GitHub's page. */
  readonly devices = new Map<string, 'pending' | 'denied' | 'expired' | User>();
  /** The method and path of each request, such as "POST /graphql". Requests from git are included. */
  readonly requests: string[] = [];
  /** Called before each request. If it returns a response, that is sent instead, and the request has no effect. */
  onRequest: (request: string) => Response | undefined | Promise<Response | undefined> = () =>
    undefined;
  /** Called after each request has taken effect. If it returns a response, that is sent instead of the usual one. */
  afterRequest: (request: string) => Response | undefined = () => undefined;
  /** How many seconds the tokens of the GitHub App are valid. */
  secondsToLive = 8 * 60 * 60;
  private address = '';
  private servers: Server[] = [];
  private git: GitServer | undefined;

  private constructor(readonly folder: string) {}

  static async start(): Promise<GitHub> {
    const github = new GitHub(await mkdtemp(join(tmpdir(), 'github-')));
    const note: MiddlewareHandler<Requested> = async (c, next) => {
      const request = `${c.req.method} ${c.req.path.replace(/^\/api/, '')}`;
      github.requests.push(request);
      const answer = await github.onRequest(request);
      if (answer) return sendInstead(c, answer);
      await next();
      const hiding = github.afterRequest(request);
      if (hiding) c.res = sendInstead(c, hiding);
    };
    const api = apiRoutes(github);
    const pages = new Hono().use(note).route('/api', api).route('/', loginRoutes(github));
    const forGh = new Hono().use(note).route('/', api);
    github.git = await startGitServer(
      github.folder,
      (request) => github.mayUse(request),
      (fullName) => github.repositories.get(fullName.toLowerCase())?.full_name,
      getRequestListener(forGh.fetch),
      async (request) => {
        github.requests.push(request);
        return github.onRequest(request);
      },
    );
    const serve = ({ fetch }: Hono<Requested>) => createAdaptorServer({ fetch }) as Server;
    const loopback = serve(pages).listen(0, '127.0.0.1');
    github.servers = [loopback, serve(forGh).listen(github.socket)];
    await Promise.all(github.servers.map((server) => once(server, 'listening')));
    github.address = `http://127.0.0.1:${(loopback.address() as AddressInfo).port}`;
    return github;
  }

  private get socket(): string {
    return join(this.folder, 'gh');
  }

  get apiUrl(): string {
    return `${this.address}/api`;
  }

  /**
   * The environment variables that make the application and the local cloud service use this simulated GitHub and its
   * GitHub App.
   */
  get settings(): Record<string, string> {
    return {
      [SETTING.githubApiUrl]: this.apiUrl,
      [SETTING.githubLoginUrl]: this.address,
      [SETTING.githubAppClientId]: 'Iv1.ofthetests',
      [SETTING.githubAppSlug]: 'vostrel-tests',
    };
  }

  /**
   * Configures git and `gh` in a home folder so that they use this server. Also signs `user` in to `gh`, unless `user`
   * is null. `GIT_SSL_CAINFO` must be unset, because it would override git's setting for the certificate.
   */
  async signIn(
    homeFolder: string,
    user: User | null = ADA,
    settingsFolder = join(homeFolder, '.config'),
  ): Promise<void> {
    const folder = join(settingsFolder, 'gh');
    await mkdir(folder, { recursive: true });
    await writeFile(join(folder, 'config.yml'), `http_unix_socket: ${this.socket}\n`);
    await rm(join(folder, 'hosts.yml'), { force: true });
    if (user) {
      const token = `ghp_ofGh${user.login}`;
      this.tokens.set(token, { user });
      const lines = ['github.com:', `user: ${user.login}`, `oauth_token: ${token}`];
      await writeFile(join(folder, 'hosts.yml'), `${lines.join('\n    ')}\n`);
    }
    const settings = `${this.git?.settings}[credential "https://github.com"]\n\thelper = "${GH_HELPER}"\n`;
    await appendFile(join(homeFolder, '.gitconfig'), settings);
  }

  /**
   * The environment variables that make `gh` use this server. They are needed for the `gh` that the application
   * provides to agents, because that `gh` has no configuration file.
   */
  get network(): Record<string, string> {
    return this.git?.environment ?? {};
  }

  find(fullName: string, { user, isApps }: Token): Repository | null {
    const name = fullName.toLowerCase();
    const repository = this.repositories.get(name);
    const isOpen = repository?.owner === user && !(isApps && this.withheld.has(name));
    return isOpen ? repository : null;
  }

  /** Returns null if the name is already taken. */
  async createRepository(fullName: string): Promise<Repository | null> {
    const key = fullName.toLowerCase();
    const owner = this.users.find(({ login }) => key.startsWith(`${login}/`));
    if (!owner || this.repositories.has(key)) return null;
    const repository = {
      id: 100 + this.repositories.size,
      full_name: fullName,
      visibility: 'private',
      default_branch: 'main',
      owner,
      permissions: { push: true },
    };
    this.repositories.set(key, repository);
    await runGit(['init', '--bare', '-q', '-b', 'main', this.pathOf(fullName)], this.folder);
    return repository;
  }

  /** Renames a repository. It can still be found by its earlier name. */
  async rename(earlier: string, fullName: string): Promise<void> {
    const repository = this.repositories.get(earlier.toLowerCase());
    if (!repository) throw new Error(`There is no ${earlier}.`);
    repository.full_name = fullName;
    this.repositories.set(fullName.toLowerCase(), repository);
    for (const pr of this.pullRequests) {
      if (pr.repository === earlier.toLowerCase()) pr.repository = fullName.toLowerCase();
    }
    await rename(this.pathOf(earlier), this.pathOf(fullName));
    await symlink(this.pathOf(fullName), this.pathOf(earlier));
  }

  pathOf = (fullName: string) => join(this.folder, `${fullName.toLowerCase()}.git`);

  /** Runs git in a repository and returns its output, as in `github.read('ada/shop', 'log', '--format=%s')`. */
  read = (fullName: string, ...args: string[]) =>
    runGit(['--git-dir=.', ...args], this.pathOf(fullName), { gitPath: 'git' });

  async stop(): Promise<void> {
    this.git?.close();
    for (const server of this.servers) {
      server.closeAllConnections();
      server.close();
    }
    await removeFolderWithRetries(this.folder);
  }

  private mayUse({ fullName, token }: GitRequest): boolean {
    const holder = this.tokens.get(token);
    return holder !== undefined && this.find(fullName, holder) !== null;
  }
}
