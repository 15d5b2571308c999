import { setTimeout as pause } from 'node:timers/promises';
import { messageOf } from '../../../../../base/common/message-of';
import { hasText } from '../../../../../base/common/non-empty-text';
import { canonicalRuntimePath } from '../../../../../base/node/canonical-path';
import {
  type DeviceCheckoutRequest,
  listDeviceCheckouts,
  type ProjectEntry,
} from './device-checkouts';
import type { ProjectRootRegistry } from './project-root-registry';
import {
  always,
  createTrustFence,
  rememberProjectRootUnderCleanupGuard,
  type TrustConditions,
} from './trust-fence';

const START_UP_WORKERS = 3;
const FOLDER_PATIENCE_MS = 15_000;

/** Read when they are used: what was trusted later is among them. */
export const livePaths = (registry: ProjectRootRegistry): Iterable<string> => ({
  [Symbol.iterator]: () => registry.values()[Symbol.iterator](),
});

interface AuthorizationOptions extends TrustConditions {
  listProjects: () => Promise<readonly ProjectEntry[]>;
  isCurrentAccount: () => boolean;
  /** Hears when folders have come that were not there at the start, such as those of an external disk. */
  onFoldersFound?: () => Promise<void>;
}

/** Trusts a listed folder; what is no longer current adds nothing. */
const remember = (path: string, generation: number, conditions: TrustConditions) =>
  rememberProjectRootUnderCleanupGuard(path, {
    registry: conditions.registry,
    generation,
    isRegistrationAllowed: createTrustFence({ ...conditions, generation }),
  });

/** The worktrees of a folder that is trusted itself. */
export async function rememberAuthorizedProjectWorktrees(
  projectPath: string,
  {
    authorizeProjectRoot,
    ...conditions
  }: TrustConditions & { authorizeProjectRoot: () => boolean | Promise<boolean> },
): Promise<string[]> {
  const { registry, generation = registry.generation() } = conditions;
  const isCurrent = createTrustFence({ ...conditions, generation });
  if (!isCurrent()) return [];
  const listed = await registry.ownWorktreePaths(projectPath).catch(() => []);
  if (!isCurrent() || !(await authorizeProjectRoot()) || !isCurrent()) return [];
  const trusted: string[] = [];
  for (const path of listed) {
    if (!isCurrent()) return [];
    if (await remember(path, generation, conditions)) trusted.push(path);
  }
  return isCurrent() ? trusted : [];
}

/**
 * Trusts every folder that the cloud service lists for this computer. The answer is read when it is
 * used, so it has also what was trusted later; null means that another account is signed in now.
 */
export async function loadProjectRootRegistrations(
  options: AuthorizationOptions,
): Promise<Iterable<string> | null> {
  const { registry, listProjects, isCurrentAccount } = options;
  const generation = registry.generation();
  const isCurrent = createTrustFence({ ...options, generation });
  if (!isCurrentAccount()) return null;
  if (isCurrent()) {
    const entries = (await listProjects()).values();
    const trust = async (path: string) => {
      if (!(await remember(path, generation, options))) return;
      await rememberAuthorizedProjectWorktrees(path, {
        ...options,
        generation,
        authorizeProjectRoot: () => registry.isRegistered(path),
      });
    };
    const work = async () => {
      for (const { path } of entries) {
        if (!isCurrent()) return;
        // A network drive that is away must not keep the agents from all other projects.
        await Promise.race([trust(path), pause(FOLDER_PATIENCE_MS, undefined, { ref: false })]);
      }
    };
    await Promise.all(Array.from({ length: START_UP_WORKERS }, work));
  }
  if (!isCurrentAccount()) return null;
  return livePaths(registry);
}

/** True when the folder is one of this computer's own checkouts; being inside one is not enough. */
export async function authorizeProjectRootRegistration(
  projectPath: unknown,
  options: AuthorizationOptions,
): Promise<boolean> {
  const { registry, listProjects, generation = registry.generation() } = options;
  const isCurrent = createTrustFence({ ...options, generation });
  if (!hasText(projectPath) || !isCurrent()) return false;
  if (registry.isRegistered(projectPath)) return true;
  const entries = await listProjects();
  if (!isCurrent()) return false;
  const before = new Set(registry.values());
  await Promise.all(entries.map((entry) => remember(entry.path, generation, options)));
  const found = [...registry.values()].filter((path) => !before.has(path));
  if (found.length > 0) {
    const trust = { ...options, generation, authorizeProjectRoot: isCurrent };
    await Promise.all(found.map((path) => rememberAuthorizedProjectWorktrees(path, trust)));
    await options.onFoldersFound?.();
  }
  return isCurrent() && registry.isRegistered(projectPath);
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

/** What the signed-in account of this moment lists for this computer. */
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

/** Asked by everything that is about to touch a folder that the window names. It never fails. */
export function createDesktopProjectAuthorization(
  options: DesktopProjectAuthorizationOptions,
): AuthorizeProjectRoot {
  const { registry, isRegistrationAllowed, onFoldersFound } = options;
  return async (projectPath, generation = registry.generation()) => {
    const scope = readScope(options);
    if (!scope) return false;
    try {
      return await authorizeProjectRootRegistration(projectPath, {
        registry,
        generation,
        isRegistrationAllowed,
        onFoldersFound,
        ...scope,
      });
    } catch (error) {
      console.error('[Backend] Failed to authorize project path:', messageOf(error));
      return false;
    }
  };
}

/** All folders that the account has here; null means that another account is signed in now. */
export async function loadInitialProjectPaths(
  options: DesktopProjectAuthorizationOptions,
): Promise<Iterable<string> | null> {
  const { registry, isRegistrationAllowed } = options;
  const scope = readScope(options);
  if (!scope) throw new Error('Authenticated device identity is unavailable');
  return loadProjectRootRegistrations({ registry, isRegistrationAllowed, ...scope });
}

export interface RuntimeProjectPaths {
  registerSidecarProjectPath(path: string): Promise<void>;
}

export interface ProjectPathRegistration {
  projectPath: string;
  rememberProjectRoot: (path: string) => Promise<boolean>;
  /** The link to the agent runtime while it is ready. */
  getBackend: () => RuntimeProjectPaths | null;
  /** The agent runtime has to take the path, too. */
  requireSidecar?: boolean;
  warn?: (message: string, error: unknown) => void;
  isCurrent?: () => boolean;
}

/** Trusts a folder, and tells the agent runtime that it may work there. */
export async function registerDesktopProjectPath({
  projectPath,
  rememberProjectRoot,
  getBackend,
  requireSidecar = false,
  warn,
  isCurrent = always,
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
