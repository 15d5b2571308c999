/** Markup that a model has written for tools or for itself. Answers can contain it, but the user shouldn't see it. */
const MARKUP = /<(?:tool_activity|invoke|STEP_RECAP|NEXT_ACTION|!\[CDATA)/i;
const RECAP_TAG = /<(?<slash>\/?)(?<name>STEP_RECAP|NEXT_ACTION)\b[^<>]*>/gi;
const FENCE = /^[ \t]*(`{3,}|~{3,})/;

/** Applies a function to all parts of a text outside of fenced code blocks. */
function transformOutsideCodeFences(text: string, transform: (section: string) => string): string {
  const pieces: string[] = [];
  let section = '';
  let openFence: string | null = null;
  const endSection = () => {
    if (section) pieces.push(transform(section));
    section = '';
  };
  for (const line of text.split(/(?<=\n)/)) {
    const fence = FENCE.exec(line)?.[1];
    if (openFence !== null) {
      pieces.push(line);
      if (fence?.startsWith(openFence)) openFence = null;
    } else if (fence) {
      endSection();
      pieces.push(line);
      openFence = fence;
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
  const tagPattern = new RegExp(`<(?<slash>/?)${name}\\b[^<>]*>`, 'gi');
  const removedPieces: Piece[] = [];
  let openElement: { start: number; contentStart: number } | null = null;
  const closeElement = (contentEnd: number, end: number) => {
    if (openElement && shouldRemove(text.slice(openElement.contentStart, contentEnd))) {
      removedPieces.push({ start: openElement.start, end });
    }
    openElement = null;
  };
  for (const tag of text.matchAll(tagPattern)) {
    const tagEnd = tag.index + tag[0].length;
    if (tag.groups?.slash) closeElement(tag.index, tagEnd);
    else openElement ??= { start: tag.index, contentStart: tagEnd };
  }
  // Close an element that is still open at the end, because a streaming answer can stop in the middle of one.
  if (name === 'tool_activity') closeElement(text.length, text.length);
  return removedPieces.length > 0 ? withoutPieces(text, removedPieces) : text;
}

/**
 * Removes recaps and suggestions, which models write in tags such as `<STEP_RECAP>`. An opening tag only counts at the
 * start of a line or directly after another recap.
 */
function withoutRecaps(text: string): string {
  const recaps: Piece[] = [];
  // The start positions of the open tags, by name. A tag in the middle of a sentence is treated as plain text, and its
  // position is null.
  const openTags: Record<string, (number | null)[]> = { STEP_RECAP: [], NEXT_ACTION: [] };
  let previousEnd = 0;
  let followsRecap = true;
  for (const tag of text.matchAll(RECAP_TAG)) {
    const { slash, name = '' } = tag.groups ?? {};
    const tagEnd = tag.index + tag[0].length;
    const openTagsOfName = openTags[name.toUpperCase()] ?? [];
    if (slash) {
      const start = openTagsOfName.pop() ?? null;
      if (start !== null) recaps.push({ start, end: tagEnd });
      followsRecap = start !== null;
    } else {
      const textBefore = text.slice(previousEnd, tag.index);
      const lineBreak = textBefore.lastIndexOf('\n');
      const isAfterBlanks = !textBefore.slice(lineBreak + 1).trim();
      const beginsRecap = isAfterBlanks && (followsRecap || lineBreak >= 0);
      openTagsOfName.push(beginsRecap ? tag.index : null);
      followsRecap = false;
    }
    previousEnd = tagEnd;
  }
  return recaps.length > 0 ? withoutPieces(text, recaps) : text;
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
