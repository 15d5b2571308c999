import { type AnyExtension, InputRule } from '@tiptap/core';
import type { ResolvedPos } from '@tiptap/pm/model';
import { MARKED_UNSPACED, UNSPACED } from '../../../../base/common/unspaced-scripts';

/** What becomes of typed marks of the format. All are written as they were typed. */

/** The library's other rules write something else. */
const firstOf = (rules: InputRule[] = []) => rules.slice(0, 1);

/** Marks stand close to their words: in "2 * 3 * 4" there are none. */
const closeToWords = (rule: InputRule) =>
  new InputRule({
    ...rule,
    handler: (found) => (/^\s|\s$/.test(found.match.at(-1) ?? '') ? null : rule.handler(found)),
  });

const BEFORE_MARK = `(?:^|\\s|(?<=${UNSPACED})|(?<![*~])(?=${MARKED_UNSPACED}))`;

/** The library's rules ask for a blank before a mark, which some scripts don't have. */
const behindAllScripts = (rule: InputRule) =>
  new InputRule({
    ...rule,
    find:
      rule.find instanceof RegExp
        ? new RegExp(rule.find.source.replace('(?:^|\\s)', BEFORE_MARK), 'u')
        : rule.find,
  });

/** Two pieces of code that touch would be one, without the signs between them. */
const apartFromCode = (rule: InputRule) =>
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
  /** Others are text, such as "24. December". */
  begins: string;
  /** Whoever types what stands there already, such as the marker of the next item, means that one. */
  isThere(place: ResolvedPos, typed: string): boolean;
}

const isItemOf = (list: string, place: ResolvedPos) =>
  place.node(-2)?.type.name === list && place.index(-1) === 0;

const MARKERS: Record<string, Marker> = {
  bulletList: { find: /^- $/, begins: '- ', isThere: (place) => isItemOf('bulletList', place) },
  orderedList: {
    find: /^(\d{1,9})\. $/,
    begins: '1. ',
    isThere(place, typed) {
      if (!isItemOf('orderedList', place)) return false;
      const number = place.node(-2).attrs.start + place.index(-2);
      return [`${number}. `, '1. '].includes(typed);
    },
  },
  blockquote: {
    find: /^> $/,
    begins: '> ',
    isThere: (place) => place.node(-1).type.name === 'blockquote',
  },
};

const countedOnce =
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

export function withTypingRules(extension: AnyExtension): AnyExtension {
  const { name } = extension;
  const marker = MARKERS[name];
  const isMark = ['bold', 'italic', 'strike', 'code'].includes(name);
  if (!marker && !isMark && name !== 'codeBlock') return extension;
  return extension.extend({
    addInputRules() {
      const rules = firstOf(this.parent?.());
      if (marker) return rules.map(countedOnce(marker));
      const close = isMark ? rules.map(behindAllScripts).map(closeToWords) : rules;
      return name === 'code' ? close.map(apartFromCode) : close;
    },
  });
}
