import type { SelectBox } from '../guest-frames';
import { listenLast } from './last-listener';

const opensByKey = ({ key, altKey }: KeyboardEvent) =>
  [' ', 'Enter', 'F4'].includes(key) || (altKey && /^Arrow(Up|Down)$/.test(key));

function describe(select: HTMLSelectElement): SelectBox {
  const { left, top, width, height } = select.getBoundingClientRect();
  return {
    left,
    top,
    width,
    height,
    fontSize: Number.parseFloat(getComputedStyle(select).fontSize),
    selected: select.selectedIndex,
    options: [...select.options]
      .map((option, index) => {
        const group = option.closest('optgroup');
        return {
          index,
          label: option.label,
          group: group?.label ?? null,
          isDisabled: option.disabled || group?.disabled === true,
          isHidden: option.hidden || getComputedStyle(option).display === 'none',
        };
      })
      .filter(({ isHidden }) => !isHidden)
      .map(({ isHidden, ...option }) => option),
  };
}

/**
 * The list of a select box is a window of the browser's own, which the picture of the page lacks:
 * the guest element draws it instead. The answer takes the user's choice.
 */
export function watchSelectBoxes(
  show: (box: SelectBox | null) => void,
): (index: number | null) => void {
  let open: HTMLSelectElement | null = null;

  const offer = (event: Event) => {
    const [target] = event.composedPath();
    const select = target instanceof Element ? target.closest('select') : null;
    if (!select || event.defaultPrevented || !event.isTrusted) return;
    if (select.multiple || select.size > 1 || select.disabled) return;
    event.preventDefault();
    select.focus();
    open = open === select ? null : select;
    show(open && describe(open));
  };
  const close = () => {
    if (!open) return;
    open = null;
    show(null);
  };

  listenLast('mousedown', (event) => {
    if (event.button === 0) offer(event);
  });
  listenLast('keydown', (event) => {
    if (opensByKey(event)) offer(event);
  });
  window.addEventListener('scroll', close, { capture: true, passive: true });
  window.addEventListener('resize', close);

  return (index) => {
    const select = open;
    open = null;
    if (!select || index === null || index === select.selectedIndex) return;
    select.selectedIndex = index;
    select.dispatchEvent(new Event('input', { bubbles: true, composed: true }));
    select.dispatchEvent(new Event('change', { bubbles: true }));
  };
}
