interface CallWords {
  verb: string;
  target: string;
}

type Arguments = Record<string, unknown>;

/** As the desktop reads it, whatever a model has written. */
const text = (value: unknown): string =>
  String(value ?? '')
    .replace(/\s+/g, ' ')
    .trim();

/** What the page is searched for: only a role is also looked for by a name. */
function elementOf({
  locator_kind,
  locator_value,
  locator_name,
  exact = true,
  index,
}: Arguments): string {
  const value = text(locator_value);
  const name = String(locator_kind).toLowerCase() === 'role' ? text(locator_name) : '';
  // More than a role there is a search of its own.
  const words = name && !/^\w*$/.test(value) ? `${value} ${name}` : name || value;
  if (!words) return 'an element';
  const element = exact ? words : `what contains “${words}”`;
  return index === undefined ? element : `${element} (number ${Number(index) + 1})`;
}

const listOf = (...lists: unknown[]): string => lists.filter(Array.isArray).flat().join(', ');

function awaited(input: Arguments): string {
  if (input.condition === 'load') return 'the page to load';
  if (input.condition === 'url') return text(input.url_pattern) || 'an address';
  const isGone = input.condition === 'hidden' || input.condition === 'detached';
  return `${elementOf(input)}${isGone ? ' to go' : ''}`;
}

const namesOf = (vars: unknown): string => {
  const names = Array.isArray(vars) ? vars.map((one) => text(one?.name)).filter(Boolean) : [];
  return names.join(', ') || 'values';
};

const WORDS: Record<string, (input: Arguments) => CallWords> = {
  browser_open: ({ url }) => ({ verb: 'Open', target: text(url) || 'the browser' }),
  browser_navigate: ({ url }) => ({ verb: 'Open', target: text(url) }),
  browser_close: () => ({ verb: 'Close', target: 'the browser' }),
  browser_refresh: () => ({ verb: 'Reload', target: 'the page' }),
  browser_status: () => ({ verb: 'Look at', target: 'the browser' }),
  browser_snapshot: ({ selector }) => ({ verb: 'Look at', target: text(selector) || 'the page' }),
  browser_click: (input) => ({ verb: 'Click', target: elementOf(input) }),
  browser_fill: (input) => ({ verb: 'Fill in', target: elementOf(input) }),
  browser_select_option: (input) => ({
    verb: 'Choose',
    target: `${listOf(input.labels, input.values)} in ${elementOf(input)}`,
  }),
  browser_press: (input) => ({
    verb: 'Press',
    target: text(input.key) + (input.locator_value ? ` in ${elementOf(input)}` : ''),
  }),
  browser_wait_for: (input) => ({ verb: 'Wait for', target: awaited(input) }),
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
  preview_status: () => ({ verb: 'Look at', target: 'the preview and its log' }),
  request_env_values: ({ vars }) => ({ verb: 'Ask for', target: namesOf(vars) }),
};

/** Every argument that these words tell. */
export const DESCRIBED_ARGUMENTS = new Set([
  'url',
  'selector',
  'locator_kind',
  'locator_value',
  'locator_name',
  'exact',
  'index',
  'labels',
  'values',
  'key',
  'condition',
  'url_pattern',
  'load_state',
  'width',
  'height',
  'reset',
  'restart',
]);

/** How a call in the in-app browser, or of its previews, reads: "Click Save". Undefined for others. */
export const describeBrowserCall = (name: string, input: Arguments): CallWords | undefined =>
  WORDS[name]?.(input);
