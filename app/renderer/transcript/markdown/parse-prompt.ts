import type { Nodes, Paragraph, Parents, Root } from 'mdast';
import { findAndReplace } from 'mdast-util-find-and-replace';
import { visit } from 'unist-util-visit';
import { markdownToPlainText } from '../../../../base/common/markdown-to-plain-text';
import { MARKED_UNSPACED, WORD_LETTER } from '../../../../base/common/unspaced-scripts';
import { classifySmartLink } from '../../services/links/smart-link';
import { createMarkdownParser } from './markdown-parser';

/** Prompts above this length are shown as plain lines, because parsing them would block the window. */
const LONGEST_MARKDOWN = 10_000;
/** Matches a line with 20 nested quotation or list markers. Parsing it could overflow the stack. */
const TOO_DEEP = /^(?:[ \t]*(?:>|[-+*][ \t]|\d{1,9}[.)][ \t])){20}/m;

/**
 * The markdown syntax that the parser ignores, so that prompts show it as plain text. Headings are an exception:
 * `markHeading` parses them.
 */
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
const parser = createMarkdownParser()
  .data('micromarkExtensions', [{ disable: { null: DISABLED } }])
  .freeze();

const WORD_END = new RegExp(`${WORD_LETTER}|[_)\\]\\\\]`, 'u');
const IS_UNSPACED = new RegExp(`^${MARKED_UNSPACED}`, 'u');
const MARKS = { emphasis: '*', strong: '**', delete: '~~' } as const;
const ADDRESS = /https?:\/\/[^\s<>"'`]*[^\s<>"'`.,:;!?)\]}]/gi;

/**
 * Returns whether the composer could have written this markup. If not, it is probably plain text, as in `a*b*c`, "*.ts,
 * *.js" and `[key](value)`.
 */
function isComposerMarkup(node: Nodes, raw: string, textBefore: string): boolean {
  // In languages without spaces between words, such as Chinese, markup can directly follow a letter.
  const isUnspaced = IS_UNSPACED.test(raw);
  const isInWord = !isUnspaced && WORD_END.test(textBefore);
  switch (node.type) {
    case 'emphasis':
    case 'strong':
    case 'delete': {
      const mark = MARKS[node.type];
      const content = raw.slice(mark.length, -mark.length);
      // An asterisk after a slash, as in `src/*.ts`, belongs to a pattern for file names and isn't markup.
      const isAfterSlash = !isUnspaced && textBefore === '/';
      const isPathPattern = isAfterSlash || /^[.,:;/)\]}]/.test(content);
      const hasLineBreak = /\n|\\$/.test(content);
      return raw.startsWith(mark) && !isInWord && !isPathPattern && !hasLineBreak;
    }
    case 'inlineCode': {
      const isEscaped = textBefore === '\\';
      const code = raw.slice(1, -1);
      return !isEscaped && !/[`\n]/.test(code);
    }
    case 'image':
    case 'link': {
      const isAddress = /[./:]/.test(node.url) && classifySmartLink(node.url) !== null;
      return isAddress && !isInWord && !node.title;
    }
    default:
      return true;
  }
}

/** Returns the text of a link or image as the composer shows it. */
const labelOf = (raw: string) =>
  markdownToPlainText(
    raw.slice(raw.indexOf('[') + 1, raw.lastIndexOf('](')).replace(/\\([\\[\]])/g, '$1'),
  );

const HEADING = /^(#{1,6}) (?=\S)/;

/**
 * Turns a paragraph such as "# Title" into a heading, but only if there are no lines directly above or below.
 * Otherwise, it is more likely a comment in a script.
 */
function markHeading(paragraph: Paragraph, { children }: Parents): void {
  const [first] = paragraph.children;
  const [marks, signs] = (first?.type === 'text' && HEADING.exec(first.value)) || [];
  const paragraphPosition = paragraph.position;
  if (first?.type !== 'text' || !marks || !signs || !paragraphPosition) return;
  const isBeside = ({ position }: Nodes) =>
    position?.end.line === paragraphPosition.start.line - 1 ||
    position?.start.line === paragraphPosition.end.line + 1;
  if (paragraphPosition.start.line !== paragraphPosition.end.line || children.some(isBeside))
    return;
  first.value = first.value.slice(marks.length);
  Object.assign(paragraph, { type: 'heading', depth: signs.length });
}

/**
 * Parses a prompt. Markup that the composer can't have written becomes plain text, so that it is shown as the user
 * typed it.
 */
function parseComposerMarkdown(source: string): Root {
  const tree = parser.parse(source);
  visit(tree, (node, index, parent) => {
    const { start, end } = node.position ?? {};
    if (!parent || index === undefined || start?.offset === undefined) return;
    const raw = source.slice(start.offset, end?.offset);
    if (!isComposerMarkup(node, raw, source.charAt(start.offset - 1))) {
      parent.children[index] = { type: 'text', value: raw };
    } else if (node.type === 'paragraph') {
      markHeading(node, parent);
    } else if (node.type === 'listItem') {
      // Marks list items with line breaks as `spread`. They are then rendered as paragraphs, which preserve the line
      // breaks.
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

/** Must write markdown exactly like the composer, because `parsePrompt` compares the result with the prompt. */
function serialize(node: Nodes, source: string): string {
  const { start, end } = node.position ?? {};
  const raw = start ? source.slice(start.offset, end?.offset) : '';
  const parts = 'children' in node ? node.children.map((child) => serialize(child, source)) : [];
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

/** Removes blank lines and trailing spaces, so that two texts can be compared without them. */
const removeBlanks = (text: string) =>
  text
    .replace(/[ \t]+$/gm, '')
    .replace(/^>*\n/gm, '')
    .trimEnd();

const isSameExceptBlanks = (a: string, b: string) => removeBlanks(a) === removeBlanks(b);

/** Creates a paragraph that shows the text as typed, with links for the URLs in it. */
function createPlainParagraph(text: string): Paragraph {
  const lines: Paragraph = { type: 'paragraph', children: [{ type: 'text', value: text }] };
  findAndReplace(lines, [
    ADDRESS,
    (url: string) => ({ type: 'link', url, children: [{ type: 'text', value: url }] }),
  ]);
  return lines;
}

/** Keeps lists in an unusual style, such as " * x", exactly as the user typed them. */
function replaceUnusualLists(tree: Root, source: string): Root {
  const children = tree.children.map((block) => {
    const { start, end } = block.position ?? {};
    if (block.type !== 'list' || start?.offset === undefined) return block;
    const raw = source.slice(start.offset - start.column + 1, end?.offset);
    return isSameExceptBlanks(serialize(block, source), raw) ? block : createPlainParagraph(raw);
  });
  return { ...tree, children };
}

const isPlain = (node: Nodes): boolean =>
  node.type === 'text' ||
  node.type === 'link' ||
  ((node.type === 'root' || node.type === 'paragraph') && node.children.every(isPlain));

/**
 * Parses a prompt as markdown only if the chat's message field could have created exactly this markdown. Other prompts
 * stay plain text, because they may be pasted code or logs, and parsing would remove characters from them.
 */
export function parsePrompt(text: string): Root {
  if (text.length <= LONGEST_MARKDOWN && !TOO_DEEP.test(text)) {
    const tree = parseComposerMarkdown(text);
    if (isSameExceptBlanks(serialize(tree, text), text)) return tree;
    const mixed = replaceUnusualLists(tree, text);
    if (!isPlain(mixed) && isSameExceptBlanks(serialize(mixed, text), text)) return mixed;
  }
  return { type: 'root', children: [createPlainParagraph(text)] };
}
