import { type ReactNode, useMemo } from 'react';
import type { Project } from '../../services/cloud/projects/project';
import { CodeBackupControl } from './code-backup-control';
import { useManagedCustodyBackup } from './use-managed-custody-backup';

const AGENT_RUNS = 'The agent is running. Wait for it to finish before backing up the repository.';

export interface CodeBackupInputs {
  project: Project | null;
  runsOnThisDevice: boolean;
  isAgentBusy: boolean;
  areGitActionsDisabled: boolean;
}

/** Backs the chat's project up, and tells of it at the end of the bar under the prompt. */
export function useCodeBackup(inputs: CodeBackupInputs): ReactNode {
  const { project, runsOnThisDevice, isAgentBusy, areGitActionsDisabled } = inputs;
  const id = project?.id ?? null;
  const path = project?.path ?? null;
  const { state, route, nextRetryAt } = useManagedCustodyBackup({
    projectId: id,
    projectPath: path,
    isOnGitHub: Boolean(project?.repository_full_name),
    accessRole: project?.access_role,
    sourceProvider: project?.source_provider,
    runsOnThisDevice,
    isActorBusy: isAgentBusy,
  });
  return useMemo(
    () => (
      <CodeBackupControl
        project={id && path && route && runsOnThisDevice ? { id, path, route } : null}
        state={state}
        disabled={areGitActionsDisabled || isAgentBusy}
        disabledReason={isAgentBusy ? AGENT_RUNS : undefined}
        nextRetryAt={nextRetryAt}
      />
    ),
    [id, path, route, runsOnThisDevice, state, areGitActionsDisabled, isAgentBusy, nextRetryAt],
  );
}
