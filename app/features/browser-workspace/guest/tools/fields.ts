const MOST_NAMING = 5;

const WITHOUT_TEXT = new Set([
  'button',
  'checkbox',
  'file',
  'hidden',
  'image',
  'radio',
  'reset',
  'submit',
]);

/** They ignore what is typed as text, and take a value as a whole. */
const WITH_WHOLE_VALUES = new Set([
  'date',
  'time',
  'datetime-local',
  'month',
  'week',
  'color',
  'range',
]);

declare global {
  interface HTMLElement {
    /** Not yet among the types of the browser. */
    editContext?: object | null;
  }
}

/** An editor of code that draws its text itself, and only hears the keyboard. */
export const takesKeysAlone = (element: Element): boolean =>
  element instanceof HTMLElement && Boolean(element.editContext);

/** Its text lies in a drawing of its own, and the field, which is out of sight, holds but a part of it. */
export function isCodeEditor(element: Element): boolean {
  if (takesKeysAlone(element)) return true;
  if (!(element instanceof HTMLTextAreaElement)) return false;
  const { left, top, width, height } = element.getBoundingClientRect();
  const root = element.getRootNode() as Document | ShadowRoot;
  const there = root.elementsFromPoint(left + width / 2, top + height / 2);
  const { opacity, color } = getComputedStyle(element);
  const isUnseen = Number(opacity) === 0 || /, 0\)$/.test(color);
  return isUnseen || (there.length > 0 && !there.includes(element));
}

export const isField = (element: Element): element is HTMLElement =>
  element.matches('input,textarea,select') || takesKeysAlone(element);

export const labelsOf = (element: Element): Element[] =>
  'labels' in element ? [...((element.labels as NodeListOf<Element> | null) ?? [])] : [];

export function namingElements(element: Element): Element[] {
  const root = element.getRootNode() as Document | ShadowRoot;
  const ids = element.getAttribute('aria-labelledby')?.split(/\s+/).filter(Boolean) ?? [];
  return ids.slice(0, MOST_NAMING).flatMap((id) => root.getElementById(id) ?? []);
}

export function isEditable(element: Element): boolean {
  if (element instanceof HTMLTextAreaElement) return !element.readOnly;
  if (element instanceof HTMLInputElement) {
    return !element.readOnly && !WITHOUT_TEXT.has(element.type);
  }
  return takesKeysAlone(element) || (element instanceof HTMLElement && element.isContentEditable);
}

export const takesWholeValue = (element: Element): element is HTMLInputElement =>
  element instanceof HTMLInputElement && WITH_WHOLE_VALUES.has(element.type);

/** What is typed next takes the place of all that the field holds. */
export function selectContent(element: Element): void {
  if (element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement) {
    element.select();
    return;
  }
  const range = document.createRange();
  range.selectNodeContents(element);
  const selection = getSelection();
  selection?.removeAllRanges();
  selection?.addRange(range);
}
