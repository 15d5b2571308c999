import { mkdir, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it, onTestFailed } from 'vitest';
import { makeRepository } from '../app/features/project-source/main/project-fixture';
import { TestApplication, TestCloud } from './application-fixture';
import { openDisplay } from './display.mjs';
import { eventually, WAIT } from './eventually';
import { FolderChooser } from './folder-chooser';
import { signIn } from './signed-in-window';

let closeDisplay: () => void;
let cloud: TestCloud;
let application: TestApplication;

beforeAll(async () => {
  closeDisplay = await openDisplay();
  cloud = await TestCloud.start();
  application = await TestApplication.start(cloud.address, { DISPLAY: process.env.DISPLAY ?? '' });
});
afterAll(async () => {
  await application.remove();
  await cloud.stop();
  closeDisplay();
});

it('a new user can create a project and open an existing folder', async () => {
  onTestFailed(() => console.log(application.output));
  const { home } = application;
  const chooser = await FolderChooser.install(home);
  const page = await signIn(application, cloud);
  const click = (name: string) => page.getByRole('button', { name }).first().click(WAIT);

  await click('Create new Project');
  await page.getByRole('dialog').getByRole('textbox').fill('My App');
  await click('Create Project');
  await page.getByRole('button', { name: 'My App', exact: true }).waitFor(WAIT);
  await page.getByRole('textbox', { name: 'Message' }).waitFor(WAIT);
  expect((await stat(join(home, 'vostrel-projects', 'my_app'))).isDirectory()).toBe(true);

  const shop = join(home, 'shop');
  await mkdir(shop);
  await writeFile(join(shop, 'index.html'), 'Shop');
  await makeRepository(shop);
  await click('New project');
  await page.getByRole('menuitem', { name: 'Open existing folder' }).click(WAIT);
  await chooser.opened();
  await chooser.choose(shop);
  await click('Onboard Project');
  await page.getByRole('button', { name: 'shop', exact: true }).waitFor(WAIT);
  const prompts = (shown: Page) => shown.locator('.chat-user-message').allInnerTexts();
  await eventually(async () => expect(await prompts(page)).toHaveLength(1));
  await application.stop();
  await application.resume();
  const again = await application.page();
  await eventually(async () => expect(await prompts(again)).toHaveLength(1));
  await again.waitForTimeout(1000);
  expect(await prompts(again)).toHaveLength(1);
});
