import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { makeRepository } from '../app/features/project-source/main/project-fixture';
import { eventually, WAIT } from './eventually';
import { sendPrompt } from './send-prompt';
import { showChat } from './sidebar-steps';
import { SimulatedProviders } from './simulated-providers';
import { WorkingApplication } from './working-application';

const CLAUDE = { provider: 'anthropic', model_id: 'anthropic_claude_opus_5_5' };
const LINKS = `## The links

See src/app.ts:142, [the folder](src), [the other one](docs/), [day one](docs/Day%20%231.md), [Ada](mailto:ada@example.com?subject=Hi&attach=/etc/passwd), [the phone](tel:123), [the end](#the-end) and a note.[^1]

${'A line of words between them.\n\n'.repeat(60)}

## The end

[^1]: It was here.`;

let providers: SimulatedProviders;
let working: WorkingApplication;

beforeEach(async () => {
  providers = new SimulatedProviders(() => ({ text: LINKS }));
  const prepare = async (folder: string) => {
    await mkdir(join(folder, 'src'));
    await mkdir(join(folder, 'docs'));
    const lines = Array.from({ length: 300 }, (_, index) => `export const line${index + 1} = 1;`);
    await writeFile(join(folder, 'src/app.ts'), lines.join('\n'));
    await writeFile(join(folder, 'docs/read.txt'), 'Read me');
    await writeFile(join(folder, 'docs/Day #1.md'), 'It rained.');
    await makeRepository(folder);
  };
  working = await WorkingApplication.start(prepare, await providers.start());
  const keys = { anthropic_api_key: 'sk-ant-key-of-the-user-1234' };
  const state = { redacted_label: '1234', validation_status: 'valid', last_validated_at: null };
  await working.call('credentials.saveApiKeys', keys, { anthropic: state });
  const { page } = working;
  await Promise.all([page.waitForEvent('load'), page.evaluate('location.reload()')]);
});
afterEach(async () => {
  await working.stop();
  providers.stop();
});

it("each link in an answer opens its target, or explains why it can't be opened", async () => {
  const { page, application } = working;
  const id = await working.newChat('full_access', CLAUDE);
  await working.ask('PATCH', `/chat/conversations/${id}`, { title: 'Links' });
  await page.getByRole('complementary').getByText('Links').first().click(WAIT);
  await page.locator(`.chat-thread-scroll[data-conversation-id="${id}"]`).waitFor(WAIT);
  await sendPrompt(page, 'Show me links');
  const follow = (name: string) => page.getByRole('link', { name }).first().click(WAIT);
  await page.getByRole('link', { name: 'app.ts:142', exact: true }).waitFor(WAIT);
  // Checks that the path is copied as the agent wrote it, although the link only shows the name of the file.
  const copied = await page.evaluate<string>(`(() => {
    const selection = getSelection();
    selection.selectAllChildren(document.querySelector('.markdown-link').parentElement);
    const text = String(selection);
    selection.removeAllRanges();
    return text;
  })()`);
  expect(copied).toContain('See src/app.ts:142, the folder');

  await follow('the end');
  const end = page.getByRole('heading', { name: 'The end' });
  await eventually(async () => expect((await end.boundingBox())?.y).toBeLessThan(700));
  await follow('Ada');
  expect(await application.openedAddress()).toBe('mailto:ada@example.com?subject=Hi');
  const folder = await working.getChatFolder(id);
  await follow('the folder');
  expect(await application.openedAddress()).toBe(join(folder, 'src'));
  await follow('the other one');
  expect(await application.openedAddress()).toBe(join(folder, 'docs'));
  await follow('the phone');
  await page.getByText('Only web and email links can be opened.').waitFor(WAIT);
  await page.getByRole('button', { name: 'OK' }).click(WAIT);
  await follow('day one');
  await page.getByText('It rained.').waitFor(WAIT);
  await follow('app.ts:142');
  const line = page.locator('.code-lines__target');
  await eventually(async () => {
    const box = await line.boundingBox();
    expect(box?.y).toBeGreaterThan(100);
    expect(box?.y).toBeLessThan(700);
  });
  // Checks that the user can switch to another chat while a file is open at a certain line.
  await showChat(page, await working.newChat());
});
