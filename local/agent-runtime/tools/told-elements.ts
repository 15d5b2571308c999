import type { BrowserSnapshotResult } from 'vostrel-sidecar-runtime/proto/generated/vostrel/tool_payloads/browser';
import { toldRows } from './page-text';

const MOST_PAGES = 20;

/** What one agent was told of elements that only their rows tell from others, for questions to the user. */
export class ToldElements {
  /** By tabs, then by locators. */
  readonly #pages = new Map<string, Map<string, string>>();

  note({ state, snapshotJson }: BrowserSnapshotResult): void {
    const tab = state?.tabId ?? '';
    const known = this.#pages.get(tab);
    this.#pages.delete(tab);
    this.#pages.set(tab, new Map([...(known ?? []), ...toldRows(snapshotJson)]));
    const [oldest] = this.#pages.keys();
    if (this.#pages.size > MOST_PAGES && oldest !== undefined) this.#pages.delete(oldest);
  }

  /** Empty for what stands alone, and for what the agent found by itself, as by a role. */
  find(tab: string, { locator_kind, locator_value, index }: Record<string, unknown>): string {
    if (locator_kind !== 'playwright' && locator_kind !== 'css') return '';
    const place = index === undefined ? '' : ` >> nth=${index}`;
    return this.#pages.get(tab)?.get(locator_value + place) ?? '';
  }
}
