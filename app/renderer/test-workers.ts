import type { HighlightAnswer, HighlightRequest } from './kit/highlight-worker';

/**
 * A worker for tests that highlights nothing, because there are no real workers. Tests can replace it with their own.
 */
class NoHighlighter {
  onmessage?: (event: { data: HighlightAnswer }) => void;
  postMessage({ id }: HighlightRequest): void {
    queueMicrotask(() => this.onmessage?.({ data: { id, words: null } }));
  }
  terminate(): void {}
}

Object.assign(globalThis, { Worker: NoHighlighter });
