/** Reads the texts of dialogs and notifications. Titles such as “Delete?” are often the same for all items. */
import { ROWS } from './element-rows';
import { collectDistinctTexts, withoutUnits } from './element-texts';
import { getElementAndAncestors } from './page-tree';

const DIALOGS = 'dialog,[role=dialog],[role=alertdialog],[role=alert],[role=status]';
/** Only the first item of each list is read, because lists often change. */
const FURTHER_ITEMS = 'li + li,tr + tr,[role=listitem] + [role=listitem],[role=row] + [role=row]';
const MAX_LENGTH = 500;

/** Returns the dialog or notification that contains an element, unless the element is in a list or table there. */
export function findDialog(element: Element): Element | undefined {
  const box = getElementAndAncestors(element).find((each) => each.matches(`${DIALOGS},${ROWS}`));
  return box?.matches(DIALOGS) ? box : undefined;
}

/** Create a new instance whenever the page may have changed. */
export class DialogTexts {
  private readonly texts = new Map<Element, string>();

  /** Returns the start of the text of the dialog that contains an element. */
  read(element: Element): string {
    const dialog = findDialog(element);
    if (!dialog) return '';
    const known = this.texts.get(dialog);
    if (known !== undefined) return known;
    const further = new Set(dialog.querySelectorAll(FURTHER_ITEMS));
    const texts = collectDistinctTexts(dialog, further).filter(Boolean);
    const text = withoutUnits(texts.join('\n')).slice(0, MAX_LENGTH);
    this.texts.set(dialog, text);
    return text;
  }
}
