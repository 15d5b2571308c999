import { type RefObject, useLayoutEffect, useRef } from 'react';

type Motion = 'enter' | 'leave' | 'settle';

interface RailPosition {
  /** The panel of another chat is simply there. */
  scopeKey: string;
  isOpen: boolean;
  isFullscreen: boolean;
}

/** Where a motion was when the next one began: that one goes on from there. */
interface Interruption {
  /** How far the panel was from its place. */
  panelShift: number;
  textEdge: number;
}

function milliseconds(style: CSSStyleDeclaration, name: string): number {
  const text = style.getPropertyValue(name);
  const value = Number.parseFloat(text) || 0;
  return text.trim().endsWith('ms') ? value : value * 1000;
}

/** Lets the panel slide over the chat, which is laid out anew only once: its text glides to its place. */
export function useRightRailMotion(
  row: RefObject<HTMLElement | null>,
  { scopeKey, isOpen, isFullscreen }: RailPosition,
): void {
  const previous = useRef<RailPosition>({ scopeKey, isOpen, isFullscreen });
  const interrupted = useRef<Interruption>(null);

  useLayoutEffect(() => {
    const before = previous.current;
    previous.current = { scopeKey, isOpen, isFullscreen };
    const cutOff = interrupted.current;
    interrupted.current = null;
    const element = row.current;
    const chat = element?.firstElementChild;
    const slot = element?.lastElementChild;
    if (!element || !chat || !(slot instanceof HTMLElement)) return;
    if (before.scopeKey !== scopeKey || isFullscreen) return;

    const style = getComputedStyle(element);
    const slideMs = milliseconds(style, '--side-panel-slide-duration');
    const settleMs = milliseconds(style, '--side-panel-settle-duration');
    const easing = style.getPropertyValue('--ease-out-strong') || 'ease-out';
    if (slideMs <= 0 && settleMs <= 0) return;
    if (before.isFullscreen && isOpen) {
      chat.animate([{ opacity: 0 }, { opacity: 1 }], settleMs);
      return;
    }
    if (before.isOpen === isOpen) return;

    let running: Motion | null = null;
    let timer: ReturnType<typeof setTimeout> | undefined;
    let glide: Animation | undefined;
    const conversation = chat.querySelector('.chat-page__conversation');
    const text = conversation?.querySelector('.chat-thread');
    const textEdge = () => text?.getBoundingClientRect().left ?? 0;
    /** With the panel in its place beside the chat. */
    const textEdgeBesidePanel = () => {
      const wasOpen = slot.classList.contains('is-open');
      slot.classList.add('is-open');
      const edge = textEdge();
      slot.classList.toggle('is-open', wasOpen);
      return edge;
    };
    const begin = (motion: Motion) => {
      running = motion;
      element.dataset.sidePanelMotion = motion;
    };
    const finish = () => {
      running = null;
      clearTimeout(timer);
      glide?.cancel();
      delete element.dataset.sidePanelMotion;
    };
    const glideFrom = (edge: number, isHeld = false) => {
      const shift = Math.round(edge - textEdge());
      if (shift === 0) return;
      const transform = `translateX(${shift}px)`;
      const frames = [{ transform }, { transform: isHeld ? transform : 'none' }];
      const fill = isHeld ? 'forwards' : 'none';
      glide = conversation?.animate(frames, { duration: settleMs, easing, fill });
    };

    slot.style.setProperty('--side-panel-start', cutOff && `${cutOff.panelShift}px`);
    if (isOpen) {
      begin('enter');
      if (cutOff) glideFrom(cutOff.textEdge, true);
      timer = setTimeout(() => {
        const edge = textEdge();
        glide?.cancel();
        begin('settle');
        glideFrom(edge);
        timer = setTimeout(finish, settleMs);
      }, slideMs);
    } else {
      const edge = cutOff?.textEdge ?? textEdgeBesidePanel();
      begin('leave');
      glideFrom(edge);
      timer = setTimeout(finish, slideMs + settleMs);
    }
    return () => {
      interrupted.current = running && {
        panelShift: running === 'settle' ? 0 : new DOMMatrix(getComputedStyle(slot).transform).m41,
        // The page may have taken the panel out of its place already.
        textEdge: running === 'settle' ? textEdgeBesidePanel() : textEdge(),
      };
      finish();
    };
  }, [row, scopeKey, isOpen, isFullscreen]);
}
