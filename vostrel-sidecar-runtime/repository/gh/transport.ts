/*
 * Turns a command line or an API request into one run of the packaged `gh` with a token that the
 * caller supplies. Both ways lead through `perform`, which checks the input, waits for the cleanup
 * of old folders, lets `start` run the program in a fresh temporary home, and removes the token
 * from the output. After that, `run` shortens long output and saves it in the workspace, whereas
 * `fetch` rejects a response that is too long. The program finder, the queue for saved files and
 * the command guard are shared by all invocations of one transport.
 */
import { chmod, lstat, mkdtemp, readdir, realpath, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { getGitHubAddresses } from '../../../base/common/github-addresses';
import { getErrorMessage } from '../../../base/common/message-of';
import { CommandGuard } from '../../../base/node/command-guard';
import { withGitSettings } from '../../../base/node/git';
import { type RunResult, runProgram } from '../../../base/node/run-program';
import type { RepositoryInvocationResult } from '../command-line-result';
import { GITHUB_API_VERSION, type ProviderFetch } from '../github/http';
import { parseGitHubCliResponse } from './api-response';
import {
  checkGitHubInvocation,
  createErrorForUnstartedCommand,
  LARGEST_GH_INPUT_BYTES,
} from './command-line';
import { createUnavailableProgramFailure, GitHubCliProgram } from './packaged-program';
import { createSandboxedGhCommand } from './sandbox';
import { SavedOutputs } from './saved-output';

interface GitHubCliOptions {
  /** The application's folder, which contains the packaged `gh`. */
  resourceRoot: string;
  /**
   * Must lead to a file named `gh` inside `resourceRoot`, or `GitHubCliProgram` refuses it.
   */
  executablePath: string;
  /**
   * Without it, `gh` gets a `PATH` that contains no programs, and so finds no git.
   */
  gitPath?: string;
}

export interface GitHubCliInvocation {
  argv: readonly string[];
  /**
   * At most 65,536 bytes in UTF-8.
   */
  stdin?: string;
  /**
   * Has to match `APP_TOKEN`, or the invocation is refused before anything starts.
   */
  token: string;
  /** The full name of the repository ("owner/name"), or an empty string for API requests, which don't need it. */
  repository: string;
  /** The folder in which `gh` runs, and in which long output is saved. */
  workspace: string;
  /**
   * The folder that git shares between worktrees, which can lie outside the workspace. The macOS
   * sandbox makes it readable and writable; on Linux it has no effect.
   */
  gitCommonDirectory?: string;
  signal?: AbortSignal;
}

export interface GitHubCliTransport {
  /** Sends a request to GitHub's API. */
  fetch: ProviderFetch;
  /** Runs a command line. */
  run: (invocation: GitHubCliInvocation) => Promise<RepositoryInvocationResult>;
}

/**
 * Links `makeHome` to the sweep, which recognizes its folders by this prefix.
 */
const HOME_PREFIX = 'vostrel-repository-gh-';
/**
 * Has to stay well above `TIMEOUT_MS`. Otherwise, a second instance of the application could
 * delete the home of a command that is still running.
 */
const LEFT_BEHIND_AFTER_MS = 600_000;
const TIMEOUT_MS = 240_000;
/**
 * Applies to standard output and standard error together.
 */
const MOST_OUTPUT_BYTES = 10 * 1024 * 1024;
const INLINE_BYTES = 65_536;
/**
 * Includes the status line and headers, because `gh` prints them before the body.
 */
const LARGEST_RESPONSE_BYTES = 802_816;
/**
 * Counts UTF-16 units, as `slice` does, and matters only above `INLINE_BYTES`: 60,000 ASCII
 * characters are returned whole, but of 70,000 only the first 24,000.
 */
const INLINE_STDOUT = 24_000;
const INLINE_STDERR = 8000;
/** Matches the tokens that a GitHub App gets for a user or an installation. */
const APP_TOKEN = /^gh[us]_[A-Za-z0-9_.-]+$/;
const NOT_SAVED =
  'Output was truncated and could not be saved. The reported invocation outcome still applies; do not repeat a write to retrieve output.';

/** The environment variables with the user's network settings, such as proxies, which `gh` needs too. */
const NETWORK_VARIABLES = [
  'HTTPS_PROXY',
  'https_proxy',
  'NO_PROXY',
  'no_proxy',
  'SSL_CERT_FILE',
  'SSL_CERT_DIR',
];

/**
 * Braces are placeholders that `gh api` fills in, and the URL parser reads a backslash as a slash
 * and drops line breaks. With such characters, the requested path could differ from the one that
 * was checked.
 */
const NO_PATH = /[{}\\\r\n\0]/;
/**
 * Tested without the query. `/repos/ada/shop` and `/repos/ada/shop/pulls` match, but `/users/ada`
 * doesn't, because nothing may follow `user`.
 */
const API_PATH = /^\/(?:graphql|user|repos\/[\w.-]+\/[\w.-]+(?:\/.*)?)$/;
const METHODS = ['GET', 'POST', 'PUT', 'PATCH'];

/** Deletes temporary folders that an earlier run of the application has left behind. */
export async function sweepExpiredGitHubCliContexts(
  folder = tmpdir(),
  now = Date.now(),
): Promise<void> {
  const names = (await readdir(folder)).filter((name) => name.startsWith(HOME_PREFIX));
  for (const path of names.map((name) => join(folder, name))) {
    // The folder may have disappeared since it was listed. `lstat` doesn't follow symbolic links,
    // so a link doesn't count as a directory below.
    const status = await lstat(path).catch(() => null);
    const isLeftBehind =
      status?.isDirectory() &&
      status.uid === process.getuid?.() &&
      (status.mode & 0o077) === 0 &&
      now - status.mtimeMs > LEFT_BEHIND_AFTER_MS;
    if (isLeftBehind) await rm(path, { recursive: true, force: true });
  }
}

async function makeHome(): Promise<string> {
  // The rules of the macOS sandbox apply to real paths, while the temporary folder is reached
  // through a symbolic link there.
  const home = await realpath(await mkdtemp(join(tmpdir(), HOME_PREFIX)));
  // Sets the exact mode regardless of the umask. The sweep skips folders that give rights to the
  // group or others.
  await chmod(home, 0o700);
  // `GH_CONFIG_DIR` points to this folder itself, so `gh` reads its settings from here.
  await writeFile(join(home, 'config.yml'), 'prompt: disabled\ntelemetry: disabled\n', {
    mode: 0o600,
  });
  return home;
}

/**
 * Returns the environment for `gh`. Except for the network settings, it contains none of the user's own variables.
 */
function environmentFor(
  { token, repository }: GitHubCliInvocation,
  home: string,
  git: string | undefined,
): NodeJS.ProcessEnv {
  // Leaves out variables that are unset or empty, so that `gh` doesn't receive them as empty
  // strings.
  const networkSettings = NETWORK_VARIABLES.flatMap((name) => {
    const value = process.env[name];
    return value ? [[name, value]] : [];
  });
  // All of them point to the temporary home, so `gh` doesn't find the user's sign-in there, and
  // what it writes is deleted with the folder.
  const folderVariables = [
    'HOME',
    'GH_CONFIG_DIR',
    'XDG_CONFIG_HOME',
    'XDG_DATA_HOME',
    'XDG_STATE_HOME',
  ];
  const enabledVariables = [
    'GH_PROMPT_DISABLED',
    'GH_NO_UPDATE_NOTIFIER',
    'GH_NO_EXTENSION_UPDATE_NOTIFIER',
    'DO_NOT_TRACK',
    'NO_COLOR',
  ];
  // `PATH` contains only the folder of git, and the D-Bus address leads nowhere, so a keyring
  // can't be reached over the session bus. The two git settings keep the repository's hooks and a
  // configured file monitor from starting programs when `gh` calls git.
  return withGitSettings(
    {
      ...Object.fromEntries(networkSettings),
      ...Object.fromEntries(folderVariables.map((name) => [name, home])),
      ...Object.fromEntries(enabledVariables.map((name) => [name, '1'])),
      PATH: git ? dirname(git) : '/nonexistent',
      GH_TOKEN: token,
      GH_HOST: getGitHubAddresses(process.env).host,
      GH_REPO: repository,
      GH_TELEMETRY: 'disabled',
      GH_PAGER: '',
      PAGER: '',
      GIT_TERMINAL_PROMPT: '0',
      GIT_CONFIG_NOSYSTEM: '1',
      GIT_CONFIG_GLOBAL: '/dev/null',
      DBUS_SESSION_BUS_ADDRESS: 'unix:path=/nonexistent',
    },
    [
      { key: 'core.hooksPath', value: '/dev/null' },
      { key: 'core.fsmonitor', value: 'false' },
    ],
  );
}

const sizeOf = ({ stdout, stderr }: RepositoryInvocationResult): number =>
  Buffer.byteLength(stdout) + Buffer.byteLength(stderr);

/**
 * Creates functions that run the packaged `gh` with a given token, separately from the user's own sign-in and
 * settings.
 */
export function createGitHubCliTransport({
  resourceRoot,
  executablePath,
  gitPath,
}: GitHubCliOptions): GitHubCliTransport {
  const program = new GitHubCliProgram(resourceRoot, executablePath);
  const saved = new SavedOutputs();
  const guard = new CommandGuard();
  // Starts at once, but `perform` waits for it. A failure is only logged, so it doesn't prevent
  // commands from running.
  const sweep = sweepExpiredGitHubCliContexts().catch((error) => {
    console.warn('[repository] old folders of gh could not be removed:', getErrorMessage(error));
  });

  async function start(invocation: GitHubCliInvocation): Promise<RunResult> {
    const { argv, stdin, signal } = invocation;
    // Comes before `makeHome`, so a refused program leaves no folder behind.
    const path = await program.find();
    const home = await makeHome();
    try {
      const resolve = (optionalPath: string | undefined) =>
        optionalPath ? realpath(optionalPath) : undefined;
      const [workspace, git, gitCommonDirectory] = await Promise.all([
        realpath(invocation.workspace),
        resolve(gitPath),
        resolve(invocation.gitCommonDirectory),
      ]);
      const paths = { program: path, home, workspace, git, gitCommonDirectory };
      const command = await createSandboxedGhCommand(paths, argv);
      if (!command) throw createUnavailableProgramFailure();
      const [first, ...words] = command;
      // The guard's variables come last, so they win over others of the same name.
      const env = { ...environmentFor(invocation, home, git), ...guard.environment };
      // The `await` is necessary. Without it, `finally` would delete the home while `gh` is still
      // using it.
      return await runProgram(first, words, {
        cwd: workspace,
        env,
        input: stdin,
        signal,
        timeoutMs: TIMEOUT_MS,
        maxBothBytes: MOST_OUTPUT_BYTES,
        guard,
      });
    } finally {
      // A failed deletion must not replace the result or the error of the command. A later sweep
      // removes the folder.
      await rm(home, { recursive: true, force: true, maxRetries: 3 }).catch(() => {});
    }
  }

  async function perform(invocation: GitHubCliInvocation): Promise<RepositoryInvocationResult> {
    const { argv, stdin = '', token } = invocation;
    checkGitHubInvocation(argv);
    if (!APP_TOKEN.test(token)) {
      throw createErrorForUnstartedCommand(
        'CONNECTION_REQUIRED',
        'Connect the Vostrel GitHub App.',
      );
    }
    if (Buffer.byteLength(stdin) > LARGEST_GH_INPUT_BYTES) {
      throw createErrorForUnstartedCommand('INVALID_ARGUMENT', 'CLI stdin exceeds the limit.');
    }
    await sweep;
    const ended = await start(invocation);
    // Only a program that did not start is an error here. One that was stopped midway may already
    // have changed something on GitHub, so it returns the status `unknown` with the output so far.
    if (ended.failure === 'not-started') throw createUnavailableProgramFailure();

    // The token can't be empty here, because `APP_TOKEN` has matched. An empty one would insert
    // the replacement between all characters.
    const redact = (text: string) => text.replaceAll(token, '[REDACTED]');
    return {
      stdout: redact(ended.stdout.toString()),
      stderr: redact(ended.stderr),
      exit_code: ended.code,
      invocation_status: ended.code === null ? 'unknown' : 'completed',
    };
  }

  async function run(invocation: GitHubCliInvocation): Promise<RepositoryInvocationResult> {
    const result = await perform(invocation);
    if (sizeOf(result) <= INLINE_BYTES) return result;
    const { stdout, stderr } = result;
    const shown = {
      ...result,
      stdout: stdout.slice(0, INLINE_STDOUT),
      stderr: stderr.slice(0, INLINE_STDERR),
    };
    // The command has already run, so a failure to save must not hide its outcome. The shortened
    // output is returned with a note instead.
    try {
      const workspace = await realpath(invocation.workspace);
      const { path, size: bytes } = await saved.save(workspace, { stdout, stderr });
      return { ...shown, persisted_output_path: path, persisted_output_size: bytes };
    } catch {
      return { ...shown, stderr: `${shown.stderr}\n${NOT_SAVED}` };
    }
  }

  return {
    run,
    async fetch(address, { method, headers, body, signal }) {
      const { apiUrl, host } = getGitHubAddresses(process.env);
      const url = new URL(address);
      const path = address.slice(apiUrl.length);
      const isAllowed =
        address.startsWith(`${apiUrl}/`) &&
        API_PATH.test(path.split('?')[0] ?? '') &&
        !(url.hash || url.username || url.password || NO_PATH.test(path)) &&
        METHODS.includes(method);
      if (!isAllowed) throw createUnavailableProgramFailure();
      // `--include` prints the status line and headers, from which `parseGitHubCliResponse` builds
      // the response.
      const words = ['api', '--hostname', host, '--include', '--method', method];
      const header = (text: string) => words.push('--header', text);
      header(`Accept: ${headers.Accept ?? 'application/vnd.github+json'}`);
      header(`X-GitHub-Api-Version: ${GITHUB_API_VERSION}`);
      // An empty body is still sent; only `undefined` means that there is none. `--input -` makes
      // `gh` read it from standard input, so the limit for `stdin` applies.
      if (body !== undefined) {
        words.push('--input', '-');
        header('Content-Type: application/json');
      }
      // `--` ends the options, and the path loses its first slash: `/repos/ada/shop/pulls` becomes
      // `repos/ada/shop/pulls`. Without an `Authorization` header the token is empty, which
      // `perform` refuses.
      const invocation = {
        argv: [...words, '--', path.slice(1)],
        ...(body !== undefined && { stdin: body }),
        token: (headers.Authorization ?? '').replace(/^Bearer /, ''),
        repository: '',
        workspace: resourceRoot,
        signal,
      };
      // Uses `perform` instead of `run`, which would shorten a long response and save the rest to a file.
      const response = await perform(invocation);
      const isWhole = sizeOf(response) <= LARGEST_RESPONSE_BYTES;
      // The exit code isn't checked here, because `gh` also fails for answers such as 404, which
      // the parser returns as normal responses.
      if (response.invocation_status !== 'completed' || !isWhole) {
        throw new Error('Incomplete GitHub product response');
      }
      return parseGitHubCliResponse(response.stdout, response.exit_code);
    },
  };
}
