/*
 * Types the helpers that measure how long tasks keep a page's main thread busy.
 */
import type { Page } from 'playwright-core';

/** Both values are in milliseconds. */
interface Busy {
  block: number;
  /**
   * Processor time, whereas `block` is elapsed time.
   */
  work: number;
}

export function longestTask(page: Page, act: () => Promise<void>): Promise<Busy>;
export function medianOf(rounds: readonly Busy[]): Busy;
export function print(name: string, busy: Busy): void;
