import { isNearTop, isShort, type ScrollMetrics } from './scroll-rules';

const MOST_TRIES = 3;
const BETWEEN_TRIES_MS = 5000;

export interface OlderHistoryPage {
  /** Names the oldest row on the page: with another one the tries begin anew. Null without rows. */
  key: string | null;
  /** There is more, and nothing is being loaded. */
  canLoad: boolean;
  load(): void;
}

/** Asks for older messages when the user comes near them, or when there are too few to scroll. */
export class OlderHistory {
  #page: OlderHistoryPage = { key: null, canLoad: false, load: () => {} };
  #tries = 0;
  #notBefore = 0;
  #timer: ReturnType<typeof setTimeout> | undefined;
  readonly #metrics: () => ScrollMetrics | null;

  constructor(metrics: () => ScrollMetrics | null) {
    this.#metrics = metrics;
  }

  show(page: OlderHistoryPage): void {
    if (page.key !== this.#page.key) this.#startAnew();
    this.#page = page;
    this.fill();
  }

  /** The user scrolls. */
  readonly approach = (): void => {
    const metrics = this.#metrics();
    if (metrics && isNearTop(metrics)) this.#load();
  };

  /** To be called whenever the transcript or its room may have become too short. */
  readonly fill = (): void => {
    const { key, canLoad } = this.#page;
    const metrics = this.#metrics();
    if (!key || !canLoad || this.#tries >= MOST_TRIES || !metrics || !isShort(metrics)) return;
    const wait = this.#notBefore - Date.now();
    if (wait <= 0) {
      this.#tries += 1;
      this.#notBefore = Date.now() + BETWEEN_TRIES_MS;
      this.#load();
    }
    clearTimeout(this.#timer);
    this.#timer = setTimeout(this.fill, wait > 0 ? wait : BETWEEN_TRIES_MS);
  };

  readonly retry = (): void => {
    this.#startAnew();
    this.fill();
  };

  dispose(): void {
    clearTimeout(this.#timer);
  }

  #startAnew(): void {
    this.#tries = 0;
    this.#notBefore = 0;
  }

  #load(): void {
    if (this.#page.canLoad) this.#page.load();
  }
}
