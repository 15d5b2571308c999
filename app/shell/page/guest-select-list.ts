/*
 * Draws the options as rows in a popover and reports the user's choice through the `choose`
 * callback. Opening rebuilds the rows, pointer and key events then move `current`, a position
 * among these rows, and settling closes the popover and translates the position into the option's
 * own index. Callers ask `handlesKey` before `handleKey`, because the latter cancels each event
 * without checking that the list is open.
 */
import type { SelectBox, SelectOption } from '../guest-messages';

/** Shows the list of a select box on top of the guest page's picture, and reports the user's choice. */
export class GuestSelectList {
  readonly element = document.createElement('div');
  private rows: { option: SelectOption; row: HTMLElement }[] = [];
  private current = -1;
  private isTypedIn = false;

  constructor(private readonly choose: (index: number | null) => void) {
    this.element.className = 'list';
    // The browser doesn't close a manual popover on Escape or an outside click, so these need
    // explicit calls.
    this.element.popover = 'manual';
    this.element.role = 'listbox';
  }

  get isOpen(): boolean {
    return this.element.matches(':popover-open');
  }

  /**
   * Opens the list. `origin` is the position of the canvas on which the guest page is drawn, and `scale` is the scale
   * of the drawing.
   */
  open(box: SelectBox, origin: DOMRect, scale: number): void {
    const { element } = this;
    this.rows = [];
    this.isTypedIn = box.isTypedIn === true;
    let group: string | null = null;
    const children: HTMLElement[] = [];
    for (const option of box.options) {
      // Headings go into the element but not into `rows`, so row positions count options only.
      if (option.group !== group && option.group !== null) {
        const heading = document.createElement('div');
        heading.className = 'group';
        heading.textContent = option.group;
        children.push(heading);
      }
      group = option.group;
      children.push(this.createRow(option));
    }
    element.replaceChildren(...children);
    element.style.fontSize = `${box.fontSize * scale}px`;
    element.style.minWidth = `${box.width * scale}px`;
    // Must come before the measurement, because a closed popover has no size.
    element.showPopover();

    const { offsetWidth, offsetHeight } = element;
    const left = origin.left + box.left * scale;
    const top = origin.top + box.top * scale;
    const below = top + box.height * scale;
    // Opens downwards if there is room, or if there is too little room above. In a window 600
    // high, a list of 200 for a box from 450 to 470 would end at 670, so it goes above, at 250.
    const fitsBelow = below + offsetHeight <= window.innerHeight || top < offsetHeight;
    element.style.left = `${Math.max(0, Math.min(left, window.innerWidth - offsetWidth))}px`;
    element.style.top = `${fitsBelow ? below : top - offsetHeight}px`;
    // If the selected option isn't listed, this is -1 and no row gets marked.
    this.mark(this.rows.findIndex(({ option }) => option.index === box.selected));
  }

  close(): void {
    if (this.isOpen) this.element.hidePopover();
  }

  /**
   * Returns whether the open list handles this key. If it contains suggestions for a text field, most keys go
   * to the field.
   */
  handlesKey({ key }: KeyboardEvent): boolean {
    if (!this.isOpen || !this.isTypedIn) return this.isOpen;
    // Enter belongs to the field until a suggestion is marked.
    return /^(Arrow(Up|Down)|Escape)$/.test(key) || (key === 'Enter' && this.current !== -1);
  }

  handleKey(event: KeyboardEvent): void {
    event.preventDefault();
    if (event.type !== 'keydown') return;
    const { key } = event;
    // Home and End start one place outside the rows, at -1 and `rows.length`, so that `step` can
    // land on the first or last enabled row.
    if (key === 'Escape' || key === 'Tab') this.settle(null);
    else if (key === 'Enter' || key === ' ') this.settle(this.current);
    else if (key === 'ArrowDown') this.step(1);
    else if (key === 'ArrowUp') this.step(-1);
    else if (key === 'Home') this.step(1, -1);
    else if (key === 'End') this.step(-1, this.rows.length);
    else if ([...key].length === 1) this.find(key);
  }

  /** Closes the list without a choice. */
  dismiss(): void {
    if (this.isOpen) this.settle(null);
  }

  private createRow(option: SelectOption): HTMLElement {
    const row = document.createElement('div');
    const rowIndex = this.rows.length;
    row.className = option.group === null ? 'option' : 'option grouped';
    row.role = 'option';
    row.textContent = option.label || '\u00a0';
    row.ariaDisabled = String(option.isDisabled);
    row.addEventListener('pointerenter', () => {
      // Scrolling here would move the rows under the pointer.
      if (!option.isDisabled) this.mark(rowIndex, false);
    });
    row.addEventListener('click', () => {
      if (!option.isDisabled) this.settle(rowIndex);
    });
    this.rows.push({ option, row });
    return row;
  }

  private settle(rowIndex: number | null): void {
    this.close();
    // A position without a row, such as -1 when nothing is marked, is reported as null, like a
    // dismissal.
    this.choose(rowIndex === null ? null : (this.rows[rowIndex]?.option.index ?? null));
  }

  private mark(rowIndex: number, isScrolling = true): void {
    this.rows[this.current]?.row.removeAttribute('aria-selected');
    this.current = rowIndex;
    const row = this.rows[rowIndex]?.row;
    row?.setAttribute('aria-selected', 'true');
    if (isScrolling) row?.scrollIntoView({ block: 'nearest' });
  }

  private step(direction: 1 | -1, from = this.current): void {
    // Stops at either end without wrapping, and leaves the mark alone if no enabled row follows.
    for (let rowIndex = from + direction; this.rows[rowIndex]; rowIndex += direction) {
      if (this.rows[rowIndex]?.option.isDisabled) continue;
      this.mark(rowIndex);
      return;
    }
  }

  private find(letter: string): void {
    const { rows, current } = this;
    // Starts after the current row and wraps around, so repeating a letter cycles through its
    // matches. With four rows and `current` at 1, the order is 2, 3, 0, 1.
    const order = [...rows.keys()].map((offset) => (current + 1 + offset) % rows.length);
    const matchingIndex = order.find((rowIndex) => {
      const option = rows[rowIndex]?.option;
      return option && !option.isDisabled && startsWith(option.label, letter);
    });
    if (matchingIndex !== undefined) this.mark(matchingIndex);
  }
}

const startsWith = (label: string, letter: string) =>
  label.trimStart().toLowerCase().startsWith(letter.toLowerCase());
