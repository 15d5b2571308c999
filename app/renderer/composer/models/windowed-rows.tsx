/*
 * Draws a long list of rows that can be chosen by mouse or keyboard, while only some of them are
 * in the DOM. The virtualizing hook decides which indexes are drawn and holds the focused index. A
 * key press goes through findRowToFocus, then into that state, and only then to the DOM element.
 * The scroll offset, the list height and the row positions are all multiples of one fixed row
 * height.
 */
import { Check } from 'lucide-react';
import { type KeyboardEvent, type ReactNode, useLayoutEffect, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { Icon, PickerItem } from '../../kit';
import { useVirtualizedRows } from '../../kit/use-virtualized-rows';
import './windowed-rows.css';

export interface PickerRow {
  id: string;
  label: string;
  icon?: ReactNode;
  title?: string;
  isSelected?: boolean;
  /** Why the row can't be selected. */
  disabledReason?: string;
  onChoose(): void;
}

const ROW_HEIGHT = 28;
const ROWS_BEFORE = 6;

export const getRowsHeight = (rows: readonly PickerRow[]) => rows.length * ROW_HEIGHT;

/** Returns the index of the row that a key moves the focus to. Null if the key has no effect. */
export function findRowToFocus(
  pressedKey: string,
  currentIndex: number,
  rows: readonly Pick<PickerRow, 'label'>[],
): number | null {
  const last = rows.length - 1;
  if (pressedKey === 'ArrowDown') return currentIndex === last ? 0 : currentIndex + 1;
  if (pressedKey === 'ArrowUp') return currentIndex <= 0 ? last : currentIndex - 1;
  if (pressedKey === 'Home') return 0;
  if (pressedKey === 'End') return last;
  // Named keys such as Enter and Tab are longer than one character, so they keep their usual
  // effect, as does the space that presses a button.
  if (pressedKey.length !== 1 || pressedKey === ' ') return null;
  // The first search looks only below the current row and the second starts at the top, so
  // repeated presses cycle. With Opus, open and GPT, "o" leads from 0 to 1 and from 1 back to 0.
  const indexes = [...rows.keys()];
  const startsWithKey = (index: number) =>
    rows[index]?.label.toLowerCase().startsWith(pressedKey.toLowerCase());
  return (
    indexes.find((index) => index > currentIndex && startsWithKey(index)) ??
    indexes.find(startsWithKey) ??
    null
  );
}

/** A list of rows to choose from. It renders only those near the visible part, because there may be hundreds. */
export function WindowedRows({ rows, label }: { rows: readonly PickerRow[]; label: string }) {
  const scroller = useRef<HTMLDivElement>(null);
  const chosen = rows.findIndex(({ isSelected }) => isSelected);
  // State keeps the value of the first render, so a later change of the selection doesn't scroll
  // the list. With row 10 chosen it is 4; with none chosen, findIndex gives -1 and the result is
  // 0.
  const [initialFirstRow] = useState(Math.max(0, chosen - ROWS_BEFORE));
  const { drawn, focused, setFocused, onScroll } = useVirtualizedRows({
    count: rows.length,
    rowHeight: ROW_HEIGHT,
    rowsToRender: 24,
    rowsAbove: ROWS_BEFORE,
    initialFirstRow,
  });
  // A layout effect runs before the browser paints, so the list doesn't show its top first.
  useLayoutEffect(() => {
    if (scroller.current) scroller.current.scrollTop = initialFirstRow * ROW_HEIGHT;
  }, [initialFirstRow]);

  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    if (event.ctrlKey || event.metaKey || event.altKey) return;
    const next = findRowToFocus(event.key, focused, rows);
    if (next === null) return;
    event.preventDefault();
    // Renders the new state before the next line runs, so that focusRow can find a row that was
    // not in the DOM until now.
    flushSync(() => setFocused(next));
    focusRow(event.currentTarget, next);
  };

  return (
    <div ref={scroller} className="windowed-rows" onScroll={onScroll}>
      <ul aria-label={label} style={{ height: getRowsHeight(rows) }} onKeyDown={onKeyDown}>
        {drawn.map((index) => {
          // The cast relies on the hook to return only indexes below the count.
          const row = rows[index] as PickerRow;
          return (
            <li
              key={row.id}
              data-row={index}
              data-start={index === Math.max(0, chosen) || undefined}
              aria-posinset={index + 1}
              aria-setsize={rows.length}
              style={{ top: index * ROW_HEIGHT }}
              onFocus={() => setFocused(index)}
            >
              <PickerItem
                role="button"
                icon={row.icon}
                title={row.title}
                disabled={row.disabledReason !== undefined}
                disabledReason={row.disabledReason}
                onClick={row.onChoose}
              >
                <span className="windowed-rows__label">{row.label}</span>
                {row.isSelected && <Icon icon={Check} size={14} role="img" aria-label="Selected" />}
              </PickerItem>
            </li>
          );
        })}
      </ul>
    </div>
  );
}

/**
 * Without a match, as when the row isn't drawn, the focus stays where it is.
 */
const focusRow = (list: HTMLElement, index: number) =>
  list
    .querySelector<HTMLElement>(`[data-row="${index}"] :is(button:enabled, [tabindex="0"])`)
    ?.focus();
