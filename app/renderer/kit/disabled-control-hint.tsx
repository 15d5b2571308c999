import { cloneElement, type ReactElement, useId, useRef } from 'react';
import { classNames } from './class-names';
import { ControlHint } from './control-hint';

export type DisabledControlHintProps = {
  /** Why the control can't be used; without one there is no hint. */
  reason?: string;
  /** The control. */
  children: ReactElement<{ 'aria-describedby'?: string }>;
  className?: string;
  /** Keeps the wrapper while there is no reason, so that the control is not mounted anew. */
  stableWrapper?: boolean;
};

/** Explains a control that can't be used. It hears the pointer and takes the focus in its place. */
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
      {/* One place for the child in either state: it stays mounted. */}
      {active ? cloneElement(children, { 'aria-describedby': reasonId }) : children}
      {reason && <ControlHint id={reasonId} reason={reason} control={wrapper} />}
    </span>
  );
}
