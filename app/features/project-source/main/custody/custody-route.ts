import type { CustodyRoute, SourceStorageProvider } from '../../contract/custody';

/** What is known of a folder that may become a backed-up project. */
export interface CustodyProbe {
  /** Who is signed in to GitHub; null for nobody, and where that makes no difference. */
  ghAccount: string | null;
  gitIdentityConfigured: boolean;
  /** Git's own answer: ".git" at the top of a repository, another path in a part or a worktree of one. */
  gitDir: string | null;
  repositoryUnreadable: boolean;
  originRemoteUrl: string | null;
  /** The full name of the repository that the origin leads to. */
  existingGitHubRepo: string | null;
  /** The folder knows its repository on Vostrel Git. */
  isManagedCheckout: boolean;
  /** There is no commit but the one that Vostrel makes in a new project. */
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

/** A name that GitHub takes, by the folder's own. */
export function suggestedRepositoryName(folder: string): string {
  const name = folder.split(/[\\/]/).findLast(Boolean) ?? '';
  const plain = name
    .replace(/[^A-Za-z0-9._-]+/g, '-')
    .replace(/-+/g, '-')
    .replace(/^[-._]+/, '')
    .slice(0, LONGEST_NAME);
  return plain.replace(/(?:\.git|[-._])+$/i, '') || 'vostrel-project';
}

/** Where a project's code is kept. */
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
  if (originRemoteUrl) return 'local';
  if (probe.repositoryUnreadable || (gitDir && !isTopOfRepository)) return 'local';

  const isOurs = gitInitializedByVostrel || (isForVostrelGit && probe.hasNoOwnHistory);
  if (isForVostrelGit && (!gitDir || isOurs)) return onVostrelGit;
  if (probe.custodyDeclined) return 'local';
  return canUseGitHub ? 'github' : 'prompt-gh';
}
