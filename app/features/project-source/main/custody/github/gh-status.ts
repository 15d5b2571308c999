import { getGitHubAddresses } from '../../../../../../base/common/github-addresses';
import { isRecord } from '../../../../../../base/common/is-record';
import { isolatedFromInheritedRepository, runGitCommand } from '../../../../../../base/node/git';
import { runProgram } from '../../../../../../base/node/run-program';
import type { GitHubCliConnection } from '../../../contract/github';
import { profile } from './account-checks';

const GH_TIMEOUT_MS = 15_000;
const GH_OUTPUT_BYTES = 256 * 1024;
/** The exit code of `gh` if nobody is signed in. */
const SIGNED_OUT = 4;

const runGh = (...args: string[]) =>
  runProgram('gh', args, {
    env: { ...process.env, GH_PROMPT_DISABLED: '1' },
    timeoutMs: GH_TIMEOUT_MS,
    maxOutputBytes: GH_OUTPUT_BYTES,
  });

function parse(text: Buffer): unknown {
  try {
    return JSON.parse(text.toString());
  } catch {
    return null;
  }
}

/**
 * Checks whether nobody is signed in with `gh`. Returns false if that can't be determined, as with older versions,
 * which can't list accounts.
 */
async function hasNoAccount(host: string): Promise<boolean> {
  const { GH_TOKEN, GITHUB_TOKEN } = process.env;
  if (GH_TOKEN || GITHUB_TOKEN) return false;
  const { code, stdout } = await runGh('auth', 'status', '--hostname', host, '--json', 'hosts');
  const answer = code === 0 ? parse(stdout) : null;
  if (!isRecord(answer) || !isRecord(answer.hosts)) return false;
  const accounts = answer.hosts[host];
  return accounts === undefined || (Array.isArray(accounts) && accounts.length === 0);
}

/** Returns the account that is signed in with the user's own `gh`. */
export async function readGitHubCliStatus(): Promise<GitHubCliConnection> {
  const { host } = getGitHubAddresses(process.env);
  const { code, stdout, reason } = await runGh('api', '--hostname', host, 'user');
  if (reason === 'ENOENT') {
    const error = 'Install GitHub CLI, then run gh auth login.';
    return { installed: false, connected: false, error };
  }
  const unverified = (remedy: string): GitHubCliConnection => ({
    installed: true,
    connected: false,
    verificationFailed: true,
    error: `Could not verify your GitHub CLI account. ${remedy}`,
  });
  if (code === 0) {
    try {
      return { installed: true, ...profile(parse(stdout)) };
    } catch {
      return unverified('Try refreshing.');
    }
  }
  if (code === SIGNED_OUT || (await hasNoAccount(host))) {
    const error = 'Run gh auth login in your terminal, then refresh.';
    return { installed: true, connected: false, error };
  }
  return unverified('Check your connection and refresh.');
}

/** Checks whether git has a name and an email address for commits. */
export async function readGitIdentityConfigured(homeFolder: string): Promise<boolean> {
  const isConfigured = async (name: string): Promise<boolean> => {
    const env = isolatedFromInheritedRepository();
    const read = await runGitCommand(['config', '--get', name], homeFolder, { env });
    // If git can't be started, returns true, so that no missing settings are reported.
    if (read.spawnError) return true;
    return read.code === 0 && read.stdout.trim() !== '';
  };
  const [hasName, hasEmail] = await Promise.all([
    isConfigured('user.name'),
    isConfigured('user.email'),
  ]);
  return hasName && hasEmail;
}
