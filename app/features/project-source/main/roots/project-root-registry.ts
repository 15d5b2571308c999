import { realpathSync, type Stats, statSync } from 'node:fs';
import { resolve } from 'node:path';
import { canonicalPathIdentity } from '../../../../../base/node/canonical-path';
import type { ProjectRootApproval, TrustedProjectRoot } from '../files/trusted-project-root';
import { removeLegacyVostrelWorkspaceExclusion } from './legacy-exclusion';
import { listGitWorktrees, worktreesOfRepository } from './worktree-list';

export interface ProjectRootRegistryOptions {
  platform?: NodeJS.Platform;
  realpathSync?: (path: string) => string;
  statSync?: (path: string) => Stats;
}

export interface RememberOptions {
  /** The generation that the step began with; by default the current one. */
  generation?: number;
  /** With fresh numbers of the folder, which take the place of older ones. */
  approval?: ProjectRootApproval;
}

/** The folders of this computer in which the signed-in account may work. */
export interface ProjectRootRegistry {
  /** The paths of all trusted roots, as they are now. */
  values(): Iterable<string>;
  /** The trusted roots themselves; whoever reads them later sees what was added meanwhile. */
  trustedValues(): Iterable<TrustedProjectRoot>;
  normalize(path: string): string;
  /** Moves whenever access to projects changed; a step that began before must not add trust. */
  generation(): number;
  invalidateRegistrations(): void;
  isRegistered(path: string): boolean;
  remember(path: string, options?: RememberOptions): Promise<boolean>;
  /** Drops the candidates that are no active project's; false when an active one can't be placed. */
  retain(activePaths: Iterable<string>, candidates?: Iterable<string>): boolean;
  /** Where the project is known to lie: its folder and its worktrees. */
  knownProjectPaths(projectPath: string): string[];
  listGitWorktreePaths(projectPath: string): Promise<string[]>;
  /** Those of the listed worktrees that belong to the folder's own repository. */
  ownWorktreePaths(projectPath: string): Promise<string[]>;
  rememberWorktrees(projectPath: string, generation?: number): Promise<string[]>;
}

export function createProjectRootRegistry({
  platform = process.platform,
  realpathSync: resolveRealPath = realpathSync.native,
  statSync: readStatus = statSync,
}: ProjectRootRegistryOptions = {}): ProjectRootRegistry {
  const roots = new Map<string, TrustedProjectRoot>();
  /** From the path as it was written to the root that it named then. */
  const aliases = new Map<string, string>();
  const worktreeLists = new Map<string, string[]>();
  const legacyCleanUps = new Map<string, Promise<boolean>>();
  let generation = 0;

  const identityOf = (path: string) =>
    canonicalPathIdentity(path, { platform, realpathSync: resolveRealPath });
  const lexicalKey = (path: string) =>
    canonicalPathIdentity(path, { platform, realpathSync: (given) => given }).identityPath;

  /** Recognises a folder also after it has vanished. */
  const retainedKey = (path: string): string | null => {
    const { realPath, identityPath } = identityOf(path);
    if (realPath) return identityPath;
    const written = lexicalKey(path);
    return aliases.get(written) ?? (roots.has(written) ? written : null);
  };

  const holds = (path: string, { root, isCurrent }: ProjectRootApproval): boolean => {
    if (!isCurrent()) return false;
    const { realPath } = identityOf(path);
    if (realPath !== root.path) return false;
    const status = readStatus(realPath);
    return status.isDirectory() && status.dev === root.dev && status.ino === root.ino;
  };

  /** One run for each root; a failed one is tried again by the next who asks. */
  const cleanUpLegacyExclusion = (key: string, path: string): Promise<boolean> => {
    const before = legacyCleanUps.get(key);
    if (before) return before;
    const running = removeLegacyVostrelWorkspaceExclusion(path);
    legacyCleanUps.set(key, running);
    void running.then((isClean) => {
      if (!isClean && legacyCleanUps.get(key) === running) legacyCleanUps.delete(key);
    });
    return running;
  };

  async function add(
    path: string,
    expected: number,
    approval?: ProjectRootApproval,
  ): Promise<boolean> {
    const isCurrent = () => expected === generation && (!approval || holds(path, approval));
    if (!isCurrent()) return false;

    const { identityPath: key, realPath } = identityOf(path);
    const stored = roots.get(key);
    const isKnown =
      stored &&
      (!approval || (stored.dev === approval.root.dev && stored.ino === approval.root.ino));
    if (isKnown) {
      await cleanUpLegacyExclusion(key, stored.path);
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
      // A project that nobody can place keeps all trust.
      if (key === null) return [...registry.values()];
      // One that was deleted before anybody trusted it has no place: `retain` would drop nothing for it.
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
      worktreesOfRepository(projectPath, await registry.listGitWorktreePaths(projectPath)),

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
