import { splitIntoWords } from '../../../../base/common/unspaced-scripts';

/** Corrects the irregular markdown that language models write, before it is parsed. */

const FENCE = /^\s*(`{3,})/;
const FENCE_END = /^\s*(`{3,})\s*$/;
const ANY_FENCE = /^\s*(`{3,}(?=[^`]*$)|~{3,})/;
const ANY_FENCE_END = /^\s*(`{3,}|~{3,})\s*$/;
const WHOLE_FENCE = /^```(markdown|md)?\r?\n/;

const HEADING = /^#{1,6} /;
const LIST_ITEM = /^\s*(?:[-*+]|\d+\.) /;
const LABEL = /^[A-Za-z0-9 ()',/.&-]{1,79}:$/;
const INDENT = /^(?:\t| {4})/;
const STRUCTURE = /^\s{0,3}(?:#{1,6}\s|```|[-*+]\s|\d+[.)]\s|>\s|\|.*\|)/;

const LONGEST_WORD = 10_000;

/**
 * Matches the first line of a diagram. Some keywords are everyday words, but texts such as "graph the sales" and
 * "graph.add(node)" must not match.
 */
const DIAGRAM =
  /^(?:(?:graph|flowchart)\s+(?:TB|TD|BT|LR|RL)\b|pie\s+(?:title|showData)\b|(?:graph|flowchart|gantt|journey|pie)[ \t;]*(?:[\r\n]|$)|(?:sequenceDiagram|classDiagram|stateDiagram|erDiagram|quadrantChart|requirementDiagram|gitGraph|C4Context)\b)/;
const COPIED_DIAGRAM_ERROR = /Syntax error in text\r?\nmermaid version [\d.]+/g;

export const looksLikeDiagram = (text: string): boolean => DIAGRAM.test(text.trim());

interface FenceFinder {
  /** Returns whether the line belongs to a fenced code block, including its first and last line. */
  isFenced(line: string): boolean;
  /** Returns whether the last line that was checked is inside a code block that hasn't ended yet. */
  isOpen(): boolean;
}

/** Creates a finder for fenced code blocks. Its `isFenced` must be called with each line of a text, in order. */
export function createCodeFenceFinder(): FenceFinder {
  let openingFence = '';
  return {
    isFenced(line) {
      if (!openingFence) {
        openingFence = ANY_FENCE.exec(line)?.[1] ?? '';
        return openingFence !== '';
      }
      // The closing fence can be longer than the opening one, but not shorter.
      if (ANY_FENCE_END.exec(line)?.[1]?.startsWith(openingFence)) openingFence = '';
      return true;
    },
    isOpen: () => openingFence !== '',
  };
}

function firstFenceEnd(lines: readonly string[]): number {
  let depth = 1;
  for (let index = 1; index < lines.length; index++) {
    const line = lines[index] ?? '';
    if (FENCE_END.test(line)) depth--;
    else if (FENCE.test(line)) depth++;
    if (depth === 0) return index;
  }
  return -1;
}

/** Removes a code fence around a whole answer, because such an answer contains markdown and not code. */
export function unwrapMarkdownFence(text: string, isGrowing = false): string {
  const opening = WHOLE_FENCE.exec(text);
  if (!opening || (isGrowing && !opening[1])) return text;
  const lines = text.trimEnd().split('\n');
  const end = firstFenceEnd(lines);
  if (end === lines.length - 1) return lines.slice(1, -1).join('\n');
  return end === -1 && opening[1] ? text.slice(opening[0].length) : text;
}

function normalizeListItem(line: string): string {
  const bullet = /^(\s*)[•◦]\s+(.*)$/.exec(line) ?? /^(\s+)[–—]\s+(.*)$/.exec(line);
  if (bullet) return `${bullet[1]}- ${bullet[2]}`;
  const spaced = /^(\s*)-\s{2,}(.*)$/.exec(line);
  if (spaced) return `${spaced[1]}- ${spaced[2]?.trim()}`;
  return line.replace(/^(\s*\d+)\) /, '$1. ');
}

/**
 * Matches 20 nested quotation or list markers if another one follows. `limitDepth` escapes that 21st marker, because
 * the window can't render deeper nesting.
 */
const DEEPEST = /^((?:\s*(?:>|(?:[-*+]|\d{1,9}[.)])(?=\s))){20}\s*\d{0,9})(?=[->*+.)])/;
const RULE = /^(?:\s*-)+\s*$|^(?:\s*\*)+\s*$/;
const limitDepth = (line: string) => (RULE.test(line) ? line : line.replace(DEEPEST, '$1\\'));

/**
 * Returns whether a line contains a very long word, such as encoded data. Parsing it as markdown would block the
 * window.
 */
const isData = (line: string) =>
  line.length > LONGEST_WORD && splitIntoWords(line).some((word) => word.length > LONGEST_WORD);
const fenceData = (line: string) => (isData(line) ? ['```', line, '```'] : [line]);

/** Returns the index of the first line from `start` on for which `matches` returns false. */
function findEndOfLines(
  lines: readonly string[],
  start: number,
  matches: (line: string) => boolean,
): number {
  let end = start;
  while (end < lines.length && matches(lines[end] ?? '')) end++;
  return end;
}

/** Adds markdown to plain text: recognizes headings, code and diagrams by their wording and indentation. */
function addStructure(lines: readonly string[]): string[] {
  const result: string[] = [];
  let index = 0;
  while (index < lines.length) {
    const line = lines[index] ?? '';
    const codeEnd = findEndOfLines(lines, index, (codeLine) => INDENT.test(codeLine));
    if (codeEnd - index > 1) {
      const code = lines.slice(index, codeEnd).map((codeLine) => codeLine.replace(INDENT, ''));
      result.push(looksLikeDiagram(code[0] ?? '') ? '```mermaid' : '```', ...code, '```');
      index = codeEnd;
    } else if (looksLikeDiagram(line)) {
      const diagramEnd = findEndOfLines(lines, index, (diagramLine) => diagramLine.trim() !== '');
      result.push('```mermaid', ...lines.slice(index, diagramEnd), '```');
      index = diagramEnd;
    } else {
      result.push(LABEL.test(line) ? `## ${line.slice(0, -1)}` : line);
      index++;
    }
  }
  return result;
}

/** Inserts a blank line before headings and lists, where it is missing. */
function separateBlocks(lines: readonly string[]): string[] {
  const fences = createCodeFenceFinder();
  const separated: string[] = [];
  for (const line of lines) {
    if (!fences.isFenced(line)) {
      const previousLine = separated.at(-1) ?? '';
      const isHeading = HEADING.test(line);
      const startsBlock = isHeading || (LIST_ITEM.test(line) && !LIST_ITEM.test(previousLine));
      if (startsBlock && previousLine.trim()) separated.push('');
    }
    separated.push(line);
  }
  return separated;
}

/** Returns whether a text contains markdown headings, lists, quotations, tables or code blocks. */
export const hasMarkdownStructure = (text: string): boolean =>
  text.split('\n').some((line) => STRUCTURE.test(line));

/**
 * Corrects the markdown of an answer. If the answer contains no markdown (`isStructured` is false), also recognizes
 * headings, code and diagrams in its plain text.
 */
export function normalizeMarkdown(text: string, isStructured = hasMarkdownStructure(text)): string {
  const lines = text.split('\n');
  const fences = createCodeFenceFinder();
  const normalized: string[] = [];
  /** The lines since the last code block. `addStructure` needs them together, because it recognizes whole blocks. */
  let linesOutsideCode: string[] = [];
  const addLinesOutsideCode = () => {
    normalized.push(...(isStructured ? linesOutsideCode : addStructure(linesOutsideCode)));
    linesOutsideCode = [];
  };
  for (const line of lines) {
    if (fences.isFenced(line)) {
      addLinesOutsideCode();
      normalized.push(line);
    } else {
      linesOutsideCode.push(...fenceData(limitDepth(normalizeListItem(line))));
    }
  }
  addLinesOutsideCode();
  return separateBlocks(normalized).join('\n').replace(COPIED_DIAGRAM_ERROR, '');
}
