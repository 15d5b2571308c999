/*
 * Cancels a press or key that would open a drop-down list, and passes a description of the select
 * box to a callback instead. The variable `open` joins the two halves: it is set when a list is
 * shown, and the returned function reads it to know which box an answer belongs to. Scrolling or
 * resizing withdraws the list by passing null.
 */
import type { SelectBox } from '../guest-messages';
import { addWindowListenerThatRunsLast } from './last-listener';

const isOpeningKey = ({ key, altKey }: KeyboardEvent) =>
  [' ', 'Enter', 'F4'].includes(key) || (altKey && /^Arrow(Up|Down)$/.test(key));

/** Returns the position, font size and visible options of a select box, so that its list can be shown elsewhere. */
function describeSelectBox(select: HTMLSelectElement): SelectBox {
  const { left, top, width, height } = select.getBoundingClientRect();
  // The index is taken before hidden options are dropped, so it can be assigned to `selectedIndex`
  // directly. If the second of three options is hidden, the entries carry 0 and 2.
  const options = [...select.options].flatMap((option, index) => {
    const isHidden = option.hidden || getComputedStyle(option).display === 'none';
    if (isHidden) return [];
    const group = option.closest('optgroup');
    const isDisabled = option.disabled || group?.disabled === true;
    return [{ index, label: option.label, group: group?.label ?? null, isDisabled }];
  });
  return {
    left,
    top,
    width,
    height,
    fontSize: Number.parseFloat(getComputedStyle(select).fontSize),
    selected: select.selectedIndex,
    options,
  };
}

/**
 * Replaces the browser's native drop-down lists, because they would open in the guest page's invisible window. Returns
 * a function that selects the chosen option.
 */
export function replaceNativeSelectPopup(
  showReplacementList: (box: SelectBox | null) => void,
): (chosenIndex: number | null) => void {
  let open: HTMLSelectElement | null = null;

  const toggleList = (event: Event) => {
    const [target] = event.composedPath();
    const select = target instanceof Element ? target.closest('select') : null;
    if (!select || event.defaultPrevented || !event.isTrusted) return;
    if (select.multiple || select.size > 1 || select.disabled) return;
    event.preventDefault();
    // Cancelling a mousedown also cancels the focus change that it would cause.
    select.focus();
    // A second press on the same box gives null, which closes its list.
    open = open === select ? null : select;
    showReplacementList(open && describeSelectBox(open));
  };
  const close = () => {
    if (!open) return;
    open = null;
    showReplacementList(null);
  };

  addWindowListenerThatRunsLast('mousedown', (event) => {
    if (event.button === 0) toggleList(event);
  });
  addWindowListenerThatRunsLast('keydown', (event) => {
    if (isOpeningKey(event)) toggleList(event);
  });
  window.addEventListener('scroll', close, { capture: true, passive: true });
  window.addEventListener('resize', close);

  return (index) => {
    const select = open;
    // Forgotten even without a choice, otherwise the next press on this box would count as closing
    // it.
    open = null;
    if (!select || index === null || index === select.selectedIndex) return;
    select.selectedIndex = index;
    select.dispatchEvent(new Event('input', { bubbles: true, composed: true }));
    select.dispatchEvent(new Event('change', { bubbles: true }));
  };
}
