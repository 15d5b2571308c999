/*
 * Parses the JSON snapshot of a browser page and describes its elements in words. One export turns
 * the whole page into text for the model, and the other returns only the address and, for each
 * element, its locator with a description if it is in a row. Both go through the same parser and
 * the same wording, so an element is named alike in both. A snapshot that can't be parsed gives
 * null in the first case and an empty page in the second.
 */
import { z } from 'zod';

/**
 * Only `tag` and `locator_value` are required. The defaults let the functions below read the other
 * fields without checks, except `index`, whose absence has a meaning of its own.
 */
const element = z.object({
  attributes: z.record(z.string(), z.string()).default({}),
  labels: z.array(z.string()).default([]),
  labelled_by: z.array(z.string()).default([]),
  tag: z.string(),
  description: z.string().default(''),
  row: z.string().default(''),
  enabled: z.boolean().default(true),
  locator_value: z.string(),
  index: z.number().optional(),
});
type PageElement = z.output<typeof element>;

const seenPage = z.object({
  url: z.string(),
  title: z.string(),
  loading: z.boolean().default(false),
  visible_text: z.string(),
  elements: z.array(element),
  truncated: z.boolean().default(false),
  diagnostics: z.array(z.string()).default([]),
});

/** The HTML attributes that describe the state of an element. */
const STATES = ['required', 'aria-required', 'aria-invalid', 'aria-expanded', 'aria-checked'];

/**
 * Puts text on a single line, which the format of one line per element depends on.
 */
const plain = (text: string) => text.replace(/\s+/g, ' ').trim();

/**
 * `KnownPageElements.find` builds the same string from a tool's input to look up a row, so the `
 * >> nth=` suffix must stay identical in both places. An index of 0 still gets the suffix.
 */
const locatorOf = ({ locator_value, index }: PageElement): string =>
  locator_value + (index === undefined ? '' : ` >> nth=${index}`);

function wordsOf({ attributes, labels, labelled_by, description, row }: PageElement): string[] {
  const words = [...labels, ...labelled_by, description, attributes.alt ?? ''].map(plain);
  const quoted = words.filter(Boolean).map((text) => `“${text}”`);
  // The set drops repeated words, so a button with the label and the description “Delete” says it
  // once. The row is added afterwards and stays even if it equals one of them.
  return [...new Set(quoted), ...(row ? [`of “${plain(row)}”`] : [])];
}

/** Returns the words for an element's states, such as "required" or "open". */
function describeStates(attributes: PageElement['attributes']): string[] {
  const words = new Set<string>();
  for (const name of STATES) {
    const value = attributes[name];
    // This is the one state whose `false` is worth telling: it means that something can be opened.
    // Without the attribute, nothing is said.
    if (name === 'aria-expanded') {
      if (value) words.add(value === 'false' ? 'closed' : 'open');
    } else if (value !== undefined && value !== 'false') {
      // `required` and `aria-required` end as the same word, which the set keeps once. A value
      // such as `mixed` for `aria-checked` counts as checked.
      words.add(name.replace('aria-', ''));
    }
  }
  return [...words];
}

function elementLine(element: PageElement): string {
  const { attributes, tag, enabled } = element;
  const { role, type } = attributes;
  const words = [locatorOf(element), '|', role ?? tag];
  // These types add nothing to the tag or role, so `input` with the type `text` stays `input`,
  // while the type `email` gives `input email`.
  const isUsualType = type === 'text' || type === 'submit' || type === role;
  if (type && !isUsualType) words.push(type);
  words.push(...wordsOf(element), ...describeStates(attributes));
  if (!enabled) words.push('disabled');
  return words.join(' ');
}

function readPage(json: string): z.output<typeof seenPage> | undefined {
  try {
    // Gives undefined for JSON of the wrong shape, because a failed `safeParse` has no data. Text
    // that isn't JSON throws and ends in the `catch` with the same result.
    return seenPage.safeParse(JSON.parse(json)).data;
  } catch {
    return undefined;
  }
}

/**
 * Returns the locator and the description of each element, for example `button >> nth=1` and `“Delete” of “Ann Smith”`.
 */
export function describePageElements(snapshotJson: string): {
  url: string;
  rows: [string, string][];
} {
  const { url, elements } = readPage(snapshotJson) ?? { url: '', elements: [] };
  // An element outside any row keeps its locator but gets an empty description.
  return {
    url,
    rows: elements.map((shown) => [locatorOf(shown), shown.row && wordsOf(shown).join(' ')]),
  };
}

/** Converts the desktop's snapshot of a page to a text for the model, with one line for each element. */
export function formatPageSnapshot(snapshotJson: string): string | null {
  const page = readPage(snapshotJson);
  if (!page) return null;
  const { url, title, loading, diagnostics, visible_text, elements, truncated } = page;
  const loadingNote = loading ? ', still loading' : '';
  const paragraphs = [
    `${url} “${plain(title)}”${loadingNote}`,
    ...diagnostics,
    `Text:\n${visible_text}`,
  ];
  if (elements.length > 0) {
    const lines = elements.map(elementLine).join('\n');
    paragraphs.push(`Elements (locator_value | description):\n${lines}`);
  }
  // Tells the model that the list is incomplete, so that it doesn't take a missing element for an
  // absent one.
  if (truncated) {
    paragraphs.push('[The page has more content. To see a part of it, pass its selector.]');
  }
  return paragraphs.join('\n\n');
}
