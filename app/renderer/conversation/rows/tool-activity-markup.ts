/** Answers can hold markup that a model wrote for tools, or for itself. It is not for the reader. */

const MARKUP = /<(?:tool_activity|invoke|STEP_RECAP|NEXT_ACTION|!\[CDATA)/i;
const RECAP_TAG = /<(\/?)(STEP_RECAP|NEXT_ACTION)\b[^<>]*>/gi;
const FENCE = /^[ \t]*(`{3,}|~{3,})/;

/** Changes a text everywhere but in its fenced code, which the reader shall see as it is. */
function transformOutsideCodeFences(text: string, transform: (stretch: string) => string): string {
  const pieces: string[] = [];
  let stretch = '';
  let fence: string | null = null;
  const endStretch = () => {
    if (stretch) pieces.push(transform(stretch));
    stretch = '';
  };
  for (const line of text.split(/(?<=\n)/)) {
    const run = FENCE.exec(line)?.[1];
    if (fence !== null) {
      pieces.push(line);
      if (run?.startsWith(fence)) fence = null;
    } else if (run) {
      endStretch();
      pieces.push(line);
      fence = run;
    } else {
      stretch += line;
    }
  }
  endStretch();
  return pieces.join('');
}

function looksLikeToolActivity(content: string): boolean {
  return (
    /^[^\S\n]*<invoke\b/im.test(content) ||
    /<\/invoke\b|<\/?parameter\b/i.test(content) ||
    (/^[^\S\n]*Tool:\s/im.test(content) && /^[^\S\n]*Status:\s/im.test(content))
  );
}

interface Piece {
  start: number;
  end: number;
}

/** The text with a blank line where the pieces were. They may lie inside one another. */
function withoutPieces(text: string, pieces: Piece[]): string {
  const kept: string[] = [];
  let position = 0;
  for (const { start, end } of pieces.sort((a, b) => a.start - b.start)) {
    if (start >= position) kept.push(text.slice(position, start));
    position = Math.max(position, end);
  }
  return [...kept, text.slice(position)].join('\n\n');
}

/** One look from tag to tag: a long text with many open ones must not cost more than its length. */
function withoutElements(
  text: string,
  name: 'tool_activity' | 'invoke',
  isMeant: (content: string) => boolean,
): string {
  const tags = new RegExp(`<(/?)${name}\\b[^<>]*>`, 'gi');
  const pieces: Piece[] = [];
  let open: { start: number; contentStart: number } | null = null;
  const close = (contentEnd: number, end: number) => {
    if (open && isMeant(text.slice(open.contentStart, contentEnd))) {
      pieces.push({ start: open.start, end });
    }
    open = null;
  };
  for (const { index, 0: tag, 1: slash } of text.matchAll(tags)) {
    const end = index + tag.length;
    if (slash) close(index, end);
    else open ??= { start: index, contentStart: end };
  }
  // A call that is still being written.
  if (name === 'tool_activity') close(text.length, text.length);
  return pieces.length > 0 ? withoutPieces(text, pieces) : text;
}

/** Recaps count where they begin a line, or stand behind another one. */
function withoutRecaps(text: string): string {
  const pieces: Piece[] = [];
  /** Where each one that is still open begins, or null for a mere mention in a line. */
  const open: Record<string, (number | null)[]> = { STEP_RECAP: [], NEXT_ACTION: [] };
  let lastEnd = 0;
  let isFree = true;
  for (const { index, 0: tag, 1: slash, 2: name = '' } of text.matchAll(RECAP_TAG)) {
    const before = text.slice(lastEnd, index);
    const lineBreak = before.lastIndexOf('\n');
    const startsLine = (isFree || lineBreak >= 0) && !before.slice(lineBreak + 1).trim();
    const starts = open[name.toUpperCase()] ?? [];
    const start = slash ? (starts.pop() ?? null) : null;
    if (!slash) starts.push(startsLine ? index : null);
    lastEnd = index + tag.length;
    isFree = start !== null;
    if (start !== null) pieces.push({ start, end: lastEnd });
  }
  return pieces.length > 0 ? withoutPieces(text, pieces) : text;
}

function unwrapCdata(text: string): string {
  const whole = text.trim();
  return /^<!\[CDATA\[/i.test(whole) && whole.indexOf(']]>') === whole.length - 3
    ? whole.slice(9, -3)
    : text;
}

const MANY_LINE_BREAKS = /\n(?:[ \t\r]*\n){2,}/g;

export function stripToolActivityMarkup(text: string): string {
  // Nearly every answer, again with every word that it grows by.
  if (!MARKUP.test(text) && text.search(MANY_LINE_BREAKS) < 0) return text.trim();
  return transformOutsideCodeFences(unwrapCdata(text), (stretch) => {
    const withoutCalls = withoutElements(
      withoutElements(stretch, 'tool_activity', looksLikeToolActivity),
      'invoke',
      () => true,
    );
    return withoutRecaps(withoutCalls).replace(MANY_LINE_BREAKS, '\n\n');
  }).trim();
}
