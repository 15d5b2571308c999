import { stat } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { getGitHubAddresses } from '../../../../../base/common/github-addresses';
import { hasText } from '../../../../../base/common/non-empty-text';
import {
  normalizeSharedProjectRepositoryFullName,
  type RepositoryName,
} from '../../../../../base/common/repository-name';
import { readFileStatus } from '../../../../../base/node/file-status';
import {
  flushNewFolderToDisk,
  resolvedGitPath,
  withGitSettings,
} from '../../../../../base/node/git';
import type { GitHubRepositoryIdentity } from '../../contract/checkouts';
import type { CheckoutDevice } from './checkout-registration';
import {
  createUnfinishedDownloadMarker,
  getUnfinishedDownloadMarkerPath,
  tryDeleteDownloadMarker,
} from './download-marker';
import { type GitHubConnection, hasGitHubAppCredential } from './github-connection';
import {
  inspectVerifiedSharedProjectCheckout,
  type SharedCheckoutAnswer,
} from './inspect-shared-checkout';
import { runTool } from './run-tool';
import {
  classifyCloneError,
  createSetupCanceledFailure,
  createSharedCheckoutFailure,
  joinErrorDetails,
  type SharedCheckoutFailure,
  sharedCheckoutFailure,
} from './shared-checkout-failure';
import {
  checkSharedProjectRepositoryAccess,
  createGitHubSignInFailure,
  createInvalidRepositoryFailure,
  getEnvironmentForReadingRepository,
  MAX_COMMAND_OUTPUT,
} from './shared-project-access';

const CLONE_TIMEOUT_MS = 10 * 60_000;

export interface CloneOptions extends CheckoutDevice {
  /** The folder in which the project's folder is created. */
  parentPath: string;
  /** The repository, if it is already known to be readable. */
  repository?: GitHubRepositoryIdentity;
  github?: GitHubConnection;
  /** Asks the user whether git may run in a folder that already exists. */
  mayRunGitIn: (folder: string) => Promise<boolean>;
}

const destinationUnavailable = (error: string, cause?: unknown) =>
  sharedCheckoutFailure('destination_unavailable', error, {
    retryable: true,
    details: joinErrorDetails(cause),
  });
const destinationOccupied = (error: string, details?: string) =>
  sharedCheckoutFailure('destination_occupied', error, { retryable: true, details });

const codeOf = (error: unknown) => (error as NodeJS.ErrnoException).code;

/**
 * Creates the marker file that exists as long as a download is incomplete. Returns a failure if the destination can't
 * be used, and null otherwise.
 */
async function beginDownload(
  destination: string,
  marker: string,
): Promise<SharedCheckoutFailure | null> {
  try {
    await createUnfinishedDownloadMarker(marker);
    return null;
  } catch (error) {
    const wasInterrupted = codeOf(error) === 'EEXIST';
    if (!wasInterrupted) {
      return destinationUnavailable(
        'Vostrel cannot use the selected location. Choose another folder and try again.',
        error,
      );
    }
  }

  try {
    if (await readFileStatus(destination)) {
      return destinationOccupied(
        'The destination already exists. Choose another location and try again.',
      );
    }
  } catch (error) {
    return destinationUnavailable(
      'Vostrel cannot check the download location. Choose another folder and try again.',
      error,
    );
  }
  const deletionError = await tryDeleteDownloadMarker(marker);
  const resetError =
    deletionError ?? (await createUnfinishedDownloadMarker(marker).catch((error) => error));
  if (!resetError) return null;
  return destinationUnavailable(
    'Vostrel could not reset the interrupted download marker. Check folder permissions or choose another location, then try again.',
    resetError,
  );
}

/** Clones the repository into the destination. Returns a failure, or null if it succeeds. */
async function download(
  { fullName }: RepositoryName,
  destination: string,
  parentPath: string,
  env: NodeJS.ProcessEnv,
): Promise<SharedCheckoutFailure | null> {
  const program = hasGitHubAppCredential(env) ? 'git' : 'gh';
  const options = {
    cwd: parentPath,
    env: withGitSettings(env, [{ key: 'clone.defaultRemoteName', value: 'origin' }]),
    timeoutMs: CLONE_TIMEOUT_MS,
    maxOutputBytes: MAX_COMMAND_OUTPUT,
  };
  try {
    if (program === 'git') {
      const address = `${getGitHubAddresses(process.env).cloneUrl}/${fullName}.git`;
      await runTool(resolvedGitPath, ['clone', address, destination], options);
    } else {
      await runTool('gh', ['repo', 'clone', fullName, destination], options);
    }
    await flushNewFolderToDisk(destination);
    return null;
  } catch (error) {
    return createSharedCheckoutFailure(classifyCloneError(error, program), joinErrorDetails(error));
  }
}

/** Checks whether the folder that already exists at the destination is a complete checkout of the repository. */
async function inspectExistingFolder(
  destination: string,
  name: RepositoryName,
  device: CheckoutDevice,
  { github, mayRunGitIn }: Pick<CloneOptions, 'github' | 'mayRunGitIn'>,
): Promise<SharedCheckoutAnswer> {
  const isAllowed = await mayRunGitIn(destination);
  if (!isAllowed) return createSetupCanceledFailure();
  // If the GitHub connection provides no credentials, the user's own sign-in to the GitHub CLI is used.
  const env = await getEnvironmentForReadingRepository(name.fullName, github).catch(
    () => process.env,
  );
  const { result, isOther } = await inspectVerifiedSharedProjectCheckout(destination, name, {
    ...device,
    github,
    env,
    // The folder may be left over from an interrupted download, so don't treat it as complete.
    isComplete: false,
    failure: {
      error: `A folder named ${name.repo} already exists here, but it does not match this project. Choose another location to avoid overwriting it.`,
      details: `Existing destination: ${destination}`,
    },
  });
  // A folder with other content must not be overwritten, so the user has to choose another location.
  return isOther && !result.success ? destinationOccupied(result.error, result.details) : result;
}

/** If files were downloaded, the marker is kept, because it shows that they are incomplete. */
async function deleteMarkerIfNothingDownloaded(destination: string, marker: string): Promise<void> {
  const isNothingDownloaded = await readFileStatus(destination).then(
    (status) => !status,
    () => false,
  );
  if (!isNothingDownloaded) return;
  const deletionError = await tryDeleteDownloadMarker(marker);
  if (deletionError) {
    console.warn('Could not clear shared checkout marker:', joinErrorDetails(deletionError));
  }
}

/**
 * Clones a repository into a new folder below the parent folder, or verifies the checkout that is already there. Never
 * overwrites or deletes existing files. Returns failures instead of throwing.
 */
export async function cloneSharedProjectCheckoutToParent(
  value: unknown,
  { parentPath, repository: verified, github, mayRunGitIn, ...device }: CloneOptions,
): Promise<SharedCheckoutAnswer> {
  const name = normalizeSharedProjectRepositoryFullName(value);
  if (!name) return createInvalidRepositoryFailure();
  if (!hasText(device.deviceId)) {
    return sharedCheckoutFailure(
      'desktop_session_unavailable',
      'Vostrel is still starting. Wait a moment, then try again.',
      { retryable: true },
    );
  }
  const parent = resolve(parentPath);
  const parentStatus = await stat(parent).catch((error: Error) => error);
  if (parentStatus instanceof Error || !parentStatus.isDirectory()) {
    const cause = parentStatus instanceof Error ? parentStatus : undefined;
    return destinationUnavailable('Choose an existing folder for this project.', cause);
  }

  const destination = join(parent, name.repo);
  const existing = await stat(destination).catch((error: NodeJS.ErrnoException) => error);
  if (!(existing instanceof Error)) {
    if (existing.isDirectory()) {
      return inspectExistingFolder(destination, name, device, { github, mayRunGitIn });
    }
    return destinationOccupied(
      `A folder named ${name.repo} already exists here. Choose another location, or move the existing folder and try again.`,
      `Existing destination: ${destination}`,
    );
  }
  if (existing.code !== 'ENOENT') {
    return destinationUnavailable(
      'Vostrel cannot use the selected location. Choose another folder and try again.',
      existing,
    );
  }

  let repository = verified;
  if (!repository) {
    const access = await checkSharedProjectRepositoryAccess(name.fullName, { cwd: parent, github });
    if (!access.success) return access;
    repository = access.repository;
  }
  const repositoryId = repository.provider_repository_id;

  const marker = getUnfinishedDownloadMarkerPath(destination);
  const markerFailure = await beginDownload(destination, marker);
  if (markerFailure) return markerFailure;

  let env: NodeJS.ProcessEnv = process.env;
  let failure: SharedCheckoutFailure | null;
  try {
    env = await getEnvironmentForReadingRepository(name.fullName, github, repositoryId);
    const isOtherRepository =
      hasGitHubAppCredential(env) && env.VOSTREL_GITHUB_REPOSITORY_ID !== repositoryId;
    failure = isOtherRepository
      ? createSharedCheckoutFailure(
          'cloneFailed',
          'The GitHub repository identity changed. Reconnect the intended project before retrying.',
        )
      : await download(name, destination, parent, env);
  } catch (error) {
    failure = createGitHubSignInFailure(error);
  }
  if (failure) {
    await deleteMarkerIfNothingDownloaded(destination, marker);
    return failure;
  }
  const { result } = await inspectVerifiedSharedProjectCheckout(destination, name, {
    ...device,
    github,
    env,
    isComplete: true,
    failure: {
      error:
        'The project was downloaded, but Vostrel could not verify it. Check your GitHub sign-in and try again. Your downloaded files are safe.',
      details: `Downloaded destination: ${destination}`,
    },
  });
  return result;
}
