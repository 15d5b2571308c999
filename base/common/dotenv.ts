/** A variable in an environment file, which may span several lines. */
interface Assignment {
  name: string;
  /** Everything before the value: whitespace, "export", the name and the equals sign. */
  head: string;
  value: string;
  first: number;
  last: number;
}

const ASSIGNMENT = /^(\s*(?:export\s+)?([A-Za-z_]\w*)\s*=\s*)(.*)$/;
const LINE_END = /\r\n|\n|\r/;
const ONLY_COMMENT = /^\s*(?:#.*)?$/;

const QUOTED_TEXT: Record<string, RegExp> = {
  '"': /^"(?:[^"\\]|\\[\s\S])*"/,
  "'": /^'[^']*'/,
  '`': /^`[^`]*`/,
};

/**
 * Returns the quoted text at the beginning of a value, or null if there is none or if anything but a comment follows
 * it. The quoted text may continue on the next lines, as private keys do.
 */
function quotedStart(start: string, lines: readonly string[], next: number): string | null {
  const quote = start[0] ?? '';
  const pattern = QUOTED_TEXT[quote];
  if (!pattern) return null;
  for (let text = start, lineIndex = next; ; ) {
    const [quoted] = pattern.exec(text) ?? [];
    if (quoted !== undefined) return ONLY_COMMENT.test(text.slice(quoted.length)) ? quoted : null;
    for (let line = ''; !line.includes(quote); lineIndex++) {
      if (lineIndex >= lines.length) return null;
      line = lines[lineIndex] ?? '';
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

/** Returns a value without its quotes, escapes and comment, as most parsers read it. */
function parseValue(value: string): string {
  const [quote] = value;
  const isQuoted = value.length > 1 && value.endsWith(quote ?? '');
  if (isQuoted && (quote === "'" || quote === '`')) return value.slice(1, -1);
  if (!isQuoted || quote !== '"') return value.replace(/(?:^|\s+)#.*$/, '').trim();
  const escapes: Record<string, string> = { n: '\n', r: '\r', t: '\t', b: '\b', f: '\f' };
  return value
    .slice(1, -1)
    .replace(/\\(?:u([\da-f]{4})|([\s\S]))/gi, (written, code?: string, character = '') =>
      code
        ? String.fromCharCode(Number.parseInt(code, 16))
        : (escapes[character] ?? (/["\\/]/.test(character) ? character : written)),
    );
}

export const parseDotenv = (text: string): Map<string, string> =>
  new Map([...assignmentsIn(linesOf(text))].map(({ name, value }) => [name, parseValue(value)]));

/** Returns a value in the form in which it has to follow the "=", so that common parsers read it correctly. */
export function escapeDotenvValue(value: string): string {
  if (/^[\w./:@+-]*$/.test(value)) return value;
  // Prefers single quotes to escapes, because few parsers support escaped quotes or backslashes.
  if (/["\\]/.test(value) && !/['\r\n]/.test(value)) return `'${value}'`;
  return JSON.stringify(value);
}

/** Sets variables in the text of an environment file, and leaves everything else unchanged. */
export function mergeDotenv(text: string, values: ReadonlyMap<string, string>): string {
  const lineEnd = text.includes('\r\n') ? '\r\n' : '\n';
  const lines: (string | null)[] = linesOf(text);
  const existing = new Map(
    [...assignmentsIn(linesOf(text))].map((assignment) => [assignment.name, assignment]),
  );
  for (const [name, value] of values) {
    const { head, first, last } = existing.get(name) ?? {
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
