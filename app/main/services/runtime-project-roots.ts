/*
 * Keeps the registry of project folders and the agents' sidecar in step. Registration passes
 * through a guarded write to the registry and is tied to one registry generation, so that a change
 * of access can overtake it. Revoking shrinks the registry first and then sends the sidecar what
 * is left.
 */
import { getErrorMessage } from '../../../base/common/message-of';
import { canonicalPathKey } from '../../../base/node/canonical-path';
import { registerDesktopProjectPath } from '../../features/project-source/main/roots/project-root-authorization';
import type { ProjectRootRegistry } from '../../features/project-source/main/roots/project-root-registry';
import { rememberProjectRootUnderCleanupGuard } from '../../features/project-source/main/roots/trust-check';

interface RuntimeLink {
  isReady(): boolean;
  isSidecarReady(): boolean;
  registerSidecarProjectPath(path: string): Promise<void>;
  replaceSidecarProjectPaths(paths: Iterable<string>): Promise<void>;
}

export interface AgentProjectAccessOptions {
  registry: ProjectRootRegistry;
  isRegistrationAllowed: () => boolean;
  getBackend: () => RuntimeLink | null;
}

export type AgentProjectAccessManager = ReturnType<typeof createAgentProjectAccessManager>;

/** Returns functions that give agents access to a project folder, and that revoke this access. */
export function createAgentProjectAccessManager({
  registry,
  isRegistrationAllowed,
  getBackend,
}: AgentProjectAccessOptions) {
  return {
    // The default `generation` is read when the call starts, so a registration is outdated as soon
    // as the registry's generation moves on. A caller that has already done asynchronous work can
    // pass the number it read before that work.
    registerProjectRootWithDesktopRuntimes(
      projectPath: string,
      {
        generation = registry.generation(),
        requireSidecar,
      }: { generation?: number; requireSidecar?: boolean } = {},
    ) {
      return registerDesktopProjectPath({
        projectPath,
        requireSidecar,
        rememberProjectRoot: (path) =>
          rememberProjectRootUnderCleanupGuard(path, {
            registry,
            isRegistrationAllowed,
            generation,
          }),
        isCurrent: () => registry.generation() === generation && isRegistrationAllowed(),
        // A backend that exists but isn't ready counts as no backend.
        getBackend: () => {
          const backend = getBackend();
          return backend?.isReady() ? backend : null;
        },
        warn: (message, error) => console.warn(message, getErrorMessage(error)),
      });
    },

    async unregisterProjectRootFromDesktopRuntimes(projectPath: string): Promise<void> {
      const key = canonicalPathKey(projectPath);
      // Drops each entry with the same canonical key, so `/a/worktree/` also removes
      // `/a/worktree`.
      const retained = [...registry.values()].filter((path) => canonicalPathKey(path) !== key);
      // The registry must accept the change first. If it refuses, the error leaves the sidecar's
      // list untouched.
      if (!registry.retain(retained)) {
        throw new Error('Could not safely revoke the worktree registration.');
      }
      // Sends the folders only to a running runtime. A runtime that starts later reads them itself.
      const backend = getBackend();
      // Sends the complete remaining list, read after the change above, so the sidecar needs no
      // separate message for a removal.
      if (backend?.isSidecarReady()) await backend.replaceSidecarProjectPaths(registry.values());
    },
  };
}
