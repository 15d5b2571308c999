import { isRecord } from '../../../../../base/common/is-record';
import { returnOnGitError } from '../../../../../base/node/git';
import { GithubRepositoryCreationError } from './github-repository-api';

export interface GitHubRepositoryTarget {
  fullName: string;
  /** GitHub's ID of the repository. Known only if the GitHub App is connected. */
  id?: string;
}

type Git = (...args: string[]) => Promise<string>;

const CREATED_REPOSITORY_KEY = 'vostrel.publish-created-repository';
const REQUESTED_NAME_KEY = 'vostrel.publish-ordered-repository';
export const REPOSITORY_NAME = /^[A-Za-z0-9][\w-]{0,99}\/[\w.-]+$/;

function parse(text: string): GitHubRepositoryTarget {
  if (!text.startsWith('{')) return { fullName: text };
  try {
    const { fullName, id } = JSON.parse(text);
    if (typeof fullName === 'string' && /^[1-9]\d*$/.test(id)) return { fullName, id };
  } catch {
    // Ignore the parse error, because the code below throws an error for any invalid value.
  }
  throw new GithubRepositoryCreationError(
    'GITHUB_REMOTE_LINK_FAILED',
    'The saved repository receipt is invalid. Connect the intended repository before retrying.',
  );
}

/** Returns the repository that GitHub has created for this checkout, if it hasn't been added as the origin yet. */
export async function readRepositoryCreatedOnGitHub(
  git: Git,
): Promise<GitHubRepositoryTarget | null> {
  const text = await git('config', '--local', '--get', CREATED_REPOSITORY_KEY).catch(
    returnOnGitError(''),
  );
  return text ? parse(text) : null;
}

export async function recordRepositoryCreatedOnGitHub(
  git: Git,
  { fullName, id }: GitHubRepositoryTarget,
) {
  await git(
    'config',
    '--local',
    CREATED_REPOSITORY_KEY,
    id ? JSON.stringify({ fullName, id }) : fullName,
  );
}

export const forgetRepositoryCreatedOnGitHub = (git: Git) =>
  git('config', '--local', '--unset', CREATED_REPOSITORY_KEY).catch(() => '');

/**
 * Returns the name of the repository that GitHub was last asked to create, or an empty string if GitHub has already
 * responded.
 */
export const readNameOfRequestedGitHubRepository = (git: Git) =>
  git('config', '--local', '--get', REQUESTED_NAME_KEY).catch(returnOnGitError(''));
export const recordPendingRepositoryCreation = (git: Git, fullName: string) =>
  git('config', '--local', REQUESTED_NAME_KEY, fullName);
export const clearPendingRepositoryCreation = (git: Git) =>
  git('config', '--local', '--unset', REQUESTED_NAME_KEY).catch(() => '');

/** Returns the repository's ID from GitHub's response, or undefined if there is none. */
export const getRepositoryId = (response: unknown): string | undefined => {
  const id = isRecord(response) ? response.id : undefined;
  return Number.isSafeInteger(id) && Number(id) > 0 ? String(id) : undefined;
};
