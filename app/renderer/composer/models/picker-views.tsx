/*
 * Keeps two views in one panel and animates between them. Each view receives a function that shows
 * the other one, and both share the `isSecond` state.
 */
import { type ReactNode, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { useMotionPresence } from '../../kit';

/**
 * Stays mounted but inert until its closing motion has ended.
 */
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
export function TwoViewPanel({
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
  const showView = (showsSecond: boolean) => {
    // Has to be read before the switch, which makes the old view inert and can cost it the focus.
    const hadFocus = views.current?.contains(document.activeElement);
    // Updates the page immediately, because the query below must find the new view as the open
    // one. The focus then goes to its selected entry or else its first enabled button.
    flushSync(() => setSecond(showsSecond));
    if (!hadFocus) return;
    const view = views.current?.querySelector(':scope > [data-state="open"]');
    const button = view?.querySelector('.is-selected') ?? view?.querySelector('button:enabled');
    if (button instanceof HTMLElement) button.focus();
  };
  return (
    <div ref={views} className="u-model-picker__views">
      <View isOpen={!isSecond}>{first(() => showView(true))}</View>
      <View isOpen={isSecond}>{second(() => showView(false))}</View>
    </div>
  );
}
