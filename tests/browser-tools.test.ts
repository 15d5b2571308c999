import { rm } from 'node:fs/promises';
import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest';
import { bundlePageTools } from '../scripts/build.mjs';
import { type Site, serveSite } from './guest-fixture';
import { ShellProgram } from './shell-fixture';
import { buildTestProgram } from './test-program';

const FORM = `<!doctype html><title>Order</title>
<style>#cover { position: fixed; inset: 300px 0 auto 0; height: 60px; background: teal; }</style>
<h1>Order</h1>
<form onsubmit="event.preventDefault(); setTimeout(() => { done.textContent = 'Saved ' + name.value })">
  <label>Name <input id="name" value="old"></label>
  <label>Day <input id="day" type="date" min="2030-01-01"
    oninput="heard.textContent = 'chose ' + value"></label>
  <label>Size <select id="size"><option>small</option><option value="l">large</option></select></label>
  <button>Save</button>
</form>
<p id="done"></p><p id="heard"></p>
<button type="button" onclick="heard.textContent = confirm('Sure?')">Ask</button>
<button type="button" onclick="location = '/next'">Leave</button>
<button id="covered" style="position: absolute; top: 310px"
  onclick="heard.textContent = 'wrong'">Covered</button><div id="cover"></div>
<p style="display: none">Hidden words</p><iframe srcdoc="Words in a frame"></iframe>`;

const MANY = `<!doctype html><title>Many</title><script>
  for (let row = 0; row < 50000; row++) {
    document.write('<div><a href="#' + row + '">Row ' + row + '</a></div>');
  }
</script>`;

/** Asks for something all the time, and changes all the time. */
const RESTLESS = `<!doctype html><title>Restless</title><p id="count"></p><script>
  setInterval(() => { count.textContent = performance.now(); fetch('/form') }, 100);
</script>`;

interface Result {
  success: boolean;
  error: { code: string; message: string };
  [member: string]: unknown;
}

let folder: string;
let site: Site;
let program: ShellProgram;

const run = <Value>(script: string) => program.obey<Value>({ script });
const call = (name: string, input: object = {}, rest = '') =>
  run<Result>(`return call('${name}', ${JSON.stringify(input)}${rest})`);
const open = (path: string) =>
  call('browser_navigate', { url: site.origin + path }).then(({ error }) => {
    expect(error).toEqual({ code: '', message: '' });
  });
const read = async (scope = 'body') => {
  const { snapshotJson, error } = await call('browser_snapshot', {
    selector: scope,
    include_image: false,
  });
  expect(error.message).toBe('');
  return JSON.parse(String(snapshotJson));
};
const button = (name: string) => ({
  locator_kind: 'role',
  locator_value: 'button',
  locator_name: name,
});
const field = (id: string) => ({ locator_kind: 'css', locator_value: `#${id}` });

beforeAll(async () => {
  folder = await buildTestProgram({
    main: 'tests/browser-program/main.ts',
    pageScripts: {
      'browser-guest': 'app/features/browser-workspace/guest/guest-script.ts',
      'page/window': 'app/shell/page/window.ts',
      'page/guest-element': 'app/shell/page/guest-element.ts',
      'page/guest': 'app/shell/page/guest.ts',
    },
  });
  await bundlePageTools(folder);
  site = await serveSite({ '/form': FORM, '/next': 'Next', '/many': MANY, '/restless': RESTLESS });
  program = await ShellProgram.start(folder, { interfaceFolder: 'guest-program' });
  await program.next('ready');
});

afterAll(async () => {
  await program?.stop();
  site?.close();
  await rm(folder, { recursive: true });
});

describe('an agent on a page', () => {
  beforeEach(() => open('/form'));

  it('reads it, and finds each element again by what it has read', async () => {
    const page = await read();
    expect(page).toMatchObject({ title: 'Order', loading: false, truncated: false });
    expect(page.visible_text).toContain('Order\nName');
    expect(page.visible_text).not.toMatch(/Hidden|frame/);
    expect(page.diagnostics[0]).toContain('Child frames omitted');
    const { locator_kind, locator_value, index } = page.elements.find(
      ({ labels }: { labels: string[] }) => labels[0]?.trim() === 'Name',
    );
    const filled = await call('browser_fill', {
      ...{ locator_kind, locator_value, index },
      value: 'Ann',
    });
    expect(filled).toMatchObject({ filled: true, matchCount: 1 });
    await call('browser_press', { ...field('name'), key: 'Enter' });
    const saved = { locator_kind: 'text', locator_value: 'Saved Ann', exact: true };
    expect(await call('browser_wait_for', { condition: 'visible', ...saved })).toMatchObject({
      satisfied: true,
      observed: '1 matches',
    });
  });

  it('empties a field, and sets those that take no typed text', async () => {
    expect(await call('browser_fill', { ...field('name'), value: '' })).toMatchObject({
      filled: true,
    });
    await call('browser_click', button('Save'));
    expect((await read('#done')).visible_text).toBe('Saved');
    await call('browser_fill', { ...field('day'), value: '2030-05-06' });
    expect((await read('#heard')).visible_text).toBe('chose 2030-05-06');
    const { filled, error } = await call('browser_fill', { ...field('day'), value: '6 May' });
    expect(filled).toBe(false);
    expect(error.message).toContain('such as 2030-05-31');
  });

  it('chooses an option by its value or by its label', async () => {
    expect(
      await call('browser_select_option', { ...field('size'), labels: ['large'] }),
    ).toMatchObject({ selectedValues: ['l'], matchCount: 1 });
    const { error } = await call('browser_select_option', {
      ...field('size'),
      values: ['small', 'l'],
    });
    expect(error.code).toBe('invalid_selection');
  });

  it('presses nothing but what it means', async () => {
    const covered = await call('browser_click', field('covered'));
    expect(covered.error.message).toContain('unobscured');
    const unclear = await call('browser_click', { locator_kind: 'css', locator_value: 'button' });
    expect(unclear.error.code).toBe('strict_locator_violation');
    expect((await read('#heard')).visible_text).toBe('');
    const left = await call('browser_click', button('Leave'));
    expect(left).toMatchObject({ clicked: true, finalUrl: `${site.origin}/next` });
  });

  it('hears of a dialog that waits for the user', async () => {
    const { error } = await call('browser_click', { ...button('Ask'), timeout_ms: 1500 });
    expect(error).toMatchObject({ code: 'timeout' });
    expect(error.message).toMatch(/input went out.*"Sure\?"/);
  });
});
