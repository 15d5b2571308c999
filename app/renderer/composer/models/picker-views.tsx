import { type ReactNode, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { useMotionPresence } from '../../kit';

function View({ isOpen, children }: { isOpen: boolean; children: ReactNode }) {
  const { ref, present, state } = useMotionPresence(isOpen);
  if (!present) return null;
  return (
    <div ref={ref} className="u-model-picker__view" data-state={state} inert={!isOpen}>
      {children}
    </div>
  );
}

/** Switches between two views of a panel. If the old view has the focus, the focus moves to the new view. */
export function SwitchablePickerViews({
  startsWithSecond,
  first,
  second,
}: {
  startsWithSecond: boolean;
  first(showSecond: () => void): ReactNode;
  second(showFirst: () => void): ReactNode;
}) {
  const views = useRef<HTMLDivElement>(null);
  const [isSecond, setSecond] = useState(startsWithSecond);
  const show = (next: boolean) => {
    const hasFocus = views.current?.contains(document.activeElement);
    flushSync(() => setSecond(next));
    if (!hasFocus) return;
    const shown = views.current?.querySelector(':scope > [data-state="open"]');
    const start = shown?.querySelector('.is-selected') ?? shown?.querySelector('button:enabled');
    if (start instanceof HTMLElement) start.focus();
  };
  return (
    <div ref={views} className="u-model-picker__views">
      <View isOpen={!isSecond}>{first(() => show(true))}</View>
      <View isOpen={isSecond}>{second(() => show(false))}</View>
    </div>
  );
}
