/** One variable of an environment file, from its first line to its last. */
interface Assignment {
  name: string;
  /** All that stands before the value: blanks, "export", the name and its sign. */
  head: string;
  value: string;
  first: number;
  last: number;
}

const ASSIGNMENT = /^(\s*(?:export\s+)?([A-Za-z_]\w*)\s*=\s*)(.*)$/;
const LINE_END = /\r\n|\n|\r/;
const ONLY_COMMENT = /^\s*(?:#.*)?$/;

const QUOTED: Record<string, RegExp> = {
  '"': /^"(?:[^"\\]|\\[\s\S])*"/,
  "'": /^'[^']*'/,
  '`': /^`[^`]*`/,
};

/**
 * The quoted text with which the value begins, if only a comment follows it; null for any other. Most
 * end on their line, a key in several lines does not.
 */
function quotedStart(start: string, lines: readonly string[], next: number): string | null {
  const quote = start[0] ?? '';
  const form = QUOTED[quote];
  if (!form) return null;
  for (let text = start, place = next; ; ) {
    const [quoted] = form.exec(text) ?? [];
    if (quoted !== undefined) return ONLY_COMMENT.test(text.slice(quoted.length)) ? quoted : null;
    for (let line = ''; !line.includes(quote); place++) {
      if (place >= lines.length) return null;
      line = lines[place] ?? '';
      text += `\n${line}`;
    }
  }
}

function* assignmentsIn(lines: readonly string[]): Generator<Assignment> {
  for (let first = 0; first < lines.length; first++) {
    const [, head = '', name, start = ''] = ASSIGNMENT.exec(lines[first] ?? '') ?? [];
    if (!name) continue;
    const quoted = quotedStart(start, lines, first + 1);
    const last = first + (quoted?.split('\n').length ?? 1) - 1;
    yield { name, head, value: quoted ?? start, first, last };
    first = last;
  }
}

const linesOf = (text: string): string[] => {
  const lines = text.split(LINE_END);
  if (lines.at(-1) === '') lines.pop();
  return lines;
};

/** As most readers of such files take it. */
function meaningOf(value: string): string {
  const [quote] = value;
  const isQuoted = value.length > 1 && value.endsWith(quote ?? '');
  if (isQuoted && (quote === "'" || quote === '`')) return value.slice(1, -1);
  if (!isQuoted || quote !== '"') return value.replace(/(?:^|\s+)#.*$/, '').trim();
  const meanings: Record<string, string> = { n: '\n', r: '\r', t: '\t', b: '\b', f: '\f' };
  return value
    .slice(1, -1)
    .replace(/\\(?:u([\da-f]{4})|([\s\S]))/gi, (written, code?: string, sign = '') =>
      code
        ? String.fromCharCode(Number.parseInt(code, 16))
        : (meanings[sign] ?? (/["\\/]/.test(sign) ? sign : written)),
    );
}

export const parseDotenv = (text: string): Map<string, string> =>
  new Map([...assignmentsIn(linesOf(text))].map(({ name, value }) => [name, meaningOf(value)]));

/** A value as it stands behind the "=", so that the usual readers find it again. */
export function escapeDotenvValue(value: string): string {
  if (/^[\w./:@+-]*$/.test(value)) return value;
  // Few readers undo escapes of a quote or a backslash.
  if (/["\\]/.test(value) && !/['\r\n]/.test(value)) return `'${value}'`;
  return JSON.stringify(value);
}

/** Changes nothing but the given variables. */
export function mergeDotenv(text: string, values: ReadonlyMap<string, string>): string {
  const lineEnd = text.includes('\r\n') ? '\r\n' : '\n';
  const lines: (string | null)[] = linesOf(text);
  const held = new Map([...assignmentsIn(linesOf(text))].map((one) => [one.name, one]));
  for (const [name, value] of values) {
    const { head, first, last } = held.get(name) ?? {
      head: `${name}=`,
      first: lines.length,
      last: lines.length,
    };
    lines[first] = head + escapeDotenvValue(value);
    lines.fill(null, first + 1, last + 1);
  }
  const result = lines.filter((line) => line !== null).join(lineEnd);
  return result && result + lineEnd;
}
