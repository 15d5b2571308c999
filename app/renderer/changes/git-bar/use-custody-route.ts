import { startTransition, useEffect, useState } from 'react';
import type {
  CustodyRoute,
  SourceStorageProvider,
} from '../../../features/project-source/contract/custody';
import { codeBackups } from '../../services/platform/main-process';
import { readDeclinedProjects } from './declined-projects';

export interface BackedUpProject {
  projectId: string | null;
  /** The project's own folder. */
  projectPath: string | null;
  /** Whoever made it keeps it on GitHub. */
  isOnGitHub: boolean;
  accessRole: string | undefined;
  sourceProvider: string | null | undefined;
  runsOnThisDevice: boolean;
}

interface Found {
  route: CustodyRoute | null;
  /** The repository that the folder belongs to; absent when nobody looked. */
  existingGitHubRepo?: string | null;
  /** It is to go to GitHub, where nobody is signed in. */
  needsGitHub?: boolean;
  /** Nobody could tell: the application may not know the folder yet. */
  isUnknown?: boolean;
}

const NOTHING: Found = { route: null };
const UNKNOWN: Found = { route: null, isUnknown: true };
const AGAIN_MS = 10_000;

/** The last answers: the next chat of a project shows them until there is a new one. */
const lastFound = new Map<string, Found>();

const asProvider = (provider: unknown): SourceStorageProvider | undefined =>
  provider === 'vostrel' || provider === 'github' ? provider : undefined;

async function probe(projectId: string, projectPath: string, provider: unknown): Promise<Found> {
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

/** Where the project's code is kept, looked up anew when the user chooses another place for it. */
export function useCustodyRoute(project: BackedUpProject) {
  const { projectId, projectPath, accessRole, sourceProvider, runsOnThisDevice } = project;
  const [providerChanges, setProviderChanges] = useState(0);
  const [answer, setAnswer] = useState<{ key: string; found: Found } | null>(null);
  const isAsked =
    runsOnThisDevice && projectId && projectPath && !project.isOnGitHub && accessRole !== 'member';
  /** How often the answer may have become another one: the user may have signed in on GitHub. */
  const [returns, setReturns] = useState(0);
  const key = JSON.stringify([projectId, projectPath, sourceProvider, providerChanges]);

  useEffect(
    () =>
      codeBackups()?.githubIntegration?.onSourceProviderChanged?.(() =>
        setProviderChanges((count) => count + 1),
      ),
    [],
  );

  const isTold = answer?.key === key;
  const found = (isAsked && (isTold ? answer.found : lastFound.get(key))) || NOTHING;
  const { needsGitHub } = found;
  useEffect(() => {
    if (!needsGitHub) return;
    // From the settings, a terminal or the browser.
    const notice = ({ relatedTarget }: FocusEvent) => {
      if (!relatedTarget) startTransition(() => setReturns((count) => count + 1));
    };
    // Also where nothing on the page gets the focus back.
    window.addEventListener('focus', notice, true);
    return () => window.removeEventListener('focus', notice, true);
  }, [needsGitHub]);

  // Else the project would have no backups until the next start.
  useEffect(() => {
    if (!found.isUnknown) return;
    const timer = setInterval(() => setReturns((count) => count + 1), AGAIN_MS);
    return () => clearInterval(timer);
  }, [found.isUnknown]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: who returns may have signed in
  useEffect(() => {
    if (!isAsked) return;
    let isCurrent = true;
    probe(projectId, projectPath, sourceProvider)
      .catch((error) => {
        console.error('[managed-custody] route probe threw; treating as not routed:', error);
        return UNKNOWN;
      })
      .then((found) => {
        lastFound.set(key, found);
        if (isCurrent) setAnswer({ key, found });
      });
    return () => {
      isCurrent = false;
    };
  }, [isAsked, projectId, projectPath, sourceProvider, key, returns]);

  return { providerChanges, isTold, ...found };
}
