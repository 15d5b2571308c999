/*
 * Loads the status of the GitHub connection, lets the user pick a git host for a new project, and
 * tells which host to use when the project is created. The hook keeps the loaded options and the
 * user's pick as two separate states and derives the destination from both, so a late or repeated
 * load can't overwrite a pick. The field is a plain view of the hook's result, without `decide`.
 */
import { useEffect, useId, useState } from 'react';
import type { SourceStorageProvider } from '../../features/project-source/contract/custody';
import { Badge, RadioGroup, RadioGroupItem } from '../kit';
import { getCodeBackupsApi } from '../services/platform/main-process';
import { retryUntilSuccess } from '../services/retry-until-success';
import { isServiceOnThisComputer } from '../services/session/window-settings';
import { type CodeBackupOptions, getCodeBackupOptions } from './code-backup-choice';

const AGAIN_MS = 5000;

/**
 * Asks for the default host once, without trying again. A missing API, a rejected call and an
 * unsuccessful answer all end as null.
 */
async function readDefaultBackup(): Promise<SourceStorageProvider | null> {
  const answer = await getCodeBackupsApi()
    ?.githubIntegration?.sourceStatus?.()
    .catch(() => null);
  return answer?.success ? answer.status.sourceProvider : null;
}

/**
 * Manages the user's choice of a git host for a new project. `destination` is null while the possible hosts are
 * loading.
 */
export function useGitHostSelection() {
  const github = getCodeBackupsApi()?.githubIntegration;
  const [choice, setChoice] = useState<CodeBackupOptions | null>(null);
  const [selectedDestination, selectDestination] = useState<SourceStorageProvider | null>(null);
  useEffect(() => {
    if (!github) return;
    // The returned value becomes the effect's cleanup, which React calls on unmount and before the
    // effect runs again.
    return retryUntilSuccess(async () => {
      const answer = await github.status();
      if (!answer.success) throw new Error(answer.error);
      // Comes before the check for “retry”, so that the user can already choose while the status
      // is being requested again.
      setChoice(getCodeBackupOptions(answer.status));
      const { recovery, error } = answer.status.app;
      // Throws, so that `retryUntilSuccess` tries again: “retry” means that the state of the GitHub connection is
      // temporarily unknown.
      if (recovery === 'retry') throw new Error(error);
    }, AGAIN_MS);
  }, [github]);
  // The user's pick wins over the default. With a default of “vostrel” and a pick of “github”, the
  // destination stays “github” even if a later attempt loads the default again.
  const destination = selectedDestination ?? choice?.usual ?? null;
  return {
    isLoading: github !== undefined && !choice,
    choice,
    destination,
    choose: selectDestination,
    // Makes a request of its own only if there is neither a pick nor a loaded default. The result
    // can still be null.
    decide: async () => destination ?? (await readDefaultBackup()),
  };
}

/** Lets the user choose where a new project's code is backed up. */
export function CodeBackupField({
  isLoading,
  choice,
  destination,
  choose,
  disabled,
}: Omit<ReturnType<typeof useGitHostSelection>, 'decide'> & { disabled: boolean }) {
  const labelId = useId();
  // Without the GitHub API, nothing is loading and nothing will arrive, so the field is left out.
  if (!isLoading && !choice) return null;
  // An obstacle disables the GitHub item, unless GitHub is the account's default. In that case the
  // item stays selectable, with the obstacle as a note below it.
  const { account, obstacle, usual } = choice ?? {};
  return (
    <div className="start-project__field start-project__backup">
      <span id={labelId}>Code Backup</span>
      {choice ? (
        <RadioGroup
          aria-labelledby={labelId}
          value={destination}
          disabled={disabled}
          onValueChange={(value) => choose(value === 'github' ? 'github' : 'vostrel')}
        >
          <RadioGroupItem value="vostrel">
            Vostrel Git
            {isServiceOnThisComputer && <Badge variant="outline">On this computer</Badge>}
          </RadioGroupItem>
          <RadioGroupItem value="github" disabled={Boolean(obstacle) && usual !== 'github'}>
            Your GitHub
            {account && (
              <Badge variant="outline" title="Connected GitHub account">
                {account}
              </Badge>
            )}
          </RadioGroupItem>
          {(obstacle || destination === 'github') && (
            <p className="start-project__note">
              {obstacle ?? 'Your code is pushed to GitHub when you press Sync GitHub.'}
            </p>
          )}
        </RadioGroup>
      ) : (
        <p role="status">Checking online…</p>
      )}
    </div>
  );
}
