import type { HighlightAnswer, HighlightRequest } from './kit/highlight-worker';

/** Tests have no workers; code stays plain where a test brings none of its own. */
class NoHighlighter {
  onmessage?: (event: { data: HighlightAnswer }) => void;
  postMessage({ id }: HighlightRequest): void {
    queueMicrotask(() => this.onmessage?.({ data: { id, words: null } }));
  }
  terminate(): void {}
}

Object.assign(globalThis, { Worker: NoHighlighter });
