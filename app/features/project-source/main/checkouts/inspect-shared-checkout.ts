/*
 * Decides whether a folder can serve as the checkout of a shared project, and answers with its
 * registration or with a failure to show. It first resolves what the folder contains, then
 * compares the repository's name, and then asks git whether the checkout is complete. Only when
 * all of this has passed is the marker of an unfinished download deleted. Errors from these steps
 * become results, so that callers can read the outcome from the answer.
 */
import { isAbsolute, join } from 'node:path';
import {
  isSameRepositoryName,
  type RepositoryName,
} from '../../../../../base/common/repository-name';
import { readFileStatus } from '../../../../../base/node/file-status';
import { GIT_TIMEOUT_MS, resolvedGitPath } from '../../../../../base/node/git';
import type { SharedProjectCheckout } from '../../contract/checkouts';
import { type CheckoutDevice, resolveProjectCheckoutRegistration } from './checkout-registration';
import { getUnfinishedDownloadMarkerPath, tryDeleteDownloadMarker } from './download-marker';
import { type GitHubConnection, hasGitHubAppCredential } from './github-connection';
import { runTool } from './run-tool';
import {
  joinErrorDetails,
  type SharedCheckoutFailure,
  sharedCheckoutFailure,
} from './shared-checkout-failure';
import { checkSharedProjectRepositoryAccess, MAX_COMMAND_OUTPUT } from './shared-project-access';

export type SharedCheckoutAnswer =
  ({ success: true } & SharedProjectCheckout) | SharedCheckoutFailure;

export interface SharedCheckoutInspection {
  result: SharedCheckoutAnswer;
  /** Whether the folder contains no repository, or a different one than expected. */
  isOther: boolean;
}

/**
 * The fields inherited from `CheckoutDevice` are passed on unchanged when the folder's
 * registration is resolved.
 */
export interface InspectionOptions extends CheckoutDevice {
  github?: GitHubConnection;
  /** The environment with the credential for reading the repository. */
  env: NodeJS.ProcessEnv;
  /** Whether the clone that just ran finished successfully. */
  isComplete: boolean;
  /**
   * The text for general refusals. Its details are also joined to those of an incomplete checkout,
   * so that an earlier error isn't lost.
   */
  failure: { error: string; details: string };
}

/**
 * Git holds these files while it writes and removes them afterwards. One that is present means
 * that a command is still running or was interrupted.
 */
const LOCKS = ['index.lock', 'shallow.lock', 'config.lock'];
/**
 * A commit id has 40 hexadecimal digits with SHA-1 and 64 with SHA-256.
 */
const COMMIT_ID = /^(?:[\da-f]{40}|[\da-f]{64})$/i;

/** Throws if the folder shows signs of an interrupted download or git command. */
async function assertComplete(
  folder: string,
  downloadMarker: string,
  isComplete: boolean,
): Promise<void> {
  const git = (...args: string[]) =>
    runTool(resolvedGitPath, args, {
      cwd: folder,
      timeoutMs: GIT_TIMEOUT_MS,
      maxOutputBytes: MAX_COMMAND_OUTPUT,
    });
  // Fails for a repository without a commit, such as one whose download stopped early.
  const head = await git('rev-parse', '--verify', 'HEAD^{commit}');
  if (!COMMIT_ID.test(head)) throw new Error('Checkout HEAD did not resolve to a commit.');

  // Git is asked for the path because `.git` can also be a file that points elsewhere, as in a
  // worktree.
  const gitFolder = await git('rev-parse', '--absolute-git-dir');
  if (!isAbsolute(gitFolder)) throw new Error('Could not resolve the Git directory.');
  for (const name of LOCKS) {
    const lock = join(gitFolder, name);
    if (await readFileStatus(lock)) throw new Error(`Incomplete checkout marker: ${lock}`);
  }

  // Untracked files are left out, since a download that stopped midway shows as missing tracked
  // files. Right after a successful clone, changes don't count as a sign of interruption.
  const changes = await git('status', '--porcelain', '--untracked-files=no');
  if (!changes || isComplete) return;
  // After an interrupted download, a missing file wasn't necessarily deleted. It may never have been downloaded.
  const wasInterrupted = await readFileStatus(downloadMarker);
  // Changes without a marker are accepted, because they can be the user's own edits.
  if (wasInterrupted) {
    throw new Error(`Incomplete checkout marker with unfinished working tree: ${downloadMarker}`);
  }
}

/** Checks whether a folder is a complete checkout of the repository. Returns failures instead of throwing. */
export async function inspectVerifiedSharedProjectCheckout(
  destination: string,
  { fullName }: RepositoryName,
  { env, github, isComplete, failure, ...device }: InspectionOptions,
): Promise<SharedCheckoutInspection> {
  // `isOther` is false by default, so an error during the inspection doesn't claim that the folder
  // holds something else.
  const refuse = (error?: unknown, isOther = false) => ({
    isOther,
    result: sharedCheckoutFailure('checkout_inspection_failed', failure.error, {
      retryable: true,
      details: joinErrorDetails(failure.details, error),
    }),
  });

  let facts: Awaited<ReturnType<typeof resolveProjectCheckoutRegistration>>;
  try {
    // Only a token of the GitHub App is handed over. Any other `GH_TOKEN` in `env` is left out.
    const githubToken = hasGitHubAppCredential(env) ? env.GH_TOKEN : null;
    facts = await resolveProjectCheckoutRegistration(destination, { ...device, githubToken });
  } catch (error) {
    return refuse(error);
  }
  const { repository, checkout } = facts;
  if (!repository) {
    if (checkout.checkout_kind === 'unknown') return refuse(undefined, true);
    // The folder is a known kind of checkout, but its repository couldn't be identified. If GitHub
    // refuses access, that failure explains more than the general one and is returned instead.
    const access = await checkSharedProjectRepositoryAccess(fullName, { cwd: destination, github });
    return access.success ? refuse() : { result: access, isOther: false };
  }
  if (!isSameRepositoryName(repository.repository_full_name, fullName))
    return refuse(undefined, true);

  const marker = getUnfinishedDownloadMarkerPath(destination);
  try {
    await assertComplete(destination, marker, isComplete);
  } catch (error) {
    const result = sharedCheckoutFailure(
      'checkout_inspection_failed',
      'This folder contains an incomplete or unavailable checkout. Choose another location and try again. Your files are safe.',
      { retryable: true, details: joinErrorDetails(failure.details, error) },
    );
    return { result, isOther: false };
  }
  // Must come after the checks, because `assertComplete` needs the marker to tell missing files
  // from deleted ones. If the deletion fails, the checkout still counts as verified and the
  // problem only appears in `details`.
  const deletionError = await tryDeleteDownloadMarker(marker);
  const details = deletionError
    ? joinErrorDetails('Verified checkout; could not clear Vostrel download marker.', deletionError)
    : '';
  if (details) console.warn('Could not clear shared checkout marker:', details);
  return {
    isOther: false,
    result: {
      success: true,
      ...(details && { details }),
      path: checkout.local_path,
      repository_full_name: repository.repository_full_name,
      repository,
      checkout,
    },
  };
}
