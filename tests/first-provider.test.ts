import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, it, onTestFailed, onTestFinished } from 'vitest';
import { runGit } from '../base/node/git/run-git-fixture';
import { findSeriousAccessibilityProblems } from './accessibility-problems';
import { TestApplication, TestCloud } from './application-fixture';
import { eventually, WAIT } from './eventually';
import { sendPrompt } from './send-prompt';
import { signIn } from './signed-in-window';
import { SimulatedProviders } from './simulated-providers';

it('a new user is asked for an API key, and all chats use it after it has been entered', async () => {
  const providers = new SimulatedProviders(({ url }) => ({ text: `Good day from ${url}` }));
  const cloud = await TestCloud.start();
  const application = await TestApplication.start(cloud.address, await providers.start());
  onTestFailed(() => console.log(application.output));
  onTestFinished(async () => {
    await application.remove();
    await cloud.stop();
    providers.stop();
  });

  const page = await signIn(application, cloud);
  const card = page.getByRole('complementary', { name: 'Use an AI provider' });
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click(WAIT);
  const composer = page.getByRole('textbox', { name: 'Message' });

  await card.waitFor(WAIT);
  await page.getByRole('button', { name: /^Create new Project/ }).click(WAIT);
  await page.getByRole('textbox', { name: 'Project name' }).fill('Shop', WAIT);
  await page.keyboard.press('Enter');
  await composer.waitFor(WAIT);
  await page.getByRole('main').getByText('Use an AI provider').waitFor(WAIT);
  await eventually(async () => expect(await card.count()).toBe(1));
  expect(await findSeriousAccessibilityProblems(page)).toEqual([]);

  await press('Rehearsal (no AI)');
  const models = page.getByRole('dialog', { name: 'Model and reasoning effort' });
  await models.getByRole('button', { name: /^Change model/ }).click(WAIT);
  await models.getByText('Rehearsal (no AI)').last().click(WAIT);
  await page.keyboard.press('Escape');
  await sendPrompt(page, 'Build a shop');
  await page.getByText('I am the built-in rehearsal model').waitFor(WAIT);

  // Checks that on a small screen, the card "Use an AI provider" doesn't cover the list of chats.
  await page.setViewportSize({ width: 960, height: 530 });
  await eventually(async () => {
    const chat = await page.getByRole('button', { name: /^Build a shop/ }).boundingBox();
    const end = chat && chat.y + chat.height;
    expect(end).toBeLessThanOrEqual((await card.boundingBox())?.y ?? 0);
  });
  await page.setViewportSize({ width: 1200, height: 800 });

  const field = card.getByRole('textbox', { name: 'Anthropic or OpenAI API key' });
  await field.fill('sk-ant-key-of-the-user', WAIT);
  await field.press('Enter');
  await card.waitFor({ state: 'detached', ...WAIT });
  await page.locator(':focus[aria-label="Message"]').waitFor(WAIT);
  const folder = join(application.home, 'vostrel-projects', 'shop');
  await writeFile(join(folder, 'notes.txt'), 'Good day');
  await press('Open side panel');
  await page.getByRole('button', { name: /^Changes / }).click(WAIT);
  await press('Commit changes');
  await page.getByText('Committed changes successfully.').waitFor(WAIT);
  expect(await runGit(['log', '-1', '--format=%s'], folder)).toBe(
    'Good day from /anthropic/messages',
  );

  await press('New chat inside this project');
  await page.getByRole('heading', { name: /you want to build/ }).waitFor(WAIT);
  await sendPrompt(page, 'And a bakery');
  const answer = page.getByRole('main').getByText('Good day from /anthropic');
  await answer.waitFor(WAIT);

  await page.getByRole('button', { name: /^Build a shop/ }).click(WAIT);
  await press('Send again');
  await answer.waitFor(WAIT);
  expect(await card.count()).toBe(0);
});
