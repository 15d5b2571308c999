/*
 * Checks two races in `ChromiumGuest` against hand-made page and browser objects, so no real
 * browser runs. The first test closes the guest while `open` is still waiting, and the second
 * loads an address into a page that leaves the response check unanswered. Both rely on the guest
 * starting to open in its constructor.
 */
import { EventEmitter } from 'node:events';
import { expect, it, vi } from 'vitest';
import { createFakeDesktopShell } from '../../fake';
import { ChromiumGuest, type GuestOptions } from './guest';

it("closing an embedded web page while the page is still opening also closes the page's Chromium tab", async () => {
  const { theme } = createFakeDesktopShell();
  // Holds one symbol per active subscription, so a size of 0 at the end proves that no page or
  // connection listener is left behind.
  const listeners = new Set<symbol>();
  const on = () => {
    const listener = Symbol();
    listeners.add(listener);
    return () => listeners.delete(listener);
  };
  const page = { on, send: async () => ({}), connection: { onClose: on } };
  const browser = { openPage: async () => page, closePage: vi.fn(), ended: async () => 0 };
  const guest = new ChromiumGuest({
    theme,
    session: {},
    browsers: { acquire: async () => ({ browser, release: vi.fn() }) },
    scripts: Promise.resolve([]),
  } as unknown as GuestOptions);
  // Runs before `acquire` has resolved, so `close` has neither a page nor a lease to clean up.
  // `open` must notice the closing itself once `openPage` returns.
  guest.close();
  await expect(guest.attached()).rejects.toThrow('closed before it had opened');
  expect(browser.closePage).toHaveBeenCalledWith(page);
  expect(listeners.size).toBe(0);
  expect(theme.hasListeners('changed')).toBe(false);
});

it("if an embedded web page doesn't respond, another address is loaded only after the page's process has ended", async () => {
  const { theme } = createFakeDesktopShell();
  const events = new EventEmitter();
  const asked: string[] = [];
  let answer = () => {};
  const page = {
    targetId: 'main',
    connection: { onClose: () => () => {} },
    on: (name: string, listener: () => void) => {
      events.on(name, listener);
      return () => events.off(name, listener);
    },
    send: (method: string, { expression }: { expression?: string } = {}) => {
      asked.push(method);
      // Answers the earlier check late, when the crash is requested. This answer must not count as
      // the end of the process.
      if (method === 'Page.crash') answer();
      if (expression !== '0' && method !== 'Page.crash') return Promise.resolve({});
      // For `'0'`, the promise waits for `answer`. For `Page.crash` it never settles, so only the
      // `Inspector.targetCrashed` event can let the load continue.
      return new Promise<void>((resolve) => {
        if (expression) answer = resolve;
      });
    },
  };
  const guest = new ChromiumGuest({
    theme,
    session: { toBrowserAddress: (url: string) => url },
    browsers: {
      acquire: async () => ({ browser: { openPage: async () => page, ended: async () => 0 } }),
    },
    scripts: Promise.resolve([]),
  } as unknown as GuestOptions);
  const gone = vi.fn();
  guest.on('process-gone', gone);
  void guest.load('http://localhost/');
  await vi.waitFor(() => expect(asked).toContain('Page.crash'));
  // Lets pending promise callbacks run first, so that a navigation sent too early would be caught
  // below.
  await new Promise(setImmediate);
  expect(asked).not.toContain('Page.navigate');
  events.emit('Inspector.targetCrashed');
  await vi.waitFor(() => expect(asked).toContain('Page.navigate'));
  // The guest ended this process itself to make room for the new page, so it must not report a
  // crash.
  expect(gone).not.toHaveBeenCalled();
});
