import { useEffect, useInsertionEffect, useRef, useState } from 'react';
import { type FocusPlace, placeOf, returnFocusTo, setWayBack } from './focus-place';
import { keepSecondPress } from './keep-second-press';
import { useLatest } from './use-latest';
import { onceWindowHasFocus } from './window-focus';

/** All that is open above the page, the topmost last. */
const openSurfaces: Element[] = [];

export const isOnTop = (surface: Element) => openSurfaces.at(-1) === surface;

/** Whether a press has left the focus nowhere; one that selects text means to leave it there. */
const isFocusLost = () =>
  document.activeElement === document.body && getSelection()?.isCollapsed !== false;

const triggerOf = (surface: HTMLElement) =>
  document.querySelector(`[aria-controls="${CSS.escape(surface.id)}"]`);

export type SurfaceFocus = {
  /** What the surface stands by: the focus goes there if nothing had it before. */
  anchor?: Element;
  /** The focus returns to its trigger: a press there opens the surface without taking the focus. */
  hasTrigger?: boolean;
  /** Hears that the focus is about to return, and may prevent it. */
  onReturn?: (event: Event) => void;
};

/**
 * What modals, dialogs, menus and pickers have in common: they lie on one stack, and as soon as one
 * closes, the focus returns to where the user was before it opened.
 */
export function useSurface(open: boolean, focus: SurfaceFocus = {}) {
  const [surface, setSurface] = useState<HTMLElement | null>(null);
  const before = useRef<FocusPlace | null>(null);
  const latest = useLatest(focus);
  const isPressOnTop = useRef(false);

  // The one phase in which nothing inside has taken the focus yet, not even by `autoFocus`.
  // biome-ignore lint/correctness/useExhaustiveDependencies: only what holds as it opens
  useInsertionEffect(() => {
    if (open) before.current = placeOf(document.activeElement) ?? placeOf(focus.anchor);
  }, [open]);

  useEffect(() => {
    if (!open || !surface) return;
    const opener = latest().hasTrigger ? triggerOf(surface) : null;
    const wayBack = opener ? placeOf(opener) : before.current;
    setWayBack(surface, wayBack);
    openSurfaces.push(surface);
    isPressOnTop.current = true;
    const onPress = () => {
      isPressOnTop.current = isOnTop(surface);
    };
    document.addEventListener('pointerdown', onPress, true);
    // A double click on an answer would reach what lies beneath. Who answers by key goes on at once.
    const onClick = (event: MouseEvent) => event.detail && keepSecondPress(surface, event);
    surface.addEventListener('click', onClick, true);

    const giveBack = () => {
      if (!wayBack || openSurfaces.includes(surface)) return;
      if (surface.contains(document.activeElement) || isFocusLost()) returnFocusTo(wayBack);
    };
    return () => {
      document.removeEventListener('pointerdown', onPress, true);
      surface.removeEventListener('click', onClick, true);
      openSurfaces.splice(openSurfaces.indexOf(surface), 1);

      const isInBackground = !document.hasFocus();
      const event = new Event('focusreturn', { cancelable: true });
      if (isInBackground) event.preventDefault();
      latest().onReturn?.(event);
      if (event.defaultPrevented && !isInBackground) return;
      onceWindowHasFocus(giveBack);
      // The press that closed it goes on, and may take the focus away once more.
      window.setTimeout(() => document.hasFocus() && giveBack());
    };
  }, [open, surface, latest]);

  return {
    surface,
    setSurface,
    /** Whether the latest press found this surface on top, whatever it has closed since. */
    wasOnTop: () => isPressOnTop.current,
  };
}
