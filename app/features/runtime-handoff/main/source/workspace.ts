import { devNull } from 'node:os';
import { isAbsolute } from 'node:path';
import {
  type GitSetting,
  getBranchName,
  hasGitCommandSucceeded,
  resolvedGitPath,
  returnOnGitError,
  runGit,
  splitAtNul,
  withGitSettings,
} from '../../../../../base/node/git';
import { throwHandoffError } from './handoff-error';
import type { SourceHost } from './source-host';

interface HandoffGitOptions {
  input?: string;
  /** The path of an index file that is used instead of the checkout's own. */
  index?: string;
}

/** A checkout, and the git host through which its code is transferred. */
export interface HandoffWorkspace {
  root: string;
  host: SourceHost;
  gitPath: string;
  /** Runs git, and returns its unchanged output. */
  git(args: readonly string[], options?: HandoffGitOptions): Promise<string>;
  /** Runs git, and returns its output without surrounding whitespace. */
  read(...args: string[]): Promise<string>;
  /** Like `read`, but returns an empty string if git fails. */
  ask(...args: string[]): Promise<string>;
  /** Runs git, and splits its output at NUL characters. */
  list(...args: string[]): Promise<string[]>;
  succeeds(...args: string[]): Promise<boolean>;
}

const TIMEOUT_MS = 180_000;
const PATHS_AT_ONCE = 64;

/** Returns the environment of this process without variables that could change what git does. */
export function createEnvironmentWithoutGitVariables(): NodeJS.ProcessEnv {
  const programs = process.env.GIT_EXEC_PATH?.trim();
  const others = Object.entries(process.env).filter(([name]) => !name.startsWith('GIT_'));
  return {
    ...Object.fromEntries(others),
    ...(programs && isAbsolute(programs) && { GIT_EXEC_PATH: programs }),
  };
}

/**
 * Returns settings that override the user's own git settings if those could start programs, ask questions or follow
 * redirects.
 */
function settingsFor({ url, token, tokenVariable, settings }: SourceHost): GitSetting[] {
  const script = `printf 'username=x-access-token\\npassword=%s\\n' "$${tokenVariable}"`;
  return [
    { key: 'core.hooksPath', value: devNull },
    { key: 'core.fsmonitor', value: 'false' },
    { key: 'commit.gpgsign', value: 'false' },
    { key: 'http.followRedirects', value: 'false' },
    // The empty value disables the user's own credential helpers.
    { key: 'credential.helper', value: '' },
    // Git runs a credential helper that begins with `!` as a shell command, and appends an argument. Wrapping the
    // command in a function discards that argument.
    ...(token
      ? [{ key: `credential.${new URL(url).origin}.helper`, value: `!f() { ${script}; }; f` }]
      : []),
    ...settings,
  ];
}

/**
 * Returns functions that run git in a checkout, with the credentials for the host. If git fails, most of them throw the
 * host's error message.
 */
export function openHandoffWorkspace(
  root: string,
  host: SourceHost,
  gitPath = resolvedGitPath,
): HandoffWorkspace {
  const env = withGitSettings(
    { ...createEnvironmentWithoutGitVariables(), ...host.env, [host.tokenVariable]: host.token },
    settingsFor(host),
  );
  const run: HandoffWorkspace['git'] = (args, { input, index } = {}) =>
    runGit(args, root, {
      env: index ? { ...env, GIT_INDEX_FILE: index } : env,
      gitPath,
      input,
      timeoutMs: TIMEOUT_MS,
      preserveOutput: true,
      maxOutputBytes: host.maxOutputBytes,
    });
  const fail = (error: unknown) => throwHandoffError(host.failure, error);
  const git: HandoffWorkspace['git'] = (...call) => run(...call).catch(fail);
  const read: HandoffWorkspace['read'] = async (...args) => (await git(args)).trim();
  return {
    root,
    host,
    gitPath,
    git,
    read,
    ask: async (...args) => (await run(args).catch(returnOnGitError('')).catch(fail)).trim(),
    list: async (...args) => splitAtNul(await git(args)),
    succeeds: (...args) => hasGitCommandSucceeded(run(args)).catch(fail),
  };
}

/** Runs a git command in several steps if there are too many paths for one command line. */
export async function runGitWithPaths(
  workspace: HandoffWorkspace,
  args: readonly string[],
  paths: readonly string[],
): Promise<void> {
  for (let start = 0; start < paths.length; start += PATHS_AT_ONCE) {
    await workspace.git([...args, '--', ...paths.slice(start, start + PATHS_AT_ONCE)]);
  }
}

export const readCommonGitFolder = ({ read }: HandoffWorkspace): Promise<string> =>
  read('rev-parse', '--path-format=absolute', '--git-common-dir');

/** Returns the commit that is checked out, or an empty string before the first one. */
export const readHeadCommit = ({ ask }: HandoffWorkspace): Promise<string> =>
  ask('rev-parse', '--verify', 'HEAD');

/** Returns the branch that is checked out, or an empty string if HEAD is detached. */
export const readBranchName = async ({ ask }: HandoffWorkspace): Promise<string> =>
  getBranchName(await ask('symbolic-ref', '--quiet', 'HEAD'));
