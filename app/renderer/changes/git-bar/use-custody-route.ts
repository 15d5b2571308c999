import { startTransition, useEffect, useState } from 'react';
import type {
  CustodyRoute,
  SourceStorageProvider,
} from '../../../features/project-source/contract/custody';
import { getCodeBackupsApi } from '../../services/platform/main-process';
import { readProjectsWithDeclinedBackup } from './declined-projects';

export interface BackedUpProject {
  projectId: string | null;
  /** The project folder itself, not a chat's worktree. */
  projectPath: string | null;
  /** Whether the project is linked to a GitHub repository. */
  isOnGitHub: boolean;
  accessRole: string | undefined;
  sourceProvider: string | null | undefined;
  runsOnThisDevice: boolean;
}

interface RouteResult {
  route: CustodyRoute | null;
  /** The GitHub repository that the folder belongs to, or null if there is none. Absent if this wasn't checked. */
  existingGitHubRepo?: string | null;
  /** Whether the project should be stored on GitHub, but the user isn't signed in there yet. */
  needsGitHub?: boolean;
  /** Whether it couldn't be determined where the code is stored. Another attempt follows later. */
  isUnknown?: boolean;
}

const NOTHING: RouteResult = { route: null };
const UNKNOWN: RouteResult = { route: null, isUnknown: true };
const RETRY_INTERVAL_MS = 10_000;

/** The last known storage location of each project's code. A new chat shows it until the current location is known. */
const lastResults = new Map<string, RouteResult>();

const asProvider = (provider: unknown): SourceStorageProvider | undefined =>
  provider === 'vostrel' || provider === 'github' ? provider : undefined;

/**
 * Asks the main process where the project's code is stored. Returns `NOTHING` if backups aren't available in this
 * window, and `UNKNOWN` if the check has failed.
 */
async function requestStorageLocation(
  projectId: string,
  projectPath: string,
  provider: unknown,
): Promise<RouteResult> {
  const sourceProvider = asProvider(provider);
  const response = await getCodeBackupsApi()?.custodyProbe?.(projectPath, {
    declined: readProjectsWithDeclinedBackup().includes(projectId),
    ...(sourceProvider && { sourceProvider }),
  });
  if (!response) return NOTHING;
  if (!response.success) return UNKNOWN;
  const { route = null, existingGitHubRepo = null, ghAccount } = response;
  return { route, existingGitHubRepo, needsGitHub: route === 'prompt-gh' && !ghAccount };
}

/**
 * Returns where the project's code is stored. Requests the location again after the user has chosen another git host.
 */
export function useCodeStorageLocation(project: BackedUpProject) {
  const { projectId, projectPath, accessRole, sourceProvider, runsOnThisDevice } = project;
  const [providerChanges, setProviderChanges] = useState(0);
  const [answer, setAnswer] = useState<{ key: string; result: RouteResult } | null>(null);
  const isRelevant =
    runsOnThisDevice && projectId && projectPath && !project.isOnGitHub && accessRole !== 'member';
  const [checks, setChecks] = useState(0);
  const key = JSON.stringify([projectId, projectPath, sourceProvider, providerChanges]);

  useEffect(
    () =>
      getCodeBackupsApi()?.githubIntegration?.onSourceProviderChanged?.(() =>
        setProviderChanges((count) => count + 1),
      ),
    [],
  );

  const isKnown = answer?.key === key;
  const routeResult = (isRelevant && (isKnown ? answer.result : lastResults.get(key))) || NOTHING;
  const { needsGitHub } = routeResult;
  useEffect(() => {
    if (!needsGitHub) return;
    // The project will be stored on GitHub once the user has signed in there. When the user returns to the window,
    // checks again whether they have signed in.
    const checkAfterReturn = ({ relatedTarget }: FocusEvent) => {
      if (!relatedTarget) startTransition(() => setChecks((count) => count + 1));
    };
    // Listens on the window, because returning to the window doesn't always focus an element.
    window.addEventListener('focus', checkAfterReturn, true);
    return () => window.removeEventListener('focus', checkAfterReturn, true);
  }, [needsGitHub]);

  // If it couldn't be determined where the project's backups are stored, tries again. Otherwise, there would be no
  // backups until a restart.
  useEffect(() => {
    if (!routeResult.isUnknown) return;
    const timer = setInterval(() => setChecks((count) => count + 1), RETRY_INTERVAL_MS);
    return () => clearInterval(timer);
  }, [routeResult.isUnknown]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: must check again whenever `checks` increases
  useEffect(() => {
    if (!isRelevant) return;
    let isCurrent = true;
    requestStorageLocation(projectId, projectPath, sourceProvider)
      .catch((error) => {
        console.error('[managed-custody] route probe threw; treating as not routed:', error);
        return UNKNOWN;
      })
      .then((result) => {
        lastResults.set(key, result);
        if (isCurrent) setAnswer({ key, result });
      });
    return () => {
      isCurrent = false;
    };
  }, [isRelevant, projectId, projectPath, sourceProvider, key, checks]);

  return { providerChanges, isKnown, ...routeResult };
}
