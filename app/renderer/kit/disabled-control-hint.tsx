import {
  cloneElement,
  type FocusEvent,
  type KeyboardEvent,
  type PointerEvent,
  type ReactElement,
  useEffect,
  useId,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { createPortal } from 'react-dom';
import { classNames } from './class-names';
import { placeHintTooltip } from './hint-placement';

const hoverDelayMs = 350;

export type DisabledControlHintProps = {
  /** Why the control can't be used; without one there is no hint. */
  reason?: string;
  /** The control. */
  children: ReactElement<{ 'aria-describedby'?: string }>;
  className?: string;
  /** Keeps the wrapper while there is no reason, so that the control is not mounted anew. */
  stableWrapper?: boolean;
};

/** Explains a control that can't be used, in a tooltip that follows the pointer. */
export function DisabledControlHint({
  reason,
  children,
  className,
  stableWrapper = false,
}: DisabledControlHintProps) {
  const wrapper = useRef<HTMLSpanElement>(null);
  const timer = useRef<number>(undefined);
  const reasonId = useId();
  const [shown, setShown] = useState(false);
  const [pointer, setPointer] = useState<{ x: number; y: number } | null>(null);
  const active = Boolean(reason);

  useEffect(() => {
    if (!active) return;
    const hide = () => {
      window.clearTimeout(timer.current);
      setShown(false);
    };
    window.addEventListener('scroll', hide, true);
    window.addEventListener('resize', hide);
    return () => {
      window.removeEventListener('scroll', hide, true);
      window.removeEventListener('resize', hide);
      hide();
    };
  }, [active]);

  if (!active && !stableWrapper) return children;

  const hide = () => {
    window.clearTimeout(timer.current);
    setShown(false);
  };
  const follow = (event: PointerEvent) => setPointer({ x: event.clientX, y: event.clientY });
  const handlers = {
    onPointerEnter(event: PointerEvent) {
      if (event.pointerType === 'touch') return;
      follow(event);
      window.clearTimeout(timer.current);
      timer.current = window.setTimeout(() => setShown(true), hoverDelayMs);
    },
    onPointerMove: follow,
    onPointerLeave: hide,
    onFocus(event: FocusEvent) {
      if (event.target !== event.currentTarget) return;
      window.clearTimeout(timer.current);
      setPointer(null);
      setShown(true);
    },
    onBlur: hide,
    onKeyDown(event: KeyboardEvent) {
      if (event.key === 'Escape') hide();
    },
  };

  return (
    <span
      ref={wrapper}
      className={classNames('disabled-control-hint', className)}
      data-active={active}
      role={active ? 'group' : undefined}
      tabIndex={active ? 0 : undefined}
      aria-describedby={active ? reasonId : undefined}
      {...(active ? handlers : undefined)}
    >
      {/* One place for the child in either state: it stays mounted. */}
      {active ? cloneElement(children, { 'aria-describedby': reasonId }) : children}
      {active && (
        <span id={reasonId} className="visually-hidden">
          {reason}
        </span>
      )}
      {active && shown && <HintTooltip reason={reason} pointer={pointer} anchor={wrapper} />}
    </span>
  );
}

function HintTooltip({
  reason,
  pointer,
  anchor,
}: {
  reason: string | undefined;
  pointer: { x: number; y: number } | null;
  anchor: { current: HTMLElement | null };
}) {
  const tooltip = useRef<HTMLDivElement>(null);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new reason changes the size
  useLayoutEffect(() => {
    const element = tooltip.current;
    if (!element) return;
    const box = anchor.current?.getBoundingClientRect();
    const { x, y } = pointer ?? { x: box?.left ?? 0, y: box?.bottom ?? 0 };
    const { width, height } = element.getBoundingClientRect();
    const { left, top } = placeHintTooltip(
      x,
      y,
      width,
      height,
      window.innerWidth,
      window.innerHeight,
    );
    element.style.left = `${left}px`;
    element.style.top = `${top}px`;
    element.style.visibility = 'visible';
  }, [anchor, pointer, reason]);

  return createPortal(
    <div ref={tooltip} role="tooltip" className="tooltip disabled-control-hint__tooltip">
      {reason}
    </div>,
    document.body,
  );
}
