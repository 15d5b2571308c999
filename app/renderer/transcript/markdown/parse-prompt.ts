import type { Nodes, Paragraph, Parents, Root } from 'mdast';
import { findAndReplace } from 'mdast-util-find-and-replace';
import { visit } from 'unist-util-visit';
import { markdownToPlainText } from '../../../../base/common/markdown-to-plain-text';
import { MARKED_UNSPACED, WORD_LETTER } from '../../../../base/common/unspaced-scripts';
import { classifySmartLink } from '../../services/links/smart-link';
import { markdownReader } from './markdown-reader';

/** Reading a longer one would hold up the page. */
const LONGEST_MARKDOWN = 10_000;
/** Nobody quotes within so many quotations: it is a line of signs, and would take the reader's whole stack. */
const TOO_DEEP = /^(?:[ \t]*(?:>|[-+*][ \t]|\d{1,9}[.)][ \t])){20}/m;

/** A backslash, "<a@b.example>", "&lt;", tags and "[notes]: …" are only text, and "# …" for now. */
const DISABLED = [
  'autolink',
  'characterEscape',
  'characterReference',
  'definition',
  'gfmFootnoteDefinition',
  'hardBreakEscape',
  'headingAtx',
  'htmlFlow',
  'htmlText',
];
const parser = markdownReader()
  .data('micromarkExtensions', [{ disable: { null: DISABLED } }])
  .freeze();

const WORD_END = new RegExp(`${WORD_LETTER}|[_)\\]\\\\]`, 'u');
const IS_UNSPACED = new RegExp(`^${MARKED_UNSPACED}`, 'u');
const MARKS = { emphasis: '*', strong: '**', delete: '~~' } as const;
const ADDRESS = /https?:\/\/[^\s<>"'`]*[^\s<>"'`.,:;!?)\]}]/gi;

/** Whether the composer marks words so: `a*b*c`, "*.ts, *.js" and `[key](value)` are no markup. */
function isMarked(node: Nodes, raw: string, before: string): boolean {
  const isWord = IS_UNSPACED.test(raw);
  const isInWord = !isWord && WORD_END.test(before);
  switch (node.type) {
    case 'emphasis':
    case 'strong':
    case 'delete': {
      const mark = MARKS[node.type];
      const words = raw.slice(mark.length, -mark.length);
      const isPath = (!isWord && before === '/') || /^[.,:;/)\]}]/.test(words);
      return raw.startsWith(mark) && !isInWord && !isPath && !/\n|\\$/.test(words);
    }
    case 'inlineCode':
      return before !== '\\' && !/[`\n]/.test(raw.slice(1, -1));
    case 'image':
    case 'link':
      return (
        !isInWord && !node.title && /[./:]/.test(node.url) && classifySmartLink(node.url) !== null
      );
    default:
      return true;
  }
}

/** As the composer shows it. */
const labelOf = (raw: string) =>
  markdownToPlainText(
    raw.slice(raw.indexOf('[') + 1, raw.lastIndexOf('](')).replace(/\\([\\[\]])/g, '$1'),
  );

const HEADING = /^(#{1,6}) (?=\S)/;

/** Between other lines "# …" is a comment, as in a script. */
function markHeading(line: Paragraph, { children }: Parents): void {
  const [first] = line.children;
  const [marks, signs] = (first?.type === 'text' && HEADING.exec(first.value)) || [];
  const place = line.position;
  if (first?.type !== 'text' || !marks || !signs || !place) return;
  const isBeside = ({ position }: Nodes) =>
    position?.end.line === place.start.line - 1 || position?.start.line === place.end.line + 1;
  if (place.start.line !== place.end.line || children.some(isBeside)) return;
  first.value = first.value.slice(marks.length);
  Object.assign(line, { type: 'heading', depth: signs.length });
}

/** Reads a prompt, and leaves marks that its author did not mean as such in the text. */
function read(source: string): Root {
  const tree = parser.parse(source);
  visit(tree, (node, index, parent) => {
    const { start, end } = node.position ?? {};
    if (!parent || index === undefined || start?.offset === undefined) return;
    const raw = source.slice(start.offset, end?.offset);
    if (!isMarked(node, raw, source.charAt(start.offset - 1))) {
      parent.children[index] = { type: 'text', value: raw };
    } else if (node.type === 'paragraph') {
      markHeading(node, parent);
    } else if (node.type === 'listItem') {
      // Only paragraphs show their lines.
      node.spread ||= raw.includes('\n');
    } else if (node.type === 'image') {
      node.alt = labelOf(raw);
    } else if (node.type === 'link' && raw.startsWith('[')) {
      node.children = [{ type: 'text', value: labelOf(raw) }];
    }
  });
  return tree;
}

const lettersOf = (table: string) => table.replace(/[\s|:-]/g, '');

/** What was read, as the composer would have written it. */
function write(node: Nodes, source: string): string {
  const { start, end } = node.position ?? {};
  const raw = start ? source.slice(start.offset, end?.offset) : '';
  const parts = 'children' in node ? node.children.map((child) => write(child, source)) : [];
  const words = parts.join('');
  const lines = parts.join('\n');
  switch (node.type) {
    case 'root':
      return lines;
    case 'heading':
      return `${'#'.repeat(node.depth)} ${words}`;
    case 'blockquote':
      return lines.replace(/^/gm, '> ');
    case 'list':
      return parts
        .map((item, index) => {
          const marker = node.ordered ? `${(node.start ?? 1) + index}. ` : '- ';
          return marker + item.replaceAll('\n', `\n${' '.repeat(marker.length)}`);
        })
        .join('\n');
    case 'listItem': {
      const task = node.checked ? '[x] ' : '[ ] ';
      return typeof node.checked === 'boolean' ? task + lines : lines;
    }
    case 'code': {
      const [fence = ''] = /^`{3,}/.exec(raw) ?? [];
      const language = [node.lang, node.meta].filter(Boolean).join(' ');
      return `${fence}${language}\n${node.value}\n${fence}`;
    }
    case 'table': {
      const columns = node.align?.length ?? 0;
      const isWhole = node.children.every(({ children }) => children.length <= columns);
      const isSame = raw.startsWith('|') && lettersOf(words) === lettersOf(raw);
      return isWhole && isSame ? raw : '';
    }
    case 'emphasis':
    case 'strong':
    case 'delete':
      return MARKS[node.type] + words + MARKS[node.type];
    case 'link':
    case 'image':
    case 'inlineCode':
      return raw || words;
    case 'break':
      return '\n';
    case 'text':
      return node.value;
    default:
      return words;
  }
}

/** Blank lines between blocks, and blanks at the ends of lines, change nothing. */
const withoutBlanks = (text: string) =>
  text
    .replace(/[ \t]+$/gm, '')
    .replace(/^>*\n/gm, '')
    .trimEnd();

const saysTheSame = (one: string, other: string) => withoutBlanks(one) === withoutBlanks(other);

/** What shows its lines, and links to the addresses in them. */
function linesOf(text: string): Paragraph {
  const lines: Paragraph = { type: 'paragraph', children: [{ type: 'text', value: text }] };
  findAndReplace(lines, [
    ADDRESS,
    (url: string) => ({ type: 'link', url, children: [{ type: 'text', value: url }] }),
  ]);
  return lines;
}

/** Many write lists in ways of their own, such as "  * x": these alone show their lines then. */
function withOwnLists(tree: Root, source: string): Root {
  const children = tree.children.map((block) => {
    const { start, end } = block.position ?? {};
    if (block.type !== 'list' || start?.offset === undefined) return block;
    const raw = source.slice(start.offset - start.column + 1, end?.offset);
    return saysTheSame(write(block, source), raw) ? block : linesOf(raw);
  });
  return { ...tree, children };
}

const isPlain = (node: Nodes): boolean =>
  node.type === 'text' ||
  node.type === 'link' ||
  ((node.type === 'root' || node.type === 'paragraph') && node.children.every(isPlain));

/**
 * A prompt is markdown where the composer would have written it so. Any other shows its lines: code and
 * logs would lose characters.
 */
export function parsePrompt(text: string): Root {
  if (text.length <= LONGEST_MARKDOWN && !TOO_DEEP.test(text)) {
    const tree = read(text);
    if (saysTheSame(write(tree, text), text)) return tree;
    const mixed = withOwnLists(tree, text);
    if (!isPlain(mixed) && saysTheSame(write(mixed, text), text)) return mixed;
  }
  return { type: 'root', children: [linesOf(text)] };
}
