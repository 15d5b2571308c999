/*
 * Downloads a shared project for the signed-in account: it checks the project with the cloud
 * service and the repository access, lets the user choose a parent folder, clones into it and
 * registers the clone as trusted. The session is captured once at the start, and slow steps are
 * followed by a check that it is still the same. The project is verified again after the folder
 * picker and after the clone, because permission can change during both. Expected failures are
 * returned as answers, while thrown errors are turned into answers at the outermost function.
 */
import { isRecord } from '../../../../../base/common/is-record';
import { hasText } from '../../../../../base/common/non-empty-text';
import { sendToCloud } from '../../../../../base/node/cloud-request';
import type { SharedProjectRequest } from '../../contract/checkouts';
import { readRealPathAndInode } from '../files/trusted-project-root';
import type { CheckoutServices } from './checkout-services';
import { cloneSharedProjectCheckoutToParent } from './clone-shared-project';
import { askIfGitMayStartPrograms } from './confirm-folder-programs';
import { checked, type DesktopSession, getDesktopSession } from './desktop-scope';
import type { SharedCheckoutAnswer } from './inspect-shared-checkout';
import type { ProjectOrigins } from './project-origins';
import {
  createSetupCanceledFailure,
  joinErrorDetails,
  sharedCheckoutFailure,
} from './shared-checkout-failure';
import { checkSharedProjectRepositoryAccess } from './shared-project-access';

/**
 * Applies to a single verification request, of which a complete download makes three.
 */
const REQUEST_TIMEOUT_MS = 15_000;

/**
 * Has its own class so that `downloadSharedProject` can tell a changed session from a failed
 * download, and show this message instead of the general one.
 */
class ScopeChangedError extends Error {
  override readonly name = 'ScopeChangedError';

  constructor() {
    super(
      'Your account or computer connection changed. Download the project again. Any downloaded files are safe.',
    );
  }
}

const notReady = (error: string) =>
  sharedCheckoutFailure('desktop_session_unavailable', error, { retryable: true });

/** Throws unless the cloud service confirms that the account can download this project from this repository. */
async function verifyProject(
  { projectId, repositoryFullName }: SharedProjectRequest,
  { apiBaseUrl, getAccessToken }: CheckoutServices,
  { device }: DesktopSession,
  assertSessionUnchanged: () => void,
): Promise<void> {
  // `checked` tests the session even if the step fails, and its error then replaces the original
  // one. A request that fails because the user signed out is therefore reported as a changed
  // session.
  const accessToken = await checked(getAccessToken(), assertSessionUnchanged);
  // Encoding keeps a project ID with characters such as "/" or "?" within one path segment.
  const path = `/projects/${encodeURIComponent(projectId)}?local_view=true`;
  const response = await checked(
    sendToCloud(apiBaseUrl, path, {
      accessToken,
      headers: { 'X-Vostrel-Device-Id': device.deviceId },
      timeoutMs: REQUEST_TIMEOUT_MS,
    }),
    assertSessionUnchanged,
  );
  if (!response.ok) {
    throw new Error('Vostrel could not verify this project. Refresh and try again.');
  }
  const project: unknown = await checked(response.json(), assertSessionUnchanged);
  // The response is untyped, so each field is compared strictly. A missing `can_download_project`
  // counts as a refusal, and so does a repository that has changed since the request was made.
  const isOffered =
    isRecord(project) &&
    project.id === projectId &&
    project.repository_full_name === repositoryFullName &&
    project.can_download_project === true;
  if (!isOffered) {
    throw new Error(
      'This project is not available to download on this computer. Refresh and try again.',
    );
  }
}

async function download(
  request: SharedProjectRequest,
  services: CheckoutServices,
  scope: DesktopSession,
  origins: ProjectOrigins,
): Promise<SharedCheckoutAnswer> {
  const { dialogs, getMainWindow, github, homeFolder, roots } = services;
  const { repositoryFullName } = request;
  const assertSessionUnchanged = () => {
    if (!scope.isCurrent()) throw new ScopeChangedError();
  };
  const verify = () => verifyProject(request, services, scope, assertSessionUnchanged);

  // Registration comes first because the verification that follows sends this device's ID.
  await checked(services.registerDesktopDevice(), assertSessionUnchanged);
  await verify();
  const access = await checked(
    checkSharedProjectRepositoryAccess(repositoryFullName, { cwd: homeFolder, github }),
    assertSessionUnchanged,
  );
  if (!access.success) return access;
  // Asks for the window again instead of using `scope.window`, which dates from the start and may
  // be gone after the requests above.
  const window = getMainWindow();
  if (!window) {
    return sharedCheckoutFailure(
      'destination_unavailable',
      'Vostrel cannot open the folder picker right now. Wait a moment, then try again.',
      { retryable: true },
    );
  }
  const title = `Choose where to download ${access.repository_full_name}`;
  const parentPath = await checked(
    dialogs.chooseFolder({ title, buttonLabel: 'Download Here', allowsNewFolder: true }, window),
    assertSessionUnchanged,
  );
  if (!parentPath) {
    return createSetupCanceledFailure();
  }

  // The folder picker may have been open for a long time, so the earlier confirmation could be
  // outdated.
  await verify();
  const clone = await checked(
    cloneSharedProjectCheckoutToParent(repositoryFullName, {
      ...scope.device,
      parentPath,
      repository: access.repository,
      github,
      // Passed as a callback because the folder in question isn't known until the clone operation
      // asks about it.
      mayRunGitIn: (folder) => askIfGitMayStartPrograms(folder, services, origins),
    }),
    assertSessionUnchanged,
  );
  if (!clone.success) return clone;
  // If this throws, the clone stays on disk but isn't registered as trusted.
  await verify();
  const root = readRealPathAndInode(clone.path);
  // The approval ties trust to the real path and inode that were just read. If they can't be read,
  // `approval` is falsy, `remember` is skipped and the registration failure below is returned with
  // the path of the clone.
  const approval = root && { root, isCurrent: scope.isCurrent };
  const { generation } = scope;
  const isTrusted =
    approval &&
    (await checked(roots.remember(clone.path, { generation, approval }), assertSessionUnchanged));
  return isTrusted
    ? clone
    : sharedCheckoutFailure(
        'path_registration_failed',
        'The project was downloaded, but Vostrel cannot access its folder. Choose another location and try again. Your downloaded files are safe.',
        { retryable: true, details: `Downloaded destination: ${clone.path}` },
      );
}

/**
 * Downloads a shared project into a folder that the user chooses, and trusts that folder. Downloaded files are kept if
 * a later step fails. Returns failures instead of throwing.
 */
export async function downloadSharedProject(
  request: unknown,
  services: CheckoutServices,
  origins: ProjectOrigins,
): Promise<SharedCheckoutAnswer> {
  // Captured before any asynchronous step, so that a change at any later point is noticed.
  const scope = getDesktopSession(services);
  if (!scope || scope === 'other-account' || !services.apiBaseUrl) {
    return notReady('Your desktop session is not ready. Wait a moment, then try again.');
  }
  // A request that isn't a record, such as null, becomes an empty object. Both fields are then
  // undefined and fail the text check below.
  const { projectId, repositoryFullName } = isRecord(request) ? request : {};
  if (!hasText(projectId) || !hasText(repositoryFullName)) {
    return sharedCheckoutFailure(
      'invalid_repository',
      'Choose a project with a GitHub repository.',
    );
  }
  try {
    return await download({ projectId, repositoryFullName }, services, scope, origins);
  } catch (error) {
    console.error('Failed to clone shared project checkout:', joinErrorDetails(error));
    // A changed session is retryable and keeps its own message. Other errors get a general
    // message, with the specifics in `details`.
    if (error instanceof ScopeChangedError) return notReady(error.message);
    return sharedCheckoutFailure(
      'clone_failed',
      'Vostrel could not finish setting up the project. Try again or choose another location.',
      { retryable: true, details: joinErrorDetails(error) },
    );
  }
}
