import { isSameJson } from '../../conversation/actor/same-json';
import { createSnapshotStore } from '../../services/snapshot-store';
import { type ChatScrollState, createChatScrollStore } from './chat-scroll-state';
import type { ScrollAnchorSnapshot } from './scroll-anchors';
import { getScrollState, isAtEnd, readingLineOffset, type ScrollMetrics } from './scroll-rules';

export type Motion = 'auto' | 'smooth';

/**
 * The rendered rows of a transcript. They keep the visible text in place when something above it changes. During
 * auto-scrolling, they keep the end visible.
 */
export interface ScrolledRows {
  /** Returns the transcript's scroll position and size, or null while it is hidden. */
  metrics(): ScrollMetrics | null;
  has(key: string): boolean;
  /** Returns the row at this distance below the top of the view, and its position. */
  rowAt(distance: number): Place | null;
  sectionAt(distance: number): string | null;
  latestKey(): string | null;
  /** Returns whether the latest row is an answer that is still being written. */
  isGrowing(): boolean;
  measured(): ScrollAnchorSnapshot['rows'];
  /**
   * Scrolls to a row. `onEnd` is called when the row is reached, when another movement begins, or when the user
   * scrolls.
   */
  scrollToRow(key: string, top: number, motion: Motion, onEnd: () => void): void;
  scrollToEnd(motion: Motion, onEnd: () => void): void;
  scrollBy(distance: number): void;
  stop(): void;
}

export interface ChatViewportPorts {
  memory: {
    read(): ScrollAnchorSnapshot | null;
    store(snapshot: ScrollAnchorSnapshot): void;
    forget(): void;
  };
  requestFrame(run: () => void): void;
  prefersReducedMotion(): boolean;
}

/** The number of frames after which a chat is shown, even if its rows are still changing. */
const OPENING_FRAMES = 4;

interface Place {
  key: string;
  /** How far below the top of the view the row begins. */
  top: number;
}

interface Opening {
  place: Place | null;
  rows?: ScrollAnchorSnapshot['rows'];
}

interface ScrollMovement {
  restart(): void;
  isUnseen: boolean;
}

/** A row to scroll to as soon as it is added. */
interface ExpectedRow {
  key: string;
  arrive(): void;
}

/** Controls the scroll position of a transcript, and whether it auto-scrolls when new text arrives. */
export class ChatViewport {
  readonly scrollState = createChatScrollStore();
  readonly ready = createSnapshotStore(false);
  readonly following = createSnapshotStore(true);
  /** Increases whenever rows may have been added to the page or removed from it. */
  readonly rowRenderCount = createSnapshotStore(0);
  readonly #ports: ChatViewportPorts;
  #rows: ScrolledRows | null = null;
  /** The scroll movement in progress. */
  #movement: ScrollMovement | null = null;
  #expected: ExpectedRow | null = null;
  /**
   * Set while the user is pressing a control, which interrupts auto-scrolling. `followsAfterwards` says whether
   * auto-scrolling resumes when the control is released.
   */
  #press: { followsAfterwards: boolean } | null = null;
  #place: Place | null = null;
  #isFrameRequested = false;
  #scrollableHeight = 0;

  constructor(ports: ChatViewportPorts) {
    this.#ports = ports;
  }

  get isMoving(): boolean {
    return this.#movement !== null;
  }

  /**
   * Returns the position at which the transcript opens, and the known heights of its rows. The position is null if the
   * transcript opens at its end.
   */
  opening({ has, latestKey }: Pick<ScrolledRows, 'has' | 'latestKey'>): Opening {
    const lastPosition = this.#ports.memory.read();
    if (!lastPosition || !has(lastPosition.anchorRowKey)) return { place: null };
    // Whether the transcript was scrolled to its end when the user left it. If so, scrolls to the end again. The stored
    // position may be wrong, because rows may have become higher.
    const isEnd = lastPosition.endRowKey !== null && lastPosition.endRowKey === latestKey();
    const { anchorRowKey: key, anchorViewportTop: top, rows } = lastPosition;
    return { place: isEnd ? null : { key, top }, rows };
  }

  /** Restores the chat's scroll position. Returns a function that saves the position before the rows are removed. */
  attach(rows: ScrolledRows): () => void {
    this.#rows = rows;
    const { place } = this.opening(rows);
    const open = () => this.ready.publish(true);
    if (place) {
      this.following.publish(false);
      this.#startMovement(
        (onEnd) => rows.scrollToRow(place.key, place.top, 'auto', onEnd),
        () => {
          const metrics = rows.metrics();
          if (metrics && isAtEnd(metrics)) this.following.publish(true);
          open();
        },
      );
    } else {
      this.#ports.memory.forget();
      this.following.publish(true);
      this.#startMovement((onEnd) => rows.scrollToEnd('auto', onEnd), open);
    }
    this.#afterFrames(OPENING_FRAMES, open);
    return () => {
      // `#place` is only updated in the next frame. Until then, read the position from the rows.
      const position = this.#place && this.#isFrameRequested ? rows.rowAt(0) : this.#place;
      if (position) {
        const { key, top } = position;
        const isEnd = this.following.getSnapshot() && !rows.isGrowing();
        this.#ports.memory.store({
          anchorRowKey: key,
          anchorViewportTop: top,
          endRowKey: isEnd ? rows.latestKey() : null,
          rows: rows.measured(),
        });
      }
      this.#rows = null;
      this.#movement = null;
      this.#place = null;
    };
  }

  showEmpty(): void {
    this.ready.publish(true);
  }

  readonly update = (): void => {
    if (this.#isFrameRequested) return;
    this.#isFrameRequested = true;
    this.#ports.requestFrame(() => {
      this.#isFrameRequested = false;
      this.#sync();
    });
  };

  /** Updates the scroll position for newly rendered rows. Call this before they are painted. */
  readonly drawn = (): void => {
    if (this.#movement?.isUnseen) this.#movement.restart();
    if (!this.#press && this.#expected && this.#rows?.has(this.#expected.key)) {
      this.#expected.arrive();
    }
    this.rowRenderCount.publish((count) => count + 1);
    this.update();
  };

  /** Must be called when the height of the view or of its content has changed. */
  readonly resized = (): void => {
    const metrics = this.#rows?.metrics();
    if (!metrics) return;
    const scrollableHeight = metrics.scrollHeight - metrics.clientHeight;
    const isShorter = scrollableHeight < this.#scrollableHeight;
    this.#scrollableHeight = scrollableHeight;
    if (this.following.getSnapshot()) {
      if (!this.isMoving && !isAtEnd(metrics)) {
        this.#startMovement((onEnd) => this.#rows?.scrollToEnd('auto', onEnd));
      }
    } else if (isShorter && !this.isMoving && isAtEnd(metrics)) {
      // Resumes auto-scrolling, because the end is visible again after the user has closed something, such as the
      // details of a step.
      this.following.publish(true);
    }
    this.update();
  };

  /** Stops auto-scrolling, because the user wants to read at the current position. */
  readonly read = (): void => {
    this.#expected = null;
    if (this.#press) this.#press.followsAfterwards = false;
    if (this.#movement) {
      this.#movement = null;
      this.#rows?.stop();
    }
    this.following.publish(false);
    this.ready.publish(true);
    this.update();
  };

  /**
   * Stops auto-scrolling while the user presses a control. If new output moved the control away from the pointer, the
   * browser would send no click event.
   */
  readonly pressControl = (): void => {
    this.#press = { followsAfterwards: this.following.getSnapshot() };
    this.following.publish(false);
  };

  readonly releaseControl = (): void => {
    const press = this.#press;
    if (!press) return;
    if (press.followsAfterwards) this.following.publish(true);
    // Waits until the click event has been handled.
    setTimeout(() => {
      // Does nothing if the user has pressed another control in the meantime.
      if (this.#press !== press) return;
      this.#press = null;
      this.drawn();
      this.resized();
    });
  };

  readonly reachBottom = (): void => {
    this.following.publish(true);
    this.update();
  };

  readonly followLatest = (mode: 'latest' | 'send' | 'smooth' = 'latest'): void => {
    this.#expected = null;
    this.#ports.memory.forget();
    this.following.publish(true);
    this.scrollState.publish((state) => ({ ...state, showLatestButton: false }));
    const motion = this.#motion(mode === 'smooth' ? 'smooth' : 'auto');
    this.#startMovement((onEnd) => this.#rows?.scrollToEnd(motion, onEnd));
  };

  readonly navigateToSection = (key: string, motion: Motion = 'auto'): void => {
    const metrics = this.#rows?.metrics();
    if (!metrics || !this.#rows?.has(key)) return;
    this.#expected = null;
    this.#ports.memory.forget();
    this.following.publish(false);
    this.scrollState.publish((state) => ({ ...state, activeSectionId: key }));
    const top = readingLineOffset(metrics.clientHeight);
    this.#startMovement((onEnd) => this.#rows?.scrollToRow(key, top, this.#motion(motion), onEnd));
  };

  readonly expectSection = (key: string): void => {
    this.#expected = { key, arrive: () => this.navigateToSection(key) };
  };

  /** Scrolls to an answer as soon as its row is added. The row can be at the end, or replace an earlier answer. */
  readonly expectAnswer = (key: string): void => {
    const isLatest = () => this.#rows?.latestKey() === key;
    const arrive = () => (isLatest() ? this.followLatest('send') : this.navigateToSection(key));
    this.#expected = { key, arrive };
  };

  readonly scrollBy = (distance: number): void => {
    if (distance === 0) return;
    this.read();
    this.#rows?.scrollBy(distance);
  };

  #motion(motion: Motion): Motion {
    return this.#ports.prefersReducedMotion() ? 'auto' : motion;
  }

  #startMovement(start: (onEnd: () => void) => void, arrive = () => {}): void {
    if (!this.#rows) return;
    const restart = () => {
      const movement: ScrollMovement = { restart, isUnseen: true };
      this.#movement = movement;
      start(() => {
        if (this.#movement !== movement) return;
        this.#movement = null;
        arrive();
        this.update();
      });
      this.#ports.requestFrame(() => {
        movement.isUnseen = false;
      });
    };
    restart();
  }

  #afterFrames(count: number, run: () => void): void {
    if (count === 0) run();
    else this.#ports.requestFrame(() => this.#afterFrames(count - 1, run));
  }

  #sync(): void {
    const rows = this.#rows;
    const metrics = rows?.metrics();
    if (!rows || !metrics) return;
    this.#place = rows.rowAt(0);
    this.scrollState.publish((state) => {
      const newState = getScrollState(
        metrics,
        this.following.getSnapshot(),
        this.#activeSection(rows, metrics, state),
      );
      return isSameJson(state, newState) ? state : newState;
    });
  }

  #activeSection(rows: ScrolledRows, metrics: ScrollMetrics, state: ChatScrollState) {
    if (this.isMoving && !this.following.getSnapshot()) return state.activeSectionId;
    const { clientHeight } = metrics;
    return rows.sectionAt(isAtEnd(metrics) ? clientHeight - 1 : readingLineOffset(clientHeight));
  }
}
