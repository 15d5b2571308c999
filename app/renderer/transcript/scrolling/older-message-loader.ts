import { isNearTop, isTooShortToScroll, type ScrollMetrics } from './scroll-rules';

const MAX_ATTEMPTS = 3;
const RETRY_DELAY_MS = 5000;

export interface OlderHistoryPage {
  /**
   * The key of the oldest row on the page, or null if there are no rows. Whenever it changes, the attempts to load
   * older messages are counted from zero again.
   */
  key: string | null;
  /** Whether there are older messages, and none are being loaded. */
  canLoad: boolean;
  load(): void;
}

/** Loads older messages when the user scrolls near the top, or when there are too few messages to scroll. */
export class OlderMessageLoader {
  #page: OlderHistoryPage = { key: null, canLoad: false, load: () => {} };
  #attempts = 0;
  #notBefore = 0;
  #timer: ReturnType<typeof setTimeout> | undefined;
  readonly #metrics: () => ScrollMetrics | null;

  constructor(metrics: () => ScrollMetrics | null) {
    this.#metrics = metrics;
  }

  show(page: OlderHistoryPage): void {
    if (page.key !== this.#page.key) this.#resetAttempts();
    this.#page = page;
    this.fill();
  }

  readonly loadNearTop = (): void => {
    const metrics = this.#metrics();
    if (metrics && isNearTop(metrics)) this.#load();
  };

  readonly fill = (): void => {
    const { key, canLoad } = this.#page;
    const metrics = this.#metrics();
    if (
      !key ||
      !canLoad ||
      this.#attempts >= MAX_ATTEMPTS ||
      !metrics ||
      !isTooShortToScroll(metrics)
    )
      return;
    const wait = this.#notBefore - Date.now();
    if (wait <= 0) {
      this.#attempts += 1;
      this.#notBefore = Date.now() + RETRY_DELAY_MS;
      this.#load();
    }
    clearTimeout(this.#timer);
    this.#timer = setTimeout(this.fill, wait > 0 ? wait : RETRY_DELAY_MS);
  };

  readonly retry = (): void => {
    this.#resetAttempts();
    this.fill();
  };

  dispose(): void {
    clearTimeout(this.#timer);
  }

  #resetAttempts(): void {
    this.#attempts = 0;
    this.#notBefore = 0;
  }

  #load(): void {
    if (this.#page.canLoad) this.#page.load();
  }
}
