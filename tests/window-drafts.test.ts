/*
 * Checks that typed text ends up in the message field of the right chat when the page reloads,
 * switches chats, draws late or inserts a suggested prompt. All tests share one window, one
 * runtime and the two chats from `beforeAll`, so they run on what earlier tests left behind. Tests
 * that need a clean message field or a title of their own therefore create further chats. `shows`
 * polls the field until its text matches exactly.
 */
import { afterAll, beforeAll, expect, it } from 'vitest';
import { eventually } from './eventually';
import { holdDrawing } from './hold-drawing';
import { prepareWindowPage, type WindowPage } from './window-page';

const DESK = 'desk-runtime';
const DRAFT = 'Half a thought, and';

let window: WindowPage;
let runtime: Awaited<ReturnType<WindowPage['linkRuntime']>>;
let chats: string[];

const field = () => window.page.getByRole('textbox', { name: 'Message' });
const shows = (text: string) =>
  eventually(async () => expect(await field().textContent()).toBe(text));

beforeAll(async () => {
  window = await prepareWindowPage();
  chats = [await window.createProjectChat(DESK), await window.createProjectChat(DESK)];
  runtime = await window.linkRuntime(DESK);
  await window.open(`/chat/${chats[0]}`);
});
afterAll(async () => {
  runtime.close();
  await window.close();
});

it('a draft keeps its last word if the page is reloaded or another chat is opened immediately after typing', async () => {
  const { page } = window;
  await page.locator('.prompt-markdown-editor').waitFor();
  await field().click();
  await page.keyboard.type(DRAFT);
  // Reloads without any wait after the last key, because a draft that is saved with a delay would
  // lose its end here.
  await page.reload();
  await shows(DRAFT);

  // Puts the caret at the end, so that ` more` is appended to the restored draft.
  await field().press('Control+End');
  await page.keyboard.type(' more');
  // Changes the address and announces it as the browser's history would. This switches the chat
  // without loading the page anew, again directly after the last key.
  await page.evaluate(`
    history.pushState(null, '', '/chat/${chats[1]}');
    dispatchEvent(new PopStateEvent('popstate'));
  `);
  await shows('');
  await page.goBack();
  await shows(`${DRAFT} more`);
});

// Each row has the name of the chat, its draft before the switch, and the text that it must hold
// in the end.
it.each([
  ['a new chat', '', 'For the new chat'],
  ['another chat', 'Begun. ', 'Begun. For the new chat'],
])(
  'text that is typed after opening %s goes into that chat, even if it is still being rendered',
  async (name, draft, kept) => {
    const { page } = window;
    // Uses new chats, because their message fields are empty. `fill` can't reliably replace an existing draft, because
    // the page may move the caret while the old text is selected.
    const other = await window.createProjectChat(DESK);
    const former = await window.createProjectChat(DESK);
    if (draft) await window.call('PATCH', `/chat/conversations/${other}`, { title: name });
    // `former` comes last, so that its editor is on display when drawing is held.
    for (const [chat, text] of Object.entries({ [other]: draft, [former]: 'Former' })) {
      await window.open(`/chat/${chat}`);
      await page.locator('.prompt-markdown-editor').waitFor();
      await field().fill(text);
    }
    const continueDrawing = await holdDrawing(page);
    const sidebar = page.getByRole('complementary').first();
    if (draft) await sidebar.getByText(name).click();
    else await page.getByRole('button', { name: 'New chat inside this project' }).click();
    // The address already belongs to the other chat here, while the editor on display still holds
    // `Former`. The keys below are typed in this gap.
    await page.waitForURL((url) => !url.pathname.includes(former));
    const left = page.locator('.prompt-markdown-editor');
    expect(await left.textContent()).toBe('Former');
    // `force` skips Playwright's checks of whether the element is ready for a click, such as
    // waiting until it stops moving.
    await left.click({ force: true });
    await page.keyboard.type('For the new');
    // Enter falls into the gap too. It must not send the draft of the former chat, which
    // `heldPrompts` confirms at the end.
    await page.keyboard.press('Enter');
    expect(await left.textContent()).toBe('Former');

    await continueDrawing();
    // Only the part typed during the gap is expected so far, for example `Begun. For the new`. The
    // rest follows after drawing has resumed, which shows that the caret is still at the right
    // place.
    await shows(kept.replace(' chat', ''));
    await page.keyboard.type(' chat');
    await shows(kept);
    await page.goBack();
    await shows('Former');
    expect(await window.heldPrompts(former)).toEqual([]);
  },
);

it('selecting a suggested prompt keeps the text that the user has already typed', async () => {
  const { page } = window;
  await page.getByRole('button', { name: 'New chat inside this project' }).click();
  await page.getByRole('button', { name: 'Give me a tour' }).waitFor();
  await field().fill('');
  await field().click();
  await page.keyboard.type('A long text');
  const holds = (start: string) =>
    eventually(async () => {
      const text = (await field().textContent()) ?? '';
      // The text must begin with the suggested prompt and contain the typed words exactly once,
      // since one occurrence splits it into two parts.
      expect([text.slice(0, start.length), text.split('A long text').length]).toEqual([start, 2]);
    });
  await page.getByRole('button', { name: 'Give me a tour' }).click();
  await holds('Give me a tour');
  await page.getByRole('button', { name: 'Explain how this project' }).click();
  await holds('Explain the architecture');
});

it.each(['list', 'search'])(
  'text that is typed immediately after opening a chat from the %s appears in its message field',
  async (place) => {
    const { page } = window;
    const sought = await window.createProjectChat(DESK);
    const title = `From the ${place}`;
    await window.call('PATCH', `/chat/conversations/${sought}`, { title });
    await window.open(`/chat/${chats[0]}`);
    const row = page.getByRole('complementary').first().getByText(title);
    await row.waitFor();
    if (place === 'list') await row.click();
    else {
      // Moves the focus out of the message field, so that the search is opened from elsewhere.
      await page.getByRole('button', { name: 'New project' }).focus();
      await page.keyboard.press('Control+g');
      await page.keyboard.type(title);
      // Enter opens the found chat, so the one matching title has to be listed first.
      await page.getByRole('dialog').getByText('Titles (1)').waitFor();
      await page.keyboard.press('Enter');
    }
    // Types before waiting for the new address, because the first letters are the ones that could
    // get lost or land in the previous chat.
    await page.keyboard.type('At once');
    await page.waitForURL((url) => url.pathname.includes(sought));
    await shows('At once');
  },
);
