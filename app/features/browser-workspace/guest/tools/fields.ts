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

export function isEditable(element: Element): boolean {
  if (element instanceof HTMLTextAreaElement) return !element.readOnly;
  if (element instanceof HTMLInputElement) {
    return !element.readOnly && !WITHOUT_TEXT.has(element.type);
  }
  return element instanceof HTMLElement && element.isContentEditable;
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
