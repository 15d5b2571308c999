import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { commitFile, makeRepository } from '../app/features/project-source/main/project-fixture';
import { eventually, WAIT } from './eventually';
import { seriousFindings } from './serious-findings';
import { WorkingApplication } from './working-application';

const PDF = `%PDF-1.4
1 0 obj << /Type /Catalog /Pages 2 0 R >> endobj
2 0 obj << /Type /Pages /Kids [3 0 R] /Count 1 >> endobj
3 0 obj << /Type /Page /Parent 2 0 R /MediaBox [0 0 300 300] >> endobj
trailer << /Root 1 0 R /Size 4 >>
%%EOF
`;
const picture = (width: number) =>
  `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="90"><script>parent.isHarmed = true</script><rect width="90" height="90" fill="teal"/></svg>`;

let working: WorkingApplication;
let page: Page;

beforeEach(async () => {
  working = await WorkingApplication.start(async (project) => {
    await makeRepository(project);
    await commitFile(project, 'logo.svg', picture(120));
    await commitFile(project, 'plan.pdf', PDF);
    await commitFile(project, 'app.ts', 'export const answer = 42;\n');
    await commitFile(project, 'guide.md', '# Guide\n\nSee [the code](app.ts).\n');
  });
  ({ page } = working);
  await page.emulateMedia({ reducedMotion: 'reduce' });
}, 120_000);
afterEach(() => working.stop());

const panel = () => page.locator('.right-rail__slot');
const openFiles = () => panel().getByRole('group', { name: 'Open files' });
const link = (name: string) => page.locator('.answer-stream a', { hasText: name }).first();

async function openChat(id: string): Promise<void> {
  await page.evaluate(`history.pushState(null, '', '/chat/${id}')`);
  await page.evaluate(`dispatchEvent(new PopStateEvent('popstate'))`);
}

it('shows what an answer names, as it is on disk, and has it there again', async () => {
  const chat = await working.newChat();
  const other = await working.newChat();
  await openChat(chat);
  const field = page.getByRole('textbox', { name: 'Message' });
  const files = ['app.ts', 'logo.svg', 'plan.pdf', 'guide.md'];
  const wireframe = 'wireframe Home: <h1>Home</h1>';
  await field.fill([...files.map((name) => `read ${name}`), wireframe].join(' then '), WAIT);
  await field.press('Enter');
  const card = page.getByRole('button', { name: /Open preview/ });
  await card.waitFor(WAIT);
  // Until then the answer grows, and its links are drawn anew.
  await page.getByRole('button', { name: 'Send message' }).waitFor(WAIT);
  const folder = await working.folderOf(chat);

  await link('app.ts').press('Enter', WAIT);
  await panel().getByText('42').waitFor(WAIT);
  await writeFile(join(folder, 'app.ts'), 'export const answer = 43;\n');
  await panel().getByText('43').waitFor(WAIT);

  await link('logo.svg').press('Enter');
  const width = () =>
    panel().locator('img[alt="logo.svg"]').evaluate<number>('(image) => image.naturalWidth');
  await eventually(async () => expect(await width()).toBe(120));
  await writeFile(join(folder, 'logo.svg'), picture(150));
  await eventually(async () => expect(await width()).toBe(150));
  expect(await page.evaluate('window.isHarmed')).toBeUndefined();

  await link('plan.pdf').press('Enter');
  await panel().getByTitle('PDF preview of plan.pdf').waitFor(WAIT);

  await link('guide.md').press('Enter');
  await panel().getByRole('link', { name: 'the code' }).press('Enter', WAIT);
  await panel().getByText('43').waitFor(WAIT);

  await card.press('Enter');
  await panel().getByText('wireframes/home.html · revision 1').waitFor(WAIT);
  await panel()
    .getByText('Loading wireframe preview...')
    .waitFor({ state: 'detached', ...WAIT });
  const opened = ['app.ts', 'logo.svg', 'plan.pdf', 'guide.md', 'Home'];
  expect(await openFiles().allInnerTexts()).toEqual([opened.join('\n')]);

  await openChat(other);
  await eventually(async () => expect(await panel().isVisible()).toBe(false));
  await openChat(chat);
  await eventually(async () =>
    expect(await openFiles().allInnerTexts()).toEqual([opened.join('\n')]),
  );
}, 120_000);

it('can be used by keyboard alone, by day and by night', async () => {
  await openChat(await working.newChat());
  await page.getByRole('button', { name: 'Open side panel' }).press('Enter', WAIT);
  await panel()
    .getByRole('button', { name: /^Files/ })
    .press('Enter');
  await panel().getByText('No files open yet').waitFor(WAIT);
  for (const theme of ['light', 'dark']) {
    await page.evaluate(
      `for (const { dataset } of [document.documentElement, document.body]) dataset.theme = '${theme}'`,
    );
    expect(await seriousFindings(page)).toEqual([]);
  }

  const widthOf = async () => (await panel().boundingBox())?.width ?? 0;
  const before = await widthOf();
  await panel().getByRole('button', { name: 'Resize panel' }).press('ArrowRight');
  await eventually(async () => expect(await widthOf()).toBe(before - 16));
  await panel().getByRole('button', { name: 'Full screen panel' }).press('Enter');
  await eventually(async () => expect(await widthOf()).toBeGreaterThan(before + 100));
  expect(await page.getByRole('textbox', { name: 'Message' }).isVisible()).toBe(true);
  await page.keyboard.press('Escape');
  await eventually(async () => expect(await widthOf()).toBe(before - 16));

  await panel().getByRole('tab', { name: 'Files' }).press('Delete');
  await panel().getByRole('tab', { name: 'Open New Tab' }).press('Delete');
  await eventually(async () => expect(await panel().isVisible()).toBe(false));
}, 120_000);
