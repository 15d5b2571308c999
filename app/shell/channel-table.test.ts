/*
 * Checks the rules by which a handler is chosen or a page refused, through the fake shell instead
 * of a browser. Handlers are registered on `shell.channels`, then called as the window (`call`,
 * `tell`) or as an embedded guest (`callFrom`, `tellFrom`). The table at the end covers URL
 * patterns separately.
 */
import { afterEach, describe, expect, it, vi } from 'vitest';
import { createMessageChannel, createRequestChannel } from '../shared/channels/channel';
import { matchesUrlPattern } from './address-pattern';
import { createFakeDesktopShell } from './fake';

const add = createRequestChannel<[left: number, right: number], number>('test:add', 2);
const guestOnly = createRequestChannel<[], string>('test:guest-only', 0, 'guest');
const note = createMessageChannel<[text: string]>('test:note');

// Puts the real `console.warn` back, so that the count of 2 in the second test doesn't include
// earlier warnings.
afterEach(() => vi.restoreAllMocks());

describe('IPC channels', () => {
  it('call the handler that was registered last', async () => {
    const shell = createFakeDesktopShell();
    const removeFirst = shell.channels.handle(add, (_sender, left, right) => left + right);
    expect(await shell.call(add, 1, 2)).toBe(3);
    const removeSecond = shell.channels.handle(add, () => {
      throw new Error('no sums today');
    });
    // The first handler has already been replaced, so removing it must leave the second one in
    // place.
    removeFirst();
    await expect(shell.call(add, 1, 2)).rejects.toThrow('no sums today');
    removeSecond();
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    await expect(shell.call(add, 1, 2)).rejects.toThrow("No handler registered for 'test:add'");
  });

  it('reject requests and messages from pages that may not use them', async () => {
    const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
    const shell = createFakeDesktopShell();
    shell.channels.handle(guestOnly, ({ contents }) => contents.kind);
    const window = shell.windows.create({ title: '', width: 1, height: 1 });
    const guest = window.contents.attachGuest({ partition: 'one' });
    if (!guest) throw new Error('The guest was refused.');
    expect(await shell.callFrom(guest, guestOnly)).toBe('guest');
    // The handler exists, but the window gets the same error as for a channel without one.
    await expect(shell.call(guestOnly)).rejects.toThrow('No handler registered');

    const heard = vi.fn();
    shell.channels.listen(note, (_sender, text) => heard(text));
    shell.tellFrom(guest, note, 'from outside');
    shell.tellFrom(guest, note, 'again');
    shell.tell(note, 'from the window');
    expect(heard.mock.calls).toEqual([['from the window']]);
    // The refused request causes one warning. The guest's two messages cause one together, because
    // their warnings have the same text.
    expect(warn).toHaveBeenCalledTimes(2);
  });
});

// `*` can stand for a host with its port, but the slash before it ends the host name, so
// `api.example.com.evil.test` doesn't match. Without `*`, a longer path is refused.
it.each([
  ['https://api.example.com/*', 'https://api.example.com/v1?q=1', true],
  ['https://api.example.com/*', 'https://api.example.com.evil.test/', false],
  ['http://*/qa-api/*', 'http://127.0.0.1:5174/qa-api/projects', true],
  ['http://*/qa-api/*', 'http://127.0.0.1:5174/other', false],
  ['https://example.com/', 'https://example.com/x', false],
])(
  'matchesUrlPattern with the pattern %s and the URL %s returns %s',
  (pattern, address, expected) => {
    expect(matchesUrlPattern(pattern, address)).toBe(expected);
  },
);
