const MAX_LABELS = 5;

const TYPES_WITHOUT_TEXT = new Set([
  'button',
  'checkbox',
  'file',
  'hidden',
  'image',
  'radio',
  'reset',
  'submit',
]);

/** Types of fields that ignore typed text, and need a complete value. */
const TYPES_WITH_COMPLETE_VALUE = new Set([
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
    /** TypeScript's DOM types don't contain this property yet. */
    editContext?: object | null;
  }
}

/**
 * Returns whether an element uses the browser's EditContext API. Some code editors use this API to receive keyboard
 * input and draw the text themselves.
 */
export const hasEditContext = (element: Element): boolean =>
  element instanceof HTMLElement && Boolean(element.editContext);

/**
 * Returns whether a field belongs to a code editor. Such an editor displays its text in other elements, and its
 * invisible field contains only a part of the text.
 */
export function isCodeEditor(element: Element): boolean {
  if (hasEditContext(element)) return true;
  if (!(element instanceof HTMLTextAreaElement)) return false;
  const { left, top, width, height } = element.getBoundingClientRect();
  const root = element.getRootNode() as Document | ShadowRoot;
  const elementsAtCenter = root.elementsFromPoint(left + width / 2, top + height / 2);
  const { opacity, color } = getComputedStyle(element);
  const isUnseen = Number(opacity) === 0 || /, 0\)$/.test(color);
  return isUnseen || (elementsAtCenter.length > 0 && !elementsAtCenter.includes(element));
}

export const isField = (element: Element): element is HTMLElement =>
  element.matches('input,textarea,select') || hasEditContext(element);

export const getLabels = (element: Element): Element[] =>
  'labels' in element ? [...((element.labels as NodeListOf<Element> | null) ?? [])] : [];

export function findAriaLabels(element: Element): Element[] {
  const root = element.getRootNode() as Document | ShadowRoot;
  const ids = element.getAttribute('aria-labelledby')?.split(/\s+/).filter(Boolean) ?? [];
  return ids.slice(0, MAX_LABELS).flatMap((id) => root.getElementById(id) ?? []);
}

export function isEditable(element: Element): boolean {
  if (element instanceof HTMLTextAreaElement) return !element.readOnly;
  if (element instanceof HTMLInputElement) {
    return !element.readOnly && !TYPES_WITHOUT_TEXT.has(element.type);
  }
  return hasEditContext(element) || (element instanceof HTMLElement && element.isContentEditable);
}

export const isDateTimeColorOrRangeInput = (element: Element): element is HTMLInputElement =>
  element instanceof HTMLInputElement && TYPES_WITH_COMPLETE_VALUE.has(element.type);

/** Selects the whole content of a field, so that the next input replaces it. */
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
