import { type MouseEvent, useEffect, useRef, useState } from 'react';

const LEAVE_MS = 100;

/**
 * A popover that opens under the pointer and closes with it. A click keeps it open, and so does
 * whatever has the focus in it.
 */
export function useHoverPopover(isBusy: boolean) {
  // How it was opened still counts while it closes.
  const [{ isOpen, isPinned }, setState] = useState({ isOpen: false, isPinned: false });
  const chip = useRef<HTMLElement>(null);
  const surface = useRef<HTMLDivElement>(null);
  const timer = useRef(0);
  useEffect(() => () => window.clearTimeout(timer.current), []);

  const stay = () => window.clearTimeout(timer.current);
  const leave = () => {
    stay();
    timer.current = window.setTimeout(() => {
      const focused = document.activeElement;
      if (chip.current?.contains(focused) || surface.current?.contains(focused)) return;
      setState((held) => (held.isPinned ? held : { isOpen: false, isPinned: false }));
    }, LEAVE_MS);
  };
  const hover = {
    onPointerEnter: () => {
      stay();
      setState((held) => (held.isOpen ? held : { isOpen: true, isPinned: false }));
    },
    onPointerLeave: isBusy ? stay : leave,
  };
  /** The focus stays where it is. */
  const leaveFocus = (event: Event) => {
    if (!isPinned) event.preventDefault();
  };

  return {
    root: {
      open: isOpen,
      onOpenChange: (next: boolean) =>
        setState((held) => ({ isOpen: next, isPinned: next || held.isPinned })),
    },
    hover: { ref: chip, ...hover },
    content: {
      ref: surface,
      ...hover,
      onOpenAutoFocus: leaveFocus,
      onCloseAutoFocus: leaveFocus,
    },
    /** Before the trigger's own answer, which would close what the pointer has opened. */
    onTriggerClick(event: MouseEvent) {
      if (!isOpen || isPinned) return;
      event.preventDefault();
      setState({ isOpen, isPinned: true });
    },
  };
}
