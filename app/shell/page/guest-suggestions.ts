/*
 * Offers the entries of a text field's datalist while the user clicks, types or presses the down
 * arrow in it. Each such event recomputes the matches and either shows them or closes the list.
 * The variable `open` remembers the field until a choice arrives or the list closes, and the
 * chosen index refers to the datalist's own options, not to the filtered ones.
 */
import type { SelectBox } from '../guest-messages';
import { addWindowListenerThatRunsLast } from './last-listener';

const TEXT_FIELD_WITH_LIST =
  'input:is(:not([type]), [type="text" i], [type="search" i], [type="url" i], [type="tel" i], [type="email" i], [type="number" i])[list]';

function getTextField(event: Event): HTMLInputElement | null {
  const [target] = event.composedPath();
  if (
    !event.isTrusted ||
    !(target instanceof HTMLInputElement) ||
    !target.matches(TEXT_FIELD_WITH_LIST)
  )
    return null;
  // `list` is null if the attribute names no datalist, so the casts below rely on this check.
  return target.list && !target.readOnly && !target.disabled ? target : null;
}

/** Returns the suggestions that contain the field's text. */
function describeSuggestions(field: HTMLInputElement): SelectBox {
  const { left, top, width, height } = field.getBoundingClientRect();
  const searchText = field.value.toLowerCase();
  // Value and label are joined before filtering, so typing "germ" finds an option with the value
  // "de" and the label "Germany".
  const options = [...(field.list as HTMLDataListElement).options].map((option, index) => {
    const { value, label, disabled: isDisabled } = option;
    const text = label === value ? value : `${value} – ${label}`;
    return { index, label: text, group: null, isDisabled };
  });
  // Nothing is marked at first. An empty field matches every enabled option.
  return {
    left,
    top,
    width,
    height,
    fontSize: Number.parseFloat(getComputedStyle(field).fontSize),
    selected: -1,
    isTypedIn: true,
    options: options.filter(
      ({ label, isDisabled }) => !isDisabled && label.toLowerCase().includes(searchText),
    ),
  };
}

/**
 * Replaces the suggestions that the browser itself shows for text fields, because they would open in an invisible
 * window. Returns a function that enters the chosen suggestion.
 */
export function interceptDatalistSuggestions(
  showSuggestions: (suggestionList: SelectBox | null) => void,
): (chosenSuggestionIndex: number | null) => void {
  let open: HTMLInputElement | null = null;

  const close = () => {
    if (!open) return;
    open = null;
    showSuggestions(null);
  };
  const updateSuggestions = (event: Event) => {
    const field = getTextField(event);
    const box = field && describeSuggestions(field);
    // Shows no suggestions if none matches, or if the only match is already in the field.
    const suggestions = (field?.list as HTMLDataListElement | null)?.options;
    // `every` is also true for an empty list, which covers the case without matches. With "Berlin"
    // typed, "Berlin" and "Berlin Mitte" both stay on offer, because the second differs from the
    // field.
    const isUseless = box?.options.every(
      ({ index }) => suggestions?.[index]?.value === field?.value,
    );
    if (!box || isUseless) {
      close();
      return;
    }
    open = field;
    showSuggestions(box);
  };
  addWindowListenerThatRunsLast('click', updateSuggestions);
  addWindowListenerThatRunsLast('input', updateSuggestions);
  addWindowListenerThatRunsLast('keydown', (event) => {
    if (event.key === 'ArrowDown' && !event.defaultPrevented && getTextField(event))
      updateSuggestions(event);
    if (event.key === 'Enter') close();
  });
  // Scroll events of inner elements don't bubble, so the window notices them only in the capture
  // phase.
  for (const name of ['focusout', 'scroll', 'resize']) {
    window.addEventListener(name, close, { capture: true, passive: true });
  }

  return (index) => {
    const field = open;
    // Cleared before the events below are sent. They are untrusted, so `updateSuggestions` would
    // find no field and call `close`, which does nothing once this is null.
    open = null;
    const option =
      index === null ? null : (field?.list as HTMLDataListElement | null)?.options[index];
    if (!field || !option) return;
    field.value = option.value;
    field.dispatchEvent(new Event('input', { bubbles: true, composed: true }));
    field.dispatchEvent(new Event('change', { bubbles: true }));
  };
}
