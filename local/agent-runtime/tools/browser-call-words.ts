/**
 * Turns a browser or preview tool call into a verb and a target that read as one short phrase. The
 * exported function looks up the tool's name in a table and passes the call's arguments to the
 * entry it finds. The arguments are untyped, so small helpers reduce missing or wrongly typed
 * values to an empty string, and `||` then selects a fallback phrase.
 */
interface CallWords {
  verb: string;
  target: string;
}

type Arguments = Record<string, unknown>;

/**
 * A string of only blanks also becomes empty, so it triggers the callers' fallbacks too.
 */
const text = (value: unknown): string => (typeof value === 'string' ? value.trim() : '');

/** What people call the element, as far as the call says it. */
const elementOf = ({ locator_name, locator_value }: Arguments): string =>
  text(locator_name) || text(locator_value) || 'an element';

/**
 * An empty array gives an empty string, just like a value that isn't an array.
 */
const listOf = (values: unknown): string => (Array.isArray(values) ? values.join(', ') : '');

/**
 * With the condition "hidden" and the locator name "Spinner", this gives "Spinner to go". An
 * unknown or missing condition gives just "Spinner".
 */
function awaited(input: Arguments): string {
  if (input.condition === 'load') return 'the page to load';
  if (input.condition === 'url') return text(input.url_pattern) || 'an address';
  const isGone = input.condition === 'hidden' || input.condition === 'detached';
  return `${elementOf(input)}${isGone ? ' to go' : ''}`;
}

/**
 * Entries that are null or have no name are dropped, so [{ name: 'PORT' }, null] gives "PORT".
 */
const namesOf = (vars: unknown): string => {
  const names = Array.isArray(vars) ? vars.map((one) => text(one?.name)).filter(Boolean) : [];
  return names.join(', ') || 'values';
};

/**
 * The type accepts any string as a key, so the compiler doesn't report a tool without an entry.
 * The lookup needs its `?.` for that case.
 */
const WORDS: Record<string, (input: Arguments) => CallWords> = {
  browser_open: ({ url }) => ({ verb: 'Open', target: text(url) || 'the browser' }),
  browser_navigate: ({ url }) => ({ verb: 'Open', target: text(url) }),
  browser_close: () => ({ verb: 'Close', target: 'the browser' }),
  browser_refresh: () => ({ verb: 'Reload', target: 'the page' }),
  browser_status: () => ({ verb: 'Look at', target: 'the browser' }),
  browser_snapshot: ({ selector }) => ({ verb: 'Look at', target: text(selector) || 'the page' }),
  browser_click: (input) => ({ verb: 'Click', target: elementOf(input) }),
  browser_fill: (input) => ({ verb: 'Fill in', target: elementOf(input) }),
  // Labels take precedence over values: the labels ["Red"] and the values ["r"] give "Red in
  // Colour" for an element named "Colour".
  browser_select_option: (input) => ({
    verb: 'Choose',
    target: `${listOf(input.labels) || listOf(input.values)} in ${elementOf(input)}`,
  }),
  browser_press: ({ key }) => ({ verb: 'Press', target: text(key) }),
  browser_wait_for: (input) => ({ verb: 'Wait for', target: awaited(input) }),
  // `reset` wins even if the call also contains a width and a height.
  browser_set_viewport: ({ width, height, reset }) => ({
    verb: 'Show the page',
    target: reset ? 'in its own size' : `at ${width} × ${height}`,
  }),
  browser_tab_create: ({ url }) => ({ verb: 'Open', target: text(url) || 'a new tab' }),
  browser_tab_list: () => ({ verb: 'Look at', target: 'the tabs' }),
  browser_tab_activate: () => ({ verb: 'Show', target: 'another tab' }),
  browser_tab_close: () => ({ verb: 'Close', target: 'a tab' }),
  preview_configure: () => ({ verb: 'Set up', target: 'the preview' }),
  preview_run: ({ restart }) => ({ verb: restart ? 'Restart' : 'Start', target: 'the preview' }),
  preview_stop: () => ({ verb: 'Stop', target: 'the preview' }),
  preview_status: () => ({ verb: 'Look at', target: 'the preview' }),
  request_env_values: ({ vars }) => ({ verb: 'Ask for', target: namesOf(vars) }),
};

/** How a call in the in-app browser, or of its previews, reads: "Click Save". Undefined for others. */
export const browserCallWords = (name: string, input: Arguments): CallWords | undefined =>
  WORDS[name]?.(input);
