import { type AnyExtension, InputRule } from '@tiptap/core';
import type { ResolvedPos } from '@tiptap/pm/model';
import { MARKED_UNSPACED, UNSPACED } from '../../../../base/common/unspaced-scripts';

/**
 * Rules that convert markdown to formatting while the user types, such as `**word**` to bold text. They ignore
 * notations that the editor wouldn't write itself, such as `__word__`.
 */

/**
 * Keeps only the library's first rule, such as the one for `**word**`. The others are for alternatives such as
 * `__word__`.
 */
const firstOf = (rules: InputRule[] = []) => rules.slice(0, 1);

/** Ignores marks with a space next to their content: "2 * 3 * 4" has no formatting. */
const withoutInnerSpaces = (rule: InputRule) =>
  new InputRule({
    ...rule,
    handler: (found) => (/^\s|\s$/.test(found.match.at(-1) ?? '') ? null : rule.handler(found)),
  });

const BEFORE_MARK = `(?:^|\\s|(?<=${UNSPACED})|(?<![*~])(?=${MARKED_UNSPACED}))`;

/**
 * Recognizes formatting directly after a letter in writing systems that don't separate words by spaces, such as
 * Chinese. The library's rules require a space.
 */
const inUnspacedScripts = (rule: InputRule) =>
  new InputRule({
    ...rule,
    find:
      rule.find instanceof RegExp
        ? new RegExp(rule.find.source.replace('(?:^|\\s)', BEFORE_MARK), 'u')
        : rule.find,
  });

/** Doesn't format text in backticks directly after inline code, because both would merge into one piece of code. */
const notNextToCode = (rule: InputRule) =>
  new InputRule({
    ...rule,
    handler(found) {
      const { nodeBefore } = found.state.doc.resolve(found.range.from);
      const touchesCode = nodeBefore?.marks.some(({ type }) => type.name === 'code');
      return touchesCode ? null : rule.handler(found);
    },
  });

interface Marker {
  find: RegExp;
  /** The text that begins a new list or quotation, such as "1. ". */
  begins: string;
  isThere(cursor: ResolvedPos, typed: string): boolean;
}

const isAtStartOfItem = (list: string, cursor: ResolvedPos) =>
  cursor.node(-2)?.type.name === list && cursor.index(-1) === 0;

const MARKERS: Record<string, Marker> = {
  bulletList: {
    find: /^- $/,
    begins: '- ',
    isThere: (cursor) => isAtStartOfItem('bulletList', cursor),
  },
  orderedList: {
    find: /^(\d{1,9})\. $/,
    begins: '1. ',
    isThere(cursor, typed) {
      if (!isAtStartOfItem('orderedList', cursor)) return false;
      const number = cursor.node(-2).attrs.start + cursor.index(-2);
      return [`${number}. `, '1. '].includes(typed);
    },
  },
  blockquote: {
    find: /^> $/,
    begins: '> ',
    isThere: (cursor) => cursor.node(-1).type.name === 'blockquote',
  },
};

const withoutRepeatedMarkers =
  ({ find, begins, isThere }: Marker) =>
  (rule: InputRule) =>
    new InputRule({
      find,
      handler(found) {
        const { state, range, match } = found;
        if (isThere(state.doc.resolve(range.from), match[0])) {
          state.tr.delete(range.from, range.to);
          return;
        }
        return match[0] === begins ? rule.handler(found) : null;
      },
    });

/**
 * Changes which markdown an editor extension converts to formatting while the user types. For example, `**word**` still
 * becomes bold text, but `__word__` no longer does. Only changes the extensions for text formats, lists, quotations and
 * code blocks.
 */
export function customizeMarkdownShortcuts(extension: AnyExtension): AnyExtension {
  const { name } = extension;
  const marker = MARKERS[name];
  const isCodeBlock = name === 'codeBlock';
  const isInlineFormat = ['bold', 'italic', 'strike', 'code'].includes(name);
  if (!marker && !isCodeBlock && !isInlineFormat) return extension;
  return extension.extend({
    addInputRules() {
      const rules = firstOf(this.parent?.());
      if (marker) return rules.map(withoutRepeatedMarkers(marker));
      if (isCodeBlock) return rules;
      const inlineRules = rules.map(inUnspacedScripts).map(withoutInnerSpaces);
      return name === 'code' ? inlineRules.map(notNextToCode) : inlineRules;
    },
  });
}
