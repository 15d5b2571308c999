import { type RefObject, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { isFocusBeingRestored } from './focus-place';
import { placeHintTooltip } from './hint-placement';

const hoverDelayMs = 350;

type Point = { x: number; y: number };

export type DisabledReasonTooltipProps = {
  /** The ID of the element with the description, to which the control's `aria-describedby` refers. */
  id: string;
  reason: string;
  /** The element that receives the focus and the pointer events. */
  control: RefObject<HTMLElement | null>;
};

/** Explains why a control is disabled, with a description and a tooltip next to the pointer. */
export function DisabledReasonTooltip({ id, reason, control }: DisabledReasonTooltipProps) {
  const [isShown, setIsShown] = useState(false);
  const [pointer, setPointer] = useState<Point | null>(null);

  useEffect(() => {
    const element = control.current;
    if (!element) return;
    let timer = 0;
    const hide = () => {
      window.clearTimeout(timer);
      setIsShown(false);
    };
    const show = () => {
      window.clearTimeout(timer);
      setIsShown(true);
    };
    const updatePointer = (event: PointerEvent) =>
      setPointer({ x: event.clientX, y: event.clientY });

    const listeners = new AbortController();
    const options = { signal: listeners.signal };
    element.addEventListener(
      'pointerenter',
      (event) => {
        if (event.pointerType === 'touch') return;
        updatePointer(event);
        window.clearTimeout(timer);
        timer = window.setTimeout(show, hoverDelayMs);
      },
      options,
    );
    element.addEventListener('pointermove', updatePointer, options);
    element.addEventListener('pointerleave', hide, options);
    element.addEventListener(
      'focus',
      () => {
        if (isFocusBeingRestored()) return;
        setPointer(null);
        show();
      },
      options,
    );
    element.addEventListener('blur', hide, options);
    element.addEventListener('keydown', (event) => event.key === 'Escape' && hide(), options);
    window.addEventListener('scroll', hide, { ...options, capture: true });
    window.addEventListener('resize', hide, options);
    return () => {
      window.clearTimeout(timer);
      listeners.abort();
    };
  }, [control]);

  return (
    <>
      <span id={id} hidden>
        {reason}
      </span>
      {isShown && <HintTooltip reason={reason} pointer={pointer} anchor={control} />}
    </>
  );
}

/** A tooltip next to the pointer, or next to the control if there is no pointer position. */
function HintTooltip({
  reason,
  pointer,
  anchor,
}: {
  reason: string;
  pointer: Point | null;
  anchor: RefObject<HTMLElement | null>;
}) {
  const tooltip = useRef<HTMLDivElement>(null);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the size of the tooltip changes with `reason`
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
