import { devNull } from 'node:os';
import { getGitHubAddresses } from '../../../../../base/common/github-addresses';
import { isRepositoryName } from '../../../../../base/common/repository-name';
import {
  forgeRemoteUrl,
  getVostrelGitRepositoryPath,
  isProjectId,
} from '../../../../../base/common/vostrel-git-addresses';
import type { GitSetting } from '../../../../../base/node/git';
import { throwHandoffError } from './handoff-error';

export interface CommitIdentity {
  name: string;
  email: string;
}

export interface HandoffGitHubCredential {
  /** The owner and name, separated by a slash. */
  repository: string;
  /** The access token. Empty if a public repository is only read. */
  token: string;
  identity?: CommitIdentity;
}

export interface ForgeCredential {
  projectId: string;
  token: string;
  baseUrl: string;
  /** The file with the host's own certificate, if the host runs on this computer. */
  certificate: string | null;
}

/**
 * The git host through which a chat's code is transferred. Contains everything that differs between GitHub and Vostrel
 * Git.
 */
export interface SourceHost {
  transport: 'github' | 'forgejo';
  /** The name that identifies the repository in a `HandoffRevision`. */
  repository: string;
  url: string;
  /** The environment variable from which git reads the token, so that no command line contains it. */
  tokenVariable: string;
  token: string;
  env: NodeJS.ProcessEnv;
  settings: readonly GitSetting[];
  maxOutputBytes: number;
  /** The error message for any failure of git. */
  failure: string;
  /** The author of commits if git has no name and email. */
  identity?: CommitIdentity;
}

const MIB = 1024 * 1024;

/** Returns whether the token contains whitespace or NUL, which no valid token has. */
export const hasInvalidTokenCharacter = (token: string): boolean =>
  /\s/.test(token) || token.includes('\0');

function assertCredential(
  { repository, token }: Pick<HandoffGitHubCredential, 'repository' | 'token'>,
  mayBeEmpty = false,
): void {
  if (isRepositoryName(repository) && !hasInvalidTokenCharacter(token) && (token || mayBeEmpty))
    return;
  throwHandoffError('Connect GitHub and select a GitHub repository before moving this chat.');
}

/**
 * Returns the settings with which git accesses a repository on GitHub. With `anonymousReadOnly`, no token is needed.
 */
export function createGitHubSourceHost(
  { repository, token, identity }: HandoffGitHubCredential,
  { anonymousReadOnly = false } = {},
): SourceHost {
  assertCredential({ repository, token }, anonymousReadOnly);
  return {
    transport: 'github',
    repository,
    token,
    identity,
    url: `${getGitHubAddresses(process.env).cloneUrl}/${repository}.git`,
    tokenVariable: 'VOSTREL_GITHUB_TOKEN',
    env: { GCM_INTERACTIVE: 'never' },
    settings: [],
    maxOutputBytes: 16 * MIB,
    failure:
      'GitHub save or checkout failed. Check repository access, branch protection, connectivity and Git conflicts. Your existing files and commits are retained.',
  };
}

/** The author of commits on Vostrel Git. It is the same for all users, so that their email addresses stay private. */
const VOSTREL: CommitIdentity = { name: 'Vostrel', email: 'handoff@vostrel.invalid' };

function isPlainAddress(address: string): boolean {
  if (!URL.canParse(address)) return false;
  const { protocol, username, password, search, hash } = new URL(address);
  return protocol === 'https:' && !username && !password && !search && !hash;
}

/** Returns the settings with which git accesses a project's repository on Vostrel Git. */
export function createVostrelGitSourceHost(credential: ForgeCredential): SourceHost {
  const { projectId, token, baseUrl, certificate } = credential;
  const repository = getVostrelGitRepositoryPath(projectId).replace(/\.git$/, '');
  assertCredential({ repository, token });
  if (!isPlainAddress(baseUrl) || !isProjectId(projectId)) {
    throwHandoffError('Invalid managed source configuration.');
  }
  const { name, email } = VOSTREL;
  return {
    transport: 'forgejo',
    repository,
    token,
    url: forgeRemoteUrl(baseUrl, projectId),
    tokenVariable: 'VOSTREL_FORGE_TOKEN',
    env: {
      GIT_CONFIG_GLOBAL: devNull,
      GIT_CONFIG_NOSYSTEM: '1',
      GIT_AUTHOR_NAME: name,
      GIT_COMMITTER_NAME: name,
      GIT_AUTHOR_EMAIL: email,
      GIT_COMMITTER_EMAIL: email,
    },
    settings: [
      { key: 'http.sslVerify', value: 'true' },
      // Disables the user's proxy for a host on this computer, because the proxy can't reach it.
      ...(certificate
        ? [
            { key: 'http.sslCAInfo', value: certificate },
            { key: 'http.proxy', value: '' },
          ]
        : []),
    ],
    maxOutputBytes: 32 * MIB,
    failure:
      'Managed source transfer failed. Your files are retained; retry after checking connectivity and access.',
    identity: VOSTREL,
  };
}
