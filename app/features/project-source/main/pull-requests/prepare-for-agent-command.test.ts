/*
 * Checks which commands of an agent make a project connect to Vostrel Git.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import { createTemporaryFolder, makeRepository } from '../project-fixture';
import { pushProjectToVostrelGitIfNeeded } from './prepare-for-agent-command';

it("a project is stored on Vostrel Git only when an agent's command needs it", async () => {
  const folder = await createTemporaryFolder(onTestFinished);
  await makeRepository(folder);
  // Connecting fails on purpose. The calls still resolve, because preparation logs its errors
  // instead of throwing them.
  const connect = vi.fn().mockRejectedValue(new Error('Not now'));
  const ready = (args?: object) =>
    pushProjectToVostrelGitIfNeeded(folder, args, { projectId: async () => 'proj_1', connect });
  const line = (...argv: string[]) => ({ provider: 'managed', argv });
  for (const looks of [line('pr', 'list'), line('pr', 'view', '1'), line('help')]) {
    await ready(looks);
  }
  expect(connect).not.toHaveBeenCalled();
  await ready(line('pr', 'create', '--head', 'a'));
  await ready();
  // One call comes from `pr create`, the other from the call without arguments, which stands for a
  // git command.
  expect(connect).toHaveBeenCalledTimes(2);
});
