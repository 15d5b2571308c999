import type { PageOutcome, ValueRequest } from '../../contract/page-tools';
import { getPageAutomationEngine } from './engine';
import { prepareForTyping } from './entered-words';
import { isDateTimeColorOrRangeInput, isEditable } from './fields';
import { dispatchChangeEvents, failed, isToolCallAllowedToEditPage, pending } from './page-changes';
import { findElements } from './remembered-elements';
import { Visibility } from './visibility';

const EXAMPLES: Record<string, string> = {
  date: '2030-05-31',
  time: '14:30',
  'datetime-local': '2030-05-31T14:30',
  month: '2030-05',
  week: '2030-W22',
  color: '#1a7f37',
};

/**
 * Normalizes a value in the way that a field of this type does, so that "09:00:00" equals "09:00". Ignores the field's
 * limits.
 */
function parseValue(type: string, value: string): string | number {
  const field = document.createElement('input');
  field.type = type === 'range' ? 'number' : type;
  field.value = value;
  return type === 'color' || field.value === '' ? field.value : field.valueAsNumber;
}

function explain({ type, min, max }: HTMLInputElement): string {
  if (type === 'range') {
    return `The field did not accept the value. It accepts numbers from ${min || 0} to ${max || 100}.`;
  }
  const limits = [min && `from ${min}`, max && `to ${max}`].filter(Boolean).join(' ');
  return `The field did not accept the value. It accepts values such as ${EXAMPLES[type]}${limits && `, ${limits}`}.`;
}

/** Sets the value of a field that ignores typed text, such as a slider. */
export function setFormFieldValue(request: ValueRequest): PageOutcome {
  const { value, token } = request;
  const { matches, element: field, lost } = findElements(request);
  const matchCount = matches.length;
  const fail = (code: string, message: string) => failed(matchCount, code, message);
  if (!field || !isDateTimeColorOrRangeInput(field)) return pending(matchCount, lost);
  // The token allows this call to change the field. Without a token, the call only checks whether the field still has
  // the value that an earlier call set.
  if (token === undefined) {
    const isKept = parseValue(field.type, field.value) === parseValue(field.type, value);
    return isKept
      ? { status: 'done', matchCount, values: [] }
      : fail('value_not_applied', explain(field));
  }

  if (value && parseValue(field.type, value) === '')
    return fail('value_not_applied', explain(field));
  const isUsable = () =>
    field.isConnected &&
    isEditable(field) &&
    new Visibility().visibleElement(field) &&
    getPageAutomationEngine().elementState(field, 'enabled').matches;
  if (!isUsable()) return pending(matchCount);
  const cancelled = () => fail('browser_operation_cancelled', 'Browser operation cancelled.');
  if (!isToolCallAllowedToEditPage(token)) return cancelled();
  field.focus();
  // Checks again, because the page may have changed the field when it received the focus.
  if (!isUsable()) return pending(matchCount);
  if (!isToolCallAllowedToEditPage(token)) return cancelled();
  prepareForTyping(field);
  field.value = value;
  dispatchChangeEvents(field);
  return { status: 'done', matchCount, values: [] };
}
