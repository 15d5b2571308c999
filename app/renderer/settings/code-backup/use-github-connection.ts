/*
 * Combines the cached GitHub status with the operations that change it: connecting, disconnecting
 * and managing repositories. Each operation goes through `run`, which admits one at a time, stops
 * pending status requests, calls the main process and stores the returned status in the query
 * cache. Events from the main process supply the approval code and tell when a disconnection can
 * no longer be cancelled. Closing the section clears messages and cancels what may still be
 * cancelled.
 */
import { useQueryClient } from '@tanstack/react-query';
import { useEffect, useRef, useState } from 'react';
import type {
  GitHubDeviceApproval,
  GitHubIntegrationStatus,
} from '../../../features/project-source/contract/github';
import { useLatest } from '../../kit/use-latest';
import { getCodeBackupsApi } from '../../services/platform/main-process';
import { STATUS_QUERY, useCodeBackupStatus } from './use-code-backup-status';

export type GitHubOperation = 'connect-app' | 'disconnect-app' | 'manage-app';

interface Answer {
  success: boolean;
  status?: GitHubIntegrationStatus;
  error?: string;
}

const NOT_UPDATED = 'Could not update the GitHub connection.';
const NO_ANSWER = 'Could not reach GitHub. Try again.';

/** Manages the account's connection to GitHub. Only one operation can run at a time. */
export function useGitHubConnection(isSettingsSectionOpen: boolean) {
  const client = useQueryClient();
  const [operation, setOperation] = useState<GitHubOperation | null>(null);
  const [failure, setFailure] = useState<string | null>(null);
  const [approval, setApproval] = useState<GitHubDeviceApproval | null>(null);
  /** Whether the GitHub App is already being disconnected, so that the user can no longer cancel. */
  const [isCommitted, setIsCommitted] = useState(false);
  // Serves as the lock for `run`. The state `operation` changes only with the next render, so two
  // quick clicks could both see null there; the ref changes at once.
  const running = useRef<GitHubOperation | null>(null);
  // The second argument stops refreshes during an operation, so that they can't compete with its
  // result.
  const { isOffered, status, error, isRefreshing, refresh } = useCodeBackupStatus(
    isSettingsSectionOpen,
    operation === null,
  );
  const latest = useLatest({ active: isSettingsSectionOpen, isCommitted });
  const github = getCodeBackupsApi()?.githubIntegration;

  useEffect(() => {
    const unsubscribers = [
      github?.onDisconnectCommitted?.(() => setIsCommitted(true)),
      github?.onDeviceApproval?.((newApproval) => latest().active && setApproval(newApproval)),
    ];
    return () => {
      for (const end of unsubscribers) end?.();
    };
  }, [github, latest]);

  useEffect(() => {
    if (!isSettingsSectionOpen) return;
    return () => {
      setApproval(null);
      setFailure(null);
      // Runs when the section closes or unmounts. A committed disconnection is left to finish, and
      // so is "manage-app". `isCommitted` is read through `latest`, because this closure would
      // still hold its value from when the section opened.
      const isKept = running.current === 'disconnect-app' && latest().isCommitted;
      if (running.current && running.current !== 'manage-app' && !isKept) void github?.cancel();
    };
  }, [isSettingsSectionOpen, github, latest]);

  async function run(kind: GitHubOperation, call: () => Promise<Answer>): Promise<boolean> {
    if (running.current) return false;
    running.current = kind;
    setOperation(kind);
    setFailure(null);
    setIsCommitted(false);
    // Drops messages that arrive after the section has closed, so that they don't show up when it
    // is opened again.
    const tell = (text: string) => latest().active && setFailure(text);
    try {
      // If a request for the status is still running, cancels it, because its response would be outdated after this
      // operation.
      await client.cancelQueries({ queryKey: STATUS_QUERY });
      const answer = await call();
      if (answer.status) client.setQueryData(STATUS_QUERY, answer.status);
      // The App may be connected although the answer reports a failure. No error is shown then,
      // but the result is still false.
      const isConnected = kind === 'connect-app' && answer.status?.app.connected;
      if (!answer.success && !isConnected) tell(answer.error || NOT_UPDATED);
      return answer.success;
    } catch {
      tell(NO_ANSWER);
      return false;
    } finally {
      // Must happen on failure too, or the lock would block all later operations.
      running.current = null;
      setOperation(null);
      setApproval(null);
      setIsCommitted(false);
    }
  }

  return {
    isOffered,
    status,
    operation,
    approval,
    isCommitted,
    isRefreshing,
    error: failure ?? error,
    isBusy: operation !== null || isRefreshing,
    refresh() {
      // `failure` takes precedence over the query's `error`, so an old one would hide the result
      // of the new check.
      setFailure(null);
      refresh();
    },
    tell: setFailure,
    connect: () => github && run('connect-app', github.connect),
    disconnect: () => github && run('disconnect-app', () => github.disconnect('app')),
    manageRepositories: () => github && run('manage-app', github.manageRepositories),
    cancel() {
      // Closes the dialog with GitHub's code at once. The operation ends later, when GitHub has answered.
      setApproval(null);
      void github?.cancel();
    },
  };
}

export type GitHubConnection = ReturnType<typeof useGitHubConnection>;
