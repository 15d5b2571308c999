/*
 * Runs a real shell command while `listProcesses` is made to fail. The exit code 3 must still
 * arrive through `ended`, and calling `end` afterwards must not throw either.
 */
import { tmpdir } from 'node:os';
import { expect, it, vi } from 'vitest';
import * as processes from '../../../base/node/processes';
import { createCommandRunnerForPublishedApps } from './version-commands';

it('the exit code of a command is returned even if the list of running processes is unavailable', async () => {
  vi.spyOn(console, 'error').mockReturnValue();
  vi.spyOn(processes, 'listProcesses').mockRejectedValue(new Error('ps took too long'));
  const start = createCommandRunnerForPublishedApps();
  const { ended, end } = start({ script: 'exit 3', folder: tmpdir(), onOutput() {} });
  await expect(ended).resolves.toBe(3);
  await end();
});
