import { splitIntoWords } from '../../../../base/common/unspaced-scripts';

/** Mends the loose markdown that language models write, before it is parsed. */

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

/** Some diagrams begin with an everyday word: "graph the sales" and "graph.add(node)" are none. */
const DIAGRAM =
  /^(?:(?:graph|flowchart)\s+(?:TB|TD|BT|LR|RL)\b|pie\s+(?:title|showData)\b|(?:graph|flowchart|gantt|journey|pie)[ \t;]*(?:[\r\n]|$)|(?:sequenceDiagram|classDiagram|stateDiagram|erDiagram|quadrantChart|requirementDiagram|gitGraph|C4Context)\b)/;
const COPIED_DIAGRAM_ERROR = /Syntax error in text\r?\nmermaid version [\d.]+/g;

export const looksLikeDiagram = (text: string): boolean => DIAGRAM.test(text.trim());

interface FenceFinder {
  /** Whether the line belongs to a fenced block, its first and last line included. */
  isFenced(line: string): boolean;
  /** Whether the block goes on behind that line. */
  isOpen(): boolean;
}

/** To be asked about one line after the other. */
export function fenceFinder(): FenceFinder {
  let open = '';
  return {
    isFenced(line) {
      if (!open) {
        open = ANY_FENCE.exec(line)?.[1] ?? '';
        return open !== '';
      }
      if (ANY_FENCE_END.exec(line)?.[1]?.startsWith(open)) open = '';
      return true;
    },
    isOpen: () => open !== '',
  };
}

/** Where the block ends that the first line opens; a fence with a language inside it opens another. */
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

/** An answer that stands in one fence as a whole is meant as markdown, not as code. */
export function unwrapMarkdownFence(text: string, isGrowing = false): string {
  const opening = WHOLE_FENCE.exec(text);
  // More may follow a closed fence: then it held code.
  if (!opening || (isGrowing && !opening[1])) return text;
  const lines = text.trimEnd().split('\n');
  const end = firstFenceEnd(lines);
  if (end === lines.length - 1) return lines.slice(1, -1).join('\n');
  // Not closed yet: only one that says so is known to be markdown.
  return end === -1 && opening[1] ? text.slice(opening[0].length) : text;
}

function mendListItem(line: string): string {
  const bullet = /^(\s*)[•◦]\s+(.*)$/.exec(line) ?? /^(\s+)[–—]\s+(.*)$/.exec(line);
  if (bullet) return `${bullet[1]}- ${bullet[2]}`;
  const spaced = /^(\s*)-\s{2,}(.*)$/.exec(line);
  if (spaced) return `${spaced[1]}- ${spaced[2]?.trim()}`;
  return line.replace(/^(\s*\d+)\) /, '$1. ');
}

/** Quotes and lists in each other: of more the page could not be drawn. The next mark shows as it is. */
const DEEPEST = /^((?:\s*(?:>|(?:[-*+]|\d{1,9}[.)])(?=\s))){20}\s*\d{0,9})(?=[->*+.)])/;
const RULE = /^(?:\s*-)+\s*$|^(?:\s*\*)+\s*$/;
const limitDepth = (line: string) => (RULE.test(line) ? line : line.replace(DEEPEST, '$1\\'));

/** Data without a space is no text: read as markdown it would hold up the page. */
const isData = (line: string) =>
  line.length > LONGEST_WORD && splitIntoWords(line).some((word) => word.length > LONGEST_WORD);
const fenceData = (line: string) => (isData(line) ? ['```', line, '```'] : [line]);

/** Plain text whose headings, code and diagrams are told by their look alone. */
function addStructure(lines: readonly string[]): string[] {
  const found: string[] = [];
  for (let index = 0; index < lines.length; ) {
    const line = lines[index] ?? '';
    let end = index;
    if (INDENT.test(line)) while (INDENT.test(lines[end] ?? '')) end++;
    if (end - index > 1) {
      const code = lines.slice(index, end).map((indented) => indented.replace(INDENT, ''));
      found.push(looksLikeDiagram(code[0] ?? '') ? '```mermaid' : '```', ...code, '```');
      index = end;
    } else if (looksLikeDiagram(line)) {
      end = index;
      while (end < lines.length && lines[end]?.trim()) end++;
      found.push('```mermaid', ...lines.slice(index, end), '```');
      index = end;
    } else {
      found.push(LABEL.test(line) ? `## ${line.slice(0, -1)}` : line);
      index++;
    }
  }
  return found;
}

/** A heading or a list begins a block of its own only after a blank line. */
function separateBlocks(lines: readonly string[]): string[] {
  const fences = fenceFinder();
  const separated: string[] = [];
  for (const line of lines) {
    if (!fences.isFenced(line)) {
      const before = separated.at(-1) ?? '';
      const isHeading = HEADING.test(line);
      const begins = isHeading || (LIST_ITEM.test(line) && !LIST_ITEM.test(before));
      if (begins && before.trim()) separated.push('');
    }
    separated.push(line);
  }
  return separated;
}

/** Whether a text has headings, lists or code that are marked as such. */
export const hasStructure = (text: string): boolean =>
  text.split('\n').some((line) => STRUCTURE.test(line));

export function normalizeMarkdown(text: string, isStructured = hasStructure(text)): string {
  const lines = text.split('\n');
  const fences = fenceFinder();
  const mended: string[] = [];
  let loose: string[] = [];
  const endLoose = () => {
    mended.push(...(isStructured ? loose : addStructure(loose)));
    loose = [];
  };
  for (const line of lines) {
    if (fences.isFenced(line)) {
      endLoose();
      mended.push(line);
    } else {
      loose.push(...fenceData(limitDepth(mendListItem(line))));
    }
  }
  endLoose();
  return separateBlocks(mended).join('\n').replace(COPIED_DIAGRAM_ERROR, '');
}
