/*
 * Turns the JSON that describes a browser page into a text for a model. The input is parsed and
 * checked against the schema first, and a failure of either step gives null. After that come the
 * heading, the diagnostics, the visible text, the elements and a note if the page was cut, with
 * blank lines between them.
 */
import { z } from 'zod';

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

/**
 * A page without `url`, `title`, `visible_text` or `elements` is rejected as a whole, and so is
 * one with a single malformed element.
 */
const seenPage = z.object({
  url: z.string(),
  title: z.string(),
  loading: z.boolean().default(false),
  visible_text: z.string(),
  elements: z.array(element),
  truncated: z.boolean().default(false),
  diagnostics: z.array(z.string()).default([]),
});

/** What changes the way in which an element is used. */
const STATES = ['required', 'aria-required', 'aria-invalid', 'aria-expanded', 'aria-checked'];

/**
 * Page texts can contain line breaks, which would split an element's line or the heading.
 */
const plain = (text: string) => text.replace(/\s+/g, ' ').trim();

function elementLine(shown: PageElement): string {
  const { attributes, labels, labelled_by, tag, description, row, enabled, index } = shown;
  const { role, type, alt = '' } = attributes;
  const words = [...labels, ...labelled_by, description, alt].map(plain).filter(Boolean);
  // Yields no word or one for each state, in the order of `STATES`. An `aria-expanded` of `false`
  // still gives `closed`, while `false` for the others gives nothing.
  const states = STATES.flatMap((name) => {
    const value = attributes[name];
    if (value === undefined || value === 'false')
      return name === 'aria-expanded' && value ? ['closed'] : [];
    return name === 'aria-expanded' ? ['open'] : [name.replace('aria-', '')];
  });
  // A link with index 4, the description “Terms of use” and the row “Tea” becomes `a >> nth=4 | a
  // “Terms of use” of “Tea”`. The locator comes first, with the index as part of it. Sets remove
  // repeated words and states, such as `required` next to `aria-required`.
  return [
    shown.locator_value + (index === undefined ? '' : ` >> nth=${index}`),
    '|',
    role ?? tag,
    ...(type && type !== 'text' && type !== role && type !== 'submit' ? [type] : []),
    ...[...new Set(words)].map((text) => `“${text}”`),
    ...(row ? [`of “${plain(row)}”`] : []),
    ...new Set(states),
    ...(enabled ? [] : ['disabled']),
  ].join(' ');
}

/** A page as the desktop has read it, for a model: its text, and a line for each element. */
export function pageText(json: string): string | null {
  // Stays `unknown` until the schema has checked it, since valid JSON can still be a number or a
  // list.
  let record: unknown;
  try {
    record = JSON.parse(json);
  } catch {
    return null;
  }
  const { success, data: page } = seenPage.safeParse(record);
  if (!success) return null;
  // Optional parts are spread from empty arrays, so a missing one leaves no extra blank lines.
  return [
    `${page.url} “${plain(page.title)}”${page.loading ? ', still loading' : ''}`,
    ...page.diagnostics,
    `Its text:\n${page.visible_text}`,
    ...(page.elements.length > 0
      ? [
          `Its elements, each behind its locator_value:\n${page.elements.map(elementLine).join('\n')}`,
        ]
      : []),
    ...(page.truncated
      ? ['[The page has more than this: look at a part of it by its selector.]']
      : []),
  ].join('\n\n');
}
