import { afterEach, beforeEach, expect, it } from 'vitest';
import { makeRepository } from '../app/features/project-source/main/project-fixture';
import { findFreePort } from '../base/node/free-port';
import { openDisplay } from './display.mjs';
import { eventually, WAIT } from './eventually';
import { type Site, serveSite } from './guest-fixture';
import { startPanelBrowser } from './panel-browser';
import { sendPrompt } from './send-prompt';
import { showChat } from './sidebar-steps';
import { WorkingApplication } from './working-application';

const ORDER = `<!doctype html><title>Order</title>
<style>body { font: 16px sans-serif; margin: 24px } label, button { display: block; margin: 12px 0 }</style>
<h1>New order</h1>
<form onsubmit="event.preventDefault(); setTimeout(() => {
  document.title = 'Order of ' + buyer.value;
  done.textContent = 'Saved ' + size.value + ' for ' + buyer.value;
}, 300)">
  <label>Name <input id="buyer"></label>
  <label>Size <select id="size"><option>Small</option><option>Large</option></select></label>
  <button>Save</button>
</form>
<p id="done" role="status"></p>`;

let closeDisplay: () => void;
let site: Site;
let working: WorkingApplication;

beforeEach(async () => {
  closeDisplay = await openDisplay();
  site = await serveSite({
    '/order': ORDER,
    '/other': '<title>Other</title>Words of another page',
  });
  working = await WorkingApplication.start(makeRepository, { DISPLAY: process.env.DISPLAY ?? '' });
  await startPanelBrowser(working, site, '/order');
});
afterEach(async () => {
  await working.stop();
  site.close();
  closeDisplay();
});

const use = (tool: string, input: object) => `use browser_${tool} ${JSON.stringify(input)}`;
const label = (locator_value: string) => ({ locator_kind: 'label', locator_value });

it('an agent fills in a form in the visible browser panel while another agent uses a page in the background', async () => {
  const { page } = working;
  const chat = await working.newChat();
  const other = await working.newChat();
  await showChat(page, chat);
  const panel = page.locator('.right-rail__slot');
  const answers = page.locator('.answer-stream');

  await sendPrompt(
    page,
    [
      use('open', { url: `${site.origin}/order` }),
      use('snapshot', {}),
      use('fill', { ...label('Name'), value: 'Ada' }),
      use('select_option', { locator_kind: 'css', locator_value: '#size', labels: ['Large'] }),
      use('click', { locator_kind: 'role', locator_value: 'button', locator_name: 'Save' }),
      use('wait_for', {
        condition: 'visible',
        locator_kind: 'text',
        locator_value: 'Saved Large for Ada',
      }),
    ].join('\n'),
  );
  await panel.getByRole('tab', { name: 'Order of Ada', exact: true }).waitFor(WAIT);
  await eventually(async () => expect(await answers.innerText()).toContain('"satisfied":true'));

  await page.getByRole('button', { name: /^Worked for/ }).click();
  await page.getByText('Click Save').waitFor(WAIT);
  await working.submit(
    other,
    [use('open', { url: `${site.origin}/other` }), use('snapshot', {})].join('\n'),
  );
  await eventually(() => expect(site.requests).toContain('GET /other'));
  expect(await panel.getByRole('tab', { name: 'Order of Ada', selected: true }).count()).toBe(1);
  expect(await panel.getByRole('tab', { name: 'Other' }).count()).toBe(0);
});

it('a preview tab shows the new page after an agent has restarted its server', async () => {
  const { page } = working;
  const chat = await working.newChat();
  await showChat(page, chat);
  const port = await findFreePort();
  const code = `http.createServer((_, answer) => answer.end('<title>First</title>Page')).listen(${port}, '127.0.0.1')`;
  const recipe = {
    command: process.execPath,
    args: ['server.mjs'],
    expected_url: `http://127.0.0.1:${port}/`,
  };
  await sendPrompt(
    page,
    [
      `write server.mjs: import http from 'node:http'; ${code}`,
      `use preview_configure ${JSON.stringify(recipe)}`,
      'use preview_run',
      use('open', { url: recipe.expected_url }),
      'edit server.mjs: First => Second',
      'use preview_run {"restart": true}',
      use('snapshot', { timeout_ms: 10_000 }),
    ].join('\n'),
  );
  const answer = page.locator('.answer-stream');
  await eventually(async () => expect(await answer.innerText()).toContain('“Second”'));
  await page
    .locator('.right-rail__slot')
    .getByRole('tab', { name: 'Second', selected: true })
    .waitFor(WAIT);
});

/**
 * A server that shows `page.html`, and counts how often its two other pages are loaded. One of the two receives
 * server-sent events.
 */
const PLAIN_SERVER = `import { readFileSync } from 'node:fs'; import http from 'node:http'; const loads = { '/counted': 0, '/live': 0 }; http.createServer(({ url }, answer) => { if (url === '/events') return answer.writeHead(200, { 'Content-Type': 'text/event-stream' }).write(':'); answer.setHeader('Content-Type', 'text/html'); answer.end(url in loads ? '<title>Load ' + ++loads[url] + '</title>' + (url === '/live' ? '<script>new EventSource("/events")</script>' : '') : readFileSync('page.html')) }).listen(process.env.PORT, '127.0.0.1')`;

it('a page without live updates is reloaded after an agent has changed files, unless the user has typed in it', async () => {
  const { page } = working;
  const chat = await working.newChat();
  await showChat(page, chat);
  const port = await findFreePort();
  const url = `http://127.0.0.1:${port}`;
  const recipe = {
    command: process.execPath,
    args: ['server.mjs'],
    env: { PORT: String(port) },
    expected_url: `${url}/`,
  };
  const look = use('snapshot', { timeout_ms: 10_000, include_image: false });
  const answer = page.locator('.answer-stream');
  const says = (...words: string[]) =>
    eventually(async () => {
      const titles = (await answer.last().innerText()).match(/“(?:Load \d|\w+ page)”/g);
      expect(titles).toEqual(words.map((word) => `“${word}”`));
    });

  await sendPrompt(
    page,
    [
      `write server.mjs: ${PLAIN_SERVER}`,
      'write page.html: <title>First page</title><input id="field" style="position: fixed; inset: 0">',
      `use preview_configure ${JSON.stringify(recipe)}`,
      'use preview_run',
    ].join('\n'),
  );
  await page.locator('.right-rail__slot').getByRole('tab', { name: 'First page' }).waitFor(WAIT);
  await sendPrompt(
    page,
    [
      use('open', { url: `${url}/live` }),
      'write notes.txt: new',
      look,
      use('wait_for', { ...label('None'), condition: 'visible', timeout_ms: 3000 }),
      'write notes.txt: newer',
      look,
      use('open', { url: `${url}/counted` }),
      'run ls',
      look,
      'run touch more.txt',
      look,
    ].join('\n'),
  );
  // The first change only reloads the page if it happens soon after the page has loaded, which isn't certain on a busy
  // computer.
  await eventually(async () => {
    const titles = (await answer.last().innerText()).match(/“Load \d”/g)?.join(' ');
    expect(titles).toMatch(/^(“Load [12]”) \1 “Load 1” “Load 2”$/);
  });

  await sendPrompt(
    page,
    [
      use('open', { url: `${url}/` }),
      use('fill', { locator_kind: 'css', locator_value: '#field', value: 'a try' }),
      'edit page.html: First => Second',
      look,
    ].join('\n'),
  );
  await says('Second page');
  await page.locator('guest-page.is-active').click();
  await page.keyboard.type('my words');
  await sendPrompt(page, `edit page.html: Second => Third\n${look}`);
  await eventually(async () =>
    expect(await answer.last().innerText()).toContain(
      'because the user has entered text that would be lost',
    ),
  );
  await says('Second page');
});

/**
 * A server that shows the text that `words.txt` contained when it started. After a change of the file, it responds with
 * status 503 for a few seconds, and then restarts.
 */
const BUILDING_SERVER = `import { readFileSync } from 'node:fs'; import http from 'node:http'; const read = () => readFileSync('words.txt', 'utf8').trim(); const serve = (words) => { let isEnding = false; const server = http.createServer((_, answer) => answer.writeHead(isEnding ? 503 : 200).end('<title>' + (isEnding ? 'Not ready' : words) + '</title>')).listen(process.env.PORT, '127.0.0.1'); const watch = setInterval(() => { if (read() === words) return; clearInterval(watch); setTimeout(() => { isEnding = true }, 1000); setTimeout(() => { server.close(() => setTimeout(serve, 1000, read())); server.closeAllConnections() }, 4000) }, 50) }; serve(read())`;

it('a page is reloaded after its server has rebuilt it and restarted', async () => {
  const { page } = working;
  await showChat(page, await working.newChat());
  const port = await findFreePort();
  const recipe = {
    command: process.execPath,
    args: ['server.mjs'],
    env: { PORT: String(port) },
    expected_url: `http://127.0.0.1:${port}/`,
  };
  const tab = (name: string) =>
    page.locator('.right-rail__slot').getByRole('tab', { name }).waitFor(WAIT);
  await sendPrompt(
    page,
    [
      `write server.mjs: ${BUILDING_SERVER}`,
      'write words.txt: First',
      `use preview_configure ${JSON.stringify(recipe)}`,
      'use preview_run',
    ].join('\n'),
  );
  await tab('First');
  await sendPrompt(page, 'edit words.txt: First => Second');
  await tab('Second');
  await sendPrompt(page, 'edit words.txt: Second => Third');
  await tab('Third');
});
