import { describe, expect, it, vi } from 'vitest';
import { setupAsyncQuitGate } from './quit-gate';
import { closeApplicationServices, QUIT_ORDER, SERVICES } from './services';
import type { Service } from './services/service';

/** Simulates the application. `quit()` calls all listeners, and succeeds unless one of them prevents it. */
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

describe('setupAsyncQuitGate', () => {
  it('lets the application quit after the user has confirmed it and the clean-up is complete', async () => {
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
        // When the last window closes, the application makes a second request to quit. Simulates this second request,
        // which must be ignored.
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

  it('keeps the application open after “Cancel” or a failure, and asks again at the next attempt to quit', async () => {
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

describe('quitting the application', () => {
  it.each([
    ['fails', () => Promise.reject(new Error('disk full')), 'disk full'],
    ['hangs', () => new Promise<void>(() => {}), 'The service did not close within 5 ms.'],
  ])(
    'logs the name of a service if closing it %s, and still closes the others',
    async (_, close, reason) => {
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
          closeApplicationServices(services, { broken: '', last: 'value' }, ['broken', 'last'], {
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
    },
  );
});

it('QUIT_ORDER lists every service that has to be closed before the application quits', () => {
  const closable = Object.entries<Service<unknown, never>>(SERVICES)
    .filter(([, service]) => service.close)
    .map(([name]) => name);
  expect([...QUIT_ORDER].sort()).toEqual(closable.sort());
});
