/**
 * Diagrams that agents describe as JSON instead of drawing them: a flow of cards, messages between
 * participants, or states. What breaks a rule is no diagram.
 */

const MOST_ITEMS = 100;
const LONGEST_LABEL = 240;
const LONGEST_DIAGRAM = 20_000;
const ID = /^[A-Za-z]\w{0,63}$/;

const DIRECTIONS = ['TB', 'TD', 'BT', 'LR', 'RL'];
const TONES = ['info', 'success', 'warning', 'danger', 'feature'];
const LINES = ['solid', 'dashed'];
const ARROWS: Readonly<Record<string, readonly [solid: string, dashed: string]>> = {
  end: ['-->', '-.->'],
  both: ['<-->', '<-.->'],
  none: ['---', '-.-'],
};

type Fields = Readonly<Record<string, unknown>>;

class InvalidDiagram extends Error {}

function check(isValid: boolean): asserts isValid {
  if (!isValid) throw new InvalidDiagram();
}

function readFields(value: unknown): Fields {
  check(typeof value === 'object' && value !== null && !Array.isArray(value));
  return value as Fields;
}

function readList(value: unknown): Fields[] {
  check(Array.isArray(value) && value.length <= MOST_ITEMS);
  return value.map(readFields);
}

function readLabel(value: unknown): string {
  check(typeof value === 'string' && value.trim() !== '' && value.length <= LONGEST_LABEL);
  // The renderer's own escapes: those of HTML would end a statement with their semicolon.
  const escapes: Record<string, string> = {
    ';': ',',
    '\n': ' ',
    '\r': ' ',
    '&': '#amp;',
    '<': '#lt;',
    '>': '#gt;',
    '"': '#quot;',
    '|': '#124;',
    '#': '#35;',
  };
  return value.replace(/[;\r\n&<>"|#]/g, (character) => escapes[character] ?? '');
}

const readOptional = <Value>(value: unknown, read: (value: unknown) => Value) =>
  value === undefined ? undefined : read(value);

const oneOf = (choices: readonly string[]) => (value: unknown) => {
  check(typeof value === 'string' && choices.includes(value));
  return value;
};

/** The things that lines may join, by their ids. */
function readIds(things: readonly Fields[], isEndAllowed = false): (value: unknown) => string {
  const known = new Set<unknown>();
  for (const { id } of things) {
    check(typeof id === 'string' && ID.test(id) && !known.has(id));
    check(isEndAllowed || id !== 'end');
    known.add(id);
  }
  return (value) => {
    check(typeof value === 'string' && known.has(value));
    return value;
  };
}

function flow({ nodes, edges, direction }: Fields): string[] {
  const cards = readList(nodes);
  const joints = readList(edges);
  const readId = readIds(cards);
  const tones: string[] = [];
  const drawnCards = cards.map(({ id, title, description, status }) => {
    const about = readOptional(description, readLabel);
    const state = readOptional(status, readFields);
    if (state) tones.push(`class ${id} status-${oneOf(TONES)(state.tone)}`);
    const lines = [
      state && readLabel(state.label),
      `<strong>${readLabel(title)}</strong>`,
      about,
    ].filter(Boolean);
    return `${id}["${lines.join('<br/>')}"]`;
  });
  const drawnJoints = joints.map(({ from, to, label, arrow, line }) => {
    const words = readOptional(label, readLabel);
    const [solid, dashed] = ARROWS[readOptional(arrow, oneOf(Object.keys(ARROWS))) ?? 'end'] ?? [];
    const stroke = readOptional(line, oneOf(LINES)) === 'dashed' ? dashed : solid;
    return `${readId(from)} ${stroke}${words ? `|"${words}"|` : ''} ${readId(to)}`;
  });
  return [
    `flowchart ${readOptional(direction, oneOf(DIRECTIONS)) ?? 'TB'}`,
    ...drawnCards,
    ...drawnJoints,
    ...(cards.length > 0 ? [`class ${cards.map(({ id }) => id).join(',')} workflow-card`] : []),
    ...tones,
  ];
}

function sequence({ participants, messages }: Fields): string[] {
  const people = readList(participants);
  const said = readList(messages);
  const readId = readIds(people);
  return [
    'sequenceDiagram',
    ...people.map(({ id, label }) => `participant ${id} as ${readLabel(label)}`),
    ...said.map(({ from, to, label, line }) => {
      const arrow = readOptional(line, oneOf(LINES)) === 'dashed' ? '-->>' : '->>';
      return `${readId(from)}${arrow}${readId(to)}: ${readLabel(label)}`;
    }),
  ];
}

function states({ states, transitions, initial, final }: Fields): string[] {
  const places = readList(states);
  const ways = readList(transitions);
  const readId = readIds(places, true);
  const first = readOptional(initial, readId);
  const last = readOptional(final, (ids) => {
    check(Array.isArray(ids) && ids.length <= MOST_ITEMS);
    return ids.map(readId);
  });
  return [
    'stateDiagram-v2',
    ...places.map(({ id, label }) => `state "${readLabel(label)}" as ${id}`),
    ...(first ? [`[*] --> ${first}`] : []),
    ...ways.map(({ from, to, label }) => {
      const words = readOptional(label, readLabel);
      return `${readId(from)} --> ${readId(to)}${words ? `: ${words}` : ''}`;
    }),
    ...(last ?? []).map((id) => `${id} --> [*]`),
  ];
}

const KINDS = new Map<unknown, (fields: Fields) => string[]>([
  ['flow', flow],
  ['sequence', sequence],
  ['state', states],
]);

/** The text that draws the described diagram; null for a description that breaks a rule. */
export function workflowDiagramToMermaid(json: string): string | null {
  try {
    const fields = readFields(JSON.parse(json));
    const text = KINDS.get(fields.kind)?.(fields).join('\n  ');
    return text && text.length <= LONGEST_DIAGRAM ? text : null;
  } catch (error) {
    if (error instanceof InvalidDiagram || error instanceof SyntaxError) return null;
    throw error;
  }
}
