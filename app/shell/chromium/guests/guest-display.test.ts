/*
 * Checks that closing the stream leaves no subscription and no running screencast, whether it
 * closes before or after the display has begun. The fakes for the page, the guest and its display
 * events share one subscription set and one command list.
 */
import { expect, it } from 'vitest';
import type { PageStream } from '../guest-service';
import type { ChromiumGuest } from './guest';
import { GuestDisplay } from './guest-display';

it.each([
  ['while the page is still opening', true],
  ['after the page has opened', false],
])(
  'the screencast that displays a web page in the window stops when the page is removed (%s)',
  async (_when, isEarly) => {
    const commands: string[] = [];
    const subscriptions = new Set<symbol>();
    const on = (name: string) => {
      const subscription = Symbol(name);
      subscriptions.add(subscription);
      return () => subscriptions.delete(subscription);
    };
    const page = { on, send: async (name: string) => commands.push(name) };
    const guest = { id: 1, on, isShown: true, displayEvents: { on }, attached: async () => page };
    const closing: (() => void)[] = [];
    const stream = { send() {}, onClose: (listener: () => void) => closing.push(listener) };
    const close = () => {
      // Emptying the list while reading it makes each listener run at most once.
      for (const listener of closing.splice(0)) listener();
    };

    const display = new GuestDisplay(
      stream as unknown as PageStream,
      guest as unknown as ChromiumGuest,
    );
    const beginning = display.begin();
    // The display is still waiting for the page here, so it sees the closed stream when it
    // resumes.
    if (isEarly) close();
    await beginning;
    if (!isEarly) close();
    expect([...subscriptions]).toEqual([]);
    // An early close means that no screencast starts, so there is none to stop.
    expect(commands).toEqual(isEarly ? [] : ['Page.startScreencast', 'Page.stopScreencast']);
  },
);
