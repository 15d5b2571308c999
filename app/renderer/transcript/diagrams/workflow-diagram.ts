/**
 * Agents describe diagrams in JSON. This module converts them to Mermaid code: flowcharts, sequence diagrams and state
 * diagrams. Invalid descriptions are rejected.
 */

const MAX_ITEMS = 100;
/**
 * Counts the characters of the raw label, before escaping makes it longer; MAX_DIAGRAM_LENGTH
 * limits the escaped result.
 */
const MAX_LABEL_LENGTH = 240;
const MAX_DIAGRAM_LENGTH = 20_000;
/**
 * IDs go into the Mermaid source unescaped, so this pattern must keep out spaces, quotes, brackets
 * and line breaks. An ID has 1 to 64 characters and starts with a letter.
 */
const ID = /^[A-Za-z]\w{0,63}$/;

const DIRECTIONS = ['TB', 'TD', 'BT', 'LR', 'RL'];
const TONES = ['info', 'success', 'warning', 'danger', 'feature'];
const LINES = ['solid', 'dashed'];
const ARROWS: Readonly<Record<string, readonly [solid: string, dashed: string]>> = {
  end: ['-->', '-.->'],
  both: ['<-->', '<-.->'],
  none: ['---', '-.-'],
};

/**
 * An object from the JSON whose values are still unchecked. The type `unknown` forces each
 * converter to pass a value through a reader, or to check it, before using it as a string or list.
 */
type Fields = Readonly<Record<string, unknown>>;

/**
 * Sets a rejected description apart from a programming error: `workflowDiagramToMermaid` turns the
 * former into null and rethrows the latter.
 */
class InvalidDiagram extends Error {}

function assertValid(isValid: boolean): asserts isValid {
  if (!isValid) throw new InvalidDiagram();
}

function readFields(value: unknown): Fields {
  assertValid(typeof value === 'object' && value !== null && !Array.isArray(value));
  return value as Fields;
}

function readList(value: unknown): Fields[] {
  assertValid(Array.isArray(value) && value.length <= MAX_ITEMS);
  return value.map(readFields);
}

function readLabel(value: unknown): string {
  assertValid(typeof value === 'string' && value.trim() !== '' && value.length <= MAX_LABEL_LENGTH);
  // Mermaid has its own notation for entities, such as `#amp;` instead of `&amp;`.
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
    // A backtick after a quotation mark would begin a Markdown text.
    '`': '#96;',
  };
  // Replaces everything in a single pass, so the `#` and `;` of an inserted entity aren't escaped
  // again: `a&b;` becomes `a#amp;b,`. Each character in this pattern needs an entry in `escapes`,
  // otherwise it is dropped.
  return value.replace(/[;\r\n&<>"|#`]/g, (character) => escapes[character] ?? '');
}

/**
 * Only a missing property counts as absent. An explicit null in the JSON is passed to the reader,
 * and the readers here reject it.
 */
const readOptional = <Value>(value: unknown, read: (value: unknown) => Value) =>
  value === undefined ? undefined : read(value);

const oneOf = (choices: readonly string[]) => (value: unknown) => {
  assertValid(typeof value === 'string' && choices.includes(value));
  return value;
};

/** Checks the IDs of a diagram's nodes. Returns a function that checks a reference to one of these nodes. */
function createIdReader(
  nodes: readonly Fields[],
  isEndAllowed = false,
): (value: unknown) => string {
  const knownIds = new Set<unknown>();
  // Collects the IDs of all nodes before any reference is checked, so an edge may refer to a node
  // regardless of the order in the list. Duplicate IDs are rejected.
  for (const { id } of nodes) {
    assertValid(typeof id === 'string' && ID.test(id) && !knownIds.has(id));
    // Rejects the ID "end", because it is a keyword in Mermaid's flowcharts and sequence diagrams.
    assertValid(isEndAllowed || id !== 'end');
    knownIds.add(id);
  }
  return (reference) => {
    assertValid(typeof reference === 'string' && knownIds.has(reference));
    return reference;
  };
}

/**
 * Inserts `id` as it is, so `createIdReader` must have accepted the nodes before this runs. Labels
 * are escaped, which leaves the `<strong>` and `<br/>` added here as the only tags. For example,
 * the ID `a` with the title `Build` and the status label `Done` gives
 * `a["Done<br/><strong>Build</strong>"]`.
 */
function convertCard({ id, title, description, status }: Fields): string {
  const statusFields = readOptional(status, readFields);
  const lines = [
    statusFields && readLabel(statusFields.label),
    `<strong>${readLabel(title)}</strong>`,
    readOptional(description, readLabel),
  ].filter(Boolean);
  return `${id}["${lines.join('<br/>')}"]`;
}

/**
 * Returns a list so that `flatMap` adds no line for a card without a status. If there is a status,
 * its tone is required here, just as its label is in `convertCard`.
 */
function convertCardColor({ id, status }: Fields): string[] {
  const statusFields = readOptional(status, readFields);
  if (!statusFields) return [];
  const readTone = oneOf(TONES);
  return [`class ${id} status-${readTone(statusFields.tone)}`];
}

function convertFlow({ nodes, edges, direction }: Fields): string[] {
  const cards = readList(nodes);
  const edgeList = readList(edges);
  // Must come before the lines are built, because it also validates the IDs that the cards and
  // class lines insert unescaped.
  const readId = createIdReader(cards);

  const convertEdge = ({ from, to, label, arrow, line }: Fields) => {
    const labelText = readOptional(label, readLabel);
    const arrowKind = readOptional(arrow, oneOf(Object.keys(ARROWS))) ?? 'end';
    // `arrowKind` is one of the keys of ARROWS at this point, so the empty list is never used and
    // only satisfies the type checker.
    const [solidArrow, dashedArrow] = ARROWS[arrowKind] ?? [];
    const isDashed = readOptional(line, oneOf(LINES)) === 'dashed';
    const edge = isDashed ? dashedArrow : solidArrow;
    // An edge from `a` to `b` with the label `ok` and a dashed line becomes `a -.->|"ok"| b`.
    // Without a label, the part between the bars is left out.
    return `${readId(from)} ${edge}${labelText ? `|"${labelText}"|` : ''} ${readId(to)}`;
  };
  // Is empty if there are no nodes. The class line is then omitted, because it would name no node.
  const cardIds = cards.map(({ id }) => id).join(',');
  return [
    `flowchart ${readOptional(direction, oneOf(DIRECTIONS)) ?? 'TB'}`,
    ...cards.map(convertCard),
    ...edgeList.map(convertEdge),
    ...(cardIds ? [`class ${cardIds} workflow-card`] : []),
    ...cards.flatMap(convertCardColor),
  ];
}

function convertSequence({ participants, messages }: Fields): string[] {
  const people = readList(participants);
  const messageList = readList(messages);
  // Validates the participants' IDs as well, which are inserted unescaped below.
  const readId = createIdReader(people);
  return [
    'sequenceDiagram',
    ...people.map(({ id, label }) => `participant ${id} as ${readLabel(label)}`),
    ...messageList.map(({ from, to, label, line }) => {
      const arrow = readOptional(line, oneOf(LINES)) === 'dashed' ? '-->>' : '->>';
      return `${readId(from)}${arrow}${readId(to)}: ${readLabel(label)}`;
    }),
  ];
}

/** Returns the lines of the Mermaid source for a state diagram. */
function convertStates({ states, transitions, initial, final }: Fields): string[] {
  const stateList = readList(states);
  const transitionList = readList(transitions);
  // Allows the ID "end", unlike the other two kinds of diagram.
  const readId = createIdReader(stateList, true);
  const initialId = readOptional(initial, readId);
  const finalIds = readOptional(final, (ids) => {
    // `final` is a list of IDs rather than of objects, so `readList` can't read it. The same limit
    // on the number of items is applied here.
    assertValid(Array.isArray(ids) && ids.length <= MAX_ITEMS);
    return ids.map(readId);
  });
  const convertTransition = ({ from, to, label }: Fields) => {
    const labelText = readOptional(label, readLabel);
    return `${readId(from)} --> ${readId(to)}${labelText ? `: ${labelText}` : ''}`;
  };
  return [
    'stateDiagram-v2',
    ...stateList.map(({ id, label }) => `state "${readLabel(label)}" as ${id}`),
    ...(initialId ? [`[*] --> ${initialId}`] : []),
    ...transitionList.map(convertTransition),
    ...(finalIds ?? []).map((id) => `${id} --> [*]`),
  ];
}

/**
 * With a Map, a `kind` such as "constructor" finds nothing, whereas a plain object would return an
 * inherited property.
 */
const KINDS = new Map<unknown, (fields: Fields) => string[]>([
  ['flow', convertFlow],
  ['sequence', convertSequence],
  ['state', convertStates],
]);

/** Returns the Mermaid source for a diagram that is described in JSON, or null if the description is invalid. */
export function workflowDiagramToMermaid(json: string): string | null {
  try {
    const fields = readFields(JSON.parse(json));
    const convert = KINDS.get(fields.kind);
    // An unknown kind leaves `text` undefined, which gives null below. The first line is the
    // diagram's header, and the lines after it are indented.
    const text = convert?.(fields).join('\n  ');
    return text && text.length <= MAX_DIAGRAM_LENGTH ? text : null;
  } catch (error) {
    // `JSON.parse` throws a SyntaxError for malformed JSON. Other errors don't stem from the
    // description, so they are passed on.
    if (error instanceof InvalidDiagram || error instanceof SyntaxError) return null;
    throw error;
  }
}
