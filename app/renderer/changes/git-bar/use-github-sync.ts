import { useEffect, useRef, useState, useSyncExternalStore } from 'react';
import { useLatest } from '../../kit/use-latest';
import type { Project } from '../../services/cloud/projects/project';
import { linkedToRepository } from '../../services/placement/linked-to-repository';
import { codeBackups } from '../../services/platform/main-process';
import { platformService } from '../../services/platform/platform-service';
import { CONFLICTS_WITH_CHAT } from '../git-context/use-git-actions';
import { useOwnFilesQuestion } from '../git-context/use-own-files-question';
import type { GitNotice } from './git-notice';
import {
  type DescribedChat,
  githubSyncNotice,
  SYNC_FAILED,
  type SyncRemedies,
  type SyncWish,
} from './github-sync-outcome';
import {
  isGitHubSyncInFlight,
  markGitHubSyncInFlight,
  subscribeGitHubSyncInFlight,
} from './github-sync-registry';

const SUCCESS_SHOWN_MS = 5500;

export interface GitHubSyncInputs {
  project: Project;
  projectPath: string;
  disabled: boolean;
  describeChat(): DescribedChat;
  /** Gets the record that knows the repository. */
  onProjectUpdated(project: Project): void;
  onNotice(notice: GitNotice | null): void;
  onOpenGitHubSettings?(): void;
  /** Sends it as a prompt of the chat. */
  onAskAgent?(prompt: string): void;
}

/** Brings the project's work to GitHub when asked, and tells how that went. */
export function useGitHubSync(inputs: GitHubSyncInputs) {
  const { project, projectPath } = inputs;
  const latest = useLatest(inputs);
  const onNotice = (notice: GitNotice | null) => latest().onNotice(notice);
  const isSyncing = useSyncExternalStore(subscribeGitHubSyncInFlight, () =>
    isGitHubSyncInFlight(project.id),
  );
  const [syncedAt, setSyncedAt] = useState<number | null>(null);
  const { ask: askAboutOwnFiles, dialog } = useOwnFilesQuestion();
  /** Another number: nobody waits for earlier answers any more. */
  const request = useRef(0);
  const dismissal = useRef<ReturnType<typeof setTimeout>>(undefined);

  // biome-ignore lint/correctness/useExhaustiveDependencies: another place has a past of its own
  useEffect(
    () => () => {
      request.current += 1;
      clearTimeout(dismissal.current);
      setSyncedAt(null);
      latest().onNotice(null);
    },
    [project.id, projectPath, latest],
  );

  async function sync(wish: SyncWish = {}): Promise<void> {
    if (latest().disabled || isGitHubSyncInFlight(project.id)) return;
    const bridge = codeBackups();
    if (!bridge?.syncGitHubRepo) {
      const message = 'GitHub sync is available in the Vostrel desktop app.';
      onNotice({ message, tone: 'warning' });
      return;
    }
    const own = ++request.current;
    const isCurrent = () => request.current === own;
    const release = markGitHubSyncInFlight(project.id);
    clearTimeout(dismissal.current);
    onNotice(null);
    // After a failure the earlier success would speak for work that is not there.
    setSyncedAt(null);
    try {
      const place = { projectId: project.id, projectPath };
      const answer = await bridge.syncGitHubRepo({ ...place, ...latest().describeChat(), ...wish });
      if (!isCurrent()) return;
      if (!answer.success && answer.ownFiles) {
        // Turns may begin while the user thinks.
        release();
        const { ownCommits } = answer;
        const ownFiles = await askAboutOwnFiles({ ...answer, ownFiles: answer.ownFiles });
        const said = { ...wish, ownFiles, ...(ownCommits && { sendsOwnCommits: true }) };
        if (ownFiles && isCurrent()) await sync({ ...said, ownFiles });
        return;
      }
      const notice = githubSyncNotice(answer, remedies());
      onNotice(notice);
      if (!answer.success) return;
      setSyncedAt(answer.at ?? Date.now());
      // What is missing on GitHub must not pass unseen.
      if (notice.tone === 'info') {
        dismissal.current = setTimeout(() => isCurrent() && onNotice(null), SUCCESS_SHOWN_MS);
      }
      if (project.repository_full_name || !answer.repositoryFullName) return;
      const linked = await linkedToRepository(project, projectPath, answer.repositoryFullName);
      if (!isCurrent()) return;
      if (linked) latest().onProjectUpdated(linked);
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

  async function leaveTakenBack(): Promise<void> {
    if (latest().disabled || isGitHubSyncInFlight(project.id)) return;
    const own = ++request.current;
    const release = markGitHubSyncInFlight(project.id);
    onNotice(null);
    const operation = 'leave-taken-back';
    const left = await platformService
      .runGitAction({ operation, projectPath })
      .finally(() => release());
    if (request.current !== own) return;
    if (left.success) return sync();
    const isForAgent = left.code === 'TAKEN_BACK_CONFLICTS';
    const message = isForAgent ? CONFLICTS_WITH_CHAT : (left.error ?? SYNC_FAILED);
    onNotice({ message, tone: isForAgent ? 'warning' : 'error' });
    if (isForAgent) latest().onAskAgent?.(left.error ?? '');
  }

  function remedies(): SyncRemedies {
    const { onOpenGitHubSettings: openSettings, onAskAgent } = latest();
    const manage = codeBackups()?.githubIntegration?.manageRepositories;
    return {
      retry: (wish) => void sync(wish),
      leaveTakenBack: () => void leaveTakenBack(),
      askAgent:
        onAskAgent &&
        ((prompt) => {
          onNotice(null);
          onAskAgent(prompt);
        }),
      openSettings,
      manageRepositories:
        manage &&
        (() =>
          void manage().then(
            ({ success }) => success || openSettings?.(),
            () => openSettings?.(),
          )),
    };
  }

  return { isSyncing, syncedAt, sync, dialog };
}
