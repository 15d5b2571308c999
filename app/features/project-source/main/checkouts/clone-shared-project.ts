import { stat } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { githubAddresses } from '../../../../../base/common/github-addresses';
import { hasText } from '../../../../../base/common/non-empty-text';
import {
  normalizeSharedProjectRepositoryFullName,
  type RepositoryName,
} from '../../../../../base/common/repository-name';
import { readFileStatus } from '../../../../../base/node/file-status';
import { flushNewFolder, resolvedGitPath, withGitSettings } from '../../../../../base/node/git';
import type { GitHubRepositoryIdentity } from '../../contract/checkouts';
import type { CheckoutDevice } from './checkout-registration';
import {
  createDownloadMarker,
  deleteDownloadMarker,
  getDownloadMarkerPath,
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
  createCredentialFailure,
  createInvalidRepositoryFailure,
  getRepositoryReadEnvironment,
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
  mayLookInto: (folder: string) => Promise<boolean>;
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
 * be used, or else null.
 */
async function beginDownload(
  destination: string,
  marker: string,
): Promise<SharedCheckoutFailure | null> {
  const unusable = (error: unknown) =>
    destinationUnavailable(
      'Vostrel cannot use the selected location. Choose another folder and try again.',
      error,
    );
  try {
    await createDownloadMarker(marker);
    return null;
  } catch (error) {
    if (codeOf(error) !== 'EEXIST') return unusable(error);
  }
  // The marker exists already: an earlier download was interrupted.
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
  const leftover = await deleteDownloadMarker(marker);
  const failed = leftover ?? (await createDownloadMarker(marker).catch((error) => error));
  return failed
    ? destinationUnavailable(
        'Vostrel could not reset the interrupted download marker. Check folder permissions or choose another location, then try again.',
        failed,
      )
    : null;
}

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
      const address = `${githubAddresses(process.env).cloneUrl}/${fullName}.git`;
      await runTool(resolvedGitPath, ['clone', address, destination], options);
    } else {
      await runTool('gh', ['repo', 'clone', fullName, destination], options);
    }
    await flushNewFolder(destination);
    return null;
  } catch (error) {
    return createSharedCheckoutFailure(classifyCloneError(error, program), joinErrorDetails(error));
  }
}

/**
 * Clones a repository into a new folder below the parent folder, or verifies the checkout that is already there. Never
 * overwrites or deletes existing files. Returns failures instead of throwing.
 */
export async function cloneSharedProjectCheckoutToParent(
  value: unknown,
  { parentPath, repository: verified, github, mayLookInto, ...device }: CloneOptions,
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
  const inspect = (env: NodeJS.ProcessEnv, isComplete: boolean, error: string, label: string) =>
    inspectVerifiedSharedProjectCheckout(destination, name, {
      ...device,
      github,
      env,
      isComplete,
      failure: { error, details: `${label} destination: ${destination}` },
    });

  const existing = await stat(destination).catch((error: NodeJS.ErrnoException) => error);
  if (!(existing instanceof Error)) {
    const details = `Existing destination: ${destination}`;
    if (!existing.isDirectory()) {
      return destinationOccupied(
        `A folder named ${name.repo} already exists here. Choose another location, or move the existing folder and try again.`,
        details,
      );
    }
    if (!(await mayLookInto(destination))) return createSetupCanceledFailure();
    // Falls back to the user's own sign-in if the GitHub connection has no credential.
    const env = await getRepositoryReadEnvironment(name.fullName, github).catch(() => process.env);
    const { result, isOther } = await inspect(
      env,
      false,
      `A folder named ${name.repo} already exists here, but it does not match this project. Choose another location to avoid overwriting it.`,
      'Existing',
    );
    return isOther && !result.success ? destinationOccupied(result.error, result.details) : result;
  }
  if (existing.code !== 'ENOENT') {
    return destinationUnavailable(
      'Vostrel cannot use the selected location. Choose another folder and try again.',
      existing,
    );
  }

  const access = verified
    ? { success: true as const, repository: verified }
    : await checkSharedProjectRepositoryAccess(name.fullName, { cwd: parent, github });
  if (!access.success) return access;
  const repositoryId = access.repository.provider_repository_id;

  const marker = getDownloadMarkerPath(destination);
  const refused = await beginDownload(destination, marker);
  if (refused) return refused;

  let env: NodeJS.ProcessEnv = process.env;
  let failure: SharedCheckoutFailure | null;
  try {
    env = await getRepositoryReadEnvironment(name.fullName, github, repositoryId);
    failure =
      hasGitHubAppCredential(env) && env.VOSTREL_GITHUB_REPOSITORY_ID !== repositoryId
        ? createSharedCheckoutFailure(
            'cloneFailed',
            'The GitHub repository identity changed. Reconnect the intended project before retrying.',
          )
        : await download(name, destination, parent, env);
  } catch (error) {
    failure = createCredentialFailure(error);
  }
  if (failure) {
    // Partly downloaded files stay, together with the marker that shows that they are incomplete.
    const isNothingDownloaded = await readFileStatus(destination).then(
      (status) => !status,
      () => false,
    );
    const leftover = isNothingDownloaded && (await deleteDownloadMarker(marker));
    if (leftover)
      console.warn('Could not clear shared checkout marker:', joinErrorDetails(leftover));
    return failure;
  }
  const { result } = await inspect(
    env,
    true,
    'The project was downloaded, but Vostrel could not verify it. Check your GitHub sign-in and try again. Your downloaded files are safe.',
    'Downloaded',
  );
  return result;
}
