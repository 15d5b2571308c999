import { isSameJson } from '../../conversation/actor/same-json';
import { createSnapshotStore } from '../../services/snapshot-store';
import { type ChatScrollState, createChatScrollStore } from './chat-scroll-state';
import type { ScrollAnchorSnapshot } from './scroll-anchors';
import { isAtEnd, readingLineOffset, type ScrollMetrics, scrollStateOf } from './scroll-rules';

export type Motion = 'auto' | 'smooth';

/**
 * The rows on the page. They hold the reader's line by themselves while anything above it changes,
 * and the end while it is followed.
 */
export interface ScrolledRows {
  /** Null while the transcript is hidden. */
  metrics(): ScrollMetrics | null;
  has(key: string): boolean;
  /** The row that stands this far below the upper edge, and where it begins. */
  rowAt(distance: number): Place | null;
  /** The same row, or the last prompt above this place that stands in it. */
  sectionAt(distance: number): string | null;
  latestKey(): string | null;
  /** More may come in the latest row. */
  isGrowing(): boolean;
  measured(): ScrollAnchorSnapshot['rows'];
  /** A movement ends when it arrives, when another one begins, or when the user scrolls. */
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

/** Rows may go on changing while a chat opens: by then it is shown anyway. */
const OPENING_FRAMES = 4;

interface Place {
  key: string;
  /** How far below the upper edge the row begins. */
  top: number;
}

interface Opening {
  place: Place | null;
  rows?: ScrollAnchorSnapshot['rows'];
}

interface Journey {
  /** Sets out again for the same place. */
  restart(): void;
  /** Nothing of it has been painted yet. */
  isUnseen: boolean;
}

/** A row that is about to come. */
interface ExpectedRow {
  key: string;
  arrive(): void;
}

/** Where the transcript stands, and whether it follows its end. */
export class ChatViewport {
  readonly scrollState = createChatScrollStore();
  readonly ready = createSnapshotStore(false);
  readonly following = createSnapshotStore(true);
  /** Changes whenever rows may have come onto the page or left it. */
  readonly drawing = createSnapshotStore(0);
  readonly #ports: ChatViewportPorts;
  #rows: ScrolledRows | null = null;
  /** The movement under way. */
  #journey: Journey | null = null;
  #expected: ExpectedRow | null = null;
  /** Set while the user presses a control, with whether to follow the end again afterwards. */
  #press: { followsAfterwards: boolean } | null = null;
  #place: Place | null = null;
  #isFrameRequested = false;
  /** How far one could scroll before the latest change of sizes. */
  #range = 0;

  constructor(ports: ChatViewportPorts) {
    this.#ports = ports;
  }

  get isMoving(): boolean {
    return this.#journey !== null;
  }

  /** Where the rows begin that are about to be drawn, and their heights: no place is the end. */
  opening({ has, latestKey }: Pick<ScrolledRows, 'has' | 'latestKey'>): Opening {
    const left = this.#ports.memory.read();
    if (!left || !has(left.anchorRowKey)) return { place: null };
    // Rows may have become higher since: then the same place would be above the end.
    const isEnd = left.endRowKey !== null && left.endRowKey === latestKey();
    const { anchorRowKey: key, anchorViewportTop: top, rows } = left;
    return { place: isEnd ? null : { key, top }, rows };
  }

  /** To be called when the first rows are on the page. Returns what to call when they leave. */
  attach(rows: ScrolledRows): () => void {
    this.#rows = rows;
    const { place } = this.opening(rows);
    const open = () => this.ready.publish(true);
    if (place) {
      this.following.publish(false);
      this.#travel(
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
      this.#travel((onEnd) => rows.scrollToEnd('auto', onEnd), open);
    }
    this.#afterFrames(OPENING_FRAMES, open);
    return () => {
      // Whoever leaves right after a scroll does so before its frame.
      const place = this.#place && this.#isFrameRequested ? rows.rowAt(0) : this.#place;
      if (place) {
        const { key, top } = place;
        const isEnd = this.following.getSnapshot() && !rows.isGrowing();
        this.#ports.memory.store({
          anchorRowKey: key,
          anchorViewportTop: top,
          endRowKey: isEnd ? rows.latestKey() : null,
          rows: rows.measured(),
        });
      }
      this.#rows = null;
      this.#journey = null;
      this.#place = null;
    };
  }

  /** There is nothing to bring into its place. */
  showEmpty(): void {
    this.ready.publish(true);
  }

  /** Rows, sizes or the position have changed. */
  readonly update = (): void => {
    if (this.#isFrameRequested) return;
    this.#isFrameRequested = true;
    this.#ports.requestFrame(() => {
      this.#isFrameRequested = false;
      this.#sync();
    });
  };

  /** To be called whenever rows are on the page, before they are painted. */
  readonly drawn = (): void => {
    // Their true heights move the place that was aimed at.
    if (this.#journey?.isUnseen) this.#journey.restart();
    if (!this.#press && this.#expected && this.#rows?.has(this.#expected.key)) {
      this.#expected.arrive();
    }
    this.drawing.publish((count) => count + 1);
    this.update();
  };

  /** The window or what stands below the rows takes another part of the height. */
  readonly resized = (): void => {
    const metrics = this.#rows?.metrics();
    if (!metrics) return;
    const range = metrics.scrollHeight - metrics.clientHeight;
    const isShorter = range < this.#range;
    this.#range = range;
    if (this.following.getSnapshot()) {
      if (!this.isMoving && !isAtEnd(metrics)) {
        this.#travel((onEnd) => this.#rows?.scrollToEnd('auto', onEnd));
      }
    } else if (isShorter && !this.isMoving && isAtEnd(metrics)) {
      // What was unfolded at the end is folded again.
      this.following.publish(true);
    }
    this.update();
  };

  /** The user wants to read where they are. */
  readonly read = (): void => {
    this.#expected = null;
    if (this.#press) this.#press.followsAfterwards = false;
    if (this.#journey) {
      this.#journey = null;
      this.#rows?.stop();
    }
    this.following.publish(false);
    this.ready.publish(true);
    this.update();
  };

  /**
   * Keeps the transcript from moving until the control is released. If new output moved the control
   * away from the pointer before that, the browser would send no click.
   */
  readonly pressControl = (): void => {
    this.#press = { followsAfterwards: this.following.getSnapshot() };
    this.following.publish(false);
  };

  readonly releaseControl = (): void => {
    const press = this.#press;
    if (!press) return;
    if (press.followsAfterwards) this.following.publish(true);
    // The click comes first, and may open a field that has to stay in place.
    setTimeout(() => {
      // Another press may have begun in the meantime.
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
    this.#travel((onEnd) => this.#rows?.scrollToEnd(motion, onEnd));
  };

  readonly navigateToSection = (key: string, motion: Motion = 'auto'): void => {
    const metrics = this.#rows?.metrics();
    if (!metrics || !this.#rows?.has(key)) return;
    this.#expected = null;
    this.#ports.memory.forget();
    this.following.publish(false);
    this.scrollState.publish((state) => ({ ...state, activeSectionId: key }));
    const top = readingLineOffset(metrics.clientHeight);
    this.#travel((onEnd) => this.#rows?.scrollToRow(key, top, this.#motion(motion), onEnd));
  };

  /** The same for a row that the next change brings, unless the user goes elsewhere before. */
  readonly expectSection = (key: string): void => {
    this.#expected = { key, arrive: () => this.navigateToSection(key) };
  };

  /** An answer grows at the transcript's end, or in the place of an earlier one. */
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

  #motion(wanted: Motion): Motion {
    return this.#ports.prefersReducedMotion() ? 'auto' : wanted;
  }

  #travel(start: (onEnd: () => void) => void, arrive = () => {}): void {
    if (!this.#rows) return;
    const restart = () => {
      const journey: Journey = { restart, isUnseen: true };
      this.#journey = journey;
      start(() => {
        if (this.#journey !== journey) return;
        this.#journey = null;
        arrive();
        this.update();
      });
      this.#ports.requestFrame(() => {
        journey.isUnseen = false;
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
      const next = scrollStateOf(
        metrics,
        this.following.getSnapshot(),
        this.#activeSection(rows, metrics, state),
      );
      return isSameJson(state, next) ? state : next;
    });
  }

  #activeSection(rows: ScrolledRows, metrics: ScrollMetrics, state: ChatScrollState) {
    // On the way to a row, that row is the one.
    if (this.isMoving && !this.following.getSnapshot()) return state.activeSectionId;
    const { clientHeight } = metrics;
    return rows.sectionAt(isAtEnd(metrics) ? clientHeight - 1 : readingLineOffset(clientHeight));
  }
}
