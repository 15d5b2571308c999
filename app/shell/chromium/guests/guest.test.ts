import { expect, it, vi } from 'vitest';
import { createMemoryShell } from '../../memory';
import { ChromiumGuest, type GuestOptions } from './guest';

it('leaves nothing behind when it is closed while its page opens', async () => {
  const { theme } = createMemoryShell();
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
  guest.close();
  await expect(guest.attached()).rejects.toThrow('removed before it opened');
  expect(browser.closePage).toHaveBeenCalledWith(page);
  expect(listeners.size).toBe(0);
  expect(theme.hasListeners('changed')).toBe(false);
});
