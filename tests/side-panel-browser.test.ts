/*
 * Tests the web pages that users open in the side panel of the real application, on a display of
 * its own. A local server plays a site with a sign-in form, a file upload and a map, and shows its
 * state in the page titles. Because the tabs carry these titles, the tests can follow the site
 * without looking into the guest page. One test checks that tabs and sign-in survive a restart,
 * and the other that typed text goes to the chat that is about to appear. The display, the server
 * and the application are started anew for each test.
 */
import { writeFile } from 'node:fs/promises';
import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { makeRepository } from '../app/features/project-source/main/project-fixture';
import { findSeriousAccessibilityProblems } from './accessibility-problems';
import { openDisplay } from './display.mjs';
import { eventually, WAIT } from './eventually';
import { FolderChooser } from './folder-chooser';
import { holdDrawing } from './hold-drawing';
import { sendPrompt } from './send-prompt';
import { showChat } from './sidebar-steps';
import { WorkingApplication } from './working-application';

/** Creates a page whose title appears as soon as its field has the focus, so that tests know when they can type. */
const fieldPage = (title: string, form: string) => `${form}<script>
  const wait = setInterval(() => {
    if (document.activeElement.name) document.title = '${title}', clearInterval(wait);
  }, 20);
</script>`;
const SIGN_IN = fieldPage(
  'Sign in',
  '<form method="post" action="/sign-in"><label>Name <input name="name" autofocus></label></form>',
);
/**
 * Choosing a file submits the form at once, so the test needs no button.
 */
const notesOf = (name: string) =>
  fieldPage(
    `Notes of ${name}`,
    `<form method="post" action="/upload" enctype="multipart/form-data">
      <input type="file" name="file" autofocus onchange="form.submit()"></form>`,
  );

async function bodyOf(request: IncomingMessage): Promise<string> {
  let text = '';
  for await (const piece of request) text += piece;
  return text;
}

/**
 * Keeps the uploaded text outside the request, so that the page has the same title when it is
 * requested again without the file.
 */
let received: string | undefined;

/** A site that shows notes after the user has signed in. */
const site = createServer(async (request, response) => {
  // The cookie decides who is signed in. Without it, `name` is undefined and the start page shows
  // the sign-in form.
  const name = /name=(\w+)/.exec(request.headers.cookie ?? '')?.[1];
  response.setHeader('Content-Type', 'text/html; charset=utf-8');
  if (request.url === '/sign-in') {
    // The form's body, such as `name=Ada`, becomes the cookie as it is. `Max-Age` makes it a
    // persistent cookie, because the browser would drop a session cookie when it ends.
    const cookie = `${await bodyOf(request)}; Max-Age=10000`;
    response.writeHead(303, { Location: '/', 'Set-Cookie': cookie }).end();
  } else if (request.url === '/upload') {
    // Only searches the body until the text was found once. Later requests leave `received`
    // unchanged.
    received ??= /A list/.exec(await bodyOf(request))?.[0];
    response.end(`<title>Got ${received}</title>`);
  } else if (request.url === '/map') {
    response.end(`<title>Map for ${name}</title>`);
  } else {
    response.end(name ? notesOf(name) : SIGN_IN);
  }
});

let closeDisplay: () => void;
let working: WorkingApplication;

beforeEach(async () => {
  // The display comes first, because the application is given its DISPLAY variable at the start.
  closeDisplay = await openDisplay();
  await new Promise<void>((listens) => site.listen(0, '127.0.0.1', listens));
  working = await WorkingApplication.start(makeRepository, { DISPLAY: process.env.DISPLAY ?? '' });
});
afterEach(async () => {
  await working.stop();
  site.close();
  // `close` only stops new connections. Open ones, which browsers keep for reuse, have to be ended
  // separately.
  site.closeAllConnections();
  closeDisplay();
});

it('pages that the user opens next to the chat are open again after a restart', async () => {
  const { application } = working;
  const address = `localhost:${(site.address() as AddressInfo).port}`;
  const file = join(application.home, 'list.txt');
  await writeFile(file, 'A list');
  const chooser = await FolderChooser.install(application.home);
  const chat = await working.newChat();
  await showChat(working.page, chat);

  const panel = () => working.page.locator('.right-rail__slot');
  const tab = (name: string) => panel().getByRole('tab', { name, exact: true });
  const { keyboard } = working.page;
  // Moves the focus from the address field into the guest page with two presses of Tab: the first
  // reaches the button for the system browser, the second the page.
  const enterPage = async () => {
    await panel().getByRole('textbox', { name: 'Address' }).focus(WAIT);
    for (const _button of ['Open in system browser', 'Page']) await keyboard.press('Tab');
  };

  await sendPrompt(working.page, `search http://${address}/`);
  const link = working.page.locator('.answer-stream a', { hasText: 'localhost' }).first();
  // Waits until the answer is complete, because its links may be replaced until then.
  await link.waitFor(WAIT);
  await working.page.getByRole('button', { name: 'Send message' }).waitFor(WAIT);
  await link.press('Enter', WAIT);
  await tab('Sign in').waitFor(WAIT);
  await enterPage();
  await keyboard.type('Ada');
  await keyboard.press('Enter');

  await tab('Notes of Ada').waitFor(WAIT);
  await enterPage();
  // The file field has the focus already, so Enter opens the system's file dialog.
  await keyboard.press('Enter');
  expect(await chooser.opened()).toBe('Choose a file');
  await chooser.choose(file);
  await tab('Got A list').waitFor(WAIT);

  const notifications = working.page.getByRole('button', { name: /^Project invitations/ });
  await notifications.click(WAIT);
  // Clicks in the drawer. The guest page must not cover it.
  await working.page.locator('.notifications-drawer__body').click(WAIT);
  await notifications.click(WAIT);

  await keyboard.press('F6');
  await panel().getByRole('button', { name: 'Open side panel tab' }).press('Enter');
  await panel()
    .getByRole('button', { name: /^Preview/ })
    .press('Enter');
  await tab('New Tab').waitFor(WAIT);
  expect(await findSeriousAccessibilityProblems(working.page)).toEqual([]);
  // The address field has the focus already.
  await eventually(() => panel().locator('.browser-address:focus').waitFor());
  await keyboard.type(`${address}/map`);
  await keyboard.press('Enter');
  // The new tab knows the name from the sign-in, so the tabs share their cookies.
  await tab('Map for Ada').waitFor(WAIT);

  await application.stop();
  await working.restart();
  // Both tabs must return with their titles. The tab that was selected last is awaited first, then
  // the other one is selected with the keyboard.
  await tab('Map for Ada').waitFor(WAIT);
  await tab('Got A list').press('Enter');
  await panel().getByRole('tab', { name: 'Got A list', selected: true }).waitFor(WAIT);
  const addressField = panel().getByRole('textbox', { name: 'Address' });
  // Loads the start page again in the restored tab. "Notes of Ada" instead of "Sign in" proves
  // that the cookie has survived, and the other tab must stay as it was.
  await addressField.fill(address, WAIT);
  await addressField.press('Enter', WAIT);
  await tab('Notes of Ada').waitFor(WAIT);
  await tab('Map for Ada').waitFor(WAIT);
});

it('text that the user types while the next chat is loading is entered in that chat', async () => {
  const { page } = working;
  const next = await working.newChat();
  await working.ask('PATCH', `/chat/conversations/${next}`, { title: 'Next chat' });
  await showChat(page, await working.newChat());
  await sendPrompt(page, `search http://localhost:${(site.address() as AddressInfo).port}/`);
  await page.locator('.answer-stream a', { hasText: 'localhost' }).first().click(WAIT);
  await page.getByRole('tab', { name: 'Sign in' }).waitFor(WAIT);
  // Remembers where the guest page is, because the test clicks there after the switch to the next
  // chat has begun.
  const preview = await page.locator('guest-page').boundingBox(WAIT);
  if (!preview) throw new Error('The page is not shown.');

  const row = page.getByRole('complementary').first().getByText('Next chat');
  await row.waitFor(WAIT);
  // Holds back drawing, so that the click and the typing happen while the next chat isn't visible
  // yet. Without this, the chat could appear too early and the test would prove nothing.
  const continueDrawing = await holdDrawing(page);
  await row.click(WAIT);
  // Clicks the middle of the guest page's former area: a left edge of 800 and a width of 400 give
  // 1000. The guest page must not take the focus and swallow the text.
  await page.mouse.click(preview.x + preview.width / 2, preview.y + preview.height / 2);
  await page.keyboard.type('For the next chat');
  await continueDrawing();
  // Looks for the editor by the ID of the next chat, so that text in the previous chat's editor
  // doesn't count.
  const field = page.locator(
    `.late-page:has([data-conversation-id="${next}"]) .prompt-markdown-editor`,
  );
  await eventually(async () => expect(await field.textContent(WAIT)).toBe('For the next chat'));
});
