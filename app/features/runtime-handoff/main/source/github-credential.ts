/*
 * Finds out which GitHub repository a checkout's origin names, and which token and commit identity
 * this computer can supply for it. The origin decides first: without a valid repository name, no
 * token is looked up. The token then comes from the first source that has one, and must pass a
 * format check before it is returned with the repository and the identity.
 */
import { getGitHubAddresses } from '../../../../../base/common/github-addresses';
import { isRepositoryName } from '../../../../../base/common/repository-name';
import { resolvedGitPath } from '../../../../../base/node/git';
import { parseGitHubRepositoryFullName } from '../../../../../base/node/github-repository-name';
import { runProgram } from '../../../../../base/node/run-program';
import { readGhToken } from '../../../project-source/main/checkouts/github-identity';
import type { GitHubCommands } from '../../../project-source/main/custody/github/github-commands';
import {
  type CommitIdentity,
  type HandoffGitHubCredential,
  hasInvalidTokenCharacter,
} from './source-host';

const TIMEOUT_MS = 10_000;
const OUTPUT_BYTES = 32 * 1024;
const LONGEST_TOKEN = 16_384;

/** Returns the address of the checkout's origin, or an empty string if there is none. */
export async function readOrigin(checkout: string): Promise<string> {
  const { code, stdout } = await runProgram(resolvedGitPath, ['remote', 'get-url', 'origin'], {
    cwd: checkout,
    timeoutMs: TIMEOUT_MS,
    maxOutputBytes: OUTPUT_BYTES,
  });
  return code === 0 ? stdout.toString().trim() : '';
}

/** Returns the password for GitHub that the user's git has stored, without asking the user. */
async function askGit(checkout: string, repository: string): Promise<string> {
  const { host } = getGitHubAddresses(process.env);
  // The two empty strings make the joined text end in two line breaks: one ends the path line, and
  // the other is the blank line that tells git the description is complete.
  const question = ['protocol=https', `host=${host}`, `path=${repository}.git`, '', ''];
  // Nobody can answer a prompt here, so git and its credential manager are told not to show one.
  // Otherwise the call could hang until the timeout of 10 seconds.
  const { code, stdout } = await runProgram(resolvedGitPath, ['credential', 'fill'], {
    cwd: checkout,
    timeoutMs: TIMEOUT_MS,
    maxOutputBytes: OUTPUT_BYTES,
    env: { ...process.env, GIT_TERMINAL_PROMPT: '0', GCM_INTERACTIVE: 'never', GIT_ASKPASS: '' },
    input: question.join('\n'),
  });
  const [, password = ''] = /^password=(.*)$/m.exec(stdout.toString()) ?? [];
  return code === 0 ? password.trim() : '';
}

/**
 * Uses `||` rather than `??`, so that a GH_TOKEN of only spaces, which trims to nothing, still
 * falls back to GITHUB_TOKEN.
 */
export const getGitHubToken = ({ GH_TOKEN, GITHUB_TOKEN }: NodeJS.ProcessEnv): string =>
  GH_TOKEN?.trim() || GITHUB_TOKEN?.trim() || '';

export const isValidGitHubToken = (token: string): boolean =>
  token !== '' && token.length <= LONGEST_TOKEN && !hasInvalidTokenCharacter(token);

/**
 * Returns an identity only if both the name and the email are set, so a commit never gets half of
 * it from here.
 */
export function readCommitIdentityFromEnvironment(env: NodeJS.ProcessEnv): {
  identity?: CommitIdentity;
} {
  const { GIT_AUTHOR_NAME: name, GIT_AUTHOR_EMAIL: email } = env;
  return name && email ? { identity: { name, email } } : {};
}

/** Returns this computer's credentials for the checkout's origin, or null if the origin isn't on GitHub. */
export async function readHandoffGitHubCredential(
  checkout: string,
  commands: GitHubCommands,
): Promise<HandoffGitHubCredential | null> {
  const origin = await readOrigin(checkout);
  const repository = parseGitHubRepositoryFullName(origin);
  if (!isRepositoryName(repository)) return null;
  const env = await commands.githubCommandEnvironment([origin], { folder: checkout });
  // Each source is asked only if the ones before it gave nothing. A token that is found but
  // malformed ends in the error below, without trying the next source.
  const token =
    getGitHubToken(env) || (await readGhToken(checkout)) || (await askGit(checkout, repository));
  if (!isValidGitHubToken(token)) {
    throw new Error(
      'GitHub authentication could not be reused from this desktop. SSH-only authentication needs a live desktop connection; connect GitHub on the desktop before an offline cloud handoff. No VM login is required.',
    );
  }
  return { repository, token, ...readCommitIdentityFromEnvironment(env) };
}
