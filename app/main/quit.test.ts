import { describe, expect, it, vi } from 'vitest';
import { setupAsyncQuitGate } from './quit-gate';
import { closeServices, QUIT_ORDER, SERVICES } from './services';
import type { Service } from './services/service';

/** The application's side of a quit: `quit()` raises the request again, and passes when not held. */
function createApplication() {
  const listeners: ((request: { preventDefault(): void }) => void)[] = [];
  const application = {
    passed: 0,
    on: ((_name: string, listener: (typeof listeners)[number]) => {
      listeners.push(listener);
      return () => {};
    }) as never,
    quit() {
      let held = false;
      for (const listener of listeners) listener({ preventDefault: () => (held = true) });
      if (!held) application.passed++;
    },
  };
  return application;
}

const settled = () => new Promise((resolve) => setTimeout(resolve, 0));

describe('the quit gate', () => {
  it('asks once, cleans up once, then lets the application go', async () => {
    const application = createApplication();
    const order: string[] = [];
    const isQuitting = setupAsyncQuitGate({
      application,
      confirm: async () => {
        order.push('confirm');
        return true;
      },
      quiesce: () => {
        order.push('quiesce');
        // The last window's end asks to quit as well.
        application.quit();
      },
      cleanUp: async () => {
        order.push('clean up');
      },
    });
    application.quit();
    application.quit();
    expect(isQuitting()).toBe(true);
    await settled();
    expect(order).toEqual(['confirm', 'quiesce', 'clean up']);
    expect(application.passed).toBe(1);
  });

  it('stays open after "Cancel" or a broken question, and asks again', async () => {
    const application = createApplication();
    const log = { error: vi.fn() };
    const cleanUp = vi.fn(async () => {});
    const answers = [() => false, () => Promise.reject(new Error('no window')), () => true];
    const isQuitting = setupAsyncQuitGate({
      application,
      log,
      cleanUp,
      confirm: () => answers.shift()?.() ?? true,
    });
    for (const expected of [0, 0]) {
      application.quit();
      await settled();
      expect(isQuitting()).toBe(false);
      expect(application.passed).toBe(expected);
    }
    expect(log.error.mock.calls[0]?.[0]).toBe('[main] Quit confirmation failed');
    application.quit();
    await settled();
    expect(cleanUp).toHaveBeenCalledOnce();
    expect(application.passed).toBe(1);
  });
});

describe('a service that cannot end', () => {
  it.each([
    ['fails', () => Promise.reject(new Error('disk full')), 'disk full'],
    ['hangs', () => new Promise<void>(() => {}), 'It did not end within 5 ms.'],
  ])('that %s is named, the rest ends, and the application goes', async (_, close, reason) => {
    const application = createApplication();
    const log = { error: vi.fn() };
    const ended = vi.fn();
    const service = (close: (value: string) => void | Promise<void>) => ({
      create: () => '',
      close,
    });
    const services = { broken: service(close), last: service(ended) };
    setupAsyncQuitGate({
      application,
      log,
      cleanUp: () =>
        closeServices(services, { broken: '', last: 'value' }, ['broken', 'last'], {
          serviceMs: 5,
          allMs: 1000,
        }),
    });
    application.quit();
    await vi.waitFor(() => expect(application.passed).toBe(1));
    expect(ended).toHaveBeenCalledExactlyOnceWith('value');
    const [text, error] = log.error.mock.calls[0] ?? [];
    expect(text).toBe('[main] Cleanup failed while quitting');
    expect(error).toMatchObject({
      message: 'Closing "broken" failed.',
      cause: { message: reason },
    });
  });
});

it('closes every service that can be closed', () => {
  const closable = Object.entries<Service<unknown, never>>(SERVICES)
    .filter(([, service]) => service.close)
    .map(([name]) => name);
  expect([...QUIT_ORDER].sort()).toEqual(closable.sort());
});
