/*
 * Builds a project from a starter in a temporary staging folder next to the final location, and
 * then moves the result into place. Until the project folder is made, a failure returns without
 * leaving anything at that path; afterwards the folder stays and failures name it, so the user can
 * open it. The registry generation from the start of the creation is compared again after slow
 * steps, because a change means that access to projects has changed in the meantime. Once the
 * folder is trusted, success is returned while the first commit is still being made under the
 * project's git lock.
 */
import { cp, lstat, mkdir, mkdtemp, readdir, rename, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { getErrorMessage } from '../../../../../base/common/message-of';
import {
  flushNewFolderToDisk,
  GIT_IS_MISSING,
  withProjectGitLock,
} from '../../../../../base/node/git';
import type { ProjectFolderResult } from '../../../../shared/channels/session';
import { DISK_FULL, isLocalDiskFullMessage, toIpcFailure } from '../../../../shared/ipc-failure';
import { ensureStarterBaseline, prepareStarterBaseline } from '../starters/starter-baseline';
import { StarterGitError } from '../starters/starter-git';
import type { TemplateStarter } from '../starters/starter-source';
import type { CheckoutServices } from './checkout-services';
import type { ProjectOrigins } from './project-origins';
import { createProjectsFolder, toFolderCreationFailure } from './projects-folder';
import { fetchLeanPublishEnabled } from './starter-availability';

/**
 * `mkdtemp` appends random characters to this prefix, and the cleanup recognizes staging folders
 * by it, so both must use the same value.
 */
const STAGING_PREFIX = '.vostrel-starter-';
/**
 * 24 hours: a staging folder last modified 25 hours ago is deleted, one from 23 hours ago is kept.
 */
const STAGING_MAX_AGE_MS = 24 * 60 * 60 * 1000;

/**
 * Deletes old staging folders of interrupted project creations. Newer ones may belong to another running application.
 */
async function removeStaleStagingFolders(projects: string): Promise<void> {
  for (const name of await readdir(projects)) {
    if (!name.startsWith(STAGING_PREFIX)) continue;
    const folder = join(projects, name);
    const { mtimeMs } = await lstat(folder);
    if (Date.now() - mtimeMs > STAGING_MAX_AGE_MS) await rm(folder, { recursive: true });
  }
}

/** Adds advice to a message if the disk is full or git is missing. For other errors, returns the message unchanged. */
function addRemedy(sentence: string, error: unknown): string {
  // The git message is appended as it is, because it already starts with the text that explains
  // the problem. A full disk gets the fixed advice instead.
  const reason = getErrorMessage(error);
  if (isLocalDiskFullMessage(reason)) return `${sentence} ${DISK_FULL}`;
  return reason.startsWith(GIT_IS_MISSING) ? `${sentence} ${reason}` : sentence;
}

/** Transfers all files from one folder to another, without overwriting existing ones. */
async function moveStarterFiles(from: string, to: string): Promise<void> {
  // Moves the repository first. If copying the other files fails, git can restore them from it.
  await rename(join(from, '.git'), join(to, '.git'));
  // With `force: false` alone, `cp` would silently skip existing files. `errorOnExist` turns such
  // a conflict into an error.
  const options = { recursive: true, force: false, errorOnExist: true };
  // The folder is listed after the rename, so `.git` is no longer among the names. The copied
  // originals stay in staging until the caller deletes it.
  for (const name of await readdir(from)) await cp(join(from, name), join(to, name), options);
}

/**
 * Transfers a starter's files into the project folder, and trusts the folder. If a step fails, the files stay there,
 * and the user can still open the folder.
 */
async function openStarterProject(
  staging: string,
  folder: string,
  generation: number,
  { roots }: CheckoutServices,
  origins: ProjectOrigins,
): Promise<ProjectFolderResult> {
  const isCurrent = () => roots.registry.generation() === generation;
  const accessChanged = () =>
    toFolderCreationFailure(
      'project_access_changed',
      `Project access changed during setup. The starter folder remains at ${folder}; open it to recover the project.`,
      folder,
    );
  // `why` completes the sentence after "but", so it has to start in lower case and end with its
  // own period.
  const notRegistered = (why: string) =>
    toFolderCreationFailure(
      'project_registration_failed',
      `The starter files are ready at ${folder}, but ${why}`,
      folder,
    );

  try {
    await moveStarterFiles(staging, folder);
    await flushNewFolderToDisk(folder);
  } catch (error) {
    // Handled here because an "EEXIST" error that reached `createStarterProject` would be reported
    // as a name that is already taken, although this folder was just created.
    console.error(`Could not copy the starter files to ${folder}:`, getErrorMessage(error));
    return toFolderCreationFailure(
      'starter_copy_failed',
      addRemedy(
        `Starter files could not be copied completely. The folder remains at ${folder}; open it to recover the project.`,
        error,
      ),
      folder,
    );
  }
  if (!isCurrent()) return accessChanged();
  origins.recordRepositoryCreation(folder);
  origins.noteCreated(folder, generation);
  try {
    const isRemembered = await roots.remember(folder, { generation });
    // If the generation went from 4 to 5 while `remember` ran, a false result is not reported
    // here. It falls through to the check after `authorize`, which returns the more accurate
    // "project_access_changed".
    if (!isRemembered && isCurrent()) {
      return notRegistered('this folder could not be registered. Open it from Vostrel to retry.');
    }
  } catch (error) {
    const { error: reason } = toIpcFailure(error, 'Project registration did not finish');
    return notRegistered(`project registration failed: ${reason}`);
  }
  const isAuthorized = await roots.authorize(folder, generation);
  if (!isAuthorized || !isCurrent()) return accessChanged();

  // Creates the first commit in the background, so that the user doesn't have to wait. Operations that need this commit
  // wait for the git lock.
  withProjectGitLock(folder, async () => {
    // Authorization is checked again because waiting for the lock can take a while, and access may
    // have been withdrawn since success was returned.
    const isStillAuthorized = await roots.authorize(folder, generation);
    if (isStillAuthorized && isCurrent()) await ensureStarterBaseline(folder);
  }).catch((error) =>
    console.error('Starter baseline initialization failed:', getErrorMessage(error)),
  );
  return { success: true, path: folder };
}

export async function createStarterProject(
  starter: TemplateStarter,
  folder: string,
  registryGeneration: number,
  services: CheckoutServices,
  origins: ProjectOrigins,
): Promise<ProjectFolderResult> {
  const { apiBaseUrl, getAccessToken, materializeStarter, roots } = services;
  // A missing `materializeStarter` ends the creation before any request for the availability is
  // made.
  if (!materializeStarter || !(await fetchLeanPublishEnabled(apiBaseUrl, getAccessToken))) {
    return toFolderCreationFailure(
      'LEAN_PUBLISH_DISABLED',
      'Project starters are currently unavailable.',
    );
  }
  // Stays null until `mkdtemp` succeeds, so that the cleanup doesn't try to delete a folder that
  // was never created.
  let staging: string | null = null;
  try {
    const projects = dirname(folder);
    await createProjectsFolder(projects);
    // Staging lies in the same parent as the project folder, because `rename` can't move `.git`
    // across file systems.
    staging = await mkdtemp(join(projects, STAGING_PREFIX));
    await materializeStarter(starter, staging);
    await prepareStarterBaseline(staging);
    if (roots.registry.generation() !== registryGeneration) {
      return toFolderCreationFailure(
        'project_access_changed',
        'Project access changed while the starter was downloading. Retry project creation.',
      );
    }
    // Without `recursive`, `mkdir` fails with "EEXIST" if the path is taken. This claims the name
    // in one step, with no gap between a check and the creation.
    await mkdir(folder);
    // The `await` is needed: without it, the `finally` block would delete the staging folder while
    // its files are still being copied.
    return await openStarterProject(staging, folder, registryGeneration, services, origins);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EEXIST') {
      return toFolderCreationFailure(
        'EEXIST',
        'A project with that name already exists in ~/vostrel-projects.',
      );
    }
    const errorForUser =
      error instanceof StarterGitError ? new Error(addRemedy(error.message, error.cause)) : error;
    return { ...toIpcFailure(errorForUser, 'Failed to prepare the project starter'), path: null };
  } finally {
    // Errors during cleanup are ignored, so that they don't replace the result or the error of the
    // creation itself.
    if (staging) await rm(staging, { recursive: true, force: true }).catch(() => {});
    await removeStaleStagingFolders(dirname(folder)).catch(() => {});
  }
}
