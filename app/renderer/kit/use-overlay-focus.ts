import { useEffect, useInsertionEffect, useRef, useState } from 'react';
import {
  createFocusRestorePoint,
  type FocusRestorePoint,
  returnFocusTo,
  storeFocusBeforeOverlay,
} from './focus-place';
import { preventSecondPressOnOtherElements } from './ignore-second-press';
import { useLatest } from './use-latest';
import { runOnceWindowHasFocus } from './window-focus';

/** All open modals, dialogs, menus and pickers. The topmost one is last. */
const openSurfaces: Element[] = [];

export const isTopmostOverlay = (surface: Element) => openSurfaces.at(-1) === surface;

/**
 * Returns whether no element has the focus, such as after a click on plain text. Returns false while text is selected,
 * because the user then removed the focus on purpose by selecting the text.
 */
const isFocusLost = () =>
  document.activeElement === document.body && getSelection()?.isCollapsed !== false;

const triggerOf = (surface: HTMLElement) =>
  document.querySelector(`[aria-controls="${CSS.escape(surface.id)}"]`);

export type SurfaceFocus = {
  /**
   * The element next to which the menu or dialog opens. On closing, the focus returns to the element that had it
   * before, or to the anchor if there was none.
   */
  anchor?: Element;
  hasTrigger?: boolean;
  /** Called before the focus returns to its previous element. Canceling the event prevents this. */
  onReturn?: (event: Event) => void;
};

/**
 * Returns the focus to its previous element when a modal, dialog, menu or picker closes, and tracks which of them is
 * the topmost one.
 */
export function useOverlayFocus(open: boolean, options: SurfaceFocus = {}) {
  const [surface, setSurface] = useState<HTMLElement | null>(null);
  const previousFocus = useRef<FocusRestorePoint | null>(null);
  const latest = useLatest(options);
  const isPressOnTop = useRef(false);

  // In this phase, no element inside has taken the focus yet, not even by `autoFocus`.
  // biome-ignore lint/correctness/useExhaustiveDependencies: must only read the focus when the surface opens
  useInsertionEffect(() => {
    if (open)
      previousFocus.current =
        createFocusRestorePoint(document.activeElement) ?? createFocusRestorePoint(options.anchor);
  }, [open]);

  useEffect(() => {
    if (!open || !surface) return;
    const opener = latest().hasTrigger ? triggerOf(surface) : null;
    const wayBack = opener ? createFocusRestorePoint(opener) : previousFocus.current;
    storeFocusBeforeOverlay(surface, wayBack);
    openSurfaces.push(surface);
    isPressOnTop.current = true;
    const onPress = () => {
      isPressOnTop.current = isTopmostOverlay(surface);
    };
    document.addEventListener('pointerdown', onPress, true);
    // The first click of a double click may close the menu or dialog. The second click must not reach the page below.
    const onClick = (event: MouseEvent) =>
      event.detail && preventSecondPressOnOtherElements(surface, event);
    surface.addEventListener('click', onClick, true);

    const returnFocus = () => {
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
      runOnceWindowHasFocus(returnFocus);
      // Moves the focus back a second time, after the click that closed the menu, because that click can take the focus
      // away again.
      window.setTimeout(() => document.hasFocus() && returnFocus());
    };
  }, [open, surface, latest]);

  return {
    surface,
    setSurface,
    /**
     * Returns whether this was the topmost menu or dialog when the user last clicked. The click may have closed it
     * since.
     */
    wasOnTop: () => isPressOnTop.current,
  };
}
