import { type HTMLAttributes, useLayoutEffect, useRef, useState } from 'react';
import { classNames } from './class-names';
import { observeSize } from './observe-size';

export type GlideMenuProps = HTMLAttributes<HTMLDivElement> & {
  /** Finds the rows among all that the menu holds. */
  rowSelector: string;
  highlightClassName?: string;
};

function placeIn(menu: HTMLElement, row: HTMLElement) {
  let [left, top] = [0, 0];
  for (let box: Element | null = row; box instanceof HTMLElement && box !== menu; ) {
    left += box.offsetLeft;
    top += box.offsetTop;
    box = box.offsetParent;
  }
  return { left, top, width: row.offsetWidth, height: row.offsetHeight };
}

/** A list with one highlight, which glides to the row under the pointer or the keyboard's focus. */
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

  const rowOf = (target: EventTarget | null) => {
    const found = target instanceof Element ? target.closest<HTMLElement>(rowSelector) : null;
    const isOut = !found || !menu.current?.contains(found);
    return isOut || found.matches(':disabled, [aria-disabled="true"]') ? null : found;
  };
  const focusedRow = () => {
    const { activeElement } = document;
    return activeElement?.matches(':focus-visible') ? rowOf(activeElement) : null;
  };

  // After each render: the rows may be others now.
  useLayoutEffect(() => {
    const list = menu.current;
    if (!list || !row) return;
    const place = () => {
      if (!highlight.current) return;
      const { left, top, width, height } = placeIn(list, row);
      Object.assign(highlight.current.style, {
        width: `${width}px`,
        height: `${height}px`,
        transform: `translate(${left}px, ${top}px)`,
      });
    };
    if (!list.contains(row)) {
      setRow(null);
      return;
    }
    place();
    return observeSize([list, row], place);
  });

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: only the highlight follows them
    <div
      ref={menu}
      className={classNames('u-glide-menu', className)}
      onPointerOver={(event) => {
        setRow(rowOf(event.target) ?? focusedRow());
        onPointerOver?.(event);
      }}
      onPointerLeave={(event) => {
        setRow(focusedRow());
        onPointerLeave?.(event);
      }}
      onFocus={(event) => {
        // A press gives the focus too, but there the pointer leads.
        setRow((known) => focusedRow() ?? known);
        onFocus?.(event);
      }}
      onBlur={(event) => {
        setRow(rowOf(event.relatedTarget));
        onBlur?.(event);
      }}
      {...attributes}
    >
      {row && <span ref={highlight} aria-hidden="true" className={highlightClassName} />}
      {children}
    </div>
  );
}
