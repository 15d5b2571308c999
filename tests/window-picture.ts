import { cp, readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { it, onTestFailed, onTestFinished } from 'vitest';
import { TestApplication, TestCloud } from './application-fixture';
import { openDisplay } from './display.mjs';
import { WAIT } from './eventually';
import { sendPrompt } from './send-prompt';
import { showChat } from './sidebar-steps';
import { callBridge, createCloudClient, signIn } from './signed-in-window';
import { type ModelRequest, type ModelStep, SimulatedProviders } from './simulated-providers';

/** Creates the pictures for the README: the real application with a scripted model. */

const SAMPLE = join(import.meta.dirname, 'window-picture');
const PICTURES = join(import.meta.dirname, '../build');
const VITE = join(import.meta.dirname, '../node_modules/vite/bin/vite.js');
const FONT = join(
  import.meta.dirname,
  '../node_modules/@fontsource-variable/inter/files/inter-latin-wght-normal.woff2',
);
const PORT = 5173;
const MODEL = { provider: 'anthropic', model_id: 'anthropic_claude_opus_5_5' };
const SIZE = { width: 1280, height: 860 };
const SETTLES_MS = 5000;

const START = 'Show me the app, please.';
const DRAW =
  'A picture of the marsh would be nice above the text. Draw one in the colours of the page.';
const DONE = 'The marsh now lies above the text';
const OTHERS = [
  ['Import folders of Markdown', 'Read the front matter as well, please'],
  ['Faster full-text search', 'Typing stutters in notebooks over 5,000 notes'],
  ['Print a notebook as one PDF', 'Page numbers should run through'],
] as const;

function stepsFor(prompt: string, project: string, marsh: string): ModelStep[] {
  const call = (name: string, input: Record<string, unknown>, text = ''): ModelStep => ({
    text,
    calls: [{ name, arguments: input }],
  });
  if (prompt.includes(DRAW)) {
    const image = '<img src="marsh.svg" alt="The marsh at low tide" />';
    return [
      call('read_file', { file_path: 'index.html' }),
      call('read_file', { file_path: 'style.css' }),
      call('write_file', { file_path: 'marsh.svg', content: marsh }),
      call('edit_file', {
        file_path: 'index.html',
        old_text: '<!-- picture -->',
        new_text: image,
      }),
      { text: `${DONE}: low tide, reeds, and the sun over the dike.` },
    ];
  }
  if (!prompt.includes(START)) return [{ text: 'That is done.' }];
  const recipe = {
    cwd: project,
    command: process.execPath,
    args: [VITE, '--port', String(PORT)],
    expected_url: `http://localhost:${PORT}/`,
    readiness_timeout_ms: 100_000,
  };
  return [
    call('preview_configure', recipe),
    call('preview_run', {}),
    { text: 'Fieldnotes runs, and its page is open beside our chat.' },
  ];
}

interface Message {
  role: string;
  content: string | { type: string; text?: string }[];
}

function play({ body }: ModelRequest, project: string, marsh: string): ModelStep {
  const { messages } = JSON.parse(body) as { messages: Message[] };
  const textOf = ({ role, content }: Message) =>
    role !== 'user'
      ? ''
      : typeof content === 'string'
        ? content
        : content.map(({ text = '' }) => text).join('');
  const prompt = messages.findLastIndex((message) => /\S/.test(textOf(message)));
  const done = messages.slice(prompt).filter(({ role }) => role === 'assistant').length;
  const steps = stepsFor(messages[prompt] ? textOf(messages[prompt]) : '', project, marsh);
  return steps[done] ?? { text: 'That is done.' };
}

const load = (page: Page) =>
  Promise.all([page.waitForEvent('load'), page.evaluate('location.reload()')]);

/** Takes a screenshot with twice the resolution, because many screens have it. */
async function take(page: Page, theme: 'light' | 'dark'): Promise<void> {
  const session = await page.context().newCDPSession(page);
  await session.send('Emulation.setDeviceMetricsOverride', {
    ...SIZE,
    deviceScaleFactor: 2,
    mobile: false,
  });
  await page.evaluate(`localStorage.setItem('vostrel.theme.mode', '${theme}')`);
  await load(page);
  await page.getByText(DONE).waitFor(WAIT);
  await page.getByRole('button', { name: /^Backed up/ }).waitFor(WAIT);
  await page.getByRole('button', { name: /index\.html/ }).click(WAIT);
  await page.evaluate('document.activeElement.blur()');
  await page.mouse.move(0, 0);
  // Waits for the preview. It is rendered by a separate browser, and may appear later than the rest of the window.
  await page.waitForTimeout(SETTLES_MS);
  const { data } = await session.send('Page.captureScreenshot', { format: 'webp', quality: 70 });
  await writeFile(join(PICTURES, `window-${theme}.webp`), Buffer.from(data, 'base64'));
}

it('creates the README’s screenshots of a chat next to the preview of an app', async () => {
  const closeDisplay = await openDisplay();
  const marsh = await readFile(join(SAMPLE, 'marsh.svg'), 'utf8');
  const providers = new SimulatedProviders((request) => play(request, folder, marsh));
  const cloud = await TestCloud.start();
  const application = await TestApplication.start(cloud.address, {
    ...(await providers.start()),
    DISPLAY: process.env.DISPLAY ?? '',
  });
  const folder = join(application.home, 'vostrel-projects', 'fieldnotes');
  onTestFailed(() => console.log(application.output));
  onTestFinished(async () => {
    await application.remove();
    await cloud.stop();
    providers.stop();
    closeDisplay();
  });

  const page = await signIn(application, cloud);
  await page.getByRole('button', { name: /^Create new Project/ }).click(WAIT);
  await page.getByRole('textbox', { name: 'Project name' }).fill('fieldnotes', WAIT);
  await page.keyboard.press('Enter');
  await page.getByRole('heading', { name: 'What you want to build on fieldnotes' }).waitFor(WAIT);
  const keys = { anthropic_api_key: 'sk-ant-key-of-the-user-1234' };
  const state = { redacted_label: '1234', validation_status: 'valid', last_validated_at: null };
  await callBridge(page, 'credentials.saveApiKeys', keys, { anthropic: state });
  await rm(join(folder, 'postcss.config.mjs'));
  for (const name of ['index.html', 'style.css']) await cp(join(SAMPLE, name), join(folder, name));
  await cp(FONT, join(folder, 'inter.woff2'));

  const ask = await createCloudClient(cloud);
  const [project] = (await ask('GET', '/projects')) as unknown as Record<string, string>[];
  const newChat = async (title: string) => {
    const { id = '' } = await ask('POST', '/chat/conversations', {
      project_id: project?.id,
      checkout_binding_id: project?.checkout_binding_id,
      model_selection: MODEL,
      permission_mode: 'full_access',
    });
    await ask('PATCH', `/chat/conversations/${id}`, { title });
    return id;
  };
  for (const [title, message] of OTHERS) {
    const prompt = { conversationId: await newChat(title), message, modelSelection: MODEL };
    await callBridge(page, 'sidecar.submitPrompt', { ...prompt, clientMessageId: title });
  }
  const id = await newChat('Pictures for the notes');
  // Reloads the window, because it wouldn't notice an API key that it hasn't saved itself.
  await load(page);
  await showChat(page, id);
  await sendPrompt(page, START);
  await page.getByText('its page is open beside our chat').waitFor(WAIT);
  const panel = page.locator('.right-rail__slot');
  await panel.getByRole('tab', { name: 'Fieldnotes', selected: true }).waitFor(WAIT);
  await sendPrompt(page, DRAW);
  await page.getByText(DONE).waitFor(WAIT);
  for (const theme of ['light', 'dark'] as const) await take(page, theme);
});
