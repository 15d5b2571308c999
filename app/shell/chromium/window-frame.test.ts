/*
 * Drives `WindowFrame` with a fake connection, whose `bounds` object stands for the whole window,
 * while calls of `follow` play the page that reports its own size. The difference between the two
 * is the frame, which the class must work out and add to the sizes it sends. Tests change `bounds`
 * directly to act as the user, and decide with `letBrowserAnswer` when opening may continue.
 */
import type { Protocol } from 'devtools-protocol';
import { expect, it, onTestFinished, vi } from 'vitest';
import type { ProtocolConnection } from '../../../base/node/browser-protocol';
import type { WindowPosition } from '../window';
import { WindowFrame } from './window-frame';

const screen = { x: 0, y: 0, width: 1600, height: 900 };

function openWindow(
  width: number,
  height: number,
  minimumWidth = 0,
  minimumHeight = 0,
  place?: WindowPosition,
) {
  const bounds: Protocol.Browser.Bounds = { left: 0, top: 0, width, height };
  let answer = () => {};
  const answered = new Promise<void>((resolve) => {
    answer = resolve;
  });
  const connection = {
    send: async (method: string, params: { bounds: typeof bounds }) => {
      // Holds back the window's id, so that a test can report page sizes before the window is
      // known.
      if (method === 'Browser.getWindowForTarget') await answered;
      // No `await` comes before this for a resize request, so `bounds` has changed as soon as the
      // request is sent.
      if (method === 'Browser.setWindowBounds') Object.assign(bounds, params.bounds);
      return { windowId: 1, bounds: { ...bounds } };
    },
  } as unknown as ProtocolConnection;
  const least = { minimumWidth, minimumHeight };
  const frame = new WindowFrame({ title: 'Vostrel', width, height, place, ...least }, () => {});
  // Not awaited, because `open` waits for the id until `letBrowserAnswer` is called.
  const opened = frame.open(connection, 'page', undefined);
  const letBrowserAnswer = () => {
    answer();
    return opened;
  };
  return { bounds, frame, letBrowserAnswer };
}

it('a new window gets the requested size even if its page reports a different size first', async () => {
  const { bounds, frame, letBrowserAnswer } = openWindow(1000, 700);
  // The window is 700 pixels high and its page 613, so the calculated height of the frame must be 87.
  await frame.follow({ width: 1000, height: 613, screen });
  // The early report is applied now: 700 - 613 gives a frame of 87, and the requested page height
  // of 700 needs a window of 787.
  await letBrowserAnswer();
  expect(bounds.height).toBe(787);

  // Simulates that the user resizes the window. The window must keep the new size.
  Object.assign(bounds, { width: 900 });
  await frame.follow({ width: 900, height: 700, screen });
  expect([bounds.width, frame.bounds().width]).toEqual([900, 900]);
});

it('a window isn’t resized again until its page has adapted to the previous resize', async () => {
  const { bounds, frame, letBrowserAnswer } = openWindow(440, 160);
  await letBrowserAnswer();
  // A page wider than its window would mean a frame width of 440 - 1000 = -560. The report is
  // therefore outdated, and the requested size is kept for the next one.
  await frame.follow({ width: 1000, height: 613, screen });
  expect(bounds).toMatchObject({ width: 440, height: 160 });
  // Now the frame is 160 - 73 = 87 high, so the window grows to 160 + 87 = 247.
  await frame.follow({ width: 440, height: 73, screen });
  expect(bounds).toMatchObject({ width: 440, height: 247 });
});

it('a window that the user makes too small is enlarged to exactly its minimum size', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { bounds, frame, letBrowserAnswer } = openWindow(1000, 700, 800, 600);
  await letBrowserAnswer();
  await frame.follow({ width: 1000, height: 663, screen });
  await frame.follow({ width: 1000, height: 700, screen });
  Object.assign(bounds, { width: 700 });
  await frame.follow({ width: 700, height: 700, screen });
  // The correction waits in a timer, in case the user is still dragging the edge.
  vi.runAllTimers();
  expect(bounds.width).toBe(800);
  // The page repeats its old width although the window is already 800 wide. If this report
  // counted, the frame would seem 100 wide and later sizes would be wrong.
  await frame.follow({ width: 700, height: 700, screen });
  vi.runAllTimers();
  await frame.follow({ width: 800, height: 700, screen });
  vi.runAllTimers();
  expect(bounds).toMatchObject({ width: 800, height: 737 });
  expect(frame.bounds()).toMatchObject({ width: 800, height: 700 });
});

it('a new window is no larger than the screen', async () => {
  const { bounds, frame, letBrowserAnswer } = openWindow(1200, 800);
  await letBrowserAnswer();
  const laptop = { x: 0, y: 24, width: 1280, height: 696 };
  await frame.follow({ width: 1200, height: 763, screen: laptop });
  // With its frame of 37, the window would be 837 high. It is limited to the 696 that the screen
  // offers, and starts at the screen's top of 24.
  expect(bounds).toEqual({ left: 0, top: 24, width: 1200, height: 696 });
});

it('a window is smaller than its minimum size if the screen has no room for that', async () => {
  const { bounds, frame, letBrowserAnswer } = openWindow(1200, 800, 1200, 640);
  await letBrowserAnswer();
  const enlarged = { x: 0, y: 0, width: 960, height: 540 };
  await frame.follow({ width: 1200, height: 763, screen: enlarged });
  expect(bounds).toEqual({ left: 0, top: 0, width: 960, height: 540 });
  await frame.follow({ width: 960, height: 503, screen: enlarged });
  frame.setBounds({ x: 0, y: 0, width: 900, height: 400 });
  // The least page height is 540 - 32 for a title bar - 37 for the frame = 471, which is below the
  // minimum of 640. Adding the frame gives 508.
  expect(bounds).toMatchObject({ width: 960, height: 508 });
});

it('a window that is higher than the screen shrinks without moving up, so that its title bar stays visible', async () => {
  const place = { x: 0, y: 20 };
  const { bounds, frame, letBrowserAnswer } = openWindow(1200, 800, 1200, 640, place);
  await letBrowserAnswer();
  const enlarged = { x: 0, y: 0, width: 960, height: 540 };
  await frame.follow({ width: 1200, height: 800, screen: enlarged });
  // The saved top of 20 is kept, which leaves 540 - 20 = 520 for the height.
  expect(bounds).toEqual({ left: 0, top: 20, width: 960, height: 520 });
});

it('a window that was maximized when the application quit opens maximized, and can be restored to its normal size', async () => {
  const place = { x: 20, y: 40, isMaximized: true };
  const { bounds, frame, letBrowserAnswer } = openWindow(1000, 700, 0, 0, place);
  await letBrowserAnswer();
  // Maximizing waits for the first page report, because the normal size can't be corrected before
  // the frame is known.
  expect(bounds.windowState).toBeUndefined();
  await frame.follow({ width: 1000, height: 613, screen });
  expect(bounds).toEqual({ left: 20, top: 40, width: 1000, height: 787, windowState: 'maximized' });
  expect(frame.isMaximized()).toBe(true);
});
