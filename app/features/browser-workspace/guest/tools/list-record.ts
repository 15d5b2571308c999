import { labelsOf } from './fields';
import { isWithin } from './page-tree';
import { A_WORD, type Row, SEMANTIC_ROWS } from './row-words';
import { writtenTexts } from './written-words';

/**
 * What the rows beside an element's own are called, where it stands in a list or a table: the first words
 * that no other has, or else nothing.
 */
export type ListRecord = string[];

/** On each side: enough to know a list by. */
const MOST_BESIDE = 20;
const MOST_FOLLOWING = 200;
/** What a table has over its rows stays there. */
const HEAD = 'thead,thead *,:has(thead,[role=columnheader]),tr:not(:has(td))';

/** Reads each row once, for one look at the page. */
export class ListRecords {
  private readonly known = new Map<Element, string[]>();

  /** A list needs no marks of its own where each of its rows has such an element. */
  of(element: Element, ofOthers: readonly Row[]): ListRecord {
    const marked = element.closest(SEMANTIC_ROWS);
    const box = ofOthers.find((row) => row.element === element)?.box;
    // Others may stand in the same row, and a list of buttons in each row.
    const isLarger = box && (!marked || isWithin(marked, box));
    const own = isLarger ? box : marked;
    // What stands alone in its row, as in menus, trails and tool bars, is the same beside any others.
    const itself = new Set([element, ...labelsOf(element)]);
    const isData = own && writtenTexts([own], itself).some((text) => A_WORD.test(text));
    if (!isData || own.matches(HEAD)) return [];
    const rows = [...(own.parentElement?.children ?? [])];
    const at = rows.indexOf(own);
    const start = Math.max(0, at - MOST_BESIDE);
    const near = rows.slice(start, at + MOST_BESIDE + 1).map(this.wordsIn);
    const names = near.map((words) => {
      const isOwn = (word: string) => near.every((each) => each === words || !each.includes(word));
      return words.find(isOwn) ?? '';
    });
    return names.toSpliced(at - start, 1);
  }

  private wordsIn = (row: Element): string[] => {
    const known = this.known.get(row);
    if (known) return known;
    // "12 s ago" is another one soon.
    const texts = writtenTexts(row.matches(HEAD) ? [] : [row], new Set()).map((text) =>
      text.replace(/\d+/g, '#'),
    );
    const words = texts.filter((text) => A_WORD.test(text));
    this.known.set(row, words);
    return words;
  };
}

/** Rows leave one by one as they are dealt with, and others follow: then it is the same list still. */
export function withFollowing(before: ListRecord, now: ReadonlySet<string>): ListRecord {
  const isSame = before.length < MOST_FOLLOWING && before.some((name) => name && now.has(name));
  return isSame ? [...new Set([...before, ...now])] : before;
}

/** It has left them itself, as a task that is done. */
function areStillThere(names: readonly string[]): boolean {
  // biome-ignore lint/performance/useDomNodeTextContent: some lists keep the rows of other pages out of sight
  const page = document.body.innerText.replace(/\d+/g, '#').toLowerCase();
  return names.every((name) => page.includes(name.toLowerCase()));
}

/** Nothing stands beside it that did so before: a table has turned its page, and people have namesakes. */
export function isOtherList(now: ListRecord, before: ListRecord): boolean {
  const [names, known] = [now.filter(Boolean), before.filter(Boolean)];
  // One may have gone by itself.
  if (before.length < 2 || known.length === 0 || names.length === 0) return false;
  return !names.some((name) => known.includes(name)) && !areStillThere(known);
}
