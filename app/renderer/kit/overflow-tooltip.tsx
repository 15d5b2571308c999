import { type ReactNode, useCallback, useLayoutEffect, useRef, useState } from 'react';
import { observeSize } from './observe-size';
import { ShortcutTooltip, type ShortcutTooltipProps } from './shortcut-tooltip';

export type OverflowTooltipProps = {
  /** The full text. */
  label: string;
  /** The visible text, which `className` cuts off if it is too long. */
  children: ReactNode;
  className?: string;
  side?: ShortcutTooltipProps['side'];
};

/** Shows a label. While the label is cut off, a tooltip contains its full text. */
export function OverflowTooltip({ label, children, className, side }: OverflowTooltipProps) {
  const span = useRef<HTMLSpanElement>(null);
  const [truncated, setTruncated] = useState(false);

  const measure = useCallback(() => {
    const element = span.current;
    if (element) setTruncated(element.scrollWidth > element.clientWidth + 1);
  }, []);

  // The observer also reports the initial size after the layout. Measuring here would cause an additional layout.
  // biome-ignore lint/correctness/useExhaustiveDependencies: adding or removing the tooltip creates a new span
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
