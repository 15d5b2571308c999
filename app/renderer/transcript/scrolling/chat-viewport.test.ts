/*
 * Tests the scroll rules of `ChatViewport` without a browser. A fake list of rows records each
 * requested movement and carries it out only when a test calls `arrive`, and a queue of callbacks
 * stands for animation frames, so a test decides what happens between request and arrival. Before
 * each test, the rows, the remembered position and the viewport are created anew. Most
 * expectations follow from simple arithmetic: twenty rows of 100 pixels in a view of 500 can
 * scroll to 1500 at most.
 */
import { beforeEach, describe, expect, it } from 'vitest';
import { ChatViewport, type ScrolledRows } from './chat-viewport';
import type { ScrollAnchorSnapshot } from './scroll-anchors';

const HEIGHT = 500;
const ROW = 100;

/** Twenty rows of the same height. Scrolling only finishes when the test calls `arrive`. */
class Rows implements ScrolledRows {
  top = 0;
  count = 20;
  isHidden = false;
  isAnswering = false;
  moves: string[] = [];
  arrive = () => {};

  /**
   * Null stands for a transcript that can't be measured because it is hidden.
   */
  metrics = () =>
    this.isHidden
      ? null
      : { scrollTop: this.top, scrollHeight: this.count * ROW, clientHeight: HEIGHT };
  has = (key: string) => Number(key) < this.count;
  latestKey = () => `${this.count - 1}`;
  isGrowing = () => this.isAnswering;
  measured = () => [];
  /**
   * At a scroll position of 730, distance 0 falls into row 7, which begins at 700 and thus 30
   * pixels above the view: `{ key: '7', top: -30 }`.
   */
  rowAt = (distance: number) => {
    const row = Math.floor((this.top + distance) / ROW);
    return { key: `${row}`, top: row * ROW - this.top };
  };
  sectionAt = (distance: number) => this.rowAt(distance).key;
  scrollToRow(key: string, top: number, motion: string, onEnd: () => void) {
    this.#go(`${motion} to ${key}`, Number(key) * ROW - top, onEnd);
  }
  scrollToEnd(motion: string, onEnd: () => void) {
    this.#go(`${motion} to end`, Infinity, onEnd);
  }
  scrollBy = (distance: number) => this.#go(`by ${distance}`, this.top + distance, () => {});
  stop = () => this.moves.push('stop');

  /**
   * Only notes the movement. The position changes on arrival and is limited to the scrollable
   * range, which turns the target `Infinity` into the end. A newer movement replaces `arrive`, so
   * the older one never finishes.
   */
  #go(move: string, target: number, onEnd: () => void) {
    this.moves.push(move);
    this.arrive = () => {
      this.top = Math.max(0, Math.min(target, this.count * ROW - HEIGHT));
      onEnd();
    };
  }
}

let rows: Rows;
let viewport: ChatViewport;
let remembered: ScrollAnchorSnapshot | null;
let isMotionReduced: boolean;
let frames: (() => void)[];
const runFrame = () => {
  // `splice` empties the queue before the callbacks run. A frame requested by one of them
  // therefore waits for the next `runFrame`.
  for (const run of frames.splice(0)) run();
};
const state = () => viewport.scrollState.getSnapshot();
const isFollowing = () => viewport.following.getSnapshot();

beforeEach(() => {
  rows = new Rows();
  remembered = null;
  isMotionReduced = false;
  frames = [];
  viewport = new ChatViewport({
    memory: {
      read: () => remembered,
      store: (snapshot) => {
        remembered = snapshot;
      },
      forget: () => {
        remembered = null;
      },
    },
    requestFrame: (run) => frames.push(run),
    prefersReducedMotion: () => isMotionReduced,
  });
});

/**
 * Opens the chat, completes the first scroll and runs one frame. The returned function leaves the
 * chat again.
 */
function open() {
  const leave = viewport.attach(rows);
  rows.arrive();
  runFrame();
  return leave;
}

describe('opening a transcript', () => {
  it('scrolls to the end, and shows the chat after four frames even if rows are still changing', () => {
    viewport.attach(rows);
    // `arrive` is never called here, so the chat must become ready by counting frames alone.
    for (const isReady of [false, false, false, false, true]) {
      expect(viewport.ready.getSnapshot()).toBe(isReady);
      runFrame();
    }
    expect(rows.moves).toEqual(['auto to end']);
    expect(isFollowing()).toBe(true);
  });

  it('scrolls again if the rows are measured before the first frame is painted', () => {
    viewport.attach(rows);
    viewport.drawn();
    runFrame();
    viewport.drawn();
    expect(rows.moves).toEqual(['auto to end', 'auto to end']);
  });

  // The second case runs no frame between scrolling and leaving, so leaving itself has to store
  // the latest position.
  it.each([
    ['', runFrame],
    [' if the user scrolled right before leaving the chat', () => {}],
  ])('returns to the last reading position%s', (_when, wait) => {
    const leave = open();
    viewport.read();
    rows.top = 730;
    viewport.update();
    wait();
    leave();
    expect(remembered).toEqual({
      anchorRowKey: '7',
      anchorViewportTop: -30,
      endRowKey: null,
      rows: [],
    });

    // Resets the position, so that 730 can only come from the stored anchor: 7 × 100 + 30.
    rows.top = 0;
    open();
    expect(rows.top).toBe(730);
    expect(isFollowing()).toBe(false);
  });

  // The end is at 1500 with 20 rows and at 1700 with 22. The stored anchor is moved to row 14, at
  // 1400, so the result shows which of the two targets was chosen.
  it.each([
    ['the end if the user left it there', false, 20, 1500],
    ['the last reading position if rows were added since', false, 22, 1400],
    ['the last reading position if an answer was still growing', true, 20, 1400],
  ])(
    'after the user has left the chat and returned, scrolls to %s',
    (_where, isAnswering, count, top) => {
      rows.isAnswering = isAnswering;
      const leave = open();
      leave();
      // Changes the stored reading position to another row.
      if (remembered) remembered.anchorRowKey = '14';
      rows.count = count;
      rows.top = 0;
      open();
      expect(rows.top).toBe(top);
    },
  );

  it('scrolls to the end if the row of the last reading position was removed', () => {
    remembered = { anchorRowKey: '99', anchorViewportTop: 0, endRowKey: null, rows: [] };
    open();
    expect(rows.top).toBe(1500);
    expect(isFollowing()).toBe(true);
    expect(remembered).toBeNull();
  });
});

it('scrolling up in a chat updates the active section and shows the button that leads to the latest message', () => {
  open();
  expect(state()).toEqual({ activeSectionId: '19', showLatestButton: false, isLong: true });
  viewport.read();
  const told: unknown[] = [];
  viewport.scrollState.subscribe(() => told.push(state()));
  // The distances to the end are 20, 30, 30 and 950 pixels. The button is still hidden at 20 and
  // shown at 30. The repeated 1470 changes nothing, so four updates lead to only three
  // notifications.
  for (const top of [1480, 1470, 1470, 550]) {
    rows.top = top;
    viewport.update();
    runFrame();
  }
  expect(told).toEqual([
    { activeSectionId: '15', showLatestButton: false, isLong: true },
    { activeSectionId: '15', showLatestButton: true, isLong: true },
    { activeSectionId: '6', showLatestButton: true, isLong: true },
  ]);
});

it('resumes auto-scrolling when the transcript becomes so short that its end is visible', () => {
  open();
  rows.top = 1400;
  viewport.resized();
  rows.arrive();
  expect(rows.top).toBe(1500);
  viewport.read();
  rows.top = 1400;
  viewport.resized();
  expect(isFollowing()).toBe(false);
  // With 19 rows, the furthest scroll position is 1400, exactly where the reader already is.
  rows.count = 19;
  viewport.resized();
  expect(isFollowing()).toBe(true);
  rows.isHidden = true;
  viewport.resized();
  // One movement comes from opening and one from the first resize. Neither resuming at the end nor
  // the hidden transcript adds another.
  expect(rows.moves).toEqual(['auto to end', 'auto to end']);
});

it('scrolls to a message and back to the end, unless the user scrolls in the meantime', () => {
  open();
  rows.moves = [];
  // No row has this key, so the call neither moves the transcript nor ends the following.
  viewport.navigateToSection('99', 'smooth');
  expect(isFollowing()).toBe(true);
  viewport.navigateToSection('5', 'smooth');
  // The section becomes active at once, before the scroll arrives.
  expect(state().activeSectionId).toBe('5');
  rows.arrive();
  // Row 5 begins at 500 and stops 100 pixels below the top of the view.
  expect(rows.top).toBe(400);

  viewport.followLatest('smooth');
  viewport.read();
  // Completes the interrupted scroll late, which must not turn the following on again.
  rows.arrive();
  expect(isFollowing()).toBe(false);
  isMotionReduced = true;
  viewport.followLatest('smooth');
  expect(rows.moves).toEqual(['smooth to 5', 'smooth to end', 'stop', 'auto to end']);
});

it.each([
  ['scrolls to a new answer only after the release', () => {}, true],
  ['stays in place after the release if the click opens a field', () => viewport.read(), false],
])('while a control is pressed, %s', async (_, onClick, isFollowingAfterwards) => {
  open();
  rows.moves = [];
  viewport.expectAnswer('20');
  viewport.pressControl();
  // Makes row 20, the announced answer, exist while the control is still pressed.
  rows.count = 21;
  viewport.drawn();
  viewport.resized();
  expect(rows.moves).toEqual([]);
  viewport.releaseControl();
  onClick();
  // Nothing may move yet, because the click handler runs after the release and may still call
  // `read`.
  expect(rows.moves).toEqual([]);
  // Lets the scroll that the release has put off take place, if the click hasn't prevented it.
  await new Promise((resolve) => setTimeout(resolve));
  expect(rows.moves).toEqual(isFollowingAfterwards ? ['auto to end'] : []);
  expect(isFollowing()).toBe(isFollowingAfterwards);
});
