import { expect, it, onTestFailed, onTestFinished } from 'vitest';
import { TestApplication, TestCloud } from './application-fixture';
import { eventually, WAIT } from './eventually';
import { LoopbackProviders } from './loopback-providers';
import { sendPrompt } from './send-prompt';
import { seriousFindings } from './serious-findings';
import { signIn } from './signed-in-window';

it('a new user reads that an AI is missing, connects one, and asks it what none had read', async () => {
  const providers = new LoopbackProviders(({ url }) => ({ text: `Good day from ${url}` }));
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
  expect(await seriousFindings(page)).toEqual([]);
  await sendPrompt(page, 'Build a shop');
  await page.getByText('I am the built-in rehearsal model').waitFor(WAIT);

  const field = card.getByRole('textbox', { name: 'Anthropic or OpenAI API key' });
  await field.fill('sk-ant-key-of-the-user', WAIT);
  await field.press('Enter');
  await card.waitFor({ state: 'detached', ...WAIT });
  await page.locator(':focus[aria-label="Message"]').waitFor(WAIT);
  await press('Ask again');
  await page.locator(':focus', { hasText: 'Build a shop' }).press('Enter', WAIT);
  await page.getByText('Good day from /anthropic').waitFor(WAIT);
  expect(await card.count()).toBe(0);
});
