import { mkdtemp, readdir, readFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, it, onTestFailed, onTestFinished } from 'vitest';
import { SETTING } from '../base/common/setting-names';
import { removeFolderWithRetries } from '../base/node/remove-folder-fixture';
import { TestApplication, TestCloud } from './application-fixture';
import { eventually, WAIT } from './eventually';
import { findProcesses } from './find-processes';
import { chooseInAccountMenu } from './sidebar-steps';
import { signIn } from './signed-in-window';

const KEY = `sk-proj-${'a1B2'.repeat(10)}`;

it('logs are shared without private data after the user has agreed, until the user disables diagnostics', async () => {
  const shared = await mkdtemp(join(tmpdir(), 'shared-logs-'));
  const cloud = await TestCloud.start({ [SETTING.diagnosticsFolder]: shared });
  const application = await TestApplication.start(cloud.address);
  onTestFailed(() => console.log(application.output));
  onTestFinished(async () => {
    await application.remove();
    await cloud.stop();
    await removeFolderWithRetries(shared);
  });
  const arrived = async () => {
    // Ignores files that are still being written, which have another extension.
    const files = (await readdir(shared)).filter((name) => name.endsWith('.otlp'));
    const texts = files.map((name) => readFile(join(shared, name), 'latin1'));
    return (await Promise.all(texts)).join('');
  };
  const diagnostics = join(application.userDataFolder, 'diagnostics');
  const collectors = () => findProcesses(diagnostics, 'environ');
  const openSection = async (page: Page) => {
    await chooseInAccountMenu(page, 'Settings');
    await page.getByRole('button', { name: 'Privacy & Diagnostics' }).click(WAIT);
  };
  const press = (page: Page, name: string) => page.getByRole('button', { name }).click(WAIT);
  /** Logs enough text to be sent immediately. Smaller amounts are sent only after a minute. */
  const log = (page: Page, word: string) =>
    page.evaluate((line) => {
      for (let index = 0; index < 80; index++) console.warn(`${line} ${'.'.repeat(5000)}`);
    }, `${word} of ada@example.org with ${KEY} in ${application.home}/shop`);

  const first = await signIn(application, cloud);
  await openSection(first);
  await press(first, 'Disable diagnostics');
  await press(first, 'Enable diagnostics');
  await first.getByText('Fixed diagnostic events may be shared from this device.').waitFor(WAIT);
  await log(first, 'The errand');
  await eventually(async () => expect(await arrived()).toContain('The errand'));
  expect(await arrived()).toContain('~/shop');
  for (const secret of ['ada@example.org', KEY, application.home]) {
    expect(await arrived()).not.toContain(secret);
  }
  expect(await readFile(join(diagnostics, 'raw', 'renderer.log'), 'utf8')).toContain('The errand');

  expect(await collectors()).not.toEqual([]);
  await application.kill();
  await eventually(async () => expect(await collectors()).toEqual([]));
  await application.resume();
  const second = await application.page();
  await openSection(second);
  await press(second, 'Disable diagnostics');
  await second.getByText('Diagnostic sharing is off.').waitFor(WAIT);
  expect(await collectors()).toEqual([]);
  expect(await readdir(diagnostics)).not.toContain('sharing');
  expect(application.output).not.toContain('unknown channel');
});
