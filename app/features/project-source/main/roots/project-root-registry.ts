import { realpathSync, type Stats, statSync } from 'node:fs';
import { resolve } from 'node:path';
import { canonicalPathIdentity } from '../../../../../base/node/canonical-path';
import { sameFileIdentity } from '../../../../../base/node/file-identity';
import type { ProjectRootApproval, TrustedProjectRoot } from '../files/trusted-project-root';
import { removeLegacyVostrelWorkspaceExclusion } from './legacy-exclusion';
import { filterWorktreesOfProject, listGitWorktrees } from './worktree-list';

export interface ProjectRootRegistryOptions {
  platform?: NodeJS.Platform;
  realpathSync?: (path: string) => string;
  statSync?: (path: string) => Stats;
}

export interface RememberOptions {
  generation?: number;
  /** Proof that the folder was just checked. Only required if a different, trusted folder used to be at this path. */
  approval?: ProjectRootApproval;
}

/** The folders on this computer in which the signed-in account is allowed to work. */
export interface ProjectRootRegistry {
  /** Returns the paths of all trusted folders. */
  values(): Iterable<string>;
  trustedValues(): Iterable<TrustedProjectRoot>;
  normalize(path: string): string;
  /**
   * Returns a number that increases whenever project access changes. Operations started under an older number must not
   * mark folders as trusted.
   */
  generation(): number;
  invalidateRegistrations(): void;
  isRegistered(path: string): boolean;
  remember(path: string, options?: RememberOptions): Promise<boolean>;
  /**
   * Stops trusting all folders that aren't in `activePaths`. If `candidates` is set, checks only the folders in that
   * list.
   */
  retain(activePaths: Iterable<string>, candidates?: Iterable<string>): boolean;
  /** Returns the known locations of a project: its folder and its worktrees. */
  knownProjectPaths(projectPath: string): string[];
  listGitWorktreePaths(projectPath: string): Promise<string[]>;
  /** Lists a project's worktrees with git, and returns the ones that really belong to its repository. */
  ownWorktreePaths(projectPath: string): Promise<string[]>;
  rememberWorktrees(projectPath: string, generation?: number): Promise<string[]>;
}

export function createProjectRootRegistry({
  platform = process.platform,
  realpathSync: resolveRealPath = realpathSync.native,
  statSync: readStatus = statSync,
}: ProjectRootRegistryOptions = {}): ProjectRootRegistry {
  const roots = new Map<string, TrustedProjectRoot>();
  const aliases = new Map<string, string>();
  const worktreeLists = new Map<string, string[]>();
  const legacyCleanUps = new Map<string, Promise<boolean>>();
  let generation = 0;

  const identityOf = (path: string) =>
    canonicalPathIdentity(path, { platform, realpathSync: resolveRealPath });
  const lexicalKey = (path: string) =>
    canonicalPathIdentity(path, { platform, realpathSync: (given) => given }).identityPath;

  const retainedKey = (path: string): string | null => {
    const { realPath, identityPath } = identityOf(path);
    if (realPath) return identityPath;
    const key = lexicalKey(path);
    const alias = aliases.get(key);
    if (alias !== undefined) return alias;
    return roots.has(key) ? key : null;
  };

  const isStillValid = (path: string, { root, isCurrent }: ProjectRootApproval): boolean => {
    if (!isCurrent()) return false;
    const { realPath } = identityOf(path);
    if (realPath !== root.path) return false;
    const status = readStatus(realPath);
    return status.isDirectory() && status.dev === root.dev && status.ino === root.ino;
  };

  /**
   * Removes the line that earlier versions have added to the project's exclude file. This happens once for each folder,
   * and is repeated after a failure.
   */
  const cleanUpLegacyExclusion = (key: string, path: string): Promise<boolean> => {
    const earlierCleanUp = legacyCleanUps.get(key);
    if (earlierCleanUp) return earlierCleanUp;
    const cleanUp = removeLegacyVostrelWorkspaceExclusion(path);
    legacyCleanUps.set(key, cleanUp);
    void cleanUp.then((isClean) => {
      if (!isClean && legacyCleanUps.get(key) === cleanUp) legacyCleanUps.delete(key);
    });
    return cleanUp;
  };

  async function add(
    path: string,
    expected: number,
    approval?: ProjectRootApproval,
  ): Promise<boolean> {
    const isCurrent = () => expected === generation && (!approval || isStillValid(path, approval));
    if (!isCurrent()) return false;

    const { identityPath: key, realPath } = identityOf(path);
    const trusted = roots.get(key);
    const isAlreadyTrusted = trusted && (!approval || sameFileIdentity(trusted, approval.root));
    if (isAlreadyTrusted) {
      await cleanUpLegacyExclusion(key, trusted.path);
      if (!isCurrent()) return false;
      if (realPath) aliases.set(lexicalKey(path), key);
      return true;
    }
    if (!realPath) return false;
    const status = readStatus(realPath);
    if (!status.isDirectory()) return false;
    await cleanUpLegacyExclusion(key, realPath);
    if (!isCurrent()) return false;
    roots.set(key, { path: realPath, dev: status.dev, ino: status.ino });
    aliases.set(lexicalKey(path), key);
    return true;
  }

  const registry: ProjectRootRegistry = {
    values: () => [...roots.values()].map(({ path }) => path),
    trustedValues: () => ({ [Symbol.iterator]: () => roots.values() }),
    normalize: (path) => identityOf(path).identityPath,
    generation: () => generation,
    invalidateRegistrations() {
      generation += 1;
    },

    isRegistered(path) {
      try {
        const { realPath, identityPath } = identityOf(path);
        const root = roots.get(identityPath);
        if (!realPath || !root) return false;
        const { dev, ino } = readStatus(realPath);
        return dev === root.dev && ino === root.ino;
      } catch {
        return false;
      }
    },

    async remember(path, { generation: expected = generation, approval } = {}) {
      try {
        return await add(path, expected, approval);
      } catch {
        return false;
      }
    },

    retain(activePaths, candidates = registry.values()) {
      generation += 1;
      const active = new Set<string>();
      for (const path of activePaths) {
        const key = retainedKey(path);
        if (key === null) return false;
        active.add(key);
      }
      for (const candidate of candidates) {
        const key = lexicalKey(candidate);
        if (active.has(key)) continue;
        roots.delete(key);
        legacyCleanUps.delete(key);
      }
      return true;
    },

    knownProjectPaths(projectPath) {
      const key = retainedKey(projectPath);
      // If the project is unknown, return all folders: the caller may revoke trust for any folder that is missing from
      // the result.
      if (key === null) return [...registry.values()];
      const worktrees = (worktreeLists.get(key) ?? []).filter((path) => retainedKey(path) !== null);
      return [roots.get(key)?.path ?? projectPath, ...worktrees];
    },

    async listGitWorktreePaths(projectPath) {
      const started = generation;
      const paths = await listGitWorktrees(resolve(projectPath));
      const key = retainedKey(projectPath);
      if (generation === started && key !== null) worktreeLists.set(key, paths);
      return paths;
    },

    ownWorktreePaths: async (projectPath) =>
      filterWorktreesOfProject(projectPath, await registry.listGitWorktreePaths(projectPath)),

    async rememberWorktrees(projectPath, expected = generation) {
      if (expected !== generation) return [];
      const trusted: string[] = [];
      for (const path of await registry.ownWorktreePaths(projectPath).catch(() => [])) {
        if (await registry.remember(path, { generation: expected })) trusted.push(path);
      }
      return generation === expected ? trusted : [];
    },
  };
  return registry;
}
