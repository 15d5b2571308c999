/** A variable in an environment file. Its assignment may span several lines. */
interface Assignment {
  name: string;
  /** The part of an environment file's line before the variable's value, such as "export NAME=". */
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
 * Returns the quoted text at the beginning of a value, with its quotes. Returns null if there is none, or if anything
 * but a comment follows it.
 */
function findQuotedText(
  valueStart: string,
  lines: readonly string[],
  nextLineIndex: number,
): string | null {
  const quote = valueStart[0] ?? '';
  const pattern = QUOTED_TEXT[quote];
  if (!pattern) return null;
  let text = valueStart;
  let quotedText = pattern.exec(text)?.[0];
  for (let index = nextLineIndex; quotedText === undefined; index += 1) {
    const line = lines[index];
    if (line === undefined) return null;
    text += `\n${line}`;
    if (line.includes(quote)) quotedText = pattern.exec(text)?.[0];
  }
  const rest = text.slice(quotedText.length);
  return ONLY_COMMENT.test(rest) ? quotedText : null;
}

function* assignmentsIn(lines: readonly string[]): Generator<Assignment> {
  for (let first = 0; first < lines.length; first++) {
    const [, head = '', name, start = ''] = ASSIGNMENT.exec(lines[first] ?? '') ?? [];
    if (!name) continue;
    const quotedText = findQuotedText(start, lines, first + 1);
    const lineCount = quotedText?.split('\n').length ?? 1;
    const last = first + lineCount - 1;
    yield { name, head, value: quotedText ?? start, first, last };
    first = last;
  }
}

const linesOf = (text: string): string[] => {
  const lines = text.split(LINE_END);
  if (lines.at(-1) === '') lines.pop();
  return lines;
};

/** Replaces escape sequences such as `\n` and `\u00e9` by their characters. Leaves unknown ones unchanged. */
function replaceEscapes(text: string): string {
  const characters: Record<string, string> = {
    n: '\n',
    r: '\r',
    t: '\t',
    b: '\b',
    f: '\f',
    '"': '"',
    '\\': '\\',
    '/': '/',
  };
  return text.replace(
    /\\(?:u([\da-f]{4})|([\s\S]))/gi,
    (sequence, characterCode?: string, escaped = '') =>
      characterCode
        ? String.fromCharCode(Number.parseInt(characterCode, 16))
        : (characters[escaped] ?? sequence),
  );
}

/** Returns a value without its quotes, escapes and comment, as most parsers read it. */
function parseValue(value: string): string {
  const [quote = ''] = value;
  const isQuoted = value.length > 1 && value.endsWith(quote);
  const content = value.slice(1, -1);
  if (isQuoted && (quote === "'" || quote === '`')) return content;
  if (isQuoted && quote === '"') return replaceEscapes(content);
  return value.replace(/(?:^|\s+)#.*$/, '').trim();
}

export const parseDotenv = (text: string): Map<string, string> =>
  new Map([...assignmentsIn(linesOf(text))].map(({ name, value }) => [name, parseValue(value)]));

/**
 * Returns whether a value can only be written with escaped quotes or backslashes, which many parsers read incorrectly.
 */
export const needsDotenvEscapes = (value: string): boolean =>
  /["\\]/.test(value) && /['\r\n]/.test(value);

/**
 * Adds quotes and escapes to a value if they are necessary, so that common parsers read it correctly from an `.env`
 * file.
 */
export function escapeDotenvValue(value: string): string {
  if (/^[\w./:@+-]*$/.test(value)) return value;
  if (/["\\]/.test(value) && !needsDotenvEscapes(value)) return `'${value}'`;
  return JSON.stringify(value);
}

/** Sets variables in the text of an environment file, and leaves everything else unchanged. */
export function mergeDotenv(text: string, values: ReadonlyMap<string, string>): string {
  const lineEnd = text.includes('\r\n') ? '\r\n' : '\n';
  const lines: (string | null)[] = linesOf(text);
  const assignments = new Map(
    [...assignmentsIn(linesOf(text))].map((assignment) => [assignment.name, assignment]),
  );
  for (const [name, value] of values) {
    const newValue = escapeDotenvValue(value);
    const assignment = assignments.get(name);
    if (assignment) {
      const { head, first, last } = assignment;
      lines[first] = head + newValue;
      // Removes the remaining lines of the old value if it spanned several lines.
      lines.fill(null, first + 1, last + 1);
    } else {
      lines.push(`${name}=${newValue}`);
    }
  }
  const result = lines.filter((line) => line !== null).join(lineEnd);
  return result && result + lineEnd;
}
