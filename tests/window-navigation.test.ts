/*
 * Checks how the window behaves when it is used by keyboard, with an input method, in a narrow
 * size, through the browser's history and while the cloud service fails. Before each test, two
 * projects are created, Website without a chat and Checkout with one, and the window opens on that
 * chat. Tests reach the page through its controls and the service through `window.call`. With
 * `cause` they make the service fail requests or publish events. Animations are off by default,
 * and the tests about the side panel turn them on again.
 */
import type { Page, Route } from 'playwright-core';
import { afterEach, beforeEach, expect, it } from 'vitest';
import type { Fault } from '../local/cloud/injected-faults';
import { findSeriousAccessibilityProblems } from './accessibility-problems';
import { clickRetry } from './click-retry';
import { eventually } from './eventually';
import { openProjectTab } from './sidebar-steps';
import { prepareWindowPage, type WindowPage } from './window-page';

let window: WindowPage;
let page: Page;
/**
 * The realtime channel of the signed-in user, on which tests publish events of their own.
 */
let userChannel: string;
let totals: string;
const cause = (fault: Fault) => window.call('POST', '/test/faults', fault);
const title = () => page.getByLabel('Breadcrumb').getByRole('heading');
/**
 * Looks only at the heading in the breadcrumb, because the same title can also appear in the
 * sidebar.
 */
const opens = (name: string) => title().getByText(name, { exact: true }).waitFor();
const press = async (...keys: string[]) => {
  for (const key of keys) await page.keyboard.press(key);
};

async function newChat(name: string, project_id: string): Promise<string> {
  const { id } = await window.call<{ id: string }>('POST', '/chat/conversations', { project_id });
  await window.call('PATCH', `/chat/conversations/${id}`, { title: name });
  return id;
}

/**
 * Renames the chat until the page displays a new name, and then once more. The first name may have been loaded when the
 * page opened, but the second one proves that the page receives events.
 */
async function waitUntilListening(chat: string): Promise<void> {
  // Counts on through both rounds, so that no name is used twice and an older name can't be
  // mistaken for news. The time allowed grows with it, from one second to two and so on.
  let attempt = 0;
  for (const _news of ['read', 'heard']) {
    await eventually(async () => {
      attempt += 1;
      await window.call('PATCH', `/chat/conversations/${chat}`, { title: `Name ${attempt}` });
      const shown = page.getByText(`Name ${attempt}`, { exact: true }).first();
      await shown.waitFor({ timeout: 1000 * attempt });
    });
  }
}

beforeEach(async () => {
  window = await prepareWindowPage();
  ({ page } = window);
  await page.emulateMedia({ reducedMotion: 'reduce' });
  const { user } = await window.call<{ user: { id: string } }>('GET', '/auth/me');
  userChannel = `chat:user:${user.id}`;
  for (const name of ['Website', 'Checkout']) {
    const project = await window.call<{ id: string }>('POST', '/projects', { name });
    // Website stays empty, so selecting its tab shows `New chat`.
    if (name === 'Checkout') totals = await newChat('Mend the totals', project.id);
  }
  await window.open(`/chat/${totals}`);
  await opens('Mend the totals');
});
afterEach(() => window.close());

it('the window can be used with the keyboard, and has no serious accessibility problem in either theme', async () => {
  // Accepts an element that has the focus and carries the name either as its label or within its
  // text.
  const focused = (name: string) =>
    page.locator(`:focus:is([aria-label="${name}"], :has-text("${name}"))`).waitFor();

  await page.getByRole('button', { name: 'Chat actions' }).focus();
  await press('Enter');
  await page.locator('[role="menuitem"]:focus').waitFor();
  // The first entry has the focus when the menu opens, so one step down selects the second, which
  // renames the chat.
  await press('ArrowDown', 'Enter');
  await focused('Rename chat');
  // The new title must be exactly this text, so the old name has to be selected when the field
  // gets the focus.
  await page.keyboard.insertText('Mend the taxes');
  await press('Enter');
  await opens('Mend the taxes');
  // After renaming, the focus has to return to the button that opened the menu, so that keyboard
  // users don't lose their place.
  await focused('Chat actions');

  await openProjectTab(page, 'Website');
  await opens('New chat');
  for (const theme of ['light', 'dark']) {
    // Sets the theme directly on both elements, without going through the settings of the app.
    await page.evaluate(
      `for (const { dataset } of [document.documentElement, document.body]) dataset.theme = '${theme}'`,
    );
    expect(await findSeriousAccessibilityProblems(page)).toEqual([]);
    await page.getByRole('button', { name: 'Open a new tab' }).press('Enter');
    await focused('Select a project for a new tab');
    await page.getByText('Open this project in a new tab').first().waitFor();
    expect(await findSeriousAccessibilityProblems(page, '[role=dialog]')).toEqual([]);
    await press('Escape');
    await focused('Open a new tab');
  }

  await page.getByRole('tab', { name: 'Website' }).focus();
  // Checkout's tab is to the left of Website's. The arrow moves the focus there, and Enter selects
  // the tab.
  await press('ArrowLeft', 'Enter');
  await opens('Mend the taxes');
  // Moves the focus back to Website and closes its tab, which leaves only Checkout.
  await press('ArrowRight', 'Delete');
  await eventually(async () => expect(await page.getByRole('tab').count()).toBe(1));

  await page.getByRole('button', { name: 'Collapse sidebar' }).press('Enter');
  await focused('Show sidebar');
  await press('Enter');
  await focused('Collapse sidebar');
  const width = () => page.getByLabel('Sidebar', { exact: true }).evaluate((e) => e.clientWidth);
  const before = await width();
  await page.getByRole('button', { name: 'Resize sidebar' }).press('ArrowRight');
  // One press of an arrow key changes the width by 16 pixels.
  await eventually(async () => expect(await width()).toBe(before + 16));
});

it('Enter, Escape and the arrow keys have no other effect while an input method is composing a word', async () => {
  // Playwright's keyboard can't compose text, so this uses the DevTools protocol, which only
  // Chromium offers.
  const method = await page.context().newCDPSession(page);
  const compose = (text: string) =>
    method.send('Input.imeSetComposition', { text, selectionStart: 0, selectionEnd: text.length });
  /** Presses keys with key code 229, which browsers report for keys that an input method has handled. */
  const choose = async () => {
    for (const key of ['ArrowDown', 'Escape', 'Enter']) {
      const press = { key, code: key, windowsVirtualKeyCode: 229 };
      await method.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...press });
    }
  };
  await title().dblclick();
  await page.locator('[aria-label="Rename chat"]:focus').waitFor();
  await compose('税金');
  // While the word is being composed, these keys belong to the input method. Escape must not
  // cancel renaming, and Enter must not save the unfinished title.
  await choose();
  // Inserting the text ends the composition, so the Enter that follows is an ordinary one and
  // saves the title.
  await method.send('Input.insertText', { text: '税金' });
  await press('Enter');
  await opens('税金');

  await title().dblclick();
  await page.locator('[aria-label="Rename chat"]:focus').waitFor();
  await compose('한글');
  // Reports one press of Escape twice with the same timestamp, first as handled by the input
  // method (229) and then, after the word is complete, as a plain Escape (27). The second report
  // must not cancel renaming either, or Enter below would have no title to save.
  const leave = { type: 'rawKeyDown', key: 'Escape', code: 'Escape', timestamp: 1 } as const;
  await method.send('Input.dispatchKeyEvent', { ...leave, windowsVirtualKeyCode: 229 });
  await method.send('Input.insertText', { text: '한글' });
  await method.send('Input.dispatchKeyEvent', { ...leave, windowsVirtualKeyCode: 27 });
  await press('Enter');
  await opens('한글');

  await press('Control+g');
  const field = page.getByLabel('Search projects and chats');
  // Together with the composed part, the field reads `Checkout`. The arrow key must not move the
  // selection away from this result, and Escape must not close the search.
  await field.fill('C');
  await compose('heckout');
  await choose();
  await page.locator('[data-active="true"]', { hasText: 'Checkout' }).waitFor();
  await method.send('Input.insertText', { text: 'heckout' });
  // Now that the word is complete, Enter selects the result, which closes the search.
  await press('Enter');
  await field.waitFor({ state: 'detached' });
});

it('the title of a chat has enough room in a narrow window, because the buttons move to a menu', async () => {
  const share = () => page.getByRole('button', { name: 'Share conversation' });
  const more = () => page.getByRole('button', { name: 'More actions' });
  await share().waitFor();
  await page.setViewportSize({ width: 560, height: 800 });
  await more().press('Enter');
  await page.getByRole('menuitem', { name: 'Share' }).press('Enter');
  await page.getByRole('dialog').getByRole('button', { name: 'Close' }).press('Enter');
  // In the narrow window, the action is available only through the menu, so its own button must
  // not exist.
  expect(await share().count()).toBe(0);
  await page.setViewportSize({ width: 1200, height: 800 });
  await share().waitFor();
  await more().waitFor({ state: 'detached' });
});

it('a title in a right-to-left language begins on the right', async () => {
  // The new title has to arrive as an event, so the page must be subscribed before the chat is
  // renamed.
  await waitUntilListening(totals);
  await window.call('PATCH', `/chat/conversations/${totals}`, { title: 'תקן את app.ts' });
  const shown = page.getByText('תקן את app.ts', { exact: true });
  // The title appears in two places on the page, and both are measured below.
  await eventually(async () => expect(await shown.count()).toBe(2));
  for (const label of await shown.all()) {
    // Compares the left edges of the first and the last character. If the title ran from left to
    // right, the Hebrew words would come first and `app.ts` would stand to their right, so the
    // last character would have the greater value. In a right-to-left title, the first character
    // has it.
    const [first, last] = await label.evaluate(({ firstChild: text, ownerDocument }) =>
      [0, text.length - 1].map((place) => {
        // Single characters have no element of their own, so a range around each one supplies its
        // position. This needs the label's first child to be the text itself.
        const range = ownerDocument.createRange();
        range.setStart(text, place);
        range.setEnd(text, place + 1);
        return range.getBoundingClientRect().left;
      }),
    );
    expect(first).toBeGreaterThan(last ?? 0);
  }
});

it("if the cloud service rejects a chat's new title, the old title is restored and an error message appears", async () => {
  const body = { error: { message: 'The title is taken.' } };
  await cause({
    kind: 'status',
    status: 409,
    body,
    method: 'PATCH',
    path: '/chat/conversations/*',
  });
  await title().dblclick();
  await page.getByRole('textbox', { name: 'Rename chat' }).fill('Mend the taxes');
  await press('Enter');
  // The error dialog is named after the message in the response. Enter closes it, so that the
  // title can be checked.
  await page.getByRole('dialog', { name: 'The title is taken.' }).waitFor();
  await press('Enter');
  await opens('Mend the totals');
});

it("a chat stays open if the window can't check whether the user still has access to the chat", async () => {
  // Only publishes the event and leaves the user's access in the service as it is. So when the
  // window does manage to ask, the service still grants access.
  const revoke = (conversation_id: string) =>
    cause({
      kind: 'publish',
      channel: userChannel,
      data: {
        type: 'conversation.access_changed',
        conversation_id,
        action: 'revoked',
        access_role: 'collaborator',
      },
    });
  const { project_id } = await window.call<{ project_id: string }>(
    'GET',
    `/chat/conversations/${totals}`,
  );
  // A second chat in the same project, so that `waitUntilListening` can rename it and leave the
  // title of the open chat alone.
  const other = await newChat('Another one', project_id);
  await waitUntilListening(other);

  // Makes the window's requests fail, so that it can't check whether the user has really lost access. The chat must
  // stay open in this case.
  const refuse = { kind: 'status', status: 503, method: 'GET', times: 1 } as const;
  await cause({ ...refuse, path: `/projects/${project_id}` });
  await cause({ ...refuse, path: `/chat/conversations/${totals}` });
  // Starts to listen before the event is published, because the refused request could otherwise be
  // over before anyone waits for it.
  const refused = page.waitForResponse((answer) => answer.status() === 503);
  const data = { type: 'project.access_changed', project_id, action: 'revoked' };
  await cause({ kind: 'publish', channel: userChannel, data });
  await refused;
  await revoke(other);
  // Gives the window time to leave the chat by mistake. Without the pause, the check would pass
  // before anything could happen.
  await page.waitForTimeout(300);
  await opens('Mend the totals');

  // The second half covers the opposite case. The request for the open chat is held back during a
  // reload, and the event that revokes access overtakes it.
  let release = () => {};
  const released = new Promise<void>((resolve) => {
    release = resolve;
  });
  let hold = () => {};
  const held = new Promise<void>((resolve) => {
    hold = resolve;
  });
  await page.route(`**/chat/conversations/${totals}`, async (route: Route) => {
    const response = await route.fetch();
    hold();
    await released;
    // The page may have given up the request by now, and answering it would then throw an error.
    await route.fulfill({ response }).catch(() => {});
  });
  await page.reload();
  await held;
  // The page must receive events while the response is still held, because an event that was
  // published earlier would be missed.
  await waitUntilListening(other);
  await revoke(totals);
  await opens('New chat');
  // The late response contains the chat, but must not bring it back after access was revoked.
  release();
  await page.waitForTimeout(300);
  await opens('New chat');
  expect(new URL(page.url()).pathname).toBe('/');
});

it("opening a chat by URL or with the Back button selects the tab of the chat's project", async () => {
  // Waits for a tab that has this name and is also the selected one.
  const active = (name: string) => page.getByRole('tab', { name, selected: true }).waitFor();
  await openProjectTab(page, 'Website');
  await active('Website');
  await page.goBack();
  await opens('Mend the totals');
  await active('Checkout');
  await page.goForward();
  await opens('New chat');
  await active('Website');
  await page.goBack();
  await active('Checkout');
  // Going back and forth must reuse the two tabs and not add others.
  expect(await page.getByRole('tab').count()).toBe(2);

  const { id } = await window.call<{ id: string }>('POST', '/projects', { name: 'Docs' });
  // Docs has no tab yet, so opening its chat by address has to create one and select it.
  await window.open(`/chat/${await newChat('Name the parts', id)}`);
  await active('Docs');
  await page.goBack();
  await opens('Mend the totals');
  await active('Checkout');
});

it('tabs are restored even if the cloud service fails while the window opens', async () => {
  await openProjectTab(page, 'Website');
  await opens('New chat');
  const names = () => page.getByRole('tab').allInnerTexts();
  // Both tabs have to be there before the reload, since they are what must be restored.
  await eventually(async () => expect(await names()).toEqual(['Checkout', 'Website']));
  // The fault has no `times`, so it is removed explicitly below, before the retry.
  await cause({ kind: 'status', status: 500, path: '/projects/*', method: 'GET' });
  await page.reload();
  const unavailable = page.getByRole('main').getByRole('alert');
  await unavailable.getByText('Chats are unavailable right now.').waitFor();
  expect(await names()).toEqual([]);
  await window.call('DELETE', '/test/faults');
  await clickRetry(page.getByRole('main').getByRole('button', { name: 'Retry' }));
  await page.getByRole('button', { name: 'Website' }).waitFor();
  // Reloads once more, because the failed start might have replaced the stored tabs with an empty
  // list. Only this second start shows that they were kept.
  await page.reload();
  await eventually(async () => expect(await names()).toEqual(['Checkout', 'Website']));
});

it('the title of a chat stays in place while the side panel opens or closes', async () => {
  // `beforeEach` turns animations off, and without them there would be no movement to record.
  await page.emulateMedia({ reducedMotion: 'no-preference' });
  await page.getByRole('button', { name: 'Open side panel' }).waitFor();
  // The second value completes a selector for the state in which the row has come to rest.
  for (const [name, end] of [
    ['Open side panel', '.has-open-panel'],
    ['Hide side panel', ':not(.has-open-panel)'],
  ]) {
    // Records the positions inside the page, once per frame, because separate calls from the test
    // would miss frames. The first entry is taken before the click, and the last when the row no
    // longer carries the attribute for motion.
    const { titles, texts } = await page.evaluate<
      Record<'titles' | 'texts', number[]>
    >(`(async () => {
      const edge = (place) => Math.round(document.querySelector(place).getBoundingClientRect().left);
      const film = { titles: [edge('.breadcrumb__current')], texts: [edge('.chat-thread')] };
      document.querySelector('.chat-header [aria-label="${name}"]').click();
      do {
        await new Promise(requestAnimationFrame);
        film.titles.push(edge('.breadcrumb__current'));
        film.texts.push(edge('.chat-thread'));
      } while (!document.querySelector('.chat-page__row${end}:not([data-side-panel-motion])'));
      return film;
    })()`);
    // A set of size 1 means that the title had the same position in all frames.
    expect(new Set(titles).size).toBe(1);
    const ends = [texts[0] ?? 0, texts.at(-1) ?? 0];
    // The chat's text has to move, or the limits below would hold without testing anything.
    expect(ends[0]).not.toBe(ends[1]);
    // The text must stay between its two ends, with one pixel allowed for rounding. If it moves
    // from 400 to 300, for example, 299 to 401 is accepted, and an overshoot to 290 fails.
    expect(Math.min(...texts)).toBeGreaterThanOrEqual(Math.min(...ends) - 1);
    expect(Math.max(...texts)).toBeLessThanOrEqual(Math.max(...ends) + 1);
  }
});

it('the side panel can be closed while it is still opening, and opened while it is still closing', async () => {
  await page.emulateMedia({ reducedMotion: 'no-preference' });
  await page.getByRole('button', { name: 'Open side panel' }).waitFor();
  // Stops the animations halfway, so that the result doesn't depend on how fast the machine is.
  // `press` reads the positions directly after the click, before the panel has had a frame in
  // which to move on.
  const places = await page.evaluate<number[][]>(`(async () => {
    const edges = () =>
      ['.right-rail__slot', '.chat-thread'].map((place) =>
        Math.round(document.querySelector(place).getBoundingClientRect().left));
    const press = async (name) => {
      document.querySelector('.chat-header [aria-label="' + name + ' side panel"]').click();
      await null;
      return edges();
    };
    const passHalf = () => {
      for (const motion of document.querySelector('.chat-page__row').getAnimations({ subtree: true })) {
        motion.pause();
        motion.currentTime = motion.effect.getComputedTiming().duration / 2;
      }
      return edges();
    };
    await press('Open');
    const opening = [passHalf(), await press('Hide')];
    const closing = [passHalf(), await press('Open')];
    return [...opening, ...closing];
  })()`);
  // `opened` and `closed` are the positions halfway through each movement, and `turned` and `back`
  // those directly after the button was pressed at that moment. Equal pairs mean that the panel
  // turns round where it is, without jumping to an end first.
  const [opened, turned, closed, back] = places;
  expect(turned).toEqual(opened);
  expect(back).toEqual(closed);
  // The two halfway points must differ, or the comparisons above could succeed with a panel that
  // never moves.
  expect(closed).not.toEqual(opened);
});
