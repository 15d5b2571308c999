import { setTimeout as pause } from 'node:timers/promises';
import { getErrorMessage } from '../../../../../base/common/message-of';
import { hasText } from '../../../../../base/common/non-empty-text';
import { canonicalRuntimePath } from '../../../../../base/node/canonical-path';
import {
  type DeviceCheckoutRequest,
  listDeviceCheckouts,
  type ProjectEntry,
} from './device-checkouts';
import type { ProjectRootRegistry } from './project-root-registry';
import {
  createFolderTrustCheck,
  rememberProjectRootUnderCleanupGuard,
  returnTrue,
  type TrustConditions,
} from './trust-check';

const START_UP_WORKERS = 3;
const FOLDER_TIMEOUT_MS = 15_000;

/**
 * Returns the trusted paths. They are read on each iteration, so that folders which become trusted later are included.
 */
export const getTrustedProjectFolders = (registry: ProjectRootRegistry): Iterable<string> => ({
  [Symbol.iterator]: () => registry.values()[Symbol.iterator](),
});

interface AuthorizationOptions extends TrustConditions {
  listProjects: () => Promise<readonly ProjectEntry[]>;
  isCurrentAccount: () => boolean;
  /** Called when folders are found that were missing at the start, such as those on an external disk. */
  onFoldersFound?: () => Promise<void>;
}

/** Trusts a folder, unless the account or its access to projects has changed since `generation`. */
const remember = (path: string, generation: number, conditions: TrustConditions) =>
  rememberProjectRootUnderCleanupGuard(path, {
    registry: conditions.registry,
    generation,
    isRegistrationAllowed: createFolderTrustCheck({ ...conditions, generation }),
  });

/** Trusts the worktrees of a trusted folder, and returns their paths. */
export async function rememberAuthorizedProjectWorktrees(
  projectPath: string,
  {
    authorizeProjectRoot,
    ...conditions
  }: TrustConditions & { authorizeProjectRoot: () => boolean | Promise<boolean> },
): Promise<string[]> {
  const { registry, generation = registry.generation() } = conditions;
  // Returns false once access to projects has changed, for example because the user has signed out.
  const mayStillTrust = createFolderTrustCheck({ ...conditions, generation });
  if (!mayStillTrust()) return [];
  const worktrees = await registry.ownWorktreePaths(projectPath).catch(() => []);
  if (!mayStillTrust()) return [];
  const isAuthorized = await authorizeProjectRoot();
  if (!isAuthorized) return [];
  const trusted: string[] = [];
  for (const path of worktrees) {
    if (!mayStillTrust()) return [];
    if (await remember(path, generation, conditions)) trusted.push(path);
  }
  return mayStillTrust() ? trusted : [];
}

async function trustProjectFolder(
  path: string,
  generation: number,
  options: AuthorizationOptions,
): Promise<void> {
  const isTrusted = await remember(path, generation, options);
  if (!isTrusted) return;
  await rememberAuthorizedProjectWorktrees(path, {
    ...options,
    generation,
    authorizeProjectRoot: () => options.registry.isRegistered(path),
  });
}

/**
 * Trusts every folder that the cloud service lists for this computer, and returns the paths of all trusted folders.
 * Returns null if another account is signed in now.
 */
export async function loadProjectRootRegistrations(
  options: AuthorizationOptions,
): Promise<Iterable<string> | null> {
  const { registry, listProjects, isCurrentAccount } = options;
  // This number increases when access to projects changes, so that folders from an outdated list aren't trusted.
  const generation = registry.generation();
  const mayStillTrustFolders = createFolderTrustCheck({ ...options, generation });
  if (!isCurrentAccount()) return null;
  if (mayStillTrustFolders()) {
    // All workers take projects from this one iterator, so that each project is handled once.
    const remainingProjects = (await listProjects()).values();
    const trustNextFolders = async () => {
      for (const { path } of remainingProjects) {
        if (!mayStillTrustFolders()) return;
        // Waits only for a limited time, so that an unreachable network drive doesn't keep agents from working in other
        // projects.
        await Promise.race([
          trustProjectFolder(path, generation, options),
          pause(FOLDER_TIMEOUT_MS, undefined, { ref: false }),
        ]);
      }
    };
    await Promise.all(Array.from({ length: START_UP_WORKERS }, trustNextFolders));
  }
  return isCurrentAccount() ? getTrustedProjectFolders(registry) : null;
}

/**
 * Checks whether a folder is one of the account's checkouts on this computer. Folders inside a checkout don't count.
 */
export async function authorizeProjectRootRegistration(
  projectPath: unknown,
  options: AuthorizationOptions,
): Promise<boolean> {
  const { registry, listProjects, generation = registry.generation() } = options;
  const mayStillTrust = createFolderTrustCheck({ ...options, generation });
  if (!hasText(projectPath) || !mayStillTrust()) return false;
  if (registry.isRegistered(projectPath)) return true;
  const checkouts = await listProjects();
  if (!mayStillTrust()) return false;
  // The next step trusts all listed checkouts, so remember which ones were already trusted.
  const trustedBefore = new Set(registry.values());
  await Promise.all(checkouts.map((checkout) => remember(checkout.path, generation, options)));
  const newFolders = [...registry.values()].filter((path) => !trustedBefore.has(path));
  if (newFolders.length > 0) {
    const trust = { ...options, generation, authorizeProjectRoot: mayStillTrust };
    await Promise.all(newFolders.map((path) => rememberAuthorizedProjectWorktrees(path, trust)));
    await options.onFoldersFound?.();
  }
  return mayStillTrust() && registry.isRegistered(projectPath);
}

export interface DesktopProjectAuthorizationOptions {
  registry: ProjectRootRegistry;
  apiBaseUrl: string;
  getDeviceId: () => string;
  getAccessToken: () => string | null;
  accountId: (token: string | null) => string | null;
  isRegistrationAllowed: () => boolean;
  onFoldersFound?: () => Promise<void>;
  fetchImpl?: typeof fetch;
}

export type AuthorizeProjectRoot = (projectPath: unknown, generation?: number) => Promise<boolean>;

/** Returns the account of the signed-in user, or null if the user is signed out. */
function readScope({
  apiBaseUrl,
  getDeviceId,
  getAccessToken,
  accountId,
  fetchImpl,
}: DesktopProjectAuthorizationOptions) {
  const accessToken = getAccessToken();
  const deviceId = getDeviceId();
  if (!accessToken || !deviceId) return null;
  const request: DeviceCheckoutRequest = { apiBaseUrl, deviceId, accessToken, fetchImpl };
  const account = accountId(accessToken);
  return {
    listProjects: () => listDeviceCheckouts(request),
    isCurrentAccount: () => accountId(getAccessToken()) === account,
  };
}

/**
 * Returns a function that checks whether the window may use a folder. The check never throws. The number `generation`
 * increases whenever access to projects changes, so that outdated requests can be refused.
 */
export function createDesktopProjectAuthorization(
  options: DesktopProjectAuthorizationOptions,
): AuthorizeProjectRoot {
  const { registry, isRegistrationAllowed, onFoldersFound } = options;
  return async (projectPath, generation = registry.generation()) => {
    const signedInAccount = readScope(options);
    if (!signedInAccount) return false;
    try {
      return await authorizeProjectRootRegistration(projectPath, {
        registry,
        generation,
        isRegistrationAllowed,
        onFoldersFound,
        ...signedInAccount,
      });
    } catch (error) {
      console.error('[Backend] Failed to authorize project path:', getErrorMessage(error));
      return false;
    }
  };
}

/**
 * Trusts and returns all of the account's folders on this computer. Returns null if another account is signed in now.
 */
export async function loadInitialProjectPaths(
  options: DesktopProjectAuthorizationOptions,
): Promise<Iterable<string> | null> {
  const { registry, isRegistrationAllowed } = options;
  const signedInAccount = readScope(options);
  if (!signedInAccount) throw new Error('Authenticated device identity is unavailable');
  return loadProjectRootRegistrations({ registry, isRegistrationAllowed, ...signedInAccount });
}

export interface RuntimeProjectPaths {
  registerSidecarProjectPath(path: string): Promise<void>;
}

export interface ProjectPathRegistration {
  projectPath: string;
  rememberProjectRoot: (path: string) => Promise<boolean>;
  /** Returns the connection to the agent runtime, or null while it isn't ready. */
  getBackend: () => RuntimeProjectPaths | null;
  /** Whether to throw if the agent runtime can't be given access to the folder. */
  requireSidecar?: boolean;
  warn?: (message: string, error: unknown) => void;
  isCurrent?: () => boolean;
}

/** Trusts a folder, and gives the agent runtime access to it. */
export async function registerDesktopProjectPath({
  projectPath,
  rememberProjectRoot,
  getBackend,
  requireSidecar = false,
  warn,
  isCurrent = returnTrue,
}: ProjectPathRegistration): Promise<{ remembered: true; sidecarRegistered: boolean }> {
  const checkAccess = () => {
    if (!isCurrent()) throw new Error('Project access changed. Retry registration.');
  };
  checkAccess();
  const path = canonicalRuntimePath(projectPath);
  const remembered = await rememberProjectRoot(path);
  checkAccess();
  if (!remembered) throw new Error('Project path is not authorized.');

  const backend = getBackend();
  let sidecarRegistered = false;
  if (backend) {
    try {
      await backend.registerSidecarProjectPath(path);
      sidecarRegistered = true;
    } catch (error) {
      if (requireSidecar) throw error;
      warn?.(`[Backend] Failed to register sidecar project path ${path}:`, error);
    }
  } else if (requireSidecar) {
    throw new Error('Sidecar runtime not ready');
  }
  checkAccess();
  return { remembered: true, sidecarRegistered };
}
