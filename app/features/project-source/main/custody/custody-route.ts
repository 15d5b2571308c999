import type { CustodyRoute, SourceStorageProvider } from '../../contract/custody';

/** Facts about a folder that determine where its code is stored. */
export interface CustodyProbe {
  /** The signed-in GitHub account. Null if there is none, or if it doesn't affect where the code is stored. */
  ghAccount: string | null;
  gitIdentityConfigured: boolean;
  /** The git folder as git prints it: ".git" at the top of a repository, another path in a subfolder or worktree. */
  gitDir: string | null;
  repositoryUnreadable: boolean;
  originRemoteUrl: string | null;
  /** The full name of the GitHub repository to which the git remote `origin` points. */
  existingGitHubRepo: string | null;
  /** Whether the folder's git settings name a repository on Vostrel Git. */
  isManagedCheckout: boolean;
  /** Whether the folder has no commits, or only the first one that Vostrel creates in a new project. */
  hasNoOwnHistory: boolean;
  pushEligible: boolean;
  pushBranch: string | null;
  suggestedName: string;
  managedCustodyAvailable: boolean;
  sourceProvider: SourceStorageProvider;
  custodyDeclined: boolean;
}

export interface RouteContext {
  gitInitializedByVostrel?: boolean;
}

export const requiresGitInit = ({ gitDir, repositoryUnreadable }: CustodyProbe): boolean =>
  gitDir === null && !repositoryUnreadable;

const LONGEST_NAME = 100;

/** Suggests a valid name for a GitHub repository, based on the folder's name. */
export function suggestedRepositoryName(folder: string): string {
  const name = folder.split(/[\\/]/).findLast(Boolean) ?? '';
  const plain = name
    .replace(/[^A-Za-z0-9._-]+/g, '-')
    .replace(/-+/g, '-')
    .replace(/^[-._]+/, '')
    .slice(0, LONGEST_NAME);
  return plain.replace(/(?:\.git|[-._])+$/i, '') || 'vostrel-project';
}

/**
 * Decides where a project's code is stored: on GitHub, on Vostrel Git (“forge”), or only on this computer (“local”).
 * With “prompt-gh”, the user first has to set up GitHub.
 */
export function decideCustodyRoute(
  probe: CustodyProbe,
  { gitInitializedByVostrel = false }: RouteContext = {},
): CustodyRoute {
  const { existingGitHubRepo, gitDir, originRemoteUrl, sourceProvider } = probe;
  const isTopOfRepository = gitDir === '.git';
  const onVostrelGit = probe.managedCustodyAvailable ? 'forge' : 'local';
  const isForVostrelGit = sourceProvider === 'vostrel';
  const canUseGitHub = probe.ghAccount !== null && probe.gitIdentityConfigured;

  if (existingGitHubRepo) return probe.ghAccount ? 'github' : 'local';
  if (isForVostrelGit && isTopOfRepository && probe.isManagedCheckout) return onVostrelGit;
  // The user already stores the code elsewhere, so Vostrel doesn't set up another place for it.
  if (originRemoteUrl) return 'local';
  if (probe.repositoryUnreadable || (gitDir && !isTopOfRepository)) return 'local';

  // A repository only moves to Vostrel Git if Vostrel has created it, or if it contains no commits of the user.
  const canUseVostrelGit = gitInitializedByVostrel || (isForVostrelGit && probe.hasNoOwnHistory);
  if (isForVostrelGit && (!gitDir || canUseVostrelGit)) return onVostrelGit;
  if (probe.custodyDeclined) return 'local';
  return canUseGitHub ? 'github' : 'prompt-gh';
}
