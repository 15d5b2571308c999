/*
 * Drives `ChromiumContents` through a fake debugging session to check when an error page leads to
 * a `load-failed` event. The session stores the listeners that `watch` registers, so `say` can
 * trigger browser events synchronously, and it holds back the reply to `Runtime.evaluate` until
 * `answer` is called. In between, a test can let a second navigation happen. `told` records the
 * resulting URLs and error descriptions in order.
 */
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping';
import { expect, it } from 'vitest';
import type { ProtocolSession } from '../../../base/node/browser-session';
import type { ContentsEvents } from '../contents';
import type { ShellImageDecoder } from '../images';
import { ChromiumContents } from './contents';

type Events = ProtocolMapping.Events;

/** A page whose browser events are triggered by the test. */
class TestContents extends ChromiumContents<ContentsEvents> {
  readonly told: string[] = [];
  answer: (text: string) => void = () => {};
  private readonly followers = new Map<string, (params: unknown) => void>();
  private readonly session = {
    targetId: 'main',
    on: (name: string, listener: (params: unknown) => void) => {
      this.followers.set(name, listener);
      return () => {};
    },
    // Commands other than `Runtime.evaluate` stay pending, which is enough because `watch` doesn't
    // wait for their replies.
    send: (method: string) =>
      new Promise((resolve) => {
        if (method === 'Runtime.evaluate') this.answer = (value) => resolve({ result: { value } });
      }),
  } as unknown as ProtocolSession;

  constructor() {
    super({} as ShellImageDecoder);
    this.watch(this.session);
    this.on('navigated', ({ url }) => this.told.push(url));
    this.on('load-failed', ({ description }) => this.told.push(description));
  }

  protected attached = async () => this.session;
  isAlive = () => true;

  say<Name extends keyof Events>(name: Name, params: unknown = {}): void {
    this.followers.get(name)?.(params);
  }

  show(loaderId: string, unreachableUrl?: string): void {
    const url = unreachableUrl ? 'chrome-error://chromewebdata/' : 'http://localhost/';
    this.say('Page.frameNavigated', { frame: { id: 'main', loaderId, url, unreachableUrl } });
  }
}

it.each([
  ['the retry fails', false, ['ERR_CONNECTION_REFUSED']],
  ['the retry succeeds', true, ['http://localhost/']],
])(
  'a page load error is reported only if the browser’s automatic retry fails too (%s)',
  async (_, succeeds, told) => {
    const contents = new TestContents();
    contents.show('first', 'http://localhost/');
    contents.say('Page.loadEventFired');
    // The error page's code is already being read here. The new `loaderId` changes the current
    // document, so `reportErrorPage` drops the answer about the old one.
    if (succeeds) contents.show('second');
    contents.answer(succeeds ? '' : 'ERR_CONNECTION_REFUSED');
    // Pending promise callbacks run before `setImmediate`, so the error has been reported or
    // dropped by now.
    await new Promise(setImmediate);
    expect(contents.told).toEqual(told);
  },
);
