/*
 * Runs a local HTTP server that plays three roles: it answers the API's requests for repositories,
 * serves bare git repositories as plain files, and decides what a simulated gh program does. That
 * program is a small script that posts its arguments and token to the server and carries out the
 * answer. Tests change the public fields to provoke refusals, a missing sign-in or an old gh. An
 * instance comes from start, which must finish before the address is usable, and stop deletes its
 * folder.
 */
import { once } from 'node:events';
import { chmod, mkdir, mkdtemp, readFile, writeFile } from 'node:fs/promises';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { SETTING } from '../../base/common/setting-names';
import { runGit } from '../../base/node/git/run-git-fixture';
import { removeFolderWithRetries } from '../../base/node/remove-folder-fixture';

/** What the simulated `gh` does when it is called: it prints text, clones a repository if requested, and exits. */
interface GhAnswer {
  /**
   * Ignored when a clone is requested, because the program then exits with git's status.
   */
  code?: number;
  stdout?: string;
  stderr?: string;
  /**
   * The program clones from address and then records origin as the remote, so the clone appears to
   * come from a different URL than the one that was read.
   */
  clone?: { address: string; origin: string };
}

interface Repository {
  id: number;
  full_name: string;
  visibility: string;
  default_branch: string;
  owner: { id: number };
}

/**
 * The token of the account that gh is signed in to. It is used when gh runs without GH_TOKEN.
 */
const ADA = 'ghp_standInForTheTokenOfAda0';

/** Returns the source code of a simulated `gh`, which requests its answers from this server. */
const ghProgram = (address: string) => `#!${process.execPath}
const { spawnSync } = require('node:child_process');
const args = process.argv.slice(2);
const body = JSON.stringify({ args, token: process.env.GH_TOKEN });
fetch('${address}/gh', { method: 'POST', body }).then((answer) => answer.json()).then((answer) => {
  process.stdout.write(answer.stdout ?? '');
  process.stderr.write(answer.stderr ?? '');
  if (answer.clone) {
    const folder = args[3];
    const git = (...words) => spawnSync('git', words, { stdio: 'inherit' }).status;
    process.exitCode = git('clone', answer.clone.address, folder);
    if (!process.exitCode) git('-C', folder, 'remote', 'set-url', 'origin', answer.clone.origin);
  } else process.exitCode = answer.code ?? 0;
});
`;

/**
 * Simulates GitHub and the program `gh`. A test can choose the answers of `gh`, including those that the installed `gh`
 * doesn't give, such as errors of GitHub or the output of an older version.
 */
export class ScriptedGitHub {
  /**
   * Empty until start has learned which port the server got.
   */
  address = '';
  /** The repositories by their lower-case names. A renamed one has two names. */
  readonly repositories = new Map<string, Repository>();
  /** The tokens that can read all repositories. */
  readonly tokens = new Set([ADA]);
  /**
   * Matters only if GH_TOKEN isn't set, because a token from the environment takes precedence.
   */
  isSignedIn = true;
  isOldGh = false;
  /** If set, every request for a repository gets this response. */
  refusal: { status: number; headers?: Record<string, string> } | null = null;
  /** Called whenever `gh` runs. If this function returns an answer, `gh` gives that answer instead of its usual one. */
  onGh: (args: string[]) => GhAnswer | undefined | Promise<GhAnswer | undefined> = () => undefined;

  private constructor(
    private readonly server: Server,
    readonly folder: string,
  ) {}

  static async start(): Promise<ScriptedGitHub> {
    const folder = await mkdtemp(join(tmpdir(), 'github-'));
    // The callback uses standIn before its declaration. This works because it runs only when a
    // request arrives, and the server starts listening after the assignment.
    const server = createServer((request, response) => {
      standIn.answer(request, response).catch((error) => {
        response.writeHead(500).end(String(error));
      });
    });
    const standIn = new ScriptedGitHub(server, folder);
    // Port 0 lets the system choose a free port, so several instances can run side by side.
    server.listen(0, '127.0.0.1');
    await once(server, 'listening');
    standIn.address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
    await mkdir(standIn.programs);
    const gh = join(standIn.programs, 'gh');
    await writeFile(gh, ghProgram(standIn.address));
    await chmod(gh, 0o755);
    return standIn;
  }

  /** The folder that contains `gh`, for the `PATH`. */
  get programs(): string {
    return join(this.folder, 'programs');
  }

  get settings(): Record<string, string> {
    return {
      [SETTING.githubHost]: '127.0.0.1',
      [SETTING.githubApiUrl]: `${this.address}/api`,
      [SETTING.githubCloneUrl]: this.address,
    };
  }

  originOf = (fullName: string) => `https://127.0.0.1/${fullName}.git`;

  async addRepository(fullName: string, from: string): Promise<Repository> {
    // The folder's name is in lower case, and answer converts requested names in the same way, so
    // the spelling in a URL doesn't matter.
    const path = join(this.folder, `${fullName}.git`.toLowerCase());
    // Lets a test add a repository again under the same name, since git refuses to clone into a
    // folder that has content.
    await removeFolderWithRetries(path);
    await runGit(['clone', '--bare', '-q', from, path], this.folder);
    // Writes the index files that git needs to clone over HTTP from a server that only delivers
    // files, as answer does. Without them the clone can't find the branches.
    await runGit(['--git-dir=.', 'update-server-info'], path);
    const repository = {
      id: 100 + this.repositories.size,
      full_name: fullName,
      visibility: 'private',
      default_branch: 'main',
      owner: { id: 7 },
    };
    this.repositories.set(fullName.toLowerCase(), repository);
    return repository;
  }

  async stop(): Promise<void> {
    // Ends connections that are kept alive, which could otherwise delay the closing of the server.
    this.server.closeAllConnections();
    this.server.close();
    await removeFolderWithRetries(this.folder);
  }

  private async answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    // Removes the query, which git adds to some requests:
    // "/ada/shop.git/info/refs?service=git-upload-pack" becomes "/ada/shop.git/info/refs".
    const path = decodeURIComponent((request.url ?? '').split('?')[0] ?? '');
    if (path === '/gh') {
      const parts: Buffer[] = [];
      for await (const part of request) parts.push(part);
      const { args, token } = JSON.parse(Buffer.concat(parts).toString());
      response.end(JSON.stringify((await this.onGh(args)) ?? this.answerGh(args, token)));
    } else if (path.startsWith('/api/repos/')) {
      const token = request.headers.authorization?.replace('Bearer ', '') ?? '';
      const { status, headers, body } = this.lookUp(path.slice('/api/repos/'.length), token);
      response.writeHead(status, headers).end(JSON.stringify(body));
    } else {
      // Splits "/Ada/Shop.git/HEAD" into "/Ada/Shop.git" and "/HEAD". Only the first part is put
      // in lower case, because names inside a git folder are case-sensitive.
      const [, repository = '', rest = ''] = /^(\/[^/]+\/[^/]+)(\/.*)$/.exec(path) ?? [];
      const file = await readFile(join(this.folder, repository.toLowerCase(), rest)).catch(
        () => null,
      );
      response.writeHead(file ? 200 : 404).end(file);
    }
  }

  private lookUp(fullName: string, token: string) {
    // The refusal's own headers replace the empty default if it has some.
    if (this.refusal) return { headers: {}, ...this.refusal, body: { message: 'Refused' } };
    const found = this.tokens.has(token) && this.repositories.get(fullName.toLowerCase());
    if (found) return { status: 200, headers: {}, body: found };
    // An unknown token gives 401, and a known token with an unknown repository gives 404.
    const status = this.tokens.has(token) ? 404 : 401;
    return { status, headers: {}, body: { message: status === 404 ? 'Not Found' : 'Bad' } };
  }

  /**
   * The default applies when the program sent no token, because JSON leaves out undefined values.
   * An empty GH_TOKEN is sent as empty text and counts as not signed in.
   */
  private answerGh(
    [command, action, ...more]: string[],
    token = this.isSignedIn ? ADA : '',
  ): GhAnswer {
    switch (command) {
      case '--version':
        return { stdout: 'gh version 2.60.0\n' };
      case 'auth':
        if (this.isOldGh && more.includes('--active')) {
          return { code: 1, stderr: 'unknown flag: --active\n\nUsage:  gh auth status [flags]' };
        }
        return token
          ? { stdout: action === 'token' ? token : 'Logged in' }
          : { code: 1, stderr: 'You are not logged into any GitHub hosts.' };
      case 'api': {
        // The API path is the last argument, so options before it are skipped.
        const path = [action, ...more].at(-1) ?? '';
        const { status, body } = this.lookUp(path.replace('/repos/', ''), token);
        if (status === 200) return { stdout: JSON.stringify(body) };
        return { code: 1, stderr: `gh: ${'message' in body ? body.message : ''} (HTTP ${status})` };
      }
      default: {
        // For "gh repo clone ada/shop folder", the first two words are command and action, so the
        // repository comes first in the rest.
        const fullName = more[0] ?? '';
        const address = `${this.address}/${fullName}.git`;
        return { clone: { address, origin: this.originOf(fullName) } };
      }
    }
  }
}
