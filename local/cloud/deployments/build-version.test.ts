/*
 * Runs real npm builds in temporary folders to check how they are stopped, how their errors are
 * worded, how their output is redacted and which dependencies they install.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { isAlive } from '../../../tests/find-processes';
import { buildAppVersion } from './build-version';
import { RunLog } from './run-log';
import { createCommandRunnerForPublishedApps } from './version-commands';

/**
 * Rejects if the build fails, but removes the folder either way. The signal is never aborted, so
 * only `limitMs` can cut a build short.
 */
async function build(script: string, log: RunLog, limitMs?: number): Promise<void> {
  const folder = await mkdtemp(join(tmpdir(), 'build-'));
  try {
    await writeFile(join(folder, 'package.json'), JSON.stringify({ scripts: { build: script } }));
    const { signal } = new AbortController();
    const startCommand = createCommandRunnerForPublishedApps();
    await buildAppVersion({ folder, variables: {}, startCommand, log, signal, limitMs });
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

it('a build that never ends because it watches files is stopped', async () => {
  const log = new RunLog();
  const building = build('echo pid $$; sleep 1000', log, 1000);
  await expect(building).rejects.toThrow('npm run build did not finish within');
  // The shell prints its own process id, so the test can see that the process is gone, not merely
  // that the promise was rejected.
  const [, pid] = /^pid (\d+)/m.exec(log.text) ?? [];
  if (pid) expect(isAlive(Number(pid))).toBe(false);
});

it('the error of a failed build contains the path of the failing file relative to the project', async () => {
  const building = build(
    'echo "Error: no tea"; echo "    at $PWD/src/tea.js:3:1"; exit 1',
    new RunLog(),
  );
  await expect(building).rejects.toThrow('exit code 1: Error: no tea (src/tea.js:3:1)');
});

it('a secret in the output of a program is redacted even if a warning is printed in the middle of it', async () => {
  const log = new RunLog();
  log.hide(['open sesame']);
  // The two halves of the secret arrive 0.4 seconds apart with a warning from the other stream
  // between them, so neither piece matches alone.
  await build('printf open; sleep 0.2; echo Careful >&2; sleep 0.2; echo " sesame"', log);
  expect(log.text).toMatch(/^\[REDACTED\]$/m);
});

it('a build installs development dependencies even if its script runs npm install in another folder', async () => {
  const log = new RunLog();
  const steps = [
    'mkdir -p web/tool',
    `echo '{"name":"tool","version":"1.0.0"}' > web/tool/package.json`,
    `echo '{"devDependencies":{"tool":"file:tool"}}' > web/package.json`,
    'cd web && npm install && test -e node_modules/tool',
  ];
  // npm leaves out development dependencies when it inherits `NODE_ENV=production`. If the tool
  // were missing, `test -e` would fail the script and the promise would reject.
  await expect(build(steps.join(' && '), log)).resolves.toBeUndefined();
});
