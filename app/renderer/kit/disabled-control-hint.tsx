import { cloneElement, type ReactElement, useId, useRef } from 'react';
import { classNames } from './class-names';
import { DisabledReasonTooltip } from './control-hint';

export type DisabledControlHintProps = {
  /** The text of the hint, which says why the control is disabled. If it is missing, no hint is shown. */
  reason?: string;
  /** The control. */
  children: ReactElement<{ 'aria-describedby'?: string }>;
  className?: string;
  /**
   * Whether to render the wrapper element even without a `reason`. Otherwise, React remounts the control whenever a
   * reason appears or disappears.
   */
  stableWrapper?: boolean;
};

/**
 * Explains why a control is disabled. The wrapper receives focus and pointer events, because the disabled control
 * can't.
 */
export function DisabledControlHint({
  reason,
  children,
  className,
  stableWrapper = false,
}: DisabledControlHintProps) {
  const wrapper = useRef<HTMLSpanElement>(null);
  const reasonId = useId();
  const active = Boolean(reason);

  if (!active && !stableWrapper) return children;

  return (
    <span
      ref={wrapper}
      className={classNames('disabled-control-hint', className)}
      data-active={active}
      role={active ? 'group' : undefined}
      tabIndex={active ? 0 : undefined}
      aria-describedby={active ? reasonId : undefined}
    >
      {/* The child has the same position in both cases, so that it stays mounted. */}
      {active ? cloneElement(children, { 'aria-describedby': reasonId }) : children}
      {reason && <DisabledReasonTooltip id={reasonId} reason={reason} control={wrapper} />}
    </span>
  );
}
