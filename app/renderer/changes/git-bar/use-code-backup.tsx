/*
 * Chooses the one backup control that fits the chat's project: a button to connect GitHub, the
 * GitHub sync button, the control for the other backup routes, or nothing. The choice follows from
 * the project's linked repository and from the route that useManagedCustodyBackup reports. The
 * result is memoized, and the controls reach the caller's callbacks through latest(), so that a
 * new callback alone doesn't create new controls.
 */
import { CloudUpload } from 'lucide-react';
import { type ReactNode, useMemo } from 'react';
import { Icon } from '../../kit';
import { useLatest } from '../../kit/use-latest';
import type { Project } from '../../services/cloud/projects/project';
import { CodeBackupControl } from './code-backup-control';
import type { GitNotice } from './git-notice';
import { GitHubSyncControl } from './github-sync-control';
import type { CommitMessageContext } from './github-sync-outcome';
import { useManagedCustodyBackup } from './use-managed-custody-backup';

const AGENT_RUNS = 'The agent is running. Wait for it to finish before backing up the repository.';

export interface CodeBackupInputs {
  project: Project | null;
  /**
   * Goes to the backup hook and to the control for the other routes, but not to the GitHub sync.
   */
  conversationId: string | null;
  /** The folder in which the chat works: the project folder or a worktree. */
  chatPath: string | null;
  /**
   * If false, no backup control is shown.
   */
  runsOnThisDevice: boolean;
  isAgentBusy: boolean;
  areGitActionsDisabled: boolean;
  describeChat(): CommitMessageContext;
  onProjectUpdated(project: Project): void;
  onNotice(notice: GitNotice | null): void;
  onOpenGitHubSettings(): void;
  onAskAgent(prompt: string): void;
}

/** Keeps the chat's project backed up. Returns the backup controls for the bar under the prompt. */
export function useCodeBackupControls(inputs: CodeBackupInputs): ReactNode {
  const { project, conversationId, runsOnThisDevice, isAgentBusy } = inputs;
  const latest = useLatest(inputs);
  const path = project?.path ?? null;
  const { state, route, existingGitHubRepo, needsGitHub, nextRetryAt } = useManagedCustodyBackup({
    projectId: project?.id ?? null,
    projectPath: path,
    isOnGitHub: Boolean(project?.repository_full_name),
    accessRole: project?.access_role,
    sourceProvider: project?.source_provider,
    runsOnThisDevice,
    conversationId,
  });
  // Only whether this is truthy matters. A linked repository, a GitHub route, or a repository that
  // the folder already belongs to is enough.
  const isOnGitHub =
    project?.repository_full_name ||
    route === 'github' ||
    route === 'prompt-gh' ||
    existingGitHubRepo;
  // GitHub syncs use the chat's own folder, which may be a worktree. The other backup control
  // further down gets the project folder instead.
  const syncPath = inputs.chatPath ?? path;
  const disabled = inputs.areGitActionsDisabled || isAgentBusy;
  // Memoizes the controls, so that the composer isn't rendered again unless they change.
  return useMemo(() => {
    if (!project || !runsOnThisDevice) return null;
    // Must come before the check of isOnGitHub. The route 'prompt-gh' also counts as being on
    // GitHub, so the sync button would otherwise hide the request to connect.
    if (needsGitHub && !project.repository_full_name) {
      return (
        <button
          type="button"
          className="u-git-context-bar__control"
          onClick={() => latest().onOpenGitHubSettings()}
        >
          <Icon icon={CloudUpload} size={14} />
          Connect GitHub
        </button>
      );
    }
    // Explains only a running agent. If git actions are disabled for another reason, the controls
    // are disabled without an explanation.
    const disabledReason = isAgentBusy ? AGENT_RUNS : undefined;
    if (isOnGitHub) {
      return (
        syncPath && (
          <GitHubSyncControl
            project={project}
            projectPath={syncPath}
            {...{ disabled, disabledReason }}
            describeChat={() => latest().describeChat()}
            onProjectUpdated={(updated) => latest().onProjectUpdated(updated)}
            onNotice={(notice) => latest().onNotice(notice)}
            onOpenGitHubSettings={() => latest().onOpenGitHubSettings()}
            onAskAgent={(prompt) => latest().onAskAgent(prompt)}
          />
        )
      );
    }
    // Without a folder or a known route, this gives null and the bar stays empty.
    return (
      path &&
      route && (
        <CodeBackupControl
          project={{ id: project.id, path, route, conversationId }}
          {...{ state, disabled, disabledReason, nextRetryAt }}
        />
      )
    );
  }, [
    project,
    conversationId,
    path,
    syncPath,
    route,
    isOnGitHub,
    needsGitHub,
    runsOnThisDevice,
    state,
    disabled,
    isAgentBusy,
    nextRetryAt,
    latest,
  ]);
}
