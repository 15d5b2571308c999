/*
 * Draws one shared highlight behind the rows of a menu. Pointer and focus events choose the
 * current row, which is kept as a DOM element in state. After each render, a layout effect
 * measures that row and writes its size and position directly to the highlight's style, so a
 * resize needs no further render.
 */
import { type HTMLAttributes, useLayoutEffect, useRef, useState } from 'react';
import { classNames } from './class-names';
import { observeSize } from './observe-size';

export type GlideMenuProps = HTMLAttributes<HTMLDivElement> & {
  /** The CSS selector for the menu's rows. */
  rowSelector: string;
  highlightClassName?: string;
};

/**
 * Adds up the offsets from the row through its offset parents until it reaches the menu. A row 30
 * pixels down in a positioned group that is 100 pixels down gives a top of 130. The menu must
 * itself be an offset parent, or the loop runs past it.
 */
function getPositionIn(menu: HTMLElement, row: HTMLElement) {
  let left = 0;
  let top = 0;
  let element: Element | null = row;
  while (element instanceof HTMLElement && element !== menu) {
    left += element.offsetLeft;
    top += element.offsetTop;
    element = element.offsetParent;
  }
  return { left, top, width: row.offsetWidth, height: row.offsetHeight };
}

/** A list with a single highlight, which moves to the row that is under the pointer or has the keyboard focus. */
export function GlideMenu({
  rowSelector,
  highlightClassName = 'u-glide-menu__highlight',
  className,
  children,
  onPointerOver,
  onPointerLeave,
  onFocus,
  onBlur,
  ...attributes
}: GlideMenuProps) {
  const menu = useRef<HTMLDivElement>(null);
  const highlight = useRef<HTMLSpanElement>(null);
  const [row, setRow] = useState<HTMLElement | null>(null);

  const findRow = (target: EventTarget | null) => {
    const closestRow = target instanceof Element ? target.closest<HTMLElement>(rowSelector) : null;
    // `closest` also searches above the menu, so a match out there has to be rejected.
    const isOut = !closestRow || !menu.current?.contains(closestRow);
    return isOut || closestRow.matches(':disabled, [aria-disabled="true"]') ? null : closestRow;
  };
  // With `:focus-visible`, a row that merely got the focus from a click doesn't hold the
  // highlight.
  const focusedRow = () => {
    const { activeElement } = document;
    return activeElement?.matches(':focus-visible') ? findRow(activeElement) : null;
  };

  // Updates the highlight after each render, because the highlighted row may have moved or been removed.
  useLayoutEffect(() => {
    const list = menu.current;
    if (!list || !row) return;
    const updateHighlight = () => {
      if (!highlight.current) return;
      const { left, top, width, height } = getPositionIn(list, row);
      Object.assign(highlight.current.style, {
        width: `${width}px`,
        height: `${height}px`,
        transform: `translate(${left}px, ${top}px)`,
      });
    };
    if (!list.contains(row)) {
      // Clearing the state renders again before the browser paints, and the effect then stops at
      // its first check.
      setRow(null);
      return;
    }
    updateHighlight();
    return observeSize([list, row], updateHighlight);
  });

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the handlers only move the highlight
    <div
      ref={menu}
      className={classNames('u-glide-menu', className)}
      onPointerOver={(event) => {
        // The pointer takes priority. Over a gap or a disabled row, the highlight goes back to the
        // row with the keyboard focus.
        setRow(findRow(event.target) ?? focusedRow());
        onPointerOver?.(event);
      }}
      onPointerLeave={(event) => {
        setRow(focusedRow());
        onPointerLeave?.(event);
      }}
      onFocus={(event) => {
        // Keeps the known row if the focus isn't visible, as after a click on the row under the
        // pointer.
        setRow((known) => focusedRow() ?? known);
        onFocus?.(event);
      }}
      onBlur={(event) => {
        // `relatedTarget` is the element that gets the focus next. If it is null or outside the
        // menu, the highlight disappears.
        setRow(findRow(event.relatedTarget));
        onBlur?.(event);
      }}
      {...attributes}
    >
      {row && <span ref={highlight} aria-hidden="true" className={highlightClassName} />}
      {children}
    </div>
  );
}
