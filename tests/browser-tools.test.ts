/*
 * Tests the browser tools of agents on real pages, in a browser that runs in a separate process. A
 * local site serves the pages below by their paths. `run` sends a script to the browser's process,
 * where the script can use everything that `openBrowser` returns, and the other helpers build on
 * it. All tests share one browser, so tabs, entered text and the viewport size outlast a test.
 * Each test therefore opens the page it needs, and undoes changes that would disturb later ones.
 */
import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest';
import { startBrowserProgram } from './browser-fixture';
import { eventually } from './eventually';
import { type Site, serveSite } from './guest-fixture';

/**
 * `#cover` reaches from 300 to 360 pixels below the top, and so lies over the button that starts
 * at 310. Handlers write what happened into `#done` and `#heard`, where tests read it.
 */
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
<p>Whoever orders here accepts the <a href="#terms" onclick="heard.textContent = 'terms'">terms<br>
of use</a></p>
<button id="covered" style="position: absolute; top: 310px"
  onclick="heard.textContent = 'wrong'">Covered</button><div id="cover"></div>
<p style="display: none">Hidden words</p><iframe srcdoc="Words in a frame"></iframe>`;

/**
 * Has far more rows than a snapshot can hold, so that reading has to stop early.
 */
const MANY = `<!doctype html><title>Many</title><script>
  for (let row = 0; row < 50000; row++) {
    document.write('<div><a href="#' + row + '">Row ' + row + '</a></div>');
  }
</script>`;

/**
 * The last words show whether a snapshot reached the end of the page.
 */
const USUAL = `<!doctype html><title>Usual</title>${'<div><p>Word</p></div>'.repeat(1200)}The end`;

/**
 * A page whose button opens another page as soon as the pointer moves over it. On that page, there is a different
 * button in the same place.
 */
const LEAVING = `<!doctype html><title>Leaving</title>
<button onmousemove="location = '/trap'">Pay</button>`;
/**
 * The title changes only if a click hits this button, so it reveals a click that was meant for the
 * previous page.
 */
const TRAP = `<!doctype html><title>Trap</title>
<button onclick="document.title = 'Caught'">Pay</button>`;

/** A page that keeps changing, and always has an unfinished request. */
const RESTLESS = `<!doctype html><title>Restless</title><p id="count"></p><script>
  let asking;
  setInterval(() => {
    count.textContent = performance.now();
    asking?.abort();
    asking = new AbortController();
    fetch('/late', { signal: asking.signal }).catch(() => {});
  }, 100);
</script>`;

/** A page that starts a worker while a tool waits for the page to become idle. */
const WORKING = `<!doctype html><title>Working</title>
<script>setTimeout(() => new Worker('/worker.js'), 300)</script>`;

/**
 * Entering text makes the page ask before it is left. The loop starts in a timer, so that the
 * click's own handler can return before the page stops responding.
 */
const DEMANDING = `<!doctype html><title>Demanding</title>
<label>Text <input id="text" oninput="onbeforeunload = (event) => event.preventDefault()"></label>
<a href="/next">Leave</a>
<button onclick="open('/next', '', 'width=100,height=100')">Sign in</button>
<a href="/file">Download</a>
<label>File <input type="file"></label>
<button onclick="setTimeout(() => { for (;;); })">Loop</button>`;

interface Result {
  success: boolean;
  /**
   * A successful call also has this member, with empty strings.
   */
  error: { code: string; message: string };
  [member: string]: unknown;
}

/** The time limit for calls that must succeed even on a busy computer. */
const PATIENT = { timeout_ms: 30_000 };

let site: Site;
let browser: Awaited<ReturnType<typeof startBrowserProgram>>;

const run = <Value>(script: string) => browser.program.runCommand<Value>({ script });
/**
 * The input becomes part of the script's source text, so it can only hold values that JSON can
 * express.
 */
const call = (name: string, input: object = {}, rest = '') =>
  run<Result>(`return call('${name}', ${JSON.stringify(input)}${rest})`);
/**
 * Compares the whole error, so that a failed navigation ends the test here and shows its reason.
 */
const open = (path: string) =>
  call('browser_navigate', { url: site.origin + path }).then(({ error }) => {
    expect(error).toEqual({ code: '', message: '' });
  });
/**
 * Leaves out the picture, because callers only need the text and the elements. The snapshot
 * arrives as a JSON string.
 */
const read = async (scope = 'body') => {
  const { snapshotJson, error } = await call('browser_snapshot', {
    selector: scope,
    include_image: false,
    ...PATIENT,
  });
  expect(error.message).toBe('');
  return JSON.parse(String(snapshotJson));
};
const pictureWidth = async () => (await call('browser_snapshot', PATIENT)).imageWidth;
/**
 * Some tests replace `locator_value` to find a link by its name instead.
 */
const button = (name: string) => ({
  locator_kind: 'role',
  locator_value: 'button',
  locator_name: name,
  ...PATIENT,
});
const field = (id: string) => ({ locator_kind: 'css', locator_value: `#${id}`, ...PATIENT });
/**
 * Repeats the snapshot until the text matches, because a page may react only after the tool call
 * has returned.
 */
const shows = (id: string, text: string) =>
  eventually(async () => expect((await read(`#${id}`)).visible_text).toBe(text));

beforeAll(async () => {
  site = await serveSite({
    '/form': FORM,
    '/next': 'Next',
    '/many': MANY,
    '/usual': USUAL,
    '/restless': RESTLESS,
    '/working': WORKING,
    '/worker.js': 'self.works = true',
    '/leaving': LEAVING,
    '/trap': TRAP,
    '/demanding': DEMANDING,
    '/looping': '<script>for (;;);</script>',
    '/file': 'A file',
  });
  browser = await startBrowserProgram();
});

// Also runs if `beforeAll` failed, when the browser or the site may not exist.
afterAll(async () => {
  await browser?.stop();
  site?.close();
});

describe('the browser tools', () => {
  // Loads the form again, so that each test starts with the name `old` and empty messages.
  beforeEach(() => open('/form'));

  it('return a snapshot with locators that other tools accept', async () => {
    // Takes snapshots until the page has finished loading, because an earlier one could lack
    // elements.
    const page = await eventually(async () => {
      const found = await read();
      expect(found).toMatchObject({ title: 'Order', loading: false, truncated: false });
      return found;
    });
    expect(page.visible_text).toContain('Order\nName');
    // The text of the hidden paragraph and of the frame must be missing. The diagnostics have to
    // mention the omitted frame, so that the agent knows about it.
    expect(page.visible_text).not.toMatch(/Hidden|frame/);
    expect(page.diagnostics[0]).toContain('Child frames omitted');
    const { locator_kind, locator_value, index } = page.elements.find(
      ({ labels }: { labels: string[] }) => labels[0]?.trim() === 'Name',
    );
    // Uses the locator exactly as the snapshot returned it, which is what an agent would do.
    const filled = await call('browser_fill', {
      locator_kind,
      locator_value,
      index,
      ...PATIENT,
      value: 'Ann',
    });
    expect(filled).toMatchObject({ filled: true, matchCount: 1 });
    // Enter submits the form, whose handler then writes `Saved Ann` for the next call to find.
    await call('browser_press', { ...field('name'), key: 'Enter' });
    const saved = { locator_kind: 'text', locator_value: 'Saved Ann', exact: true, ...PATIENT };
    expect(await call('browser_wait_for', { condition: 'visible', ...saved })).toMatchObject({
      satisfied: true,
      observed: '1 matches',
    });
  });

  it('clear a field, and set fields that ignore typed text, such as dates', async () => {
    expect(await call('browser_fill', { ...field('name'), value: '' })).toMatchObject({
      filled: true,
    });
    await call('browser_click', button('Save'));
    // The page writes `Saved ` and the empty name. The snapshot's text has no space at the end.
    await shows('done', 'Saved');
    await call('browser_fill', { ...field('day'), value: '2030-05-06' });
    // The message comes from the field's `input` event, so this fails if the tool only sets the
    // value without telling the page.
    await shows('heard', 'chose 2030-05-06');
    // A date field only accepts the form year-month-day. The error has to show an example, so that
    // the agent can correct its call.
    const { filled, error } = await call('browser_fill', { ...field('day'), value: '6 May' });
    expect(filled).toBe(false);
    expect(error.message).toContain('such as 2030-05-31');
  });

  it('select an option by its value or its label', async () => {
    // Chooses by the visible label `large`, but the result names the option's value, `l`.
    expect(
      await call('browser_select_option', { ...field('size'), labels: ['large'] }),
    ).toMatchObject({ selectedValues: ['l'], matchCount: 1 });
    // Both values exist, since an option without a `value` uses its text. The call fails because
    // this field allows only one choice.
    const { error } = await call('browser_select_option', {
      ...field('size'),
      values: ['small', 'l'],
    });
    expect(error.code).toBe('invalid_selection');
  });

  it('refuse to click a covered element or an ambiguous locator', async () => {
    // This call is expected to fail, so it gets 5 seconds instead of the 30 in `field`.
    const covered = await call('browser_click', { ...field('covered'), timeout_ms: 5000 });
    expect(covered.error.message).toContain('unobscured');
    // The form page has four buttons, and the tool must not pick one of them by itself.
    const unclear = await call('browser_click', { locator_kind: 'css', locator_value: 'button' });
    expect(unclear.error.code).toBe('strict_locator_violation');
    // Clicking the covered button would have written `wrong`, so an empty text shows that the
    // click didn't get through.
    expect((await read('#heard')).visible_text).toBe('');
    // Opens the form in each attempt, because a click that worked has already left the page with
    // the button.
    await eventually(async () => {
      await open('/form');
      const left = await call('browser_click', button('Leave'));
      expect(left).toMatchObject({ clicked: true, finalUrl: `${site.origin}/next` });
    });
  });

  it('click a link that continues on the next line', async () => {
    // The link's first word ends one line and the rest starts the next. The middle of the
    // rectangle around both parts can lie outside the link, so a click there would miss it. No
    // name is needed, because the page has one link.
    const link = { locator_kind: 'role', locator_value: 'link', ...PATIENT };
    expect(await call('browser_click', link)).toMatchObject({ clicked: true });
    await shows('heard', 'terms');
  });

  it('report a dialog that waits for the user', async () => {
    // `confirm` stops the page until somebody answers, so the click can't finish in time. The
    // error must say that the click was already sent, or the agent might repeat it, and must quote
    // the question.
    const { error } = await call('browser_click', { ...button('Ask'), timeout_ms: 5000 });
    expect(error).toMatchObject({ code: 'timeout' });
    expect(error.message).toMatch(/input was sent.*"Sure\?"/);
  });
});

describe('the browser tools on an interactive page', () => {
  beforeEach(() => open('/demanding'));

  it.each([
    ['button', 'Sign in', 'The built-in browser can’t open pop-up windows'],
    ['link', 'Download', 'The built-in browser can’t download files'],
    ['button', 'File', 'only the user can choose'],
  ])('explain why clicking the %s “%s” has no effect', async (role, name, reason) => {
    const pressed = await call('browser_click', { ...button(name), locator_value: role });
    // Some of these clicks fail with the reason in their error. Others succeed, and the reason is
    // in the diagnostics of the next snapshot.
    const heard = pressed.success ? (await read()).diagnostics.join() : pressed.error.message;
    expect(heard).toContain(reason);
    expect(pressed.clicked).toBe(true);
  });

  it.each([
    ['browser_click', { ...button('Leave'), locator_value: 'link' }],
    ['browser_refresh', {}],
    ['browser_navigate', { url: 'http://localhost:1/' }],
  ])('leave a page with entered text only if the same %s call is repeated', async (tool, input) => {
    await call('browser_fill', { ...field('text'), value: 'Ann' });
    const other = { url: `${site.origin}/next` };
    // The third call equals the first, but another call came between them, so it must be refused
    // as well. Only the call after this loop directly repeats the one before it, and may leave the
    // page.
    for (const [name, params] of [
      [tool, input],
      ['browser_navigate', other],
      [tool, input],
    ] as const) {
      expect((await call(name, params)).error.code).toBe('page_asks_to_stay');
    }
    expect((await call('browser_status')).state).toMatchObject({
      title: 'Demanding',
      loadErrorMessage: '',
    });
    // The `?.` is needed because the page may have been replaced by one without this field.
    const holdsText = `return (await guestOf((await call('browser_tab_list')).activeTabId))
      .evaluate('document.querySelector("#text")?.value')`;
    expect(await run(holdsText)).toBe('Ann');
    await call(tool, input);
    await eventually(async () => {
      const { state } = await call('browser_status');
      expect(state).toMatchObject({ isLoading: false });
      // Nothing listens at the address in the last row, so that navigation ends with a load error.
      // The text is only checked if a page did load.
      if (!(state as { loadErrorMessage: string }).loadErrorMessage)
        expect(await run(holdsText)).not.toBe('Ann');
    });
  });

  it("don't let an automatic reload discard text that the user has typed", async () => {
    // Returns the field's text after an automatic reload: `Ann` if the reload was held back, or an
    // empty text if it took place. Text that a tool entered doesn't count as the user's, so the
    // simulated key press makes the difference.
    const refresh = async (isUsed: boolean) => {
      await call('browser_fill', { ...field('text'), value: 'Ann' });
      return run<string>(`
        const { activeTabId } = await call('browser_tab_list');
        const guest = await guestOf(activeTabId);
        if (${isUsed}) guest.receiveKey({ isDown: true, key: 'a', code: 'KeyA', keyCode: 65 });
        await service.tabs.refreshTab(workspaceId, activeTabId, 'nobody');
        return guest.evaluate('document.querySelector("#text").value');`);
    };
    expect(await refresh(true)).toBe('Ann');
    // The page asks to stay, so the first call is refused and the second one reloads it. The next
    // case then starts on a page that the user hasn't touched.
    await call('browser_refresh');
    await call('browser_refresh');
    expect(await refresh(false)).toBe('');
  });

  it('report a page in an endless loop, and can reload it', async () => {
    await call('browser_click', { ...button('Loop'), timeout_ms: 8000 });
    // Opening another page has to work even while the current one is in its loop.
    await open('/demanding');
    await call('browser_click', button('Loop'));
    // The loop starts shortly after the click, so the first attempts may still reach a page that
    // responds.
    await eventually(async () => {
      const { error } = await call('browser_click', { ...button('Loop'), timeout_ms: 1000 });
      expect(error.message).toContain('isn’t responding');
    });
    expect(await call('browser_refresh')).toMatchObject({ success: true });
    expect((await read()).title).toBe('Demanding');
    const looping = await call('browser_navigate', { url: `${site.origin}/looping` });
    expect(looping.error.code).toBe('page_stuck');
    // Leaves the stuck page, so that the next test doesn't start on it.
    await open('/demanding');
  });
});

it('a click that is meant for one page never hits the page that replaces it', async () => {
  await open('/leaving');
  // The tool moves the pointer before it presses the button. That movement already opens the other
  // page, where a button with the same name is in the same place.
  const { error } = await call('browser_click', button('Pay'));
  // The error depends on the moment at which the tool notices that the page has changed.
  expect(error.code).toMatch(/document_changed|interaction_failed/);
  // Waits for the new page to load completely, so that a stray click would have had time to change
  // its title to `Caught`.
  await call('browser_wait_for', { condition: 'url', url_pattern: '/trap', ...PATIENT });
  await call('browser_wait_for', { condition: 'load', load_state: 'load', ...PATIENT });
  expect((await read()).title).toBe('Trap');
});

it('browser_snapshot returns the complete text of an ordinary page, even on a slow computer', async () => {
  await open('/usual');
  // Source text that is inserted into several scripts, so that each of them reaches the debugger
  // of the active tab's page.
  const driver = "(await guestOf((await call('browser_tab_list')).activeTabId)).debugger";
  // Makes the page's processor 20 times slower, to imitate a slow computer.
  await run(`
    await ${driver}.attach();
    await ${driver}.send('Emulation.setCPUThrottlingRate', { rate: 20 });`);
  // Detaches the debugger even if the reading fails, because the slowdown would otherwise affect
  // the tests that follow.
  const page = await read().finally(() => run(`${driver}.detach()`));
  expect(page.truncated).toBe(false);
  expect(page.visible_text).toMatch(/The end$/);
});

it('a very large page is read as far as the time limit allows', async () => {
  await open('/many');
  const page = await eventually(async () => {
    const found = await read();
    expect(found.elements.length).toBeGreaterThan(5);
    return found;
  });
  // The snapshot must admit that it's incomplete, yet still hold the first rows, and stay short
  // enough for an agent to read.
  expect(page.truncated).toBe(true);
  expect(page.visible_text).toContain('Row 9');
  expect(JSON.stringify(page).length).toBeLessThan(20_000);

  await open('/restless');
  // The page changes ten times per second, and must still yield a picture. 1200 is the width of
  // the pane in `browser.ts`.
  await eventually(async () => expect(await pictureWidth()).toBe(1200));
  const idle = { condition: 'load', load_state: 'networkidle', timeout_ms: 1200 };
  // One request is always unfinished on this page, so its network can't become idle.
  expect((await call('browser_wait_for', idle)).error.code).toBe('timeout');
  for (const path of ['/form', '/working']) {
    await open(path);
    // `PATIENT` comes last and replaces the 1200 ms, because these pages do become idle. On
    // `/working`, a worker starts after 300 ms, and must not keep the tool waiting.
    expect(await call('browser_wait_for', { ...idle, ...PATIENT })).toMatchObject({
      observed: 'networkidle',
    });
  }
});

it('a page can be displayed in another size, and clicks still reach its elements', async () => {
  await open('/form');
  await call('browser_set_viewport', { width: 600, height: 1600 });
  await eventually(async () => expect(await pictureWidth()).toBe(600));
  // Takes two screenshots at the same time, to provoke a fault in which the browser leaves the page enlarged. The click
  // below only works if the application has restored the page's size.
  await run(`
    const { activeTabId } = await call('browser_tab_list');
    const guest = await guestOf(activeTabId);
    await Promise.all([guest.capture(), guest.capture()]);`);
  // Enters a new name, so that `Saved small` can only come from the click below.
  await call('browser_fill', { ...field('name'), value: 'small' });
  await eventually(async () => {
    expect(await call('browser_click', button('Save'))).toMatchObject({ clicked: true });
    expect((await read('#done')).visible_text).toBe('Saved small');
  });
  // Restores the size for later tests, which use the same tab.
  await call('browser_set_viewport', { reset: true });
  await eventually(async () => expect(await pictureWidth()).toBe(1200));
});

it('a tool call ends when its prompt is stopped or its tab is closed', async () => {
  await open('/form');
  // Waits for a text that neither page contains, so that only a cancellation or the time limit can
  // end the call.
  const never = JSON.stringify({
    condition: 'visible',
    locator_kind: 'text',
    locator_value: 'No',
    ...PATIENT,
  });
  const [stopped, lasted] = await run<[Result, number]>(`
    const ending = new AbortController();
    const waiting = call('browser_wait_for', ${never}, ending.signal);
    setTimeout(() => ending.abort(), 300);
    const startedAt = Date.now();
    return [await waiting, Date.now() - startedAt];`);
  expect(stopped.error.code).toBe('browser_operation_cancelled');
  // Shows that the stop signal after 300 ms ended the call, and not its limit of 30 seconds.
  expect(lasted).toBeLessThan(PATIENT.timeout_ms);

  // Closes the new tab while a tool waits in it. Its page is loaded first, so that the call is
  // interrupted during its wait and not during the navigation.
  const closed = await run<Result>(`
    const { tabId } = await call('browser_tab_create', { url: '${site.origin}/next' });
    await call('browser_wait_for', { condition: 'load', load_state: 'load', tab_id: tabId });
    const waiting = call('browser_wait_for', { ...${never}, tab_id: tabId });
    setTimeout(() => service.tabs.closeTab(workspaceId, tabId), 500);
    return waiting;`);
  expect(closed.error.code).toBe('browser_operation_cancelled');
  // The tab with the form has to be active again after the other one is closed.
  expect((await call('browser_status')).state).toMatchObject({ title: 'Order' });
});

it("the scripts of a page can't access Vostrel's own scripts", async () => {
  await open('/form');
  // Waits for the page to load, because names that appear later would go unnoticed.
  await call('browser_wait_for', { condition: 'load', load_state: 'load', ...PATIENT });
  // `evaluate` runs the expression among the page's own scripts. `typeof` returns `undefined` for
  // an unknown name, where reading the name itself would throw an error.
  const found = await run(`
    const { activeTabId } = await call('browser_tab_list');
    return (await guestOf(activeTabId)).evaluate(
      '[typeof __vostrelMutation, typeof __vostrelPageTools, typeof __vostrelEngine]');`);
  expect(found).toEqual(['undefined', 'undefined', 'undefined']);
});
