import type { BrowserSnapshotResult } from 'vostrel-sidecar-runtime/proto/generated/vostrel/tool_payloads/browser';
import { describePageElements } from './page-snapshot-text';

const MOST_PAGES = 20;

/** Removes the query and the fragment from a URL, so that the pages of a list (`?page=2`) count as the same page. */
const addressOf = (url: string) => url.replace(/[?#].*$/s, '');

/**
 * Remembers in which row of a list or table each element of a page is. Permission requests can then say that the button
 * “Delete” is in the row “Ann”.
 */
export class KnownPageElements {
  readonly #pages = new Map<string, { address: string; rows: Map<string, string> }>();

  recordSnapshot({ state, snapshotJson }: BrowserSnapshotResult): void {
    const tab = state?.tabId ?? '';
    const { url, rows } = describePageElements(snapshotJson);
    const address = addressOf(url);
    const previousSnapshot = this.#pages.get(tab);
    const knownRows = previousSnapshot?.address === address ? previousSnapshot.rows : [];
    this.#pages.delete(tab);
    this.#pages.set(tab, { address, rows: new Map([...knownRows, ...rows]) });
    const [oldest] = this.#pages.keys();
    if (this.#pages.size > MOST_PAGES && oldest !== undefined) this.#pages.delete(oldest);
  }

  find(tab: string, url: string, input: Record<string, unknown>): string {
    const { locator_kind, locator_value, index } = input;
    const page = this.#pages.get(tab);
    if (page?.address !== addressOf(url)) return '';
    if (locator_kind !== 'playwright' && locator_kind !== 'css') return '';
    const indexSuffix = index === undefined ? '' : ` >> nth=${index}`;
    return page.rows.get(locator_value + indexSuffix) ?? '';
  }
}
