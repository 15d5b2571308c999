import { devNull } from 'node:os';
import {
  forgeRemoteUrl,
  forgeRepositoryPath,
  isProjectId,
} from '../../../../../base/common/forge-remote';
import { githubAddresses } from '../../../../../base/common/github-addresses';
import { isRepositoryName } from '../../../../../base/common/repository-name';
import type { GitSetting } from '../../../../../base/node/git';
import { refuse } from './handoff-error';

export interface CommitIdentity {
  name: string;
  email: string;
}

export interface HandoffGitHubCredential {
  /** The full name. */
  repository: string;
  /** Empty only for reading what everybody may read. */
  token: string;
  identity?: CommitIdentity;
}

export interface ForgeCredential {
  projectId: string;
  token: string;
  baseUrl: string;
  /** The file with the host's own certificate, for a host on this computer. */
  certificate: string | null;
}

/** Where a chat's code travels: all in which GitHub and Vostrel Git differ for git itself. */
export interface SourceHost {
  transport: 'github' | 'forgejo';
  /** As revisions name it. */
  repository: string;
  url: string;
  /** In which git's sign-in finds the token: it never stands in a command. */
  tokenVariable: string;
  token: string;
  env: NodeJS.ProcessEnv;
  settings: readonly GitSetting[];
  maxOutputBytes: number;
  /** For every failure of git. */
  failure: string;
  /** Who commits where git knows nobody. */
  identity?: CommitIdentity;
}

const MIB = 1024 * 1024;

/** No token has any of these. */
export const hasForeignCharacter = (token: string): boolean =>
  /\s/.test(token) || token.includes('\0');

function assertCredential(
  { repository, token }: Pick<HandoffGitHubCredential, 'repository' | 'token'>,
  mayBeEmpty = false,
): void {
  if (isRepositoryName(repository) && !hasForeignCharacter(token) && (token || mayBeEmpty)) return;
  refuse('Connect GitHub and select a GitHub repository before moving this chat.');
}

export function githubHost(
  { repository, token, identity }: HandoffGitHubCredential,
  { anonymousReadOnly = false } = {},
): SourceHost {
  assertCredential({ repository, token }, anonymousReadOnly);
  return {
    transport: 'github',
    repository,
    token,
    identity,
    url: `${githubAddresses(process.env).cloneUrl}/${repository}.git`,
    tokenVariable: 'VOSTREL_GITHUB_TOKEN',
    env: { GCM_INTERACTIVE: 'never' },
    settings: [],
    maxOutputBytes: 16 * MIB,
    failure:
      'GitHub save or checkout failed. Check repository access, branch protection, connectivity and Git conflicts. Your existing files and commits are retained.',
  };
}

/** Commits on Vostrel Git are its own: the account's address is nobody else's to see. */
const VOSTREL: CommitIdentity = { name: 'Vostrel', email: 'handoff@vostrel.invalid' };

function isPlainAddress(address: string): boolean {
  if (!URL.canParse(address)) return false;
  const { protocol, username, password, search, hash } = new URL(address);
  return protocol === 'https:' && !username && !password && !search && !hash;
}

export function vostrelGitHost(credential: ForgeCredential): SourceHost {
  const { projectId, token, baseUrl, certificate } = credential;
  const repository = forgeRepositoryPath(projectId).replace(/\.git$/, '');
  assertCredential({ repository, token });
  if (!isPlainAddress(baseUrl) || !isProjectId(projectId)) {
    refuse('Invalid managed source configuration.');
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
      // No proxy reaches this computer for itself.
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
