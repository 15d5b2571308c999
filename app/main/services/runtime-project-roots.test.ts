/*
 * Runs one registration history from start to end against real temporary folders, a real registry
 * and a hand-written runtime link. Both folders are accepted, an outdated request is refused, one
 * folder is revoked while the sidecar runs, and the other after the backend has gone. Each step
 * builds on the registry state left by the one before, so the order matters.
 */
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { createTemporaryFolder } from '../../features/project-source/main/project-fixture';
import { createProjectRootRegistry } from '../../features/project-source/main/roots/project-root-registry';
import { createAgentProjectAccessManager } from './runtime-project-roots';

it('agents have access to the same project folders as the application', async () => {
  const folder = await createTemporaryFolder(onTestFinished);
  const [project, worktree] = [join(folder, 'project'), join(folder, 'worktree')];
  await Promise.all([mkdir(project), mkdir(worktree)]);
  const registry = createProjectRootRegistry();
  const link = {
    isReady: () => true,
    isSidecarReady: () => true,
    registerSidecarProjectPath: vi.fn(async () => {}),
    replaceSidecarProjectPaths: vi.fn(async (_paths: Iterable<string>) => {}),
  };
  // `getBackend` reads this variable at each call, so setting it to null later makes the backend
  // disappear for the manager that already exists.
  let current: typeof link | null = link;
  const roots = createAgentProjectAccessManager({
    registry,
    isRegistrationAllowed: () => true,
    getBackend: () => current,
  });
  const register = roots.registerProjectRootWithDesktopRuntimes;
  for (const path of [project, worktree]) {
    expect(await register(path, { requireSidecar: true })).toMatchObject({
      sidecarRegistered: true,
    });
  }
  // A generation one below the registry's is refused even though this folder is already
  // registered.
  const stale = register(project, { generation: registry.generation() - 1 });
  await expect(stale).rejects.toThrow('Project access changed');

  // The trailing slash shows that folders are matched by canonical key, not by their text.
  await roots.unregisterProjectRootFromDesktopRuntimes(`${worktree}/`);
  expect([...(link.replaceSidecarProjectPaths.mock.calls[0]?.[0] ?? [])]).toEqual([project]);
  expect(registry.isRegistered(worktree)).toBe(false);
  current = null;
  await roots.unregisterProjectRootFromDesktopRuntimes(project);
  expect(registry.isRegistered(project)).toBe(false);
});
