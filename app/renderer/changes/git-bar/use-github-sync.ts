import { useEffect, useRef, useState, useSyncExternalStore } from 'react';
import { useLatest } from '../../kit/use-latest';
import type { Project } from '../../services/cloud/projects/project';
import { reloadProjectIfLinkedToRepository } from '../../services/placement/refresh-linked-project';
import { getCodeBackupsApi } from '../../services/platform/main-process';
import { platformService } from '../../services/platform/platform-service';
import { AGENT_RESOLVES_CONFLICTS } from '../git-context/use-git-actions';
import { useAskToCommitUserChanges } from '../git-context/use-own-files-question';
import type { GitNotice } from './git-notice';
import {
  type CommitMessageContext,
  createGitHubSyncNotice,
  SYNC_FAILED,
  type SyncRemedies,
  type SyncRequestOptions,
} from './github-sync-outcome';
import {
  isGitHubSyncInFlight,
  markGitHubSyncInFlight,
  subscribeGitHubSyncInFlight,
} from './github-sync-registry';

const SUCCESS_SHOWN_MS = 5500;

export interface PushToGitHubInputs {
  project: Project;
  projectPath: string;
  disabled: boolean;
  describeChat(): CommitMessageContext;
  /** Called with the changed project after a GitHub repository was created for it. */
  onProjectUpdated(project: Project): void;
  onNotice(notice: GitNotice | null): void;
  onOpenGitHubSettings?(): void;
  /** Sends the text to the chat's agent as a prompt. */
  onAskAgent?(prompt: string): void;
}

/** Returns a function that pushes the project's changes to GitHub, and shows the result in a notice. */
export function usePushToGitHub(inputs: PushToGitHubInputs) {
  const { project, projectPath } = inputs;
  const latest = useLatest(inputs);
  const onNotice = (notice: GitNotice | null) => latest().onNotice(notice);
  const isSyncing = useSyncExternalStore(subscribeGitHubSyncInFlight, () =>
    isGitHubSyncInFlight(project.id),
  );
  const [syncedAt, setSyncedAt] = useState<number | null>(null);
  const { ask: askAboutFiles, dialog } = useAskToCommitUserChanges();
  /** The number of the latest sync request, so that results of earlier ones can be ignored. */
  const request = useRef(0);
  const dismissal = useRef<ReturnType<typeof setTimeout>>(undefined);

  // biome-ignore lint/correctness/useExhaustiveDependencies: must also run when another project or folder is opened
  useEffect(
    () => () => {
      request.current += 1;
      clearTimeout(dismissal.current);
      setSyncedAt(null);
      latest().onNotice(null);
    },
    [project.id, projectPath, latest],
  );

  async function sync(options: SyncRequestOptions = {}): Promise<void> {
    if (latest().disabled || isGitHubSyncInFlight(project.id)) return;
    const bridge = getCodeBackupsApi();
    if (!bridge?.syncGitHubRepo) {
      const message = 'GitHub sync is available in the Vostrel desktop app.';
      onNotice({ message, tone: 'warning' });
      return;
    }
    const requestId = ++request.current;
    const isCurrent = () => request.current === requestId;
    const release = markGitHubSyncInFlight(project.id);
    clearTimeout(dismissal.current);
    onNotice(null);
    // Hides the time of the last successful sync, because the user could think that it is the result of the current
    // sync.
    setSyncedAt(null);
    try {
      const place = { projectId: project.id, projectPath };
      const response = await bridge.syncGitHubRepo({
        ...place,
        ...latest().describeChat(),
        ...options,
      });
      if (!isCurrent()) return;
      if (!response.success && (response.uncommittedFiles || response.ownFiles)) {
        // Allows agents to work in the project again before the user is asked, so that they don't have to wait for the
        // answer.
        release();
        const answer = await askAboutFiles(response);
        if (!answer || !isCurrent()) return;
        await sync({
          ...options,
          ...(response.uncommittedFiles
            ? { includesUncommittedFiles: answer.takesAlong }
            : { ownFiles: answer, ...(response.ownCommits && { sendsOwnCommits: true }) }),
        });
        return;
      }
      const notice = createGitHubSyncNotice(response, remedies());
      onNotice(notice);
      if (!response.success) return;
      setSyncedAt(response.at ?? Date.now());
      // Hides informational notices after a while. Warnings stay, because they say what could not be pushed.
      if (notice.tone === 'info') {
        dismissal.current = setTimeout(() => isCurrent() && onNotice(null), SUCCESS_SHOWN_MS);
      }
      if (project.repository_full_name || !response.repositoryFullName) return;
      const linkedProject = await reloadProjectIfLinkedToRepository(
        project,
        projectPath,
        response.repositoryFullName,
      );
      if (!isCurrent()) return;
      if (linkedProject) latest().onProjectUpdated(linkedProject);
      else {
        const message =
          'The code was pushed to GitHub, but the project link could not be refreshed yet.';
        onNotice({ message, tone: 'warning' });
      }
    } catch {
      if (!isCurrent()) return;
      const message = `${SYNC_FAILED} Your local files are safe.`;
      onNotice({ message, tone: 'error', action: { label: 'Retry', onClick: () => void sync() } });
    } finally {
      release();
    }
  }

  async function dropRemovedCommits(): Promise<void> {
    if (latest().disabled || isGitHubSyncInFlight(project.id)) return;
    const requestId = ++request.current;
    const release = markGitHubSyncInFlight(project.id);
    onNotice(null);
    const operation = 'leave-taken-back';
    const result = await platformService
      .runGitAction({ operation, projectPath })
      .finally(() => release());
    if (request.current !== requestId) return;
    if (result.success) return sync();
    const isForAgent = result.code === 'TAKEN_BACK_CONFLICTS';
    const message = isForAgent ? AGENT_RESOLVES_CONFLICTS : (result.error ?? SYNC_FAILED);
    onNotice({ message, tone: isForAgent ? 'warning' : 'error' });
    if (isForAgent) latest().onAskAgent?.(result.error ?? '');
  }

  function remedies(): SyncRemedies {
    const { onOpenGitHubSettings: openSettings, onAskAgent } = latest();
    const manage = getCodeBackupsApi()?.githubIntegration?.manageRepositories;
    const manageRepositories = async () => {
      const answer = await manage?.().catch(() => null);
      if (!answer?.success) openSettings?.();
    };
    return {
      retry: (wish) => void sync(wish),
      syncWithoutRemovedCommits: () => void dropRemovedCommits(),
      askAgent:
        onAskAgent &&
        ((prompt) => {
          onNotice(null);
          onAskAgent(prompt);
        }),
      openSettings,
      manageRepositories: manage && (() => void manageRepositories()),
    };
  }

  return { isSyncing, syncedAt, sync, dialog };
}
