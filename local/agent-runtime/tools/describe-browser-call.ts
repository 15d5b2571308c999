interface ToolCallDescription {
  verb: string;
  target: string;
}

type Arguments = Record<string, unknown>;

/**
 * Converts an argument to text, because a model may pass a value of any type. The desktop application converts it in
 * the same way.
 */
const toText = (value: unknown): string =>
  String(value ?? '')
    .replace(/\s+/g, ' ')
    .trim();

function describeElement({
  locator_kind,
  locator_value,
  locator_name,
  exact = true,
  index,
}: Arguments): string {
  const value = toText(locator_value);
  const hasRole = String(locator_kind).toLowerCase() === 'role';
  const name = hasRole ? toText(locator_name) : '';
  let description = name || value;
  // If the label is only a role, such as "button", leaves it out, because the element's name is clearer alone.
  const isOnlyRole = /^\w*$/.test(value);
  if (name && !isOnlyRole) description = `${value} ${name}`;
  if (!description) return 'an element';
  const element = exact ? description : `an element with “${description}”`;
  return index === undefined ? element : `${element} (number ${Number(index) + 1})`;
}

const listOf = (...lists: unknown[]): string => lists.filter(Array.isArray).flat().join(', ');

function describeCondition(input: Arguments): string {
  if (input.condition === 'load') return 'the page to load';
  if (input.condition === 'url') return toText(input.url_pattern) || 'an address';
  const isGone = input.condition === 'hidden' || input.condition === 'detached';
  const element = describeElement(input);
  return isGone ? `${element} to disappear` : element;
}

const namesOf = (vars: unknown): string => {
  const names = Array.isArray(vars) ? vars.map((one) => toText(one?.name)).filter(Boolean) : [];
  return names.join(', ') || 'values';
};

const DESCRIPTIONS: Record<string, (input: Arguments) => ToolCallDescription> = {
  browser_open: ({ url }) => ({ verb: 'Open', target: toText(url) || 'the browser' }),
  browser_navigate: ({ url }) => ({ verb: 'Open', target: toText(url) }),
  browser_close: () => ({ verb: 'Close', target: 'the browser' }),
  browser_refresh: () => ({ verb: 'Reload', target: 'the page' }),
  browser_status: () => ({ verb: 'Look at', target: 'the browser' }),
  browser_snapshot: ({ selector }) => ({ verb: 'Look at', target: toText(selector) || 'the page' }),
  browser_click: (input) => ({ verb: 'Click', target: describeElement(input) }),
  browser_fill: (input) => ({ verb: 'Fill in', target: describeElement(input) }),
  browser_select_option: (input) => ({
    verb: 'Choose',
    target: `${listOf(input.labels, input.values)} in ${describeElement(input)}`,
  }),
  browser_press: (input) => ({
    verb: 'Press',
    target: toText(input.key) + (input.locator_value ? ` in ${describeElement(input)}` : ''),
  }),
  browser_wait_for: (input) => ({ verb: 'Wait for', target: describeCondition(input) }),
  browser_set_viewport: ({ width, height, reset }) => ({
    verb: 'Show the page',
    target: reset ? 'at its normal size' : `at ${width} × ${height}`,
  }),
  browser_tab_create: ({ url }) => ({ verb: 'Open', target: toText(url) || 'a new tab' }),
  browser_tab_list: () => ({ verb: 'Look at', target: 'the tabs' }),
  browser_tab_activate: () => ({ verb: 'Show', target: 'another tab' }),
  browser_tab_close: () => ({ verb: 'Close', target: 'a tab' }),
  preview_configure: () => ({ verb: 'Set up', target: 'the preview' }),
  preview_run: ({ restart }) => ({ verb: restart ? 'Restart' : 'Start', target: 'the preview' }),
  preview_stop: () => ({ verb: 'Stop', target: 'the preview' }),
  preview_status: () => ({ verb: 'Look at', target: 'the preview and its log' }),
  request_env_values: ({ vars }) => ({ verb: 'Ask for', target: namesOf(vars) }),
};

/**
 * The arguments that a description such as "Click Save" already contains. A permission request doesn't list them again.
 */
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

/**
 * Describes a call that uses the built-in browser or a preview, such as "Click Save". Returns undefined for other
 * tools.
 */
export const describeBrowserToolCall = (
  toolName: string,
  input: Arguments,
): ToolCallDescription | undefined => DESCRIPTIONS[toolName]?.(input);
