/*
 * Draws gray shapes in place of a panel's content while it loads. The variant picks a function
 * that builds the shapes from a count, and the component decides when to show them. A counter
 * outside the component, shared by all placeholders, lets a new one skip its delay while another
 * is showing.
 */
import { type ReactNode, useEffect, useLayoutEffect, useState } from 'react';
import { classNames } from './class-names';
import { Skeleton } from './skeleton';

export type PanelSkeletonVariant = 'list' | 'detail' | 'text' | 'transcript' | 'board';

export type PanelSkeletonProps = {
  /** Says what is loading, such as "Loading changes". */
  label: string;
  variant?: PanelSkeletonVariant;
  /**
   * The number of entries in a list, lines in a text or cards in a board's first column. "detail"
   * and "transcript" ignore it.
   */
  count?: number;
  /**
   * Zero or less shows the shapes on the first render.
   */
  delayMs?: number;
  className?: string;
};

/**
 * Used in turn and then repeated, so the sixth line is as wide as the first.
 */
const lineWidths = ['100%', '91.667%', '80%', '100%', '66.667%'];

const times = (count: number, shape: (index: number) => ReactNode) =>
  Array.from({ length: count }, (_, index) => shape(index));

const textLines = (count: number) =>
  times(count, (index) => (
    <Skeleton
      key={index}
      className="panel-skeleton__line"
      style={{ width: lineWidths[index % lineWidths.length] }}
    />
  ));

const dotLine = (width: string) => (
  <div className="panel-skeleton__row">
    <Skeleton className="panel-skeleton__dot" />
    <Skeleton className="panel-skeleton__line" style={{ width }} />
  </div>
);

const shapes: Record<PanelSkeletonVariant, (count: number) => ReactNode> = {
  list: (count) =>
    times(count, (index) => (
      <div key={index} className="panel-skeleton__entry">
        {dotLine(index % 2 === 0 ? '80%' : '60%')}
        {dotLine('72px')}
      </div>
    )),
  detail: () => (
    <>
      <Skeleton className="panel-skeleton__heading" />
      {dotLine('160px')}
      <Skeleton className="panel-skeleton__label" />
      {textLines(5)}
    </>
  ),
  text: textLines,
  transcript: () => (
    <>
      <Skeleton className="panel-skeleton__bubble" />
      {textLines(4)}
    </>
  ),
  // Each column has one card fewer than the one before, but at least one: a count of 4 gives 4, 3
  // and 2 cards, and a count of 1 gives 1, 1 and 1.
  board: (count) => (
    <div className="panel-skeleton__board">
      {times(3, (column) => (
        <div key={column} className="panel-skeleton__column">
          <Skeleton className="panel-skeleton__label" />
          {times(Math.max(1, count - column), (card) => (
            <Skeleton key={card} className="panel-skeleton__card" />
          ))}
        </div>
      ))}
    </div>
  ),
};

/**
 * How many placeholders currently show their shapes. Those still waiting aren't counted.
 */
let visibleCount = 0;

/**
 * A placeholder for a panel that is loading. Its shapes appear after a delay, so that they don't flash if the panel
 * loads quickly. If another placeholder is already visible, they appear at once.
 */
export function PanelSkeleton({
  label,
  variant = 'list',
  count = 4,
  delayMs = 150,
  className,
}: PanelSkeletonProps) {
  // The counter is only read on mounting. A placeholder that replaces a visible one in the same
  // update renders while the old one is still counted, so the shapes don't vanish for the length
  // of a delay.
  const [visible, setVisible] = useState(delayMs <= 0 || visibleCount > 0);

  // The cleanup must mirror the increment, or the counter would never return to zero and later
  // placeholders would all skip their delay.
  useLayoutEffect(() => {
    if (!visible) return;
    visibleCount += 1;
    return () => {
      visibleCount -= 1;
    };
  }, [visible]);

  useEffect(() => {
    if (visible) return;
    const timer = window.setTimeout(() => setVisible(true), delayMs);
    // If the panel loads before the delay is over, the timer is cleared and the shapes never
    // appear.
    return () => window.clearTimeout(timer);
  }, [visible, delayMs]);

  // The status element and its label are there from the start; only the shapes wait.
  return (
    <div
      role="status"
      aria-label={label}
      aria-busy="true"
      data-slot="panel-skeleton"
      className={classNames('panel-skeleton', className)}
    >
      {visible && (shapes[variant] ?? shapes.list)(count)}
    </div>
  );
}
