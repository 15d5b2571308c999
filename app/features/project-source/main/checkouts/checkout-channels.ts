/*
 * Answers the window's requests to inspect, register, create, clone and link project folders.
 * Folder checks and registration are worked out here, and the other requests go to neighbouring
 * modules. The handlers for existing paths first wait until the known folders are loaded and then
 * authorize the path, before they touch the folder. One record of project origins is shared by the
 * handlers, so an earlier request, such as opening a folder as an import, can change how later
 * ones treat it. Expected failures come back as result objects with a message for the user.
 */
import { CleanUps } from '../../../../../base/common/clean-ups';
import { hasText } from '../../../../../base/common/non-empty-text';
import { sessionChannels } from '../../../../shared/channels/session';
import { toIpcFailure } from '../../../../shared/ipc-failure';
import type { IpcResult } from '../../../../shared/ipc-result';
import { projectFolderNameError } from '../../../../shared/project-folder-name';
import { SERVICE_UNREACHABLE } from '../../../../shared/user-messages';
import type { ChannelRegistry, Unsubscribe } from '../../../../shell';
import { PROJECT_SOURCE_IPC } from '../../contract';
import type {
  CheckoutAnswer,
  CheckoutRegistration,
  DeviceIdentity,
} from '../../contract/checkouts';
import type { CustodyProbeAnswer, CustodyProbeOptions } from '../../contract/custody';
import { gatherCustodyProbe } from '../custody/custody-probe';
import { decideCustodyRoute, requiresGitInit } from '../custody/custody-route';
import { createGitHubRepositoryForProject } from '../github-sync/ensure-project-repository';
import { createGithubSyncHandler } from '../github-sync/github-sync';
import { resolveProjectCheckoutRegistration } from './checkout-registration';
import type { CheckoutServices } from './checkout-services';
import { createProjectFolder } from './create-project-folder';
import { createRepositoryInChosenFolder } from './create-repository-in-folder';
import { downloadSharedProject } from './download-shared-project';
import { createProjectCheckoutLinker } from './link-project-checkout';
import { letUserChooseProjectFolder } from './pick-project-folder';
import { ACCESS_CHANGED, assertHasRepository, initializeProjectGit } from './project-git';
import { saveProjectPathInGitFolder } from './project-location';
import { ProjectOrigins } from './project-origins';
import { joinErrorDetails } from './shared-checkout-failure';

/**
 * Shown only if the known folders were loaded and the path still wasn't authorized. If loading
 * failed, the same refusal is reported as an unreachable service.
 */
const PROJECT_PATH_UNAVAILABLE_MESSAGE =
  "This project's chats synced to this computer, but its files did not. The project folder may be on another computer or unavailable here. For now, open this chat on the computer where the project is checked out. If the folder was moved, choose “Link existing folder” in the project's menu.";

/** Returns the identity of this computer. If `register` is set, first registers the computer with the cloud service. */
async function identifyDevice(
  register: unknown,
  { deviceSession, getBackend, registerDesktopDevice }: CheckoutServices,
): Promise<DeviceIdentity> {
  // Registration finishes before the runtime is read. If it fails, the whole request rejects and
  // no identity is returned.
  if (register) await registerDesktopDevice();
  // The session is read once, so that the runtime id and its generation can't come from two
  // different sessions.
  const runtime = getBackend()?.getRuntimeSessionIdentity();
  return {
    device_id: deviceSession.getMachineId(),
    suggested_name: deviceSession.getDeviceName(),
    platform: process.platform,
    origin_runtime_id: runtime?.runtimeId ?? null,
    runtime_generation: runtime?.generation ?? null,
  };
}

/** Describes a trusted folder, so that the cloud service can connect it with a project. */
async function describeCheckout(
  path: unknown,
  intent: unknown,
  { deviceSession, getBackend, github, roots }: CheckoutServices,
  origins: ProjectOrigins,
): Promise<CheckoutAnswer<CheckoutRegistration>> {
  const areFoldersLoaded = await roots.waitUntilLoaded();
  // The text check comes first because the argument arrives as unknown, so `authorize` is never
  // called with an empty or non-text value.
  if (!hasText(path) || !(await roots.authorize(path))) {
    return {
      success: false,
      error: areFoldersLoaded ? PROJECT_PATH_UNAVAILABLE_MESSAGE : SERVICE_UNREACHABLE,
    };
  }
  try {
    // The origin is recorded before the next line asks for it, so that the import rules can
    // already apply to the request that opens the folder.
    if (intent === 'import') origins.recordOpenedExistingFolder(path);
    const isImported = origins.isImported(path);
    // An imported folder must already have a repository, because this request doesn't create one.
    // The error thrown here becomes a failure result in the catch below.
    if (isImported) await assertHasRepository(path);
    const { checkout, repository, managed_source_eligible } =
      await resolveProjectCheckoutRegistration(path, {
        deviceId: deviceSession.getMachineId(),
        originRuntimeId: getBackend()?.getRuntimeSessionIdentity()?.runtimeId ?? null,
        gitInitializedByVostrel: origins.isRepositoryFromVostrel(path),
        // Without a GitHub service, or without a token for this repository, the lookup gets null
        // instead of undefined.
        resolveGithubToken: async (name) => (await github?.repositoryToken(name)) ?? null,
      });
    // The resolved checkout may have another local path than the one asked for, so that path gets
    // the same origin and the same repository check.
    if (isImported) {
      origins.recordOpenedExistingFolder(checkout.local_path);
      await assertHasRepository(checkout.local_path);
    }
    // A project counts as new only if no repository was resolved and the folder was created under
    // the current registry generation. If a repository such as "octocat/hello" is found, the
    // origin is "imported", even for a folder created a moment ago.
    const isNew = !repository && origins.isCreatedIn(path, roots.registry.generation());
    return {
      success: true,
      repository_full_name: repository?.repository_full_name ?? null,
      repository,
      managed_source_eligible,
      project_origin: isNew ? 'new' : 'imported',
      checkout,
    };
  } catch (error) {
    return toIpcFailure(error, 'The folder could not be inspected.');
  }
}

/** Decides whether the code in a folder is stored on GitHub, on Vostrel Git or only on this computer. */
async function findCustodyRoute(
  path: unknown,
  options: CustodyProbeOptions | undefined,
  { github, isManagedSourceAvailable, roots }: CheckoutServices,
  origins: ProjectOrigins,
): Promise<IpcResult<CustodyProbeAnswer>> {
  // The result is ignored because a refused path gets the same error either way, but the wait is
  // still needed: before loading ends, a known folder could be refused.
  await roots.waitUntilLoaded();
  if (!hasText(path) || !(await roots.authorize(path))) {
    return { success: false, error: 'Project path is not authorized.' };
  }
  let isServiceUnreachable = false;
  // There are three outcomes: the service's own answer, true with the flag set if the check
  // failed, and undefined if no check is provided, which counts as unavailable below.
  const isVostrelGitAvailable = await isManagedSourceAvailable?.().catch(() => {
    // Don't fail yet, because the folder may not need Vostrel Git. A later check returns the error if it does.
    isServiceUnreachable = true;
    return true;
  });
  // The options come from the window, so they are reduced to known values: only an exact true
  // counts as declined, and any provider other than "github" becomes "vostrel".
  const probe = await gatherCustodyProbe(path, {
    custodyDeclined: options?.declined === true,
    managedCustodyAvailable: isVostrelGitAvailable ?? false,
    sourceProvider: options?.sourceProvider === 'github' ? 'github' : 'vostrel',
    getGitHubAppIdentity: github?.account.appIdentity,
  });
  const gitInitializedByVostrel = origins.isRepositoryFromVostrel(path);
  const route = decideCustodyRoute(probe, { gitInitializedByVostrel });
  // The postponed failure matters only for this route. If the availability check failed and the
  // route is "forge", the request fails; with any other route, the answer is returned as usual.
  if (route === 'forge' && isServiceUnreachable)
    return { success: false, error: SERVICE_UNREACHABLE };
  const { ghAccount, existingGitHubRepo, pushEligible, suggestedName } = probe;
  return {
    success: true,
    route,
    ghAccount,
    existingGitHubRepo,
    pushEligible,
    suggestedName,
    gitInitializedByVostrel,
    requiresGitInit: requiresGitInit(probe),
  };
}

/** Gives agents access to a project folder and its worktrees, after making sure that it has a git repository. */
async function registerProjectPath(
  path: unknown,
  { roots }: CheckoutServices,
  origins: ProjectOrigins,
): Promise<CheckoutAnswer> {
  const areFoldersLoaded = await roots.waitUntilLoaded();
  // Taken once, before authorization, and passed to each later step, so that the whole
  // registration belongs to one generation of folder access.
  const generation = roots.registry.generation();
  if (!hasText(path) || !(await roots.authorize(path, generation))) {
    return {
      success: false,
      error: 'Vostrel cannot access this project folder.',
      details: areFoldersLoaded ? PROJECT_PATH_UNAVAILABLE_MESSAGE : SERVICE_UNREACHABLE,
    };
  }
  try {
    // Only folders that weren't imported may get a new repository. An imported one without a
    // repository makes the registration fail instead of being changed.
    if (origins.isImported(path)) await assertHasRepository(path);
    else await initializeProjectGit(path, generation, { roots, origins });
    await roots.register(path, generation);
    // Failing to list the worktrees doesn't stop the project: the error is logged and the list is
    // taken as empty. An error while registering a listed worktree, however, fails the whole
    // request.
    const worktrees = await roots.rememberWorktrees(path, generation).catch((error) => {
      console.error('Failed to remember project worktrees:', joinErrorDetails(error));
      return [];
    });
    for (const worktree of worktrees) {
      // The list may contain the project folder itself, which was registered above.
      if (worktree !== path) await roots.register(worktree, generation);
    }
    // Access may change during the awaits above. If the generation was 7 at the start and is 8
    // now, this throws, so the path isn't saved in the git folder and the window gets a failure.
    if (roots.registry.generation() !== generation) throw new Error(ACCESS_CHANGED);
    await saveProjectPathInGitFolder(path);
    return { success: true };
  } catch (error) {
    const details = joinErrorDetails(error);
    console.error('Failed to register project path:', details);
    // An empty detail text adds no `details` field, because spreading an empty string adds nothing
    // to the object.
    return {
      success: false,
      error: 'Vostrel could not connect this folder to the app.',
      ...(details && { details }),
    };
  }
}

/** Handles all channels by which a folder on this computer becomes a project. */
export function setupProjectCheckoutIpc(
  channels: ChannelRegistry,
  services: CheckoutServices,
): Unsubscribe {
  // Created once per setup and handed to the handlers, because what one request records about a
  // folder is read by others. A second instance wouldn't know those folders.
  const origins = new ProjectOrigins();
  const link = createProjectCheckoutLinker(services, origins);
  const syncGitHub = createGithubSyncHandler(services);
  const cleanUps = new CleanUps();
  const {
    checkoutRegistration,
    cloneSharedCheckout,
    custodyProbe,
    gitInit,
    deviceIdentity,
    ensureGitHubRepository,
    linkCheckout,
    registerPath,
    syncGitHubRepository,
  } = PROJECT_SOURCE_IPC;
  // Renamed because the imported function that does the work is also called `createProjectFolder`.
  const { createProjectFolder: createFolder, pickFolder, validateProjectName } = sessionChannels;
  // `findCustodyRoute` and the repository creators don't catch their own errors, so their
  // rejections are turned into failure results here. `describeCheckout` and `registerProjectPath`
  // word most of their failures themselves.
  cleanUps.add(
    channels.handle(gitInit, (_sender, path) =>
      createRepositoryInChosenFolder(path, services, origins).catch((error) =>
        toIpcFailure(error, 'Git could not create a repository.'),
      ),
    ),
    channels.handle(checkoutRegistration, (_sender, path, intent) =>
      describeCheckout(path, intent, services, origins),
    ),
    channels.handle(custodyProbe, (_sender, path, options) =>
      findCustodyRoute(path, options, services, origins).catch((error) =>
        toIpcFailure(error, 'The folder could not be inspected.'),
      ),
    ),
    channels.handle(ensureGitHubRepository, (_sender, request) =>
      createGitHubRepositoryForProject(request, services).catch((error) =>
        toIpcFailure(error, 'Could not create the GitHub repository.'),
      ),
    ),
    channels.handle(syncGitHubRepository, (_sender, request) => syncGitHub(request)),
    channels.handle(linkCheckout, (_sender, projectId, folder) => link(projectId, folder)),
    channels.handle(deviceIdentity, (_sender, register) => identifyDevice(register, services)),
    channels.handle(cloneSharedCheckout, (_sender, request) =>
      downloadSharedProject(request, services, origins),
    ),
    channels.handle(registerPath, (_sender, path) => registerProjectPath(path, services, origins)),
    channels.handle(pickFolder, (_sender, wanted) =>
      letUserChooseProjectFolder(services, origins, wanted),
    ),
    channels.handle(createFolder, (_sender, name, starter) =>
      createProjectFolder(name, starter, services, origins),
    ),
    channels.handle(validateProjectName, (_sender, name) =>
      projectFolderNameError(name, process.platform),
    ),
  );
  // The caller has to keep this function, since it is the only way to undo the registrations
  // collected above.
  return cleanUps.run;
}
