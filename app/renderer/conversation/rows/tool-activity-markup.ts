/** Markup that a model has written for tools or for itself. Answers can contain it, but the user shouldn't see it. */
const MARKUP = /<(?:tool_activity|invoke|STEP_RECAP|NEXT_ACTION|!\[CDATA)/i;
const RECAP_TAG = /<(\/?)(STEP_RECAP|NEXT_ACTION)\b[^<>]*>/gi;
const FENCE = /^[ \t]*(`{3,}|~{3,})/;

/** Applies a function to all parts of a text outside of fenced code blocks. */
function transformOutsideCodeFences(text: string, transform: (section: string) => string): string {
  const pieces: string[] = [];
  let section = '';
  let fence: string | null = null;
  const endSection = () => {
    if (section) pieces.push(transform(section));
    section = '';
  };
  for (const line of text.split(/(?<=\n)/)) {
    const run = FENCE.exec(line)?.[1];
    if (fence !== null) {
      pieces.push(line);
      if (run?.startsWith(fence)) fence = null;
    } else if (run) {
      endSection();
      pieces.push(line);
      fence = run;
    } else {
      section += line;
    }
  }
  endSection();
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

/** Replaces parts of a text with blank lines. The parts may overlap. */
function withoutPieces(text: string, pieces: Piece[]): string {
  const kept: string[] = [];
  let position = 0;
  for (const { start, end } of pieces.sort((a, b) => a.start - b.start)) {
    if (start >= position) kept.push(text.slice(position, start));
    position = Math.max(position, end);
  }
  return [...kept, text.slice(position)].join('\n\n');
}

/**
 * Removes elements if `shouldRemove` returns true for their content. Reads all tags in a single pass, which is fast
 * even if many tags aren't closed.
 */
function withoutElements(
  text: string,
  name: 'tool_activity' | 'invoke',
  shouldRemove: (content: string) => boolean,
): string {
  const tags = new RegExp(`<(/?)${name}\\b[^<>]*>`, 'gi');
  const pieces: Piece[] = [];
  let open: { start: number; contentStart: number } | null = null;
  const close = (contentEnd: number, end: number) => {
    if (open && shouldRemove(text.slice(open.contentStart, contentEnd))) {
      pieces.push({ start: open.start, end });
    }
    open = null;
  };
  for (const { index, 0: tag, 1: slash } of text.matchAll(tags)) {
    const end = index + tag.length;
    if (slash) close(index, end);
    else open ??= { start: index, contentStart: end };
  }
  // Closes the last element, which has no closing tag while the answer is still growing.
  if (name === 'tool_activity') close(text.length, text.length);
  return pieces.length > 0 ? withoutPieces(text, pieces) : text;
}

/** Removes recap elements, but only if they are at the beginning of a line or directly after another recap. */
function withoutRecaps(text: string): string {
  const pieces: Piece[] = [];
  /**
   * The positions of tags that haven't been closed yet, or null for tags in the middle of a line, which don't begin a
   * recap.
   */
  const open: Record<string, (number | null)[]> = { STEP_RECAP: [], NEXT_ACTION: [] };
  let lastEnd = 0;
  let followsRecap = true;
  for (const { index, 0: tag, 1: slash, 2: name = '' } of text.matchAll(RECAP_TAG)) {
    const before = text.slice(lastEnd, index);
    const lineBreak = before.lastIndexOf('\n');
    const startsLine = (followsRecap || lineBreak >= 0) && !before.slice(lineBreak + 1).trim();
    const openTags = open[name.toUpperCase()] ?? [];
    const start = slash ? (openTags.pop() ?? null) : null;
    if (!slash) openTags.push(startsLine ? index : null);
    lastEnd = index + tag.length;
    followsRecap = start !== null;
    if (start !== null) pieces.push({ start, end: lastEnd });
  }
  return pieces.length > 0 ? withoutPieces(text, pieces) : text;
}

function unwrapCdata(text: string): string {
  const trimmedText = text.trim();
  return /^<!\[CDATA\[/i.test(trimmedText) && trimmedText.indexOf(']]>') === trimmedText.length - 3
    ? trimmedText.slice(9, -3)
    : text;
}

const MANY_LINE_BREAKS = /\n(?:[ \t\r]*\n){2,}/g;

export function stripToolActivityMarkup(text: string): string {
  // Returns early, because most answers need no changes, and this function runs each time an answer grows.
  if (!MARKUP.test(text) && text.search(MANY_LINE_BREAKS) < 0) return text.trim();
  return transformOutsideCodeFences(unwrapCdata(text), (section) => {
    const withoutCalls = withoutElements(
      withoutElements(section, 'tool_activity', looksLikeToolActivity),
      'invoke',
      () => true,
    );
    return withoutRecaps(withoutCalls).replace(MANY_LINE_BREAKS, '\n\n');
  }).trim();
}
