/*
 * Clones a shared project's repository into a local folder, registers that folder in the main
 * process, and then binds it to the project in the cloud. `setupProjectCheckout` wraps these steps
 * for the user: it takes the window's checkout lock, reads the project afresh, saves the result
 * and shows toasts. Failed steps throw an error whose `retryable` flag decides whether the toast
 * offers another attempt.
 */
import { toast } from '../kit';
import { cloudApi } from '../services/cloud/cloud-api';
import type { Project } from '../services/cloud/projects/project';
import { getProjectFoldersApi } from '../services/platform/main-process';
import { createSnapshotStore } from '../services/snapshot-store';
import { type LinkedProjectInputs, readLinkedProject, saveLinkedProject } from './linked-project';
import { acquireProjectCheckoutLock } from './project-checkout-lock';

/**
 * The fallback for a failure that brings no message of its own.
 */
const NOT_FINISHED = 'Vostrel could not finish setting up the project. Try again.';
/**
 * Belongs only in errors that are thrown after the clone has succeeded.
 */
const FILES_SAFE = 'Try again. Your downloaded files are safe.';

/**
 * Carries a message meant for the user; the technical reason goes into `cause` and reaches the
 * console. Without an explicit `retryable`, the user gets no “Try again” button.
 */
class SharedProjectCheckoutSetupError extends Error {
  override readonly name = 'SharedProjectCheckoutSetupError';

  constructor(
    message: string,
    readonly retryable = false,
    options?: ErrorOptions,
  ) {
    super(message, options);
  }
}

/** The ids of projects whose files are being downloaded. */
export const checkoutSetups = createSnapshotStore<ReadonlySet<string>>(new Set());

async function registerPath(path: string): Promise<void> {
  try {
    const answer = await getProjectFoldersApi()?.registerProjectPath(path);
    // Thrown inside the `try` so that a refusal, an absent desktop API and a rejected call all end
    // in the same retryable error.
    if (!answer?.success) throw new Error(answer?.details || answer?.error);
  } catch (cause) {
    throw new SharedProjectCheckoutSetupError(
      `The project was downloaded, but Vostrel could not connect it to the app. ${FILES_SAFE}`,
      true,
      { cause },
    );
  }
}

/**
 * Downloads the files of a shared project to a folder that the user chooses, and links the folder to the project.
 * Returns null if the user has canceled.
 */
export async function setupSharedProjectCheckout(project: Project): Promise<Project | null> {
  // Trimmed so that a name made of spaces counts as missing.
  const repositoryFullName = project.repository_full_name?.trim();
  if (!project.can_download_project || !repositoryFullName) {
    throw new SharedProjectCheckoutSetupError(
      'This project is not connected to a GitHub repository. Ask the project owner to reconnect it, then try again.',
    );
  }
  const request = { projectId: project.id, repositoryFullName };
  const answer = await getProjectFoldersApi()?.cloneSharedProjectCheckout(request);
  if (!answer?.success) {
    // Checked before the error is built, because a cancellation also arrives with `success:
    // false`.
    if (answer?.canceled) return null;
    // Without a desktop API, `answer` is undefined; the error then gets the fallback message and
    // is not retryable.
    const { error, retryable, details } = answer ?? {};
    throw new SharedProjectCheckoutSetupError(error || NOT_FINISHED, retryable, { cause: details });
  }
  const { checkout, repository } = answer;
  // Comes before the cloud call, so a folder that the app could not register is never bound to the
  // project.
  await registerPath(checkout.local_path);
  const binding = await cloudApi.registerProjectCheckout(project.id, { checkout, repository });
  // Guards against a binding for something else: if `/shop` was cloned but the binding names
  // `/old`, the project must not be linked.
  if (binding.project_id !== project.id || binding.local_path !== checkout.local_path) {
    throw new SharedProjectCheckoutSetupError(
      'The downloaded files belong to a different GitHub project. Choose another location and try again.',
      true,
    );
  }
  return readLinkedProject(project, binding);
}

async function readProject(id: string): Promise<Project> {
  try {
    return await cloudApi.getProject(id);
  } catch (cause) {
    console.error('Failed to refresh project for checkout:', cause);
    throw new SharedProjectCheckoutSetupError(
      'Vostrel could not refresh this project. Check your connection and try again.',
      true,
      { cause },
    );
  }
}

/** Downloads the files of a shared project to a folder that the user chooses, and shows the progress and errors. */
export async function setupProjectCheckout(id: string, inputs: LinkedProjectInputs): Promise<void> {
  // Taken before the first `await`, so a second click cannot slip in between; it returns silently.
  const release = acquireProjectCheckoutLock();
  if (!release) return;
  // Builds a new set, which leaves snapshots that subscribers already hold unchanged.
  checkoutSetups.publish((ids) => new Set([...ids, id]));
  const progress = toast.loading('Setting up local checkout…', { duration: Infinity });
  try {
    const project = await setupSharedProjectCheckout(await readProject(id));
    // A cancellation shows no toast, but `finally` still cleans up.
    if (!project) return;
    const isSavedOffline = await saveLinkedProject(project, inputs);
    toast.success(`${project.name} was downloaded and connected to Vostrel.`);
    if (!isSavedOffline) {
      toast.warning(
        `The project was downloaded, but ${project.name}'s offline copy could not be saved on this device.`,
      );
    }
  } catch (error) {
    console.error('Failed to set up local checkout:', error);
    const isRetryable = error instanceof SharedProjectCheckoutSetupError && error.retryable;
    // Starts again from the beginning, including the download. It takes the lock anew, which
    // `finally` has released by then.
    const retry = { label: 'Try again', onClick: () => void setupProjectCheckout(id, inputs) };
    toast.error((error instanceof Error && error.message) || NOT_FINISHED, {
      action: isRetryable ? retry : undefined,
    });
  } finally {
    toast.dismiss(progress);
    checkoutSetups.publish((ids) => new Set([...ids].filter((other) => other !== id)));
    release();
  }
}
