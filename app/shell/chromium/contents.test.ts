import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping';
import { expect, it } from 'vitest';
import type { ProtocolSession } from '../../../base/node/browser-session';
import type { ContentsEvents } from '../contents';
import type { ShellImages } from '../images';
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
    send: (method: string) =>
      new Promise((resolve) => {
        if (method === 'Runtime.evaluate') this.answer = (value) => resolve({ result: { value } });
      }),
  } as unknown as ProtocolSession;

  constructor() {
    super({} as ShellImages);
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
  ['the second attempt fails too', false, ['ERR_CONNECTION_REFUSED']],
  ['the second attempt succeeds', true, ['http://localhost/']],
])(
  'if the browser tries twice to load a page, an error is reported only if both attempts fail: %s',
  async (_, succeeds, told) => {
    const contents = new TestContents();
    contents.show('first', 'http://localhost/');
    contents.say('Page.loadEventFired');
    if (succeeds) contents.show('second');
    contents.answer(succeeds ? '' : 'ERR_CONNECTION_REFUSED');
    await new Promise(setImmediate);
    expect(contents.told).toEqual(told);
  },
);
