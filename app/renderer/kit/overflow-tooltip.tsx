import { type ReactNode, useCallback, useLayoutEffect, useRef, useState } from 'react';
import { observeSize } from './observe-size';
import { ShortcutTooltip, type ShortcutTooltipProps } from './shortcut-tooltip';

export type OverflowTooltipProps = {
  /** The full text. */
  label: string;
  /** What is shown, cut off where `className` says so. */
  children: ReactNode;
  className?: string;
  side?: ShortcutTooltipProps['side'];
};

/** Shows the full text of a label only while the label is cut off. */
export function OverflowTooltip({ label, children, className, side }: OverflowTooltipProps) {
  const span = useRef<HTMLSpanElement>(null);
  const [truncated, setTruncated] = useState(false);

  const measure = useCallback(() => {
    const element = span.current;
    if (element) setTruncated(element.scrollWidth > element.clientWidth + 1);
  }, []);

  // The observer also tells of the first size, once the page is laid out: to ask for it here would
  // have the page laid out once more.
  // biome-ignore lint/correctness/useExhaustiveDependencies: the tooltip puts a new span in place
  useLayoutEffect(
    () => (span.current ? observeSize([span.current], measure) : undefined),
    [measure, children, truncated],
  );

  const text = (
    <span ref={span} className={className}>
      {children}
    </span>
  );
  if (!truncated) return text;
  return (
    <ShortcutTooltip label={label} side={side}>
      {text}
    </ShortcutTooltip>
  );
}
