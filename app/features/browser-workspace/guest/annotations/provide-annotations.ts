import type { GuestEndpoint } from '../../../../shell/page/guest-transport';
import { validateGuestCancelMessage, validateGuestState } from '../../contract/annotation-messages';
import { clipRectToViewport } from '../../contract/annotation-rects';
import {
  type BrowserAnnotationAction,
  type BrowserAnnotationGuestState,
  type BrowserAnnotationTarget,
  BROWSER_ANNOTATION_GUEST_CHANNELS as CHANNELS,
} from '../../contract/annotations';
import { AnnotationOverlay } from './annotation-overlay';
import {
  applyAnnotationCapacity,
  beginAnnotationGesture,
  consumeAnnotationClick,
  dragRect,
  finishAnnotationGesture,
  matchesGesture,
  moveAnnotationGesture,
  NO_GESTURE,
  prepareAnnotationSubmission,
} from './gestures';
import {
  bringIntoView,
  elementAt,
  elementTarget,
  markerRect,
  pageViewport,
  regionTarget,
} from './marked-targets';

declare global {
  // For the tools of agents, which share our world: no press reaches the page then.
  var __vostrelIsMarking: (() => boolean) | undefined;
}

/** After a mark, until the window asks for the next one. */
const LONGEST_PAUSE_MS = 1500;

interface Session {
  id: string;
  overlay: AnnotationOverlay;
}

const stop = (event: Event) => {
  event.preventDefault();
  event.stopImmediatePropagation();
};

/** Lets the user mark things on the page, whenever the main process asks for a mark. */
export function provideAnnotations(endpoint: GuestEndpoint): void {
  let session: Session | null = null;
  // Of the document: the click that ends a session comes after it.
  let gesture = NO_GESTURE;
  let capture: { element: Element; pointerId: number } | null = null;

  let pausedUntil = 0;

  const isPaused = () => !session && performance.now() < pausedUntil;
  globalThis.__vostrelIsMarking = () => session !== null || isPaused();

  const releasePointer = () => {
    const held = capture;
    capture = null;
    try {
      held?.element.releasePointerCapture(held.pointerId);
    } catch {
      // It was lost already.
    }
  };
  const capturePointer = ({ target, pointerId }: PointerEvent, overlay: AnnotationOverlay) => {
    for (const element of [target, overlay.element]) {
      if (!(element instanceof Element)) continue;
      try {
        element.setPointerCapture(pointerId);
        capture = { element, pointerId };
        return;
      } catch {
        // The next one may take it.
      }
    }
  };
  const clearGesture = () => {
    releasePointer();
    gesture = NO_GESTURE;
    session?.overlay.showPreview(null);
  };

  const settle = (keepsClickBlock = false) => {
    const isBlocked = keepsClickBlock && gesture.blockNextClick;
    clearGesture();
    gesture = { ...NO_GESTURE, blockNextClick: isBlocked };
    session?.overlay.remove();
    session = null;
  };
  const cancelFromPage = () => {
    if (!session) return;
    const { id: sessionId } = session;
    settle();
    endpoint.message(CHANNELS.guestCancelled.name, { sessionId });
  };

  type Submit = (
    target: BrowserAnnotationTarget,
    action: BrowserAnnotationAction,
    comment: string,
  ) => void;
  const prepare = (...[target, action, comment]: Parameters<Submit>) => {
    const rect = markerRect(target) ?? clipRectToViewport(target.rect, pageViewport());
    if (!session || !rect) return null;
    const placed = { ...target, rect };
    return prepareAnnotationSubmission(session.id, placed, pageViewport(), action, comment);
  };
  const keep: Submit = (...mark) => {
    const draft = prepare(...mark);
    if (draft) endpoint.message(CHANNELS.draft.name, draft);
  };
  const submit: Submit = (...mark) => {
    if (!session) return;
    bringIntoView(mark[0]);
    const submission = prepare(...mark);
    if (!submission) {
      session.overlay.repaint();
      return;
    }
    // First: the picture that is taken now shows the page alone.
    settle(true);
    pausedUntil = performance.now() + LONGEST_PAUSE_MS;
    endpoint.message(CHANNELS.submit.name, submission);
  };

  const start = ({ sessionId, ...state }: BrowserAnnotationGuestState) => {
    // Its click may still be to come when a press fell into the pause.
    settle(isPaused());
    const overlay = new AnnotationOverlay(
      { sessionId, ...state },
      { submit, keep, onRemoved: cancelFromPage },
    );
    session = { id: sessionId, overlay };
  };
  endpoint.subscribe(CHANNELS.start.name, (value) => {
    const state = validateGuestState(value);
    if (state) start(state);
  });
  endpoint.subscribe(CHANNELS.sync.name, (value) => {
    const state = validateGuestState(value);
    if (!state || state.sessionId !== session?.id) return;
    if (state.maxTargets === 0 && gesture.drag) clearGesture();
    gesture = applyAnnotationCapacity(gesture, state.maxTargets);
    session.overlay.sync(state);
  });
  endpoint.subscribe(CHANNELS.cancel.name, (value) => {
    const cancelled = validateGuestCancelMessage(value);
    if (cancelled && cancelled.sessionId === session?.id) settle();
  });

  /** Before the page's own listeners. */
  const listen = <Type extends keyof WindowEventMap>(
    type: Type,
    listener: (event: WindowEventMap[Type], overlay: AnnotationOverlay) => void,
  ) =>
    window.addEventListener(type, (event) => session && listener(event, session.overlay), {
      capture: true,
    });

  window.addEventListener(
    'pointerdown',
    (event) => {
      const begun = beginAnnotationGesture(event);
      if (!isPaused() || !begun.drag) return;
      gesture = { ...begun, drag: null };
      stop(event);
    },
    { capture: true },
  );
  listen('pointerdown', (event, overlay) => {
    if (gesture.drag || overlay.holds(event)) return;
    const begun = beginAnnotationGesture(event);
    if (!begun.drag) return;
    if (overlay.card.shown) {
      // The click that follows is for the card. The page must not hear of its beginning either.
      stop(event);
      return;
    }
    if (!overlay.hasRoom) {
      gesture = { ...begun, drag: null };
      overlay.sayFull(event);
      stop(event);
      return;
    }
    gesture = begun;
    capturePointer(event, overlay);
    stop(event);
  });
  listen('pointermove', (event, overlay) => {
    if (!overlay.hasRoom || overlay.card.shown) return;
    if (!gesture.drag) {
      overlay.showHover(elementAt(event.x, event.y)?.getBoundingClientRect() ?? null);
      return;
    }
    const moved = moveAnnotationGesture(gesture, event);
    if (moved === gesture) return;
    gesture = moved;
    stop(event);
    if (moved.drag?.moved) {
      overlay.showPreview(clipRectToViewport(dragRect(moved.drag), pageViewport()));
    }
  });
  listen('pointerup', (event, overlay) => {
    const { state, drag } = finishAnnotationGesture(gesture, event);
    if (!drag) return;
    gesture = state;
    stop(event);
    releasePointer();
    overlay.showPreview(null);
    const element = drag.moved ? null : elementAt(drag.x, drag.y);
    const target = drag.moved ? regionTarget(drag) : element && elementTarget(element);
    if (target) overlay.draw(target);
  });
  listen('pointercancel', (event) => {
    if (!matchesGesture(gesture, event)) return;
    stop(event);
    clearGesture();
  });
  listen('lostpointercapture', (event) => {
    if (event.target === capture?.element && matchesGesture(gesture, event)) clearGesture();
  });
  listen('pointerout', (event) => {
    if (!event.relatedTarget && matchesGesture(gesture, event)) clearGesture();
  });
  window.addEventListener('blur', () => gesture.drag && clearGesture());

  window.addEventListener(
    'click',
    (event) => {
      const { state, isSwallowed } = consumeAnnotationClick(gesture, event.isTrusted);
      gesture = state;
      const overlay = session?.overlay;
      const isBeside = overlay?.card.shown && event.isTrusted && !overlay.holds(event);
      if (isSwallowed || isBeside) stop(event);
      // The second of two quick clicks was meant for what has been marked.
      if (isBeside && !isSwallowed && event.detail < 2) overlay.card.leave();
      else if (event.isTrusted) overlay?.card.goOn();
    },
    { capture: true },
  );
  listen('keydown', (event, overlay) => {
    if (!event.isTrusted || !overlay.card.shown) return;
    if (event.key === 'Escape') {
      stop(event);
      overlay.card.leave();
    } else if (overlay.holds(event) && overlay.card.takeKey(event)) stop(event);
  });
  // What is written in a comment is no shortcut of the page.
  for (const type of ['keydown', 'keypress', 'keyup'] as const) {
    listen(type, (event, overlay) => {
      if (overlay.holds(event)) event.stopImmediatePropagation();
    });
  }

  // Nor is a press there one beside the page's menus and dialogs, which would close, or take the keyboard back.
  // The window hears of it all the same.
  for (const type of ['pointerdown', 'mousedown', 'focusin', 'focusout'] as const) {
    document.addEventListener(
      type,
      (event) => {
        if (!session) return;
        const { element, holds } = session.overlay;
        const isComing = event instanceof FocusEvent && event.relatedTarget === element;
        if (isComing || holds(event)) event.stopImmediatePropagation();
      },
      { capture: true },
    );
  }

  listen('scroll', (_event, overlay) => overlay.scheduleRepaint());
  window.addEventListener('resize', () => session?.overlay.scheduleRepaint());
  window.addEventListener('pagehide', cancelFromPage);
}
