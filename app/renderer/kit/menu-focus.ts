/** A disabled item can't take the focus; the wrapper that explains it can. */
const stops =
  '.u-picker-item:not(:disabled), .disabled-control-hint[data-active="true"]:has(:disabled)';

/** Moves the focus between the items of an open menu. Answers whether the key was one for it. */
export function moveInMenu(menu: HTMLElement, key: string): boolean {
  const items = [...menu.querySelectorAll<HTMLElement>(stops)];
  if (items.length === 0) return false;
  const focused = document.activeElement;
  const current = items.indexOf(focused as HTMLElement);
  const inTextField = focused instanceof HTMLInputElement || focused instanceof HTMLTextAreaElement;
  const last = items.length - 1;
  let next: number;
  if (key === 'ArrowDown') next = current === last ? 0 : current + 1;
  else if (key === 'ArrowUp') next = current <= 0 ? last : current - 1;
  else if (key === 'Home' && !inTextField) next = 0;
  else if (key === 'End' && !inTextField) next = last;
  else return false;
  items[next]?.focus();
  return true;
}
