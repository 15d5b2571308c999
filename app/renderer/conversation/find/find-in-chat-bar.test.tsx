/*
 * Drives the find bar as a user would, with typed keys and clicks, and reads the result from its
 * status text, the focused element and the reveals that a fake viewport records. Before each test
 * the page gets three paragraphs and an open bar. Tests that need other props or rows call
 * `cleanup` first and render their own bar, because two bars would make the lookup by label
 * ambiguous. Searching and focusing happen with a delay, so most checks wait for their result.
 */
import { cleanup, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { FindInChatBar } from './find-in-chat-bar';
import type { FindableRows } from './find-viewport';

const onClose = vi.fn();
const revealed: string[] = [];
const viewport = {
  revealRange: (range: Range) => {
    revealed.push(`${range.startContainer.parentElement?.id}`);
  },
};
const count = () => screen.getByRole('status').textContent;

/**
 * Waits until the search field has the focus, and returns it. Text that is typed before that would be selected and
 * overwritten.
 */
async function findFocusedInput(): Promise<HTMLElement> {
  const input = screen.getByLabelText('Find in chat', { selector: 'input' });
  await vi.waitFor(() => expect(document.activeElement).toBe(input));
  return input;
}

beforeEach(() => {
  // The word occurs once in each paragraph, so a full search counts 3, and the ID of a paragraph
  // tells which match was revealed.
  document.body.innerHTML =
    '<div class="chat-thread-scroll"><p id="a">a word</p><p id="b">word</p><p id="c">word</p></div>';
  revealed.length = 0;
  render(<FindInChatBar isOpen onClose={onClose} viewport={viewport} />);
});
afterEach(cleanup);

it('the find bar goes to the next or previous match with keys and buttons', async () => {
  const user = userEvent.setup();
  const input = await findFocusedInput();
  await user.keyboard('word{Enter}{Enter}');
  expect(count()).toBe('3 / 3');
  await user.keyboard('{ArrowDown}');
  expect(count()).toBe('1 / 3');
  await user.click(screen.getByRole('button', { name: 'Previous match' }));
  expect(document.activeElement).toBe(input);
  // Only the last four reveals count, whatever was revealed during typing. The two Enter presses
  // go to b and c, ArrowDown wraps from 3 to 1 (a), and the button wraps back from 1 to 3 (c).
  expect(revealed.slice(-4)).toEqual(['b', 'c', 'a', 'c']);
  await user.keyboard('{Escape}');
  expect(onClose).toHaveBeenCalledOnce();
});

it('the find bar searches after a pause in typing, and says when there are no matches', async () => {
  const user = userEvent.setup();
  const input = await findFocusedInput();
  await user.type(input, 'word');
  await vi.waitFor(() => expect(count()).toBe('1 / 3'));
  await user.type(input, 's');
  await vi.waitFor(() => expect(count()).toBe('No matches'));
  expect(screen.getByRole('button', { name: 'Next match' })).toHaveProperty('disabled', true);
  await user.clear(input);
  await vi.waitFor(() => expect(count()).toBe(''));
});

it('the text field of the open find bar gets the focus again on request, with its text selected', async () => {
  cleanup();
  const message = document.body.appendChild(document.createElement('textarea'));
  const bar = (focusRequestKey: number) => (
    <FindInChatBar isOpen {...{ focusRequestKey, onClose, viewport }} />
  );
  const { rerender } = render(bar(1));
  const input = await findFocusedInput();
  await userEvent.type(input, 'word');
  message.focus();
  // Only the changed key makes the bar take the focus back from the message field.
  rerender(bar(2));
  await findFocusedInput();
  await userEvent.keyboard('b');
  // The letter replaces the selected "word". Without the selection, the value would still contain
  // the old text.
  expect(input).toHaveProperty('value', 'b');
});

it('the find bar returns the focus to the previous element when it closes', async () => {
  cleanup();
  const before = document.body.appendChild(document.createElement('textarea'));
  // Must happen before the bar is rendered, because the bar remembers the focused element when it
  // mounts.
  before.focus();
  const bar = render(<FindInChatBar isOpen onClose={onClose} viewport={viewport} />);
  await vi.waitFor(() => expect(document.activeElement?.tagName).toBe('INPUT'));
  bar.rerender(<FindInChatBar isOpen={false} onClose={onClose} viewport={viewport} />);
  expect(document.activeElement).toBe(before);
});

it.each([
  ['No matches', true],
  ['Search incomplete', false],
])(
  'the find bar says "%s" only after it has tried to load the whole chat',
  async (expected, isWhole) => {
    cleanup();
    // Replaced by the promise's `resolve` once the bar calls `loadWhole`, so the test decides when
    // loading ends and with which result.
    let end = (_isWhole: boolean) => {};
    const search = vi.fn(() => [{ key: 'a', count: 0 }]);
    const rows: FindableRows = {
      search,
      loadWhole: () => new Promise((resolve) => (end = resolve)),
      reveal: vi.fn(),
      subscribe: () => () => {},
    };
    render(<FindInChatBar isOpen onClose={onClose} viewport={{ ...viewport, rows }} />);
    await userEvent.type(await findFocusedInput(), 'zebra');
    // If the test types slowly, the search may already start with the first letters. Waits until the whole word is
    // searched for.
    await vi.waitFor(() => {
      expect(search).toHaveBeenLastCalledWith('zebra');
      expect(count()).toBe('Searching…');
    });
    end(isWhole);
    await vi.waitFor(() => expect(count()).toBe(expected));
  },
);

/**
 * Renders a bar whose viewport also has rows. `drawn` calls the listener that the bar subscribed
 * last, as if rows had just been drawn, and does nothing before there is one.
 */
function renderWithRows(found: Pick<FindableRows, 'search' | 'loadWhole'>) {
  let listener = () => {};
  const reveal = vi.fn();
  const rows: FindableRows = {
    ...found,
    reveal,
    subscribe(drawn) {
      listener = drawn;
      return () => {};
    },
  };
  render(<FindInChatBar isOpen onClose={onClose} viewport={{ ...viewport, rows }} />);
  return { reveal, drawn: () => listener() };
}

it('the find bar scrolls to the first match as soon as its turn is loaded', async () => {
  cleanup();
  let place = 0;
  const { reveal, drawn } = renderWithRows({
    search: () => [{ key: 'old', count: place }],
    // Never resolves, so the match must be shown while the rest of the chat is still loading.
    loadWhole: () => new Promise(() => {}),
  });
  await userEvent.type(await findFocusedInput(), 'zebra');
  await vi.waitFor(() => expect(count()).toBe('Searching…'));
  // The next search finds one match in the row, as if its turn had just been loaded.
  place = 1;
  await vi.waitFor(() => {
    drawn();
    expect(reveal).toHaveBeenCalledWith('old');
  });
  expect(count()).toBe('1 / 1');
});

it('the find bar counts the matches in a long answer that is still being rendered, and then scrolls to them', async () => {
  cleanup();
  const element = document.createElement('article');
  element.innerHTML = '<div data-drawing="true"><p>a word</p></div>';
  const { reveal, drawn } = renderWithRows({
    search: () => [{ key: 'long', count: 1, element }],
    loadWhole: async () => true,
  });
  await userEvent.type(await findFocusedInput(), 'zebra');
  await vi.waitFor(() => expect(reveal).toHaveBeenCalledWith('long'));
  // The element doesn't contain "zebra" yet, so this number can only come from the row's own
  // count.
  expect(count()).toBe('1 / 1');
  element.innerHTML = '<div><p>a word</p><p id="last">zebra</p></div>';
  await vi.waitFor(() => {
    drawn();
    // The exact list also proves that no range was revealed while the answer was still being
    // drawn.
    expect(revealed).toEqual(['last']);
  });
});
