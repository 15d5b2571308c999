import type { BrowserSnapshotResult } from 'vostrel-sidecar-runtime/proto/generated/vostrel/tool_payloads/browser';
import { describeElementsInRows } from './page-snapshot-text';

const MOST_PAGES = 20;

/** One page may show more of its list by another query. */
const addressOf = (url: string) => url.replace(/[?#].*$/s, '');

/** What one agent was told of elements that only their rows tell from others, for questions to the user. */
export class KnownPageElements {
  /** By tabs. What another page has said of the same locators is nothing that is to be pressed here. */
  readonly #pages = new Map<string, { address: string; rows: Map<string, string> }>();

  recordSnapshot({ state, snapshotJson }: BrowserSnapshotResult): void {
    const tab = state?.tabId ?? '';
    const { url, rows } = describeElementsInRows(snapshotJson);
    const address = addressOf(url);
    const before = this.#pages.get(tab);
    const known = before?.address === address ? before.rows : [];
    this.#pages.delete(tab);
    this.#pages.set(tab, { address, rows: new Map([...known, ...rows]) });
    const [oldest] = this.#pages.keys();
    if (this.#pages.size > MOST_PAGES && oldest !== undefined) this.#pages.delete(oldest);
  }

  /** Empty for what stands alone, and for what the agent found by itself, as by a role. */
  find(tab: string, url: string, input: Record<string, unknown>): string {
    const { locator_kind, locator_value, index } = input;
    const page = this.#pages.get(tab);
    if (page?.address !== addressOf(url)) return '';
    if (locator_kind !== 'playwright' && locator_kind !== 'css') return '';
    const place = index === undefined ? '' : ` >> nth=${index}`;
    return page.rows.get(locator_value + place) ?? '';
  }
}
