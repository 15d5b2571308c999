import { type MouseEvent, useEffect, useRef, useState } from 'react';
import { isFocusBeingRestored } from '../kit/focus-place';

interface HoverPopoverOptions {
  openDelayMs?: number;
  closeDelayMs?: number;
}

/**
 * Manages a popover that opens and closes with the pointer. It stays open after a click, and while the focus is inside.
 */
export function useHoverPopover(
  staysOpenOnPointerLeave: boolean,
  { openDelayMs = 0, closeDelayMs = 100 }: HoverPopoverOptions = {},
) {
  // `isPinned` is true if a click opened the popover, and false if hovering did. It keeps its value after closing,
  // because `leaveFocus` then reads it to decide whether to move the focus.
  const [{ isOpen, isPinned }, setState] = useState({ isOpen: false, isPinned: false });
  const chip = useRef<HTMLElement>(null);
  const surface = useRef<HTMLDivElement>(null);
  const timer = useRef(0);
  useEffect(() => () => window.clearTimeout(timer.current), []);

  const stay = () => window.clearTimeout(timer.current);
  const open = () =>
    setState((current) => (current.isOpen ? current : { isOpen: true, isPinned: false }));
  const leave = () => {
    stay();
    timer.current = window.setTimeout(() => {
      const focused = document.activeElement;
      if (chip.current?.contains(focused) || surface.current?.contains(focused)) return;
      setState((current) => (current.isPinned ? current : { isOpen: false, isPinned: false }));
    }, closeDelayMs);
  };
  const hover = {
    onPointerEnter: () => {
      stay();
      if (isOpen || openDelayMs === 0) open();
      else timer.current = window.setTimeout(open, openDelayMs);
    },
    onPointerLeave: staysOpenOnPointerLeave ? stay : leave,
  };
  /** Doesn't move the focus if the popover was opened by hovering. */
  const leaveFocus = (event: Event) => {
    if (!isPinned) event.preventDefault();
  };

  return {
    root: {
      open: isOpen,
      onOpenChange: (willBeOpen: boolean) =>
        setState((current) => ({ isOpen: willBeOpen, isPinned: willBeOpen || current.isPinned })),
    },
    hover: { ref: chip, ...hover },
    content: {
      ref: surface,
      ...hover,
      onOpenAutoFocus: leaveFocus,
      onCloseAutoFocus: leaveFocus,
    },
    /**
     * If the popover was opened by hovering, a click keeps it open. This must run before the library's own click
     * handler, which would close the popover.
     */
    onTriggerClick(event: MouseEvent) {
      if (!isOpen || isPinned) return;
      event.preventDefault();
      setState({ isOpen, isPinned: true });
    },
    /** Event handlers for a trigger that opens the popover as soon as it has the focus. */
    focusTrigger: {
      onFocus() {
        stay();
        if (!isFocusBeingRestored()) open();
      },
      onClick(event: MouseEvent) {
        event.preventDefault();
        const isKeyPress = event.detail === 0;
        if (!isOpen || !isKeyPress) return open();
        // Moves the focus into the popover, so that a long text can be scrolled with the keyboard.
        setState({ isOpen, isPinned: true });
        surface.current?.focus();
      },
    },
  };
}
