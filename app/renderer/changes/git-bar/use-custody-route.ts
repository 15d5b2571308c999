import { startTransition, useEffect, useState } from 'react';
import type {
  CustodyRoute,
  SourceStorageProvider,
} from '../../../features/project-source/contract/custody';
import { codeBackups } from '../../services/platform/main-process';
import { readDeclinedProjects } from './declined-projects';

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
  /** The GitHub repository that the folder belongs to. Absent if that wasn't checked. */
  existingGitHubRepo?: string | null;
  /** Whether the project should be stored on GitHub, but no GitHub account is signed in. */
  needsGitHub?: boolean;
  /** Whether the place could not be determined, for example because the application doesn't know the folder yet. */
  isUnknown?: boolean;
}

const NOTHING: RouteResult = { route: null };
const UNKNOWN: RouteResult = { route: null, isUnknown: true };
const RETRY_INTERVAL_MS = 10_000;

/** The last result for each project. The next chat of the project shows it until there is a new one. */
const lastResults = new Map<string, RouteResult>();

const asProvider = (provider: unknown): SourceStorageProvider | undefined =>
  provider === 'vostrel' || provider === 'github' ? provider : undefined;

async function probe(
  projectId: string,
  projectPath: string,
  provider: unknown,
): Promise<RouteResult> {
  const sourceProvider = asProvider(provider);
  const answer = await codeBackups()?.custodyProbe?.(projectPath, {
    declined: readDeclinedProjects().includes(projectId),
    ...(sourceProvider && { sourceProvider }),
  });
  if (!answer) return NOTHING;
  if (!answer.success) return UNKNOWN;
  const { route = null, existingGitHubRepo = null, ghAccount } = answer;
  return { route, existingGitHubRepo, needsGitHub: route === 'prompt-gh' && !ghAccount };
}

/** Determines where the project's code is stored, and does so again when the user chooses another place. */
export function useCustodyRoute(project: BackedUpProject) {
  const { projectId, projectPath, accessRole, sourceProvider, runsOnThisDevice } = project;
  const [providerChanges, setProviderChanges] = useState(0);
  const [answer, setAnswer] = useState<{ key: string; found: RouteResult } | null>(null);
  const isRelevant =
    runsOnThisDevice && projectId && projectPath && !project.isOnGitHub && accessRole !== 'member';
  /** Counts the occasions on which the result may have changed, such as signing in to GitHub. */
  const [checks, setChecks] = useState(0);
  const key = JSON.stringify([projectId, projectPath, sourceProvider, providerChanges]);

  useEffect(
    () =>
      codeBackups()?.githubIntegration?.onSourceProviderChanged?.(() =>
        setProviderChanges((count) => count + 1),
      ),
    [],
  );

  const isTold = answer?.key === key;
  const found = (isRelevant && (isTold ? answer.found : lastResults.get(key))) || NOTHING;
  const { needsGitHub } = found;
  useEffect(() => {
    if (!needsGitHub) return;
    // The user may have signed in to GitHub in the settings, a terminal or the browser.
    const checkAfterReturn = ({ relatedTarget }: FocusEvent) => {
      if (!relatedTarget) startTransition(() => setChecks((count) => count + 1));
    };
    // The window receives this event even if no element on the page gets the focus back.
    window.addEventListener('focus', checkAfterReturn, true);
    return () => window.removeEventListener('focus', checkAfterReturn, true);
  }, [needsGitHub]);

  // Without this, the project would have no backups until the next start of the application.
  useEffect(() => {
    if (!found.isUnknown) return;
    const timer = setInterval(() => setChecks((count) => count + 1), RETRY_INTERVAL_MS);
    return () => clearInterval(timer);
  }, [found.isUnknown]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: who returns may have signed in
  useEffect(() => {
    if (!isRelevant) return;
    let isCurrent = true;
    probe(projectId, projectPath, sourceProvider)
      .catch((error) => {
        console.error('[managed-custody] route probe threw; treating as not routed:', error);
        return UNKNOWN;
      })
      .then((found) => {
        lastResults.set(key, found);
        if (isCurrent) setAnswer({ key, found });
      });
    return () => {
      isCurrent = false;
    };
  }, [isRelevant, projectId, projectPath, sourceProvider, key, checks]);

  return { providerChanges, isTold, ...found };
}
